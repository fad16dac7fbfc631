#include "Classes/Scene/PointLight.h"

#include "Classes/Scene/EntitySettings.h"

namespace BrelkEngine {

PointLight::PointLight() : Light({.kind = LIGHT_POINT, .range = {0.05f, 5}}, 512) {}

bool PointLight::IntersectsPoint(const Vec3& point, float margin) const {
    return GetDistance(point) < GetRange().y + margin;
}

const EntitySettings& PointLight::GetSettings() const {
    static const EntitySettings settings(*CreatePointLight(nullptr), "pointLight", ListSettings());
    return settings;
}

std::shared_ptr<PointLight> CreatePointLight(const std::shared_ptr<World>& world) {
    auto light = std::make_shared<PointLight>();
    light->JoinWorld(world);
    return light;
}

} // namespace BrelkEngine
