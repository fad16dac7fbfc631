#include "Classes/Rendering/RenderTerrain.h"

#include "Classes/Rendering/RenderMaterial.h"

namespace BrelkEngine::Render {

void RenderTerrain::SetMaterials(const std::vector<std::shared_ptr<RenderMaterial>>& list) {
    materials = list;
    RequestRefresh();
}

void RenderTerrain::SetMaterial(const std::shared_ptr<RenderMaterial>& material, int index) {
    if (index < 0 || index >= TERRAIN_MATERIAL_COUNT) return;
    if (size_t(index) >= materials.size()) materials.resize(index + 1);
    materials[index] = material;
    RequestRefresh();
}

void RenderTerrain::SetTerrainValue(int value) {
    terrainValue = value;
    RequestRefresh();
}

void RenderTerrain::UpdateRecord() {
    TerrainRecord record{.node = GetNodeRecord()};
    record.node.flags |= NODE_LINKED << NODE_FLAGS_SHIFT;
    record.node.color = uint32_t(terrainValue);
    for (size_t i = 0; i < record.materials.size(); ++i)
        record.materials[i] = i < materials.size() && materials[i] ? materials[i]->GetIndex() : -1;
    WriteRecord(&record, sizeof record);
}

} // namespace BrelkEngine::Render
