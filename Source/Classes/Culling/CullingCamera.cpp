#include "Classes/Culling/CullingCamera.h"

#include "Classes/Core/IDSystem.h"
#include "Classes/Core/ThreadManager.h"
#include "Classes/Culling/CullingBuffer.h"
#include "Classes/Culling/CullingLight.h"
#include "Classes/Culling/CullingView.h"
#include "Classes/Culling/CullingWorld.h"
#include "Classes/Culling/LightGrid.h"

#include <utility>

namespace BrelkEngine::Culling {

void CullingCamera::SetWorld(const std::shared_ptr<CullingWorld>& value) {
    CullingNode::SetWorld(value);
    value->AddCamera(std::static_pointer_cast<CullingCamera>(shared_from_this()));
}

Lens CullingCamera::GetLens(const iVec2& size) const {
    if (fixedOrthoSize) return {false, Vec2(*fixedOrthoSize / 2), range};
    return Lens::Make(projectionMode == PROJECTION_PERSPECTIVE, Vec2(size), zoom, range);
}

Mat4 CullingCamera::GetReach(const Lens& lens) {
    const Mat4 shown = std::exchange(shownMatrix, std::nullopt).value_or(matrix);
    const Sight sight{shown, lens.halfSize};
    const auto [last, lastButOne] = std::exchange(earlier, {sight, earlier[0]});
    const bool still = shown == matrix && last == sight && lastButOne == sight;
    if (still || GetThreadManager()->IsSynchronous()) return matrix;

    // In the next two passes the camera is taken to move and zoom on as it has in these two, if one view can hold that.
    const Mat4 wider = Mat4::MakeScale(Vec3(lens.halfSize / lastButOne.halfSize, 1));
    const Mat4 next = shown * (lastButOne.matrix.Inverse() * shown) * wider;
    if (const auto reach = lens.Span({shown, matrix, next})) return *reach;
    return lens.Span({shown, matrix}).value_or(matrix);
}

std::vector<CullingLight*> CullingCamera::FindDirectionalLights(uint32_t mask) {
    if (const auto reference = referenceCamera.lock()) return reference->FindDirectionalLights(mask);

    std::erase_if(directionalLights, [](const auto& light) { return light.expired(); });
    std::vector<CullingLight*> found;
    for (const auto& entry : directionalLights) {
        // A light's last owner is always a command of this thread, so it outlives the pass.
        const auto light = entry.lock();
        if (light && light->GetIdHandle() && (light->GetRenderMask() & mask) != 0 && !light->IsHidden())
            found.push_back(light.get());
    }
    return found;
}

void CullingCamera::Cull(const CullingWorld& culledWorld, const CullingPass& pass) {
    if (projectionMode != PROJECTION_PERSPECTIVE && projectionMode != PROJECTION_ORTHOGRAPHIC) return;
    const iVec2 size = viewportSize.value_or(renderTarget ? renderTarget->GetSize() : pass.list.context->GetSize());
    if (!idHandle || IsHidden() || size.x < 1 || size.y < 1) return;

    const Lens lens = GetLens(size);
    const Mat4 reach = GetReach(lens);
    CullingView view(pass, {.matrix = matrix,
                            .volume = lens.GetVolume().Transform(reach),
                            .perspective = lens.perspective,
                            .far = range.y,
                            .pictureSize = Vec2(size),
                            .pixelsPerUnit = float(size.y) / (2 * lens.halfSize.y),
                            .renderMask = GetRenderMask(),
                            .tessellation = tessellation,
                            .backfaceCulling = backfaceCulling});
    culledWorld.Walk(view);
    if (culledWorld.GetSky() && (clearMode & CLEAR_COLOR) && !fixedOrthoSize) view.AddSky(*culledWorld.GetSky());

    CameraVisibilityList& list = view.Build();
    list.camera = renderCamera;
    list.lens = lens;
    list.inverseView = reach.Inverse();
    pass.list.reservations.push_back(idHandle);
    CollectLights(culledWorld, view, lens, list);
}

void CullingCamera::CollectLights(const CullingWorld& culledWorld, const CullingView& view, const Lens& lens,
                                  CameraVisibilityList& list) {
    const CullingPass& pass = view.GetPass();
    const std::vector<CullingLight*> suns = FindDirectionalLights(GetRenderMask());
    LightGrid grid(lens, list.inverseView);
    for (const auto& lights : {view.GetLights(), suns}) {
        for (CullingLight* light : lights) {
            light->AssignToLightGrid(grid);
            light->CullShadows(culledWorld, pass, tessellation, matrix.GetPosition());
            pass.list.reservations.push_back(light->GetIdHandle());
        }
    }
    list.lightGridOffset = int(pass.list.lightGrid.size());
    grid.AppendTo(pass.list.lightGrid);
}

} // namespace BrelkEngine::Culling
