#pragma once

#include "Classes/Physics/Simulation.h"

#include <box2d/box2d.h>

namespace BrelkEngine::Physics {

/// A Box2D hinge, slider or rope, and the motor joint that drives it. A kinematic joint is the motor alone.
class Constraint2D : public Constraint {
public:
    Constraint2D(const JointSettings& settings, b2Body& parent, b2Body& child);
    ~Constraint2D() override;

    void SettingsChanged() override;
    float GetPose() const override;

private:
    b2Joint* CreateJoint();
    b2Joint* BuildHinge(const b2Vec2& anchor);
    b2Joint* BuildSlider(const b2Vec2& anchor);
    b2Joint* BuildRope(const b2Vec2& anchor);
    void ApplyLimits();
    void EnableMotor(bool on);
    void ApplyMotor();

    const JointSettings& settings;
    b2Body& parent;
    b2Body& child;
    b2World& world;

    // They belong to the Box2D world.
    b2Joint* joint = nullptr;
    b2MotorJoint* motor = nullptr;
};

} // namespace BrelkEngine::Physics
