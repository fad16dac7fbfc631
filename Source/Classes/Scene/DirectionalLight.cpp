#include "Classes/Scene/DirectionalLight.h"

#include "Classes/Core/ThreadManager.h"
#include "Classes/Materials/TextureBuffer.h"
#include "Classes/Rendering/RenderLight.h"
#include "Classes/Scene/BoxLight.h"
#include "Classes/Scene/Camera.h"
#include "Classes/Scene/EntitySettings.h"
#include "Classes/Scene/World.h"

namespace BrelkEngine {

using Render::RenderLight;

static_assert(DirectionalLight::CASCADE_COUNT == Render::SHADOW_CASCADE_COUNT);

namespace {

constexpr Vec2 RANGE(-500, 500);
constexpr int SHADOW_MAP_SIZE = 2048;
constexpr std::array<int, DirectionalLight::CASCADE_COUNT> CASCADE_QUALITIES{4, 3, 2, 3};
constexpr float FIRST_SLICE_LENGTH = 10;

// A cascade moves by whole pairs of texels, so that shadow edges stay put, and only once it lags by several of them.
constexpr float TEXELS_PER_STEP = 2;
constexpr float MAX_LAG_STEPS = 8;

// Nodes of the top view class are left out of area queries.
template <class Kind>
std::shared_ptr<Kind> CreateUnlisted(const std::shared_ptr<World>& world) {
    auto light = std::make_shared<Kind>();
    light->SetViewDistanceClass(VIEWDISTANCE_INFINITE);
    light->JoinWorld(world, false);
    return light;
}

Vec2 GetViewSize(const Camera& camera, const Framebuffer& window) {
    const iVec4 viewport = camera.GetViewport();
    if (viewport != iVec4()) return Vec2(iVec2(viewport.z, viewport.w));
    return Vec2(camera.GetRenderTarget() ? camera.GetRenderTarget()->GetSize() : window.GetSize());
}

} // namespace

DirectionalLight::DirectionalLight() : Light({.kind = LIGHT_DIRECTIONAL, .range = RANGE}, SHADOW_MAP_SIZE) {
    for (int i = 0; i < CASCADE_COUNT; ++i) cascadeSettings[i] = {GetShadowBias(), CASCADE_QUALITIES[i]};
}

void DirectionalLight::SetCascadeShadowBias(float constant, float slope, int cascade) {
    if (cascade >= 0 && cascade < CASCADE_COUNT) cascadeSettings[cascade].bias = {constant, slope};
}

void DirectionalLight::SetCascadeShadowQuality(int level, int cascade) {
    if (cascade >= 0 && cascade < CASCADE_COUNT) cascadeSettings[cascade].quality = level;
}

void DirectionalLight::SetShadowBias(float constant, float slope) {
    Light::SetShadowBias(constant, slope);
    SetCascadeShadowBias(constant, slope, 0);
}

/// The nearest cascade follows SetShadowBias(), so the cascades come last.
const EntitySettings& DirectionalLight::GetSettings() const {
    using namespace Core;
    static const EntitySettings settings = [] {
        std::vector<Setting<DirectionalLight>> cascades;
        for (int i = 0; i < CASCADE_COUNT; ++i) {
            const std::string name = "cascade" + std::to_string(i);
            cascades.emplace_back(
                name + "Bias", [i](const DirectionalLight& sun) { return sun.cascadeSettings[i].bias; },
                [i](DirectionalLight& sun, const Vec2& bias) { sun.SetCascadeShadowBias(bias.x, bias.y, i); },
                SETTING_COPIED);
            cascades.emplace_back(
                name + "Quality", [i](const DirectionalLight& sun) { return sun.cascadeSettings[i].quality; },
                [i](DirectionalLight& sun, int quality) { sun.SetCascadeShadowQuality(quality, i); }, SETTING_COPIED);
        }
        return EntitySettings(*CreateDirectionalLight(nullptr), "directionalLight", ListSettings(), cascades);
    }();
    return settings;
}

std::vector<std::shared_ptr<BoxLight>> DirectionalLight::GetCascades(const std::shared_ptr<Camera>& camera) const {
    const auto entry = cameraLights.find(camera);
    return entry != cameraLights.end() ? entry->second->cascades : decltype(cascades)();
}

std::shared_ptr<DirectionalLight> DirectionalLight::CreateCameraLight(const std::shared_ptr<Camera>& camera) {
    const auto world = camera->GetWorld();
    auto light = CreateUnlisted<DirectionalLight>(world);
    Post(&RenderLight::SetCamera, light->GetRenderLight(), camera->GetRenderCamera());
    for (int i = 0; i < CASCADE_COUNT; ++i) {
        const auto cascade = light->cascades.emplace_back(CreateUnlisted<BoxLight>(world));
        cascade->SetRange(RANGE.x, RANGE.y);
        Post(&RenderLight::AddChildLight, light->GetRenderLight(), cascade->GetRenderLight());
    }
    return light;
}

void DirectionalLight::UpdateCameraLights(const std::shared_ptr<Framebuffer>& framebuffer) {
    std::erase_if(cameraLights, [](const auto& entry) { return entry.first.expired(); });
    const auto world = GetWorld();
    if (!world || !framebuffer) return;

    for (const auto& camera : world->cameras.Lock()) {
        const bool active =
            !GetHidden(true) && !camera->GetHidden(true) && camera->GetProjectionMode() != PROJECTION_NONE;
        auto entry = cameraLights.find(camera);
        if (entry == cameraLights.end()) {
            if (!active) continue;
            entry = cameraLights.emplace(camera, CreateCameraLight(camera)).first;
        }
        entry->second->Follow(*this);
        if (active) entry->second->UpdateCascades(*camera, *framebuffer);
    }
}

void DirectionalLight::Follow(const DirectionalLight& sun) {
    SetHidden(sun.GetHidden(true));
    SetColor(sun.GetColor());
    SetRenderMask(sun.GetRenderMask());
    SetDescriptor(sun.GetDescriptor());
    const Quat turn = sun.GetDescriptor().GetSpace(sun.GetMatrix(true)).GetQuaternion();
    if (turn != aim) SetRotation(aim = turn);
    UpdateAttachedLights(sun);
}

void DirectionalLight::UpdateAttachedLights(const DirectionalLight& sun) {
    for (int i = 0; i < CASCADE_COUNT; ++i) {
        BoxLight& cascade = *cascades[i];
        const auto& [bias, quality] = sun.cascadeSettings[i];
        cascade.SetHidden(sun.GetHidden(true));
        cascade.SetShadows(sun.GetShadows());
        cascade.SetRenderMask(sun.GetRenderMask());
        cascade.SetShadowMapSize(sun.GetShadowMapSize());
        cascade.SetShadowBias(bias.x, bias.y);
        cascade.SetShadowQuality(quality);
    }
}

void DirectionalLight::UpdateCascades(const Camera& camera, const Framebuffer& framebuffer) {
    const Vec2 size = GetViewSize(camera, framebuffer);
    if (size.x < 1 || size.y < 1) return;
    const bool perspective = camera.GetProjectionMode() == PROJECTION_PERSPECTIVE;

    float start = camera.GetRange().x, length = FIRST_SLICE_LENGTH;
    for (const auto& cascade : cascades) {
        const float end = start + length;
        const Vec2 halfView = (perspective ? size / size.y * end : size / 2.0f) / camera.GetZoom();
        FitCascade(*cascade, camera.GetMatrix() * Vec3(0, 0, start + length / 2), Vec3(halfView, length / 2).Length());
        start = end;
        length *= 2;
    }
}

void DirectionalLight::FitCascade(BoxLight& cascade, const Vec3& center, float radius) const {
    const Vec2 area(2 * radius);
    const float step = TEXELS_PER_STEP * area.x / float(cascade.GetShadowMapSize());
    const bool sameShape =
        cascade.GetArea() == area && cascade.GetMatrix().k == matrix.k && cascade.GetMatrix().i == matrix.i;
    if (sameShape && cascade.GetDistance(center) <= MAX_LAG_STEPS * step) return;

    Vec3 seen = matrix.Inverse() * center;
    for (int axis = 0; axis < 2; ++axis) seen[axis] = std::round(seen[axis] / step) * step;
    Mat4 placement = matrix;
    placement.SetPosition(matrix * seen);
    cascade.SetMatrix(placement);
    cascade.SetArea(area.x, area.y);
    cascade.Sync();
}

std::shared_ptr<DirectionalLight> CreateDirectionalLight(const std::shared_ptr<World>& world) {
    auto light = std::make_shared<DirectionalLight>();
    light->JoinWorld(world);
    if (world) world->directionalLights.Add(light);
    return light;
}

} // namespace BrelkEngine
