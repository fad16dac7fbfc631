#include "Classes/Rendering/RenderTerrain.h"

#include "Classes/Rendering/RenderMaterial.h"

namespace BrelkEngine::Render {

void RenderTerrain::SetMaterials(const std::vector<std::shared_ptr<RenderMaterial>>& list) {
    materials = list;
    RequestRefresh();
}

void RenderTerrain::SetGrid(const iVec2& resolution, int patchSize, const Vec3& normalScale) {
    record.resolution = resolution;
    record.patchSize = patchSize;
    record.normalScale = normalScale;
    RequestRefresh();
}

void RenderTerrain::UpdateRecord() {
    record.node = GetNodeRecord();
    record.node.flags |= NODE_LINKED << NODE_FLAGS_SHIFT;
    for (size_t i = 0; i < record.materials.size(); ++i)
        record.materials[i] = i < materials.size() && materials[i] ? materials[i]->GetIndex() : -1;
    WriteRecord(&record, sizeof record);
}

} // namespace BrelkEngine::Render
