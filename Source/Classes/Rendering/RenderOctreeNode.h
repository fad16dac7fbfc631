#pragma once

#include "Classes/Culling/CullingOctreeNode.h"
#include "Classes/Rendering/Mirror.h"

namespace BrelkEngine::Render {

/// Relays one cell of a world's octree to the culling thread, in order with the changes of the nodes in it.
class RenderOctreeNode : public Mirror {
public:
    RenderOctreeNode();

    void SetBounds(const Aabb& box);

    /// x, y and z are each 0 or 1.
    void SetChild(int x, int y, int z, const std::shared_ptr<RenderOctreeNode>& child);
    void SetContents(const Culling::CellCounts& counts, Culling::CellContents contents);

    const std::shared_ptr<Culling::CullingOctreeNode>& GetCullingCell() const { return cullingCell; }

private:
    const std::shared_ptr<Culling::CullingOctreeNode> cullingCell;
};

} // namespace BrelkEngine::Render
