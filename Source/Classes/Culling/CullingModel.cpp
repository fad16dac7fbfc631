#include "Classes/Culling/CullingModel.h"

#include "Classes/Core/IDSystem.h"
#include "Classes/Culling/CullingView.h"

namespace BrelkEngine::Culling {

void CullingModel::Release() {
    ClearSurfaces();
    CullingNode::Release();
}

void CullingModel::AddSurface(std::shared_ptr<CullingSurface> surface, int lod) {
    if (size_t(lod) >= lods.size()) lods.resize(lod + 1);
    lods[lod].push_back(std::move(surface));
    CasterStamp::ReportChange();
}

void CullingModel::ClearSurfaces() {
    lods.assign(1, {});
    CasterStamp::ReportChange();
}

void CullingModel::SetLodDistance(float distance) {
    lodDistance = distance;
    CasterStamp::ReportChange();
}

size_t CullingModel::ChooseLod(float distance) const {
    size_t lod = 0;
    for (float threshold = lodDistance; lod + 1 < lods.size() && distance > threshold; threshold *= 2) ++lod;
    return lod;
}

void CullingModel::Visit(CullingView& view) {
    const CullingView::Instance instance{.nodeId = uint16_t(idHandle->GetID()),
                                         .distance = view.GetEye().DistanceToPoint(bounds.center),
                                         .radius = bounds.radius,
                                         .position = matrix.GetPosition(),
                                         .order = int(userValue),
                                         .stamp = stamp.Get(),
                                         .maskStamp = maskStamp.Get(),
                                         .colorStamp = colorStamp.Get(),
                                         .isStatic = isStatic,
                                         .isMirrored = matrix.GetDeterminant() < 0,
                                         .isClipped = isClipped};
    for (const auto& surface : lods[ChooseLod(instance.distance)]) view.AddSurface(*surface, instance);

    VisibilityList& list = view.GetPass().list;
    list.reservations.push_back(idHandle);
    if (skeletonId >= 0) list.skeletonIds.insert(uint16_t(skeletonId));
}

} // namespace BrelkEngine::Culling
