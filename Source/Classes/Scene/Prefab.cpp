#include "Classes/Scene/Prefab.h"

#include "Classes/Files/AssetLoading.h"
#include "Classes/Scene/Entity.h"
#include "Classes/Scene/Scene.h"

namespace BrelkEngine {
namespace {

/// Marks a file as being loaded, for as long as it lives.
class LoadInProgress {
public:
    explicit LoadInProgress(const WString& path) : path(path), outer(innermost) { innermost = this; }
    LoadInProgress(const LoadInProgress&) = delete;
    ~LoadInProgress() { innermost = outer; }

    bool IsRepeated() const {
        for (auto load = outer; load; load = load->outer)
            if (load->path == path) return true;
        return false;
    }

private:
    static inline const LoadInProgress* innermost = nullptr;
    const WString path;
    const LoadInProgress* const outer;
};

} // namespace

Prefab::~Prefab() {
    if (!path.empty()) Print("Deleting prefab " + ShownPath(path));
}

bool Prefab::Reload(int flags) {
    const auto report = [&](const WString& line) {
        if (!(flags & LOAD_QUIET)) Print(line);
    };
    Unload();
    report("Loading prefab " + ShownPath(path));
    const auto stream = OpenSource(flags);
    if (!stream) {
        Print("Error: Failed to load scene " + ShownPath(path));
        return false;
    }

    const LoadInProgress load(path);
    const auto scene = load.IsRepeated() ? nullptr : Core::ReadSceneFile(nullptr, stream, path, flags);
    if (!scene) {
        report("Error: Failed to load prefab " + ShownPath(path));
        return false;
    }
    root = scene->root || scene->entities.empty() ? scene->root : scene->entities.front();
    if (!root) report("Error: Prefab does not contain root entity");
    return root != nullptr;
}

std::shared_ptr<Entity> Prefab::Instantiate(std::shared_ptr<World> world) {
    auto instance = root ? root->InstantiateInto(std::move(world)) : nullptr;
    if (!instance) return nullptr;
    instance->TakeSettings(*root);
    instance->prefab = Self<Prefab>();
    return instance;
}

std::shared_ptr<Entity> LoadPrefab(std::shared_ptr<World> world, const WString& path, int flags) {
    const auto prefab =
        LoadCachedAsset<Prefab>(path, flags, [&](Prefab& asset) { return asset.Reload(flags & LOAD_SKIP_SCRIPTS); });
    return prefab ? prefab->Instantiate(std::move(world)) : nullptr;
}

} // namespace BrelkEngine
