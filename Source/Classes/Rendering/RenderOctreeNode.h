#pragma once

#include "Classes/Math/Aabb.h"
#include "Classes/Rendering/Mirror.h"
#include "Classes/Rendering/RenderTypes.h"

#include <array>
#include <memory>
#include <vector>

namespace BrelkEngine::Culling {
class CullingNode;
class CullingOctreeNode;
} // namespace BrelkEngine::Culling

namespace BrelkEngine::Render {

/// Entities per view class in a cell and its descendants. Lights count towards the last class as well.
using CellCounts = std::array<int, VIEW_CLASS_COUNT>;

/// Per view class, RenderNode::GetCullingNode() of the root entities placed in a cell.
using CellContents = std::array<std::vector<std::shared_ptr<Culling::CullingNode>>, VIEW_CLASS_COUNT>;

/// Relays one cell of a world's octree to the culling thread, in order with the changes of the nodes in it.
class RenderOctreeNode : public Mirror {
public:
    RenderOctreeNode();

    void SetBounds(const Aabb& box);

    /// x, y and z are each 0 or 1.
    void SetChild(int x, int y, int z, const std::shared_ptr<RenderOctreeNode>& child);
    void SetContents(const CellCounts& counts, CellContents contents);

    const std::shared_ptr<Culling::CullingOctreeNode>& GetCullingCell() const { return cullingCell; }

private:
    const std::shared_ptr<Culling::CullingOctreeNode> cullingCell;
};

} // namespace BrelkEngine::Render
