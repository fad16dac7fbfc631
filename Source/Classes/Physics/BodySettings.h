#pragma once

#include "Classes/Math/Vector.h"

namespace BrelkEngine::Physics {

/// The solvers divide by masses in single precision. 0 and less stand for a body that does not move.
constexpr bool IsUsableMass(float mass) {
    constexpr float LEAST = 1e-12f, MOST = 1e12f;
    return mass <= 0 || (mass >= LEAST && mass <= MOST);
}

/// What an entity and its body on the physics thread both keep.
struct BodySettings {
    float mass = 0;                  ///< Kilograms; 0 holds the body in place.
    float density = 0;               ///< 2-D only. Above 0 it decides the mass.
    Vec2 damping = Vec2(0.1f, 0.1f); ///< Linear and angular, per second.
    float staticFriction = 0.9f;
    float kineticFriction = 0.5f;
    float elasticity = 0.4f;
    int collisionType = 0;
    bool gravityMode = true;
    bool continuousCollision = false;
    bool reportsCollisions = false;
};

} // namespace BrelkEngine::Physics
