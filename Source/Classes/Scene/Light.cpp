#include "Classes/Scene/Light.h"

#include "Classes/Core/Report.h"
#include "Classes/Core/ThreadManager.h"
#include "Classes/Math/Transform.h"
#include "Classes/Rendering/RenderLight.h"
#include "Classes/Scene/BoxLight.h"
#include "Classes/Scene/DirectionalLight.h"
#include "Classes/Scene/EntitySettings.h"
#include "Classes/Scene/PointLight.h"
#include "Classes/Scene/Probe.h"
#include "Classes/Scene/SpotLight.h"

namespace BrelkEngine {

using Render::RenderLight;

namespace {

constexpr int MAX_SHADOW_MAP_SIZE = 16384;
constexpr int MIN_SHADOW_QUALITY = 1, MAX_SHADOW_QUALITY = 4;
constexpr float NEAR_RANGE_FRACTION = 0.01f;

bool IsShadowMapSize(int size) {
    return size >= 1 && size <= MAX_SHADOW_MAP_SIZE && std::has_single_bit(unsigned(size));
}

} // namespace

Light::Light(const Core::LightDescriptor& descriptor, int shadowMapSize)
    : descriptor(descriptor), shadowMapSize(shadowMapSize) {
    renderNode = std::make_shared<RenderLight>(descriptor, shadowMapSize);
    shadows = true;
    SetCollisionType(COLLISION_NONE);
    rendersItself = true;
    renderableCount = 1;
    lightCount = 1;
    bounds = recursiveBounds = localBounds = descriptor.GetLocalBounds();
}

std::shared_ptr<RenderLight> Light::GetRenderLight() const {
    return std::static_pointer_cast<RenderLight>(renderNode);
}

void Light::SetDescriptor(const Core::LightDescriptor& value) {
    if (value == descriptor) return;
    descriptor = value;
    Post(&RenderLight::SetDescriptor, GetRenderLight(), descriptor);
    UpdateBounds(BOUNDS_ALL);
    UpdateOctree();
    InvalidateShadows();
}

void Light::SetRange(float nearRange, float farRange) {
    if (GetKind() == LIGHT_DIRECTIONAL) return;
    auto changed = descriptor;
    changed.range = {nearRange, farRange};
    SetDescriptor(changed);
}

void Light::SetRange(float range) {
    if (GetKind() == LIGHT_SPOT || GetKind() == LIGHT_POINT) SetRange(NEAR_RANGE_FRACTION * range, range);
    if (GetKind() == LIGHT_BOX) SetRange(0, range);
}

void Light::SetShape(const Vec2& shape) {
    auto changed = descriptor;
    changed.shape = shape;
    SetDescriptor(changed);
}

void Light::SetShadowBias(float constant, float slope) {
    auto changed = descriptor;
    changed.depthBias = {constant, slope};
    SetDescriptor(changed);
}

void Light::SetShadowQuality(int level) {
    auto changed = descriptor;
    changed.shadowQuality = Clamp(level, MIN_SHADOW_QUALITY, MAX_SHADOW_QUALITY);
    SetDescriptor(changed);
}

void Light::SetRenderMode(int mode) {
    auto changed = descriptor;
    changed.renderMode = mode;
    SetDescriptor(changed);
}

void Light::SetProjectionMode(CameraProjectionMode mode) {
    auto changed = descriptor;
    changed.projectionMode = mode;
    SetDescriptor(changed);
}

void Light::SetShadowMapSize(int size) {
    if (size == shadowMapSize) return;
    if (!IsShadowMapSize(size)) RuntimeError("Shadow map size " + std::to_string(size) + " not allowed.");
    shadowMapSize = size;
    Post(&RenderLight::SetShadowMapSize, GetRenderLight(), size);
}

void Light::SetShadows(bool value) {
    if (std::exchange(shadows, value) != value) Post(&RenderLight::SetShadows, GetRenderLight(), value);
}

void Light::SetRenderMask(unsigned mask) {
    if (mask != GetRenderMask()) InvalidateShadows();
    Entity::SetRenderMask(mask);
}

void Light::InvalidateShadows() {
    if (shadows) Post(&RenderLight::InvalidateShadows, GetRenderLight());
}

void Light::UpdateBounds(int flags) {
    Entity::UpdateBounds(flags & ~BOUNDS_RECURSIVE);
    if ((flags & BOUNDS_GLOBAL) && localBounds.radius > 0)
        bounds = TransformAABB(localBounds, descriptor.GetSpace(matrix));
    if (flags & BOUNDS_RECURSIVE) Entity::UpdateBounds(BOUNDS_RECURSIVE);
    if (std::exchange(shadowMatrix, matrix) != matrix) InvalidateShadows();
}

bool Light::IntersectsPoint(const Vec3& point, float margin) const {
    const Vec3 axes = matrix.GetScale();
    const Aabb box(localBounds.min * axes, localBounds.max * axes);
    return box.IntersectsPoint(matrix.Normalize().Inverse() * point, margin);
}

std::vector<Core::Setting<Light>> Light::ListSettings() {
    using namespace Core;
    constexpr int SAVED = SETTING_ALWAYS_SAVED, COPIED = SETTING_COPIED;
    return {
        {"range", &Light::GetRange, [](Light& light, const Vec2& value) { light.SetRange(value.x, value.y); },
         SAVED | COPIED},
        {"shadowMapSize", &Light::GetShadowMapSize,
         [](Light& light, int size) {
             if (IsShadowMapSize(size)) light.SetShadowMapSize(size);
         },
         SAVED | COPIED},
        {"shadowQuality", &Light::GetShadowQuality, &Light::SetShadowQuality, SAVED | COPIED},
        {"shadowBias", &Light::GetShadowBias,
         [](Light& light, const Vec2& value) { light.SetShadowBias(value.x, value.y); }, SAVED | COPIED},
        {"renderMode", &Light::GetRenderMode, &Light::SetRenderMode, COPIED},
        {"projectionMode", [](const Light& light) { return light.descriptor.projectionMode; },
         &Light::SetProjectionMode, COPIED},
        {"extraValue", &Light::GetExtraValue, &Light::SetExtraValue},
    };
}

std::shared_ptr<Entity> Light::Duplicate(const std::shared_ptr<World>& world, CopyMode mode, bool recursive,
                                         bool start) {
    const auto copy = CreateLight(world, GetKind());
    CopyLightState(*copy);
    FinishCopy(copy, mode, recursive, start);
    return copy;
}

std::shared_ptr<Entity> Light::CopyInto(std::shared_ptr<World> world, bool recursive, bool start) {
    return Duplicate(world, CopyMode::Copy, recursive, start);
}

std::shared_ptr<Entity> Light::InstantiateInto(std::shared_ptr<World> world, bool recursive, bool start) {
    return Duplicate(world, CopyMode::Instance, recursive, start);
}

std::shared_ptr<Light> CreateLight(const std::shared_ptr<World>& world, int kind) {
    switch (kind) {
    case LIGHT_PROBE: return CreateProbe(world);
    case LIGHT_SPOT: return CreateSpotLight(world);
    case LIGHT_BOX: return CreateBoxLight(world);
    case LIGHT_POINT: return CreatePointLight(world);
    case LIGHT_DIRECTIONAL: return CreateDirectionalLight(world);
    default: RuntimeError("Invalid light type");
    }
}

} // namespace BrelkEngine
