#pragma once

#include "Classes/Core/WeakList.h"
#include "Classes/Math/Mat4.h"
#include "Classes/Physics/BodySettings.h"
#include "Classes/Physics/CollisionResponses.h"
#include "Classes/Scene/EntityTypes.h"

#include <cstdint>
#include <memory>

namespace BrelkEngine {

class Collider;
class Joint;

namespace Physics {
class PhysicsNode;
}

/// Where the game sees the body of an entity with that matrix. The body itself is a step further by then, so what the
/// game says of a point on it in world space reaches it in its own.
inline Mat4 GetBodyPlace(const Mat4& matrix) {
    return Mat4(matrix.GetPosition(), matrix.GetQuaternion());
}

/// What an entity keeps for its body, whether or not it has one.
struct EntityPhysics {
    PhysicsMode mode = PHYSICS_DISABLED;
    Physics::BodySettings settings{.collisionType = COLLISION_PROP};
    std::shared_ptr<Collider> collider;
    bool lacksCollider = false; ///< The scene file that the entity came from has one that could not be read.
    Vec3 velocity;              ///< Global, as is `omega`.
    Vec3 omega;
    WeakList<Joint> joints;
    std::weak_ptr<Physics::PhysicsNode> carrier; ///< The next body with a mass above the entity.

    bool collisionCallback = false;
    bool airborne = false;
    bool crouched = false;
    bool flag = true; ///< This and `value` are the game's own.
    int value = 1;

    bool awaitsBody = false;    ///< Its body is built once all settings are known.
    bool followsBody = false;   ///< The matrix that it is getting comes from the body.
    bool hasMoved = false;      ///< The game has put it somewhere, not just turned it, since its body last heard of it.
    Mat4 bodyShape;             ///< What turns and moves with the body: the entity's matrix as seen from there.
    uint64_t positionStamp = 0; ///< Earlier steps no longer move the entity.
    uint64_t rotationStamp = 0; ///< Earlier steps no longer turn it.
};

} // namespace BrelkEngine
