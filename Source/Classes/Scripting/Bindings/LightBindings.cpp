#include "Classes/Scene/DirectionalLight.h"
#include "Classes/Scene/World.h"
#include "Classes/Scripting/Binding.h"

namespace BrelkEngine::Lua {

void BindLight() {
    Class<Light, Entity>("LightClass")
        .Method("SetRange", Overload<float, float>(&Light::SetRange))
        .Method("SetRange", Overload<float>(&Light::SetRange))
        .Method("SetShadowMapSize", &Light::SetShadowMapSize);

    Function("CreateDirectionalLight", [](const std::shared_ptr<World>& world) -> std::shared_ptr<Light> {
        return CreateDirectionalLight(world);
    });
    Function("Light", [](const Reference& entity) { return ToObject<Light>(entity); });
}

} // namespace BrelkEngine::Lua
