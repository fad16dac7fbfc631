#include "Classes/Physics/Solver2D/Constraint2D.h"

#include "Classes/Physics/PhysicsJoint.h"
#include "Classes/Physics/Solver2D/Shape2D.h"

#include <utility>

namespace BrelkEngine::Physics {

Constraint2D::Constraint2D(const JointSettings& settings, b2Body& parent, b2Body& child)
    : settings(settings), parent(parent), child(child), world(*child.GetWorld()), joint(CreateJoint()) {
    SettingsChanged();
}

Constraint2D::~Constraint2D() {
    if (motor) world.DestroyJoint(motor);
    if (joint) world.DestroyJoint(joint);
}

b2Joint* Constraint2D::CreateJoint() {
    const b2Vec2 anchor = ToBox2D(settings.pivot.xy());
    switch (settings.kind) {
    case JointKind::Hinge: return BuildHinge(anchor);
    case JointKind::Slider: return BuildSlider(anchor);
    case JointKind::Rope: return BuildRope(anchor);
    default: return nullptr;
    }
}

b2Joint* Constraint2D::BuildHinge(const b2Vec2& anchor) {
    b2RevoluteJointDef hinge;
    hinge.Initialize(&parent, &child, anchor);
    return world.CreateJoint(&hinge);
}

b2Joint* Constraint2D::BuildSlider(const b2Vec2& anchor) {
    b2PrismaticJointDef slider;
    slider.Initialize(&parent, &child, anchor, {settings.axis.x, settings.axis.y});
    return world.CreateJoint(&slider);
}

b2Joint* Constraint2D::BuildRope(const b2Vec2& anchor) {
    b2DistanceJointDef rope;
    rope.Initialize(&parent, &child, anchor, anchor);
    rope.minLength = 0;
    rope.maxLength = b2Distance(parent.GetPosition(), anchor);
    return world.CreateJoint(&rope);
}

void Constraint2D::SettingsChanged() {
    ApplyLimits();
    ApplyMotor();
}

void Constraint2D::ApplyLimits() {
    const auto apply = [&](auto* limited, float unit) {
        limited->EnableLimit(settings.HasLimits());
        limited->SetLimits(Min(settings.limits.x, settings.limits.y) * unit, settings.limits.y * unit);
    };
    if (settings.kind == JointKind::Hinge) apply(static_cast<b2RevoluteJoint*>(joint), Radians(1.0f));
    if (settings.kind == JointKind::Slider) apply(static_cast<b2PrismaticJoint*>(joint), UNITS_2D);
}

void Constraint2D::EnableMotor(bool on) {
    if (on && !motor) {
        b2MotorJointDef definition;
        definition.Initialize(&parent, &child);
        motor = static_cast<b2MotorJoint*>(world.CreateJoint(&definition));
    } else if (!on && motor) {
        world.DestroyJoint(std::exchange(motor, nullptr));
    }
}

void Constraint2D::ApplyMotor() {
    EnableMotor(settings.kind != JointKind::Rope && (settings.maxForce != 0 || settings.maxTorque != 0));
    if (!motor) return;
    motor->SetMaxForce(settings.kind == JointKind::Hinge ? 0 : settings.maxForce * UNITS_2D);
    motor->SetMaxTorque(settings.kind == JointKind::Slider ? 0 : Radians(settings.maxTorque));
    motor->SetLinearOffset(ToBox2D(settings.targetPosition.xy()));
    motor->SetAngularOffset(Radians(settings.targetAngle));
}

float Constraint2D::GetPose() const {
    return Degrees(child.GetAngle() - parent.GetAngle());
}

} // namespace BrelkEngine::Physics
