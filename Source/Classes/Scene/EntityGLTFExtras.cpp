#include "Classes/Scene/Entity.h"

#include <nlohmann/json.hpp>

namespace BrelkEngine {

void Entity::LoadGLTFExtras(const Json& settings) {
    const auto apply = [&](const char* key, auto hasType, auto set) {
        if (const Json& value = Member(settings, key); (value.*hasType)()) set(value);
    };
    constexpr auto INTEGER = &Json::is_number_unsigned, FLOAT = &Json::is_number_float, FLAG = &Json::is_boolean;
    apply("physicsMode", INTEGER, [&](const Json& value) { SetPhysicsMode(PhysicsMode(ValueOr(value, 0))); });
    apply("mass", FLOAT, [&](float value) { SetMass(value); });
    apply("collisionType", INTEGER, [&](const Json& value) { SetCollisionType(ValueOr(value, 0)); });
    apply("elasticity", FLOAT, [&](float value) { SetElasticity(value); });
    apply("pickMode", INTEGER, [&](const Json& value) { SetPickMode(PickMode(ValueOr(value, 0))); });
    apply("navigationObstacle", FLAG, [&](bool value) { SetNavigationMode(value); });
    apply("gravity", FLAG, [&](bool value) { SetGravityMode(value); });
    apply("shadows", FLAG, [&](bool value) { SetShadows(value); });
    apply("hidden", FLAG, [&](bool value) { SetHidden(value); });

    const auto number = [&](const char* key, float fallback) { return ValueOr(Member(settings, key), fallback); };
    SetDamping(number("linearDamping", GetDamping().x), number("angularDamping", GetDamping().y));
    SetFriction(number("kineticFriction", GetFriction().y), number("staticFriction", GetFriction().x));
    if (const auto c = JsonToFloats(Member(settings, "color")); c.size() == 4) SetColor(c[0], c[1], c[2], c[3]);
}

} // namespace BrelkEngine
