#pragma once

#include "Classes/Culling/Mirror.h"
#include "Classes/Rendering/RenderOctreeNode.h"

namespace BrelkEngine::Culling {

class CullingView;

/// The culling thread's mirror of one cell of a world's octree. Every cell but the root encloses the nodes in it.
class CullingOctreeNode : public Mirror {
public:
    void SetBounds(const Aabb& box) { bounds = box; }
    void SetChild(int x, int y, int z, std::shared_ptr<CullingOctreeNode> child);
    void SetContents(const Render::CellCounts& subtreeCounts, Render::CellContents nodes);

    /// Offers a view the nodes of the tree that it may see. Call it on the root.
    void Walk(CullingView& view) const;

private:
    void WalkCell(CullingView& view, bool test) const;
    void WalkChildren(CullingView& view, bool test) const;
    void CullContents(CullingView& view, int firstClass, bool test) const;

    Aabb bounds;
    std::array<std::shared_ptr<CullingOctreeNode>, 8> children;
    Render::CellCounts counts{};
    Render::CellContents contents;
};

} // namespace BrelkEngine::Culling
