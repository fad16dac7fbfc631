#include "Classes/Culling/CullingOctreeNode.h"

#include "Classes/Culling/CullingNode.h"
#include "Classes/Culling/CullingView.h"

#include <algorithm>

namespace BrelkEngine::Culling {

void CullingOctreeNode::SetChild(int x, int y, int z, std::shared_ptr<CullingOctreeNode> child) {
    children.at(x * 4 + y * 2 + z) = std::move(child);
}

void CullingOctreeNode::SetContents(const CellCounts& subtreeCounts, CellContents nodes) {
    counts = subtreeCounts;
    contents = std::move(nodes);
    CasterStamp::ReportChange();
}

// The root also holds whatever lies outside the tree, so its box says nothing about its own nodes.
void CullingOctreeNode::Walk(CullingView& view) const {
    WalkChildren(view, true);
    CullContents(view, 0, true);
}

void CullingOctreeNode::WalkCell(CullingView& view, bool test) const {
    const int firstClass = view.GetViewClass(bounds);
    if (std::all_of(counts.begin() + firstClass, counts.end(), [](int count) { return count == 0; })) return;
    if (test && !view.GetVolume().IntersectsAabb(bounds)) return;
    if (view.IsExempt(bounds)) return;
    const bool testInside = test && !view.GetVolume().ContainsAabb(bounds);
    WalkChildren(view, testInside);
    CullContents(view, firstClass, testInside);
}

void CullingOctreeNode::WalkChildren(CullingView& view, bool test) const {
    for (const auto& child : children)
        if (child) child->WalkCell(view, test);
}

void CullingOctreeNode::CullContents(CullingView& view, int firstClass, bool test) const {
    for (int viewClass = firstClass; viewClass < Render::VIEW_CLASS_COUNT; ++viewClass)
        for (const auto& node : contents[viewClass]) node->Walk(view, test);
}

} // namespace BrelkEngine::Culling
