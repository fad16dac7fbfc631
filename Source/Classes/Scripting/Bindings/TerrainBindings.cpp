#include "Classes/Scene/World.h"
#include "Classes/Scripting/Binding.h"
#include "Classes/Terrain/Terrain.h"

namespace BrelkEngine::Lua {

void BindTerrain() {
    Class<Terrain, Entity>("TerrainClass")
        .Factory([] { return std::make_shared<Terrain>(); })
        .Method("LoadHeightmap", [](Terrain& terrain, const WString& path) { return terrain.LoadHeightmap(path); })
        .Method("SetHeight", &Terrain::SetHeight);

    Function("CreateTerrain",
             [](std::shared_ptr<World> world, int width, int height) { return CreateTerrain(world, width, height); });
}

} // namespace BrelkEngine::Lua
