#include "Classes/Files/Loader.h"

#include <map>
#include <mutex>

namespace BrelkEngine::Core {

namespace {

struct LoaderRegistry {
    static LoaderRegistry& Get() {
        static auto& registry = *new LoaderRegistry;
        return registry;
    }

    std::mutex mutex;
    std::map<LoaderKind, std::vector<std::shared_ptr<Loader>>> loaders;
};

} // namespace

void RegisterLoader(LoaderKind kind, std::shared_ptr<Loader> loader) {
    LoaderRegistry& registry = LoaderRegistry::Get();
    const std::scoped_lock lock(registry.mutex);
    registry.loaders[kind].push_back(std::move(loader));
}

std::vector<std::shared_ptr<Loader>> GetLoaders(LoaderKind kind) {
    LoaderRegistry& registry = LoaderRegistry::Get();
    const std::scoped_lock lock(registry.mutex);
    return registry.loaders[kind];
}

} // namespace BrelkEngine::Core
