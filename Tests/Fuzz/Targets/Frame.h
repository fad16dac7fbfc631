#pragma once

#include <map>
#include <memory>
#include <string>
#include <vector>

namespace BrelkEngine {
class Entity;
class World;
} // namespace BrelkEngine

namespace BrelkEngine::Testing {

/// Lends one input an empty world. Destruction runs the commands that the input queued, which would otherwise pile up.
class Frame {
public:
    Frame();
    ~Frame();

    /// Does to the loaded entities what a game does, short of drawing them. Each has a collider of its geometry, as
    /// scenery and then as a falling body.
    void Simulate() const;

    std::shared_ptr<World> world;
};

/// How much some entities and all below them hold, by the kind of thing.
using Census = std::map<std::string, size_t>;
Census TakeCensus(const std::vector<std::shared_ptr<Entity>>& trees);

/// Throws when a save has lost or multiplied something of these kinds.
void CheckKept(const std::vector<const char*>& kinds, const Census& original, const Census& copy);

} // namespace BrelkEngine::Testing
