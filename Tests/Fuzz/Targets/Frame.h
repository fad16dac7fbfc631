#pragma once

#include <memory>

namespace BrelkEngine {
class World;
}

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

} // namespace BrelkEngine::Testing
