#include "Classes/Scene/Light.h"
#include "Classes/Scripting/Binding.h"

namespace BrelkEngine::Lua {

void BindLight() {
    Class<Light, Entity>("LightClass")
        .Method("SetRange", Overload<float, float>(&Light::SetRange))
        .Method("SetRange", Overload<float>(&Light::SetRange))
        .Method("SetShadowMapSize", &Light::SetShadowMapSize);

    Function("Light", [](std::shared_ptr<Entity> entity) { return Cast<Light>(entity); });
}

} // namespace BrelkEngine::Lua
