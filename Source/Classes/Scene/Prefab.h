#pragma once

#include "Classes/Files/Asset.h"

namespace BrelkEngine {

class Entity;
class World;

/// A scene file as a reusable piece: its first entity tree, loaded into a template that is in no world. Instances keep
/// it alive. Main thread only.
class Prefab : public Asset {
public:
    ~Prefab() override;

    void Unload() override { root.reset(); }

    /// Fails for a file that is already being loaded, as happens when a prefab places itself.
    bool Reload(int flags = LOAD_DEFAULT) override;

    /// Null while nothing is loaded.
    std::shared_ptr<Entity> Instantiate(std::shared_ptr<World> world);

private:
    std::shared_ptr<Entity> root;
};

/// An instance of a JSON scene or a legacy map or prefab, or null. Of the flags only LOAD_UNMANAGED and
/// LOAD_SKIP_SCRIPTS count.
std::shared_ptr<Entity> LoadPrefab(std::shared_ptr<World> world, const WString& path, int flags = LOAD_DEFAULT);

} // namespace BrelkEngine
