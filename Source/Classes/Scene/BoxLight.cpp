#include "Classes/Scene/BoxLight.h"

namespace BrelkEngine {

BoxLight::BoxLight() : Light({.kind = LIGHT_BOX, .range = {0, 10}, .shape = {10, 10}}, 1024) {}

std::shared_ptr<BoxLight> CreateBoxLight(const std::shared_ptr<World>& world) {
    auto light = std::make_shared<BoxLight>();
    light->JoinWorld(world);
    return light;
}

} // namespace BrelkEngine
