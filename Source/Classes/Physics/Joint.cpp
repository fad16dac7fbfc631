#include "Classes/Physics/Joint.h"

#include "Classes/Core/Report.h"
#include "Classes/Physics/PhysicsJoint.h"
#include "Classes/Physics/PhysicsThreadManager.h"
#include "Classes/Scene/Entity.h"
#include "Classes/Scene/EntityPhysics.h"
#include "Classes/Scene/World.h"

namespace BrelkEngine {

using Physics::JointKind;
using Physics::PhysicsJoint;

namespace {

/// Says so when not. The solver would hold the bodies where they are, and all that they touch.
bool IsUsable(bool condition, const char* what) {
    if (!condition) Print(String("Error: ") + what + " of a joint must be finite.");
    return condition;
}

} // namespace

template <class Method, class... Arguments>
void Joint::PostToMirror(Method method, Arguments... arguments) {
    if (const auto home = child ? child->GetWorld() : nullptr)
        home->GetPhysicsThread()->Post(method, mirror, std::move(arguments)...);
}

std::shared_ptr<Joint> Joint::Create(JointKind kind, const Vec3& pivot, const Vec3& axis,
                                     std::shared_ptr<Entity> parent, std::shared_ptr<Entity> child) {
    if (!child || child->GetMass() == 0) {
        Print("Error: A joint needs a child entity with a mass.");
        return nullptr;
    }
    const bool isPlaced = kind == JointKind::Kinematic || std::isfinite(pivot.LengthSquared() + axis.LengthSquared());
    if (!IsUsable(isPlaced, "The pivot and the axis")) return nullptr;
    Assert(!parent || !parent->body || parent->GetWorld() == child->GetWorld(),
           "A joint cannot connect entities of different worlds.");

    auto joint = std::make_shared<Joint>();
    for (const auto& entity : {parent, child}) {
        if (!entity) continue;
        entity->physics.joints.Add(joint);
        entity->FlushPhysicsMatrix();
    }
    if (kind == JointKind::Ball) joint->limits = Vec2(0, Physics::FREE_TWIST);
    joint->parent = parent;
    joint->child = child;
    joint->parentHadBody = parent && parent->body;
    joint->mirror = std::make_shared<PhysicsJoint>(kind, pivot, axis, joint);
    if (kind != JointKind::Kinematic)
        joint->mirror->SetOrigin(joint->parentHadBody ? GetBodyPlace(parent->matrix) : Mat4(),
                                 GetBodyPlace(child->matrix));
    joint->Reconnect();
    return joint;
}

void Joint::Reconnect() {
    if (!mirror || !child->body || (parentHadBody && !parent->body)) return;
    PostToMirror(&PhysicsJoint::Build, parent ? parent->body : nullptr, child->body);
}

Joint::~Joint() {
    Break();
}

void Joint::Break() {
    // The command takes the last reference along, so that the mirror ends on the physics thread.
    if (const auto home = child ? child->GetWorld() : nullptr)
        home->GetPhysicsThread()->Post(&PhysicsJoint::Release, std::move(mirror));
    mirror.reset();
    parent.reset();
    child.reset();
}

void Joint::SetTarget(const Vec3& position, const Quat& rotation) {
    if (IsUsable(std::isfinite(position.LengthSquared()), "The target"))
        PostToMirror(&PhysicsJoint::SetTargetPosition, position);
    PostToMirror(&PhysicsJoint::SetTargetRotation, rotation);
}

void Joint::SetPose(float value) {
    if (!IsUsable(!std::isnan(value), "The pose")) return;
    // Posted even when it equals the measured pose, since the motor may be on its way elsewhere.
    pose = limits != Vec2() ? Clamp(value, limits.x, limits.y) : value;
    PostToMirror(&PhysicsJoint::SetPose, pose);
}

void Joint::SetLimits(float lower, float upper) {
    if (Vec2(lower, upper) == limits) return;
    // An infinite limit leaves that side open, and a ball joint may have both.
    const bool isRange = lower < INFINITY || upper < INFINITY || (mirror && mirror->GetKind() == JointKind::Ball);
    if (!IsUsable(lower <= INFINITY && upper > -INFINITY && isRange, "The limits")) return;
    limits = Vec2(lower, upper);
    PostToMirror(&PhysicsJoint::SetLimits, lower, upper);
    if (limits != Vec2() && (pose < lower || pose > upper)) SetPose(pose);
}

void Joint::SetMotorSpeed(float speed) {
    PostToMirror(&PhysicsJoint::SetMotorSpeed, speed);
}

void Joint::SetMaxForce(float force) {
    PostToMirror(&PhysicsJoint::SetMaxForce, force);
}

void Joint::SetMaxTorque(float torque) {
    PostToMirror(&PhysicsJoint::SetMaxTorque, torque);
}

void Joint::SetFriction(float friction) {
    PostToMirror(&PhysicsJoint::SetFriction, friction);
}

void Joint::SetSpring(float /*relaxation*/, float spring, float damper) {
    if (!IsUsable(!std::isnan(spring), "The spring")) return;
    PostToMirror(&PhysicsJoint::SetSpring, spring, damper);
}

std::shared_ptr<Joint> CreateBallJoint(const Vec3& pivot, std::shared_ptr<Entity> parent,
                                       std::shared_ptr<Entity> child) {
    return Joint::Create(JointKind::Ball, pivot, {}, std::move(parent), std::move(child));
}

std::shared_ptr<Joint> CreateBallJoint(float x, float y, float z, std::shared_ptr<Entity> parent,
                                       std::shared_ptr<Entity> child) {
    return CreateBallJoint(Vec3(x, y, z), std::move(parent), std::move(child));
}

std::shared_ptr<Joint> CreateHingeJoint(const Vec3& pivot, const Vec3& pin, std::shared_ptr<Entity> parent,
                                        std::shared_ptr<Entity> child) {
    return Joint::Create(JointKind::Hinge, pivot, pin, std::move(parent), std::move(child));
}

std::shared_ptr<Joint> CreateHingeJoint(float x, float y, float z, float px, float py, float pz,
                                        std::shared_ptr<Entity> parent, std::shared_ptr<Entity> child) {
    return CreateHingeJoint(Vec3(x, y, z), Vec3(px, py, pz), std::move(parent), std::move(child));
}

std::shared_ptr<Joint> CreateSliderJoint(const Vec3& pivot, const Vec3& axis, std::shared_ptr<Entity> parent,
                                         std::shared_ptr<Entity> child) {
    return Joint::Create(JointKind::Slider, pivot, axis, std::move(parent), std::move(child));
}

std::shared_ptr<Joint> CreateSliderJoint(float x, float y, float z, float px, float py, float pz,
                                         std::shared_ptr<Entity> parent, std::shared_ptr<Entity> child) {
    return CreateSliderJoint(Vec3(x, y, z), Vec3(px, py, pz), std::move(parent), std::move(child));
}

std::shared_ptr<Joint> CreatePlaneJoint(const Vec3& pivot, const Vec3& normal, std::shared_ptr<Entity> parent,
                                        std::shared_ptr<Entity> child) {
    return Joint::Create(JointKind::Plane, pivot, normal, std::move(parent), std::move(child));
}

std::shared_ptr<Joint> CreatePlaneJoint(float x, float y, float z, float nx, float ny, float nz,
                                        std::shared_ptr<Entity> parent, std::shared_ptr<Entity> child) {
    return CreatePlaneJoint(Vec3(x, y, z), Vec3(nx, ny, nz), std::move(parent), std::move(child));
}

std::shared_ptr<Joint> CreatePlaneJoint(const dVec3& pivot, const dVec3& normal, std::shared_ptr<Entity> parent,
                                        std::shared_ptr<Entity> child) {
    return CreatePlaneJoint(Vec3(pivot), Vec3(normal), std::move(parent), std::move(child));
}

std::shared_ptr<Joint> CreateKinematicJoint(const Vec3& point, std::shared_ptr<Entity> child) {
    return Joint::Create(JointKind::Kinematic, point, {}, nullptr, std::move(child));
}

std::shared_ptr<Joint> CreateKinematicJoint(float x, float y, float z, std::shared_ptr<Entity> child) {
    return CreateKinematicJoint(Vec3(x, y, z), std::move(child));
}

} // namespace BrelkEngine
