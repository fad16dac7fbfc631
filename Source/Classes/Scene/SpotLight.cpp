#include "Classes/Scene/SpotLight.h"

#include "Classes/Scene/EntitySettings.h"

namespace BrelkEngine {

SpotLight::SpotLight() : Light({.kind = LIGHT_SPOT, .range = {0.1f, 10}}, 512) {}

bool SpotLight::IntersectsPoint(const Vec3& point, float margin) const {
    const Vec3 local = GetDescriptor().GetSpace(matrix).Inverse() * point;
    if (local.z < -margin || local.z > GetRange().y + margin) return false;

    // The margin is measured at right angles to the side of the cone.
    const float slope = GetDescriptor().GetConeSlope();
    return local.xy().Length() <= slope * local.z + margin * std::hypot(1.0f, slope);
}

const EntitySettings& SpotLight::GetSettings() const {
    using namespace Core;
    static const EntitySettings settings(*CreateSpotLight(nullptr), "spotLight", ListSettings(),
                                         std::vector<Setting<SpotLight>>{{"coneAngles", &SpotLight::GetConeAngles,
                                                                          [](SpotLight& light, const Vec2& value) {
                                                                              light.SetConeAngles(value.x, value.y);
                                                                          },
                                                                          SETTING_ALWAYS_SAVED | SETTING_COPIED}});
    return settings;
}

std::shared_ptr<SpotLight> CreateSpotLight(const std::shared_ptr<World>& world) {
    auto light = std::make_shared<SpotLight>();
    light->JoinWorld(world);
    return light;
}

} // namespace BrelkEngine
