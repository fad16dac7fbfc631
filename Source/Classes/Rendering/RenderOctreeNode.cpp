#include "Classes/Rendering/RenderOctreeNode.h"

#include "Classes/Core/ThreadManager.h"

namespace BrelkEngine::Render {

using Culling::CullingOctreeNode;

RenderOctreeNode::RenderOctreeNode() : cullingCell(std::make_shared<CullingOctreeNode>()) {}

void RenderOctreeNode::SetBounds(const Aabb& box) {
    Post(&CullingOctreeNode::SetBounds, cullingCell, box);
}

void RenderOctreeNode::SetChild(int x, int y, int z, const std::shared_ptr<RenderOctreeNode>& child) {
    Post(&CullingOctreeNode::SetChild, cullingCell, x, y, z, child ? child->cullingCell : nullptr);
}

void RenderOctreeNode::SetContents(const Culling::CellCounts& counts, Culling::CellContents contents) {
    Post(&CullingOctreeNode::SetContents, cullingCell, counts, std::move(contents));
}

} // namespace BrelkEngine::Render
