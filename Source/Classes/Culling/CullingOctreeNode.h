#pragma once

#include "Classes/Culling/Mirror.h"
#include "Classes/Culling/RenderTypes.h"
#include "Classes/Math/Aabb.h"

#include <array>
#include <memory>
#include <vector>

namespace BrelkEngine::Culling {

class CullingNode;
class CullingView;

/// Entities per view class in a cell and its descendants. Lights count towards the last class as well.
using CellCounts = std::array<int, Render::VIEW_CLASS_COUNT>;

/// Per view class, the root nodes placed in a cell.
using CellContents = std::array<std::vector<std::shared_ptr<CullingNode>>, Render::VIEW_CLASS_COUNT>;

/// The culling thread's mirror of one cell of a world's octree. Every cell but the root encloses the nodes in it.
class CullingOctreeNode : public Mirror {
public:
    void SetBounds(const Aabb& box) { bounds = box; }
    void SetChild(int x, int y, int z, std::shared_ptr<CullingOctreeNode> child);
    void SetContents(const CellCounts& subtreeCounts, CellContents nodes);

    /// Offers a view the nodes of the tree that it may see. Call it on the root.
    void Walk(CullingView& view) const;

private:
    void WalkCell(CullingView& view, bool test) const;
    void WalkChildren(CullingView& view, bool test) const;
    void CullContents(CullingView& view, int firstClass, bool test) const;

    Aabb bounds;
    std::array<std::shared_ptr<CullingOctreeNode>, 8> children;
    CellCounts counts{};
    CellContents contents;
};

} // namespace BrelkEngine::Culling
