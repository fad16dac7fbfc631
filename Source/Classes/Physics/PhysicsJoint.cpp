#include "Classes/Physics/PhysicsJoint.h"

#include "Classes/Physics/PhysicsNode.h"
#include "Classes/Physics/PhysicsWorld.h"
#include "Classes/Physics/Simulation.h"

namespace BrelkEngine::Physics {
namespace {

/// Of a new kinematic joint, in newtons and newton metres.
constexpr float KINEMATIC_STRENGTH = 1000;

/// Holds whatever can be simulated, and leaves room to calculate with it.
constexpr float STIFFEST_SPRING = 1e20f;

} // namespace

PhysicsJoint::PhysicsJoint(JointKind kind, const Vec3& pivot, const Vec3& axis, std::weak_ptr<Joint> owner)
    : owner(std::move(owner)) {
    settings.kind = kind;
    settings.pivot = pivot;
    settings.axis = axis;
    if (kind == JointKind::Hinge) settings.motorSpeed = Degrees(1.0f);
    if (kind == JointKind::Ball) settings.limits = Vec2(0, FREE_TWIST);
}

PhysicsJoint::~PhysicsJoint() {
    Release();
}

void PhysicsJoint::Build(const std::shared_ptr<PhysicsNode>& parentNode,
                         const std::shared_ptr<PhysicsNode>& childNode) {
    if (constraint || !childNode || !childNode->GetBody() || parentNode == childNode) return;
    PhysicsWorld& world = *childNode->GetWorld();
    const bool hasParent = parentNode && parentNode->GetBody();

    if (settings.kind == JointKind::Kinematic && !origin) {
        settings.targetPosition = childNode->GetMatrix().GetPosition();
        settings.targetRotation = childNode->GetMatrix().GetQuaternion();
        settings.maxForce = settings.maxTorque = KINEMATIC_STRENGTH;
    }

    const Mat4 parentPose = hasParent ? parentNode->GetMatrix() : Mat4(), childPose = childNode->GetMatrix();
    const auto placeChild = [&](const Mat4& pose) {
        childNode->SetMatrix(Mat4(pose.GetPosition(), pose.GetQuaternion(), childNode->GetScale()));
    };
    if (origin) {
        const Mat4 move = parentPose * origin->parent.Inverse();
        settings.pivot = move * settings.pivot;
        settings.axis = move.TransformVector(settings.axis);
        origin = {parentPose, move * origin->child};
        placeChild(origin->child);
    } else {
        origin = {parentPose, childPose};
    }
    constraint = world.GetSimulation().CreateConstraint(settings, hasParent ? parentNode->GetBody() : nullptr,
                                                        *childNode->GetBody());
    if (childNode->GetMatrix() != childPose) placeChild(childPose);
    if (!constraint) return;
    if (settings.kind == JointKind::Kinematic) {
        settings.targetAngle = constraint->GetPose(); // the body may have made whole turns
        constraint->SettingsChanged();
    }

    parent = hasParent ? parentNode.get() : nullptr;
    child = childNode.get();
    for (PhysicsNode* node : {parent, child})
        if (node) node->joints.push_back(this);
    Wake();
}

void PhysicsJoint::Release() {
    Wake();
    constraint.reset();
    for (PhysicsNode* node : {parent, child})
        if (node) std::erase(node->joints, this);
    parent = child = nullptr;
}

void PhysicsJoint::Wake() {
    for (PhysicsNode* node : {parent, child})
        if (node) node->Wake();
}

template <class T>
void PhysicsJoint::Change(T& setting, const T& value) {
    if (value == setting || value != value) return; // the latter refuses NaN
    setting = value;
    if (constraint) constraint->SettingsChanged();
    Wake();
}

void PhysicsJoint::SetLimits(float lower, float upper) {
    Change(settings.limits, Vec2(lower, upper));
}

void PhysicsJoint::SetMotorSpeed(float speed) {
    Change(settings.motorSpeed, speed);
}

void PhysicsJoint::SetMaxForce(float force) {
    Change(settings.maxForce, Max(force, 0.0f));
}

void PhysicsJoint::SetMaxTorque(float torque) {
    Change(settings.maxTorque, Max(torque, 0.0f));
}

void PhysicsJoint::SetPose(float target) {
    Change(settings.poseTarget, settings.ClampPose(target));
}

void PhysicsJoint::SetFriction(float friction) {
    Change(settings.friction, friction);
}

void PhysicsJoint::SetSpring(float spring, float damper) {
    Change(settings.spring, Min(spring, STIFFEST_SPRING));
    Change(settings.damper, Clamp(damper, 0.0f, STIFFEST_SPRING));
}

void PhysicsJoint::SetStiffness(float stiffness) {
    Change(settings.stiffness, Clamp(stiffness, 0.0f, 1.0f));
}

void PhysicsJoint::SetTargetPosition(const Vec3& position) {
    Change(settings.targetPosition, position);
}

void PhysicsJoint::SetTargetRotation(const Quat& rotation) {
    constexpr float TURN = 360;
    const float way = rotation.ToEuler().z - settings.targetAngle;
    SetTargetAngle(settings.targetAngle + way - TURN * std::round(way / TURN));
    Change(settings.targetRotation, rotation.Normalize());
}

void PhysicsJoint::SetTargetAngle(float roll) {
    Change(settings.targetAngle, roll);
}

float PhysicsJoint::GetPose() const {
    return constraint ? constraint->GetPose() : 0;
}

} // namespace BrelkEngine::Physics
