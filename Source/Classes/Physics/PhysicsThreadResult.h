#pragma once

#include "Classes/Core/Object.h"
#include "Classes/Core/Statistics.h"
#include "Classes/Math/Mat4.h"

#include <cstdint>
#include <vector>

namespace BrelkEngine {

class Entity;
class Joint;

namespace Physics {

/// The state of a body that moved.
struct PhysicsBodyDescription {
    std::weak_ptr<Entity> entity;
    Mat4 matrix; ///< Global, without scale.
    Vec3 velocity;
    Vec3 omega;
    bool airborne = false;
    bool crouched = false;
};

struct PhysicsJointDescription {
    std::weak_ptr<Joint> joint;
    float pose = 0;
};

struct PhysicsContact {
    std::weak_ptr<Entity> entityA;
    std::weak_ptr<Entity> entityB;
    Vec3 position;
    Vec3 normal;
    float speed = 0;  ///< Of the approach, along the normal.
    int subIndex = 0; ///< The attribute of the triangle that was touched, or 0.
};

/// What one step did. The physics thread never locks the references; the main thread drops those that have expired.
class PhysicsThreadResult : public Object {
public:
    std::vector<PhysicsBodyDescription> bodies;
    std::vector<PhysicsJointDescription> joints;
    std::vector<PhysicsContact> contacts;
    PhysicsStats stats;
    uint64_t step = 0;
};

} // namespace Physics
} // namespace BrelkEngine
