#include "Classes/Scene/Light.h"

#include "Classes/Core/Report.h"
#include "Classes/Core/ThreadManager.h"
#include "Classes/Math/Transform.h"
#include "Classes/Rendering/RenderLight.h"
#include "Classes/Scene/BoxLight.h"
#include "Classes/Scene/DirectionalLight.h"
#include "Classes/Scene/PointLight.h"
#include "Classes/Scene/Probe.h"
#include "Classes/Scene/SpotLight.h"

#include <nlohmann/json.hpp>

namespace BrelkEngine {

using Render::RenderLight;

namespace {

constexpr int MAX_SHADOW_MAP_SIZE = 16384;
constexpr int MIN_SHADOW_QUALITY = 1, MAX_SHADOW_QUALITY = 4;
constexpr float NEAR_RANGE_FRACTION = 0.01f;

const char* GetRecordKey(LightKind kind) {
    switch (kind) {
    case LIGHT_SPOT: return "spotLight";
    case LIGHT_BOX: return "boxLight";
    case LIGHT_DIRECTIONAL: return "directionalLight";
    default: return "pointLight";
    }
}

bool IsShadowMapSize(int size) {
    return size >= 1 && size <= MAX_SHADOW_MAP_SIZE && std::has_single_bit(unsigned(size));
}

std::optional<Vec2> ReadPair(const Json& record, const char* key) {
    const auto pair = record.find(key);
    if (pair == record.end() || !pair->is_array() || pair->size() != 2) return std::nullopt;
    if (!(*pair)[0].is_number() || !(*pair)[1].is_number()) return std::nullopt;
    return Vec2((*pair)[0].get<float>(), (*pair)[1].get<float>());
}

} // namespace

Light::Light(const Core::LightDescriptor& descriptor, int shadowMapSize)
    : descriptor(descriptor), shadowMapSize(shadowMapSize) {
    renderNode = std::make_shared<RenderLight>(descriptor, shadowMapSize);
    shadows = true;
    collisionType = COLLISION_NONE;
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

void Light::SaveRecord(Json& entity) const {
    Json& record = entity[GetRecordKey(GetKind())];
    record["range"] = {descriptor.range.x, descriptor.range.y};
    if (GetKind() == LIGHT_SPOT) record["coneAngles"] = {descriptor.shape.x, descriptor.shape.y};
    if (GetKind() == LIGHT_BOX) record["area"] = {descriptor.shape.x, descriptor.shape.y};
    if (GetKind() == LIGHT_PROBE) record["probe"] = descriptor.faceValues;
    record["shadowMapSize"] = shadowMapSize;
    record["shadowQuality"] = descriptor.shadowQuality;
    record["shadowBias"] = {descriptor.depthBias.x, descriptor.depthBias.y};
}

bool Light::LoadRecord(const Json& entity) {
    const auto record = entity.find(GetRecordKey(GetKind()));
    if (record == entity.end() || !record->is_object()) return false;
    if (const auto range = ReadPair(*record, "range")) SetRange(range->x, range->y);
    if (const auto angles = ReadPair(*record, "coneAngles"); angles && GetKind() == LIGHT_SPOT)
        As<SpotLight>()->SetConeAngles(angles->x, angles->y);
    if (const auto area = ReadPair(*record, "area"); area && GetKind() == LIGHT_BOX) SetShape(*area);
    if (const auto fades = JsonToFloats(Member(*record, "probe")); GetKind() == LIGHT_PROBE)
        for (int face = 0; face < std::ssize(fades); ++face) As<Probe>()->SetFaceValue(fades[face], face);

    if (const int size = ValueOr(Member(*record, "shadowMapSize"), 0); IsShadowMapSize(size)) SetShadowMapSize(size);
    SetShadowQuality(ValueOr(Member(*record, "shadowQuality"), descriptor.shadowQuality));
    if (const auto bias = ReadPair(*record, "shadowBias")) SetShadowBias(bias->x, bias->y);
    return true;
}

bool Light::Save(Json& record, const std::shared_ptr<Stream>& side, Scene& scene, int flags) {
    SaveRecord(record);
    return Entity::Save(record, side, scene, flags);
}

bool Light::Load(const Json& record, const std::shared_ptr<Stream>& side, Scene& scene, int flags) {
    return LoadRecord(record) && Entity::Load(record, side, scene, flags);
}

void Light::CopyLightState(Light& target) const {
    target.SetDescriptor(descriptor);
    target.SetShadowMapSize(shadowMapSize);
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
