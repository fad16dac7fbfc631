#include "Classes/Culling/CullingNode.h"

#include "Classes/Culling/CullingView.h"

#include <utility>

namespace BrelkEngine::Culling {

void CullingNode::Release() {
    hidden = true;
    idHandle.reset();
    SetParent(nullptr);
}

void CullingNode::SetParent(const std::shared_ptr<CullingNode>& newParent) {
    const auto self = shared_from_this();
    if (const auto oldParent = parent.lock()) {
        auto& siblings = oldParent->kids;
        siblings.back()->indexInParent = indexInParent;
        std::swap(siblings[indexInParent], siblings.back());
        siblings.pop_back();
    }
    parent = newParent;
    ReportCasterChange(); // the new parent may be hidden
    if (!newParent) return;
    indexInParent = newParent->kids.size();
    newParent->kids.push_back(self);
}

void CullingNode::SetHidden(bool value) {
    hidden = value;
    ReportCasterChange();
}

void CullingNode::SetMatrix(const Mat4& value) {
    if (value == matrix) return;
    matrix = value;
    if (castShadows && renderableCount > 0) stamp.Renew();
}

void CullingNode::SetShadows(bool value) {
    castShadows = value;
    ReportCasterChange();
}

void CullingNode::SetRenderMask(uint32_t mask) {
    if (std::exchange(renderMask, mask) != mask) ReportCasterChange();
}

void CullingNode::SetShadowGroup(bool value) {
    isStatic = value;
    ReportCasterChange();
}

void CullingNode::SetVisibleToProbes(bool value) {
    visibleToProbes = value;
    ReportCasterChange();
}

void CullingNode::ReportCasterChange() {
    if (renderableCount > 0) CasterStamp::ReportChange();
}

void CullingNode::InvalidateShadow() {
    stamp.Renew();
    for (const auto& kid : kids) kid->InvalidateShadow();
}

void CullingNode::SetBounds(const Aabb& box, Render::BoundsSlot slot) {
    if (slot == Render::BOUNDS_SLOT_GLOBAL) bounds = box;
    if (slot == Render::BOUNDS_SLOT_RECURSIVE) recursiveBounds = box;
}

bool CullingNode::IsHidden() const {
    if (hidden) return true;
    const auto above = parent.lock();
    return above && above->IsHidden();
}

void CullingNode::Walk(CullingView& view, bool test) {
    if (hidden || renderableCount < 1 || (view.IsProbe() && !visibleToProbes)) return;
    const bool wanted = IsWantedBy(view);
    if (!wanted && kids.empty()) return;

    const ConvexVolume& volume = view.GetVolume();
    if (test && !volume.IntersectsAabb(recursiveBounds)) return;
    if (view.IsExempt(recursiveBounds)) return;
    if (wanted) Visit(view);
    if (kids.empty()) return;

    const bool testKids = test && !volume.ContainsAabb(recursiveBounds);
    for (const auto& kid : kids) kid->Walk(view, testKids);
}

bool CullingNode::IsWantedBy(const CullingView& view) const {
    return idHandle && (renderMask & view.GetRenderMask()) != 0 && (castShadows || !view.IsLight());
}

} // namespace BrelkEngine::Culling
