#pragma once

#include "Classes/Physics/Simulation.h"

#include <box2d/box2d.h>

namespace BrelkEngine::Physics {

/// A Box2D body. Its angle is the entity's roll: both turn +X towards +Y.
class Body2D : public Body {
public:
    Body2D(b2World& world, PhysicsNode& node);
    ~Body2D() override;

    /// Null for the ground.
    static PhysicsNode* NodeOf(b2Body& body) { return reinterpret_cast<PhysicsNode*>(body.GetUserData().pointer); }

    /// Not for the ground.
    static Body2D& Of(b2Body& body);

    void SettingsChanged() override;
    void ShapeChanged() override;
    void MatrixChanged() override;

    void AddForce(const Vec3& force) override;
    void AddTorque(const Vec3& torque) override;
    void AddPointForce(const Vec3& force, const Vec3& point) override;
    void SetVelocity(const Vec3& velocity) override;
    void SetOmega(const Vec3& omega) override;
    Vec3 GetVelocity() const override;
    Vec3 GetOmega() const override;
    Vec3 GetPointVelocity(const Vec3& point) const override;
    void Wake() override { body->SetAwake(true); }

    b2Body& GetBody() const { return *body; }

    /// Where the body was at the end of the last step.
    const b2Transform& GetLastPose() const { return lastPose; }
    void NotePose() { lastPose = body->GetTransform(); }

    /// Where it will be after so long, if nothing gets in its way.
    b2Transform PredictPose(float seconds) const;

private:
    void ApplyMass();

    PhysicsNode& node;
    b2Body* body; ///< Belongs to its Box2D world.
    b2Transform lastPose;
};

} // namespace BrelkEngine::Physics
