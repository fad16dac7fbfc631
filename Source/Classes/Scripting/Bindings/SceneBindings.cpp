#include "Classes/Scene/Entity.h"
#include "Classes/Scene/Scene.h"
#include "Classes/Scene/World.h"
#include "Classes/Scripting/Binding.h"

namespace BrelkEngine::Lua {

void BindScenes() {
    Class<Scene>("Scene")
        .Factory([] { return std::make_shared<Scene>(); })
        .Field("entities", &Scene::entities)
        .Method("Save", Overload<const WString&, int>(&Scene::Save), SAVE_DEFAULT)
        .Method("Reload", [](Scene& scene, const WString& path) { return scene.Reload(path); })
        .Method("__tostring", [](Scene& scene) { return "Scene: " + Hex(reinterpret_cast<uintptr_t>(&scene)); })
        .Debug([](Scene& scene, const Table& table) {
            table.Set("entities", scene.entities);
            table.Set("path", scene.path);
        });

    Function("LoadScene", Overload<const std::shared_ptr<World>&, const WString&, int>(&LoadScene), LOAD_DEFAULT);
}

} // namespace BrelkEngine::Lua
