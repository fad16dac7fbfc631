#pragma once

#include "Classes/Rendering/RenderNode.h"

namespace BrelkEngine::Render {

class RenderMesh;

/// The mirror of everything that is drawn with meshes: models, brushes and sprites. It starts with a renderable count
/// of 1 and with shadows on.
class RenderModel : public RenderNode {
public:
    RenderModel() : RenderModel(1) {}

    void Initialize(const std::shared_ptr<RenderWorld>& world) override;
    void Release() override;

    /// Appends to a level of detail, adding levels as needed.
    void AddMesh(const std::shared_ptr<RenderMesh>& mesh, int lod);

    /// Leaves one empty level.
    void ClearMeshes();

    /// Level 1 starts at the distance of level 0, and each further level at twice the distance of the one before. The
    /// distances of other levels are not used.
    void SetLodDistance(int lod, float distance);

protected:
    explicit RenderModel(int idCount);

    /// The first mesh of level 0, or null.
    const std::shared_ptr<RenderMesh>& GetFirstMesh() const { return firstMesh; }

private:
    const int idCount;
    std::shared_ptr<RenderMesh> firstMesh;
};

} // namespace BrelkEngine::Render
