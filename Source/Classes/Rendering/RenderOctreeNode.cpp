#include "Classes/Rendering/RenderOctreeNode.h"

#include "Classes/Core/ThreadManager.h"
#include "Classes/Culling/CullingOctreeNode.h"

namespace BrelkEngine::Render {

using Culling::CullingOctreeNode;

RenderOctreeNode::RenderOctreeNode() : cullingCell(std::make_shared<CullingOctreeNode>()) {}

void RenderOctreeNode::SetBounds(const Aabb& box) {
    Post(&CullingOctreeNode::SetBounds, cullingCell, box);
}

void RenderOctreeNode::SetChild(int x, int y, int z, const std::shared_ptr<RenderOctreeNode>& child) {
    Post(&CullingOctreeNode::SetChild, cullingCell, x, y, z, child ? child->cullingCell : nullptr);
}

void RenderOctreeNode::SetContents(const CellCounts& counts, CellContents contents) {
    Post(&CullingOctreeNode::SetContents, cullingCell, counts, std::move(contents));
}

} // namespace BrelkEngine::Render
