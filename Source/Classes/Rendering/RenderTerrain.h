#pragma once

#include "Classes/Rendering/RenderModel.h"

namespace BrelkEngine::Render {

class RenderMaterial;

/// The mirror of a terrain. It draws nothing itself: its record lists the painted materials for its patches, which
/// name it with RenderNode::SetRecordParent().
class RenderTerrain : public RenderModel {
public:
    RenderTerrain() : RenderModel(sizeof(TerrainRecord) / NODE_SLOT_SIZE) {}

    /// Entries may be null; those beyond TERRAIN_MATERIAL_COUNT are ignored.
    void SetMaterials(const std::vector<std::shared_ptr<RenderMaterial>>& list);

    /// See TerrainRecord.
    void SetGrid(const iVec2& resolution, int patchSize, const Vec3& normalScale);

protected:
    void UpdateRecord() override;

private:
    std::vector<std::shared_ptr<RenderMaterial>> materials;
    TerrainRecord record;
};

} // namespace BrelkEngine::Render
