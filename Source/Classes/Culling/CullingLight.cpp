#include "Classes/Culling/CullingLight.h"

#include "Classes/Core/IDSystem.h"
#include "Classes/Core/ThreadManager.h"
#include "Classes/Culling/CullingView.h"
#include "Classes/Culling/CullingWorld.h"
#include "Classes/Culling/LightGrid.h"

#include <utility>

namespace BrelkEngine::Culling {

namespace {

// The share of a cascade's width and height within which no pixel asks the next one. That holds up to 0.89, see
// SunVisibility() in Shadows.glsl; the rest is for blurred edges, and for cascades that move before the next pass.
constexpr float DECIDED_SHARE = 0.8f;

} // namespace

CullingLight::CullingLight(const Core::LightDescriptor& descriptor)
    : CullingCamera(true), descriptor(descriptor), shadows(descriptor.kind == LIGHT_PROBE) {}

void CullingLight::Release() {
    cascades.clear();
    CullingCamera::Release();
}

void CullingLight::AddCascade(std::shared_ptr<CullingLight> cascade) {
    cascade->isCascade = true;
    cascades.push_back(std::move(cascade));
}

ConvexVolume CullingLight::GetVolume() const {
    if (descriptor.kind == LIGHT_SPOT)
        return ConvexVolume::MakeCone(descriptor.GetConeSlope(), descriptor.range.y).Transform(GetSpace());
    return ConvexVolume::MakeBox(descriptor.GetLocalBounds()).Transform(matrix);
}

ConvexVolume CullingLight::GetShadowVolume() const {
    if (descriptor.IsCube()) {
        const Vec3 position = matrix.GetPosition();
        return ConvexVolume::MakeBox(Aabb(position - descriptor.range.y, position + descriptor.range.y));
    }
    if (descriptor.IsOrthographic()) return ConvexVolume::MakeBox(descriptor.GetLocalBounds()).Transform(GetSpace());
    const Vec2 slope = descriptor.GetViewReach() / descriptor.range.y;
    return ConvexVolume::MakeFrustum(slope, descriptor.range).Transform(GetSpace());
}

void CullingLight::Visit(CullingView& view) {
    if (view.IsLight() || isCascade || descriptor.kind == LIGHT_DIRECTIONAL) return;
    const bool visible = descriptor.kind == LIGHT_POINT
                             ? view.GetVolume().IntersectsSphere(matrix.GetPosition(), descriptor.range.y)
                             : view.GetVolume().Intersects(GetVolume());
    if (visible) view.AddLight(*this);
}

void CullingLight::AssignToLightGrid(LightGrid& grid) const {
    if (descriptor.kind == LIGHT_DIRECTIONAL)
        grid.AddDirectional(idHandle->GetID());
    else if (descriptor.kind == LIGHT_POINT)
        grid.AddSphere(idHandle->GetID(), matrix.GetPosition(), descriptor.range.y);
    else
        grid.AddVolume(idHandle->GetID(), GetVolume());
}

ConvexVolume CullingLight::GetDecidedVolume() const {
    Mat4 space = GetSpace();
    space.i = space.i * DECIDED_SHARE;
    space.j = space.j * DECIDED_SHARE;
    return ConvexVolume::MakeBox(descriptor.GetLocalBounds()).Transform(space);
}

void CullingLight::CullShadows(const CullingWorld& culledWorld, const CullingPass& pass, float newTessellation,
                               const Vec3& newEye) {
    if (!idHandle) return;
    if (descriptor.kind != LIGHT_DIRECTIONAL) return CullShadowMap(culledWorld, pass, newTessellation, newEye);
    const CullingLight* previous = nullptr;
    for (const auto& cascade : cascades) {
        if (!cascade->idHandle) continue;
        cascade->CullShadowMap(culledWorld, pass, newTessellation, newEye, previous);
        previous = cascade.get();
        pass.list.reservations.push_back(cascade->idHandle);
    }
}

void CullingLight::CullShadowMap(const CullingWorld& culledWorld, const CullingPass& pass, float newTessellation,
                                 const Vec3& newEye, const CullingLight* nearer) {
    // Cameras share the map, and the first one of the pass decides.
    if (!castShadows || std::exchange(culledSerial, pass.list.serial) == pass.list.serial) return;
    if (std::exchange(tessellation, newTessellation) != newTessellation) InvalidateShadows();
    const bool seesOtherLevels = isCascade && std::exchange(eye, newEye) != newEye;
    if (!seesOtherLevels && !shadows.NeedsLook()) return;

    CullingView::Settings settings{.matrix = GetSpace(),
                                   .volume = GetShadowVolume(),
                                   .perspective = !descriptor.IsOrthographic(),
                                   .far = descriptor.range.y,
                                   .renderMask = GetRenderMask(),
                                   .tessellation = tessellation,
                                   .light = descriptor.kind};
    if (isCascade) settings.eye = eye;
    if (nearer) settings.exempt = nearer->GetDecidedVolume();
    CullingView view(pass, settings);
    culledWorld.Walk(view);
    uint64_t digest = view.GetCasterDigest();
    if (view.IsProbe()) digest += pass.list.world->GetLightStamp().Get();
    if (isCascade && view.IsTessellated())
        digest += std::hash<std::string_view>()({reinterpret_cast<const char*>(&eye), sizeof eye});
    if (shadows.Look(digest, pass.list.serial)) view.Build().camera = renderCamera;
}

} // namespace BrelkEngine::Culling
