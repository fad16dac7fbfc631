#include "Classes/Scene/BoxLight.h"

#include "Classes/Scene/EntitySettings.h"

namespace BrelkEngine {

BoxLight::BoxLight() : Light({.kind = LIGHT_BOX, .range = {0, 10}, .shape = {10, 10}}, 1024) {}

const EntitySettings& BoxLight::GetSettings() const {
    using namespace Core;
    static const EntitySettings settings(
        *CreateBoxLight(nullptr), "boxLight", ListSettings(),
        std::vector<Setting<BoxLight>>{{"area", &BoxLight::GetArea,
                                        [](BoxLight& light, const Vec2& value) { light.SetArea(value.x, value.y); },
                                        SETTING_ALWAYS_SAVED | SETTING_COPIED}});
    return settings;
}

std::shared_ptr<BoxLight> CreateBoxLight(const std::shared_ptr<World>& world) {
    auto light = std::make_shared<BoxLight>();
    light->JoinWorld(world);
    return light;
}

} // namespace BrelkEngine
