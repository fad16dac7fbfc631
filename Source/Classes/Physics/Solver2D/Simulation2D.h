#pragma once

#include "Classes/Physics/Simulation.h"

#include <box2d/box2d.h>

namespace BrelkEngine::Physics {

/// A Box2D world.
class Simulation2D : public Simulation, private b2ContactListener, private b2ContactFilter {
public:
    explicit Simulation2D(PhysicsWorld& world);

    std::unique_ptr<Body> CreateBody(PhysicsNode& node) override;
    std::unique_ptr<Constraint> CreateConstraint(const JointSettings& settings, Body* parent, Body& child) override;
    void SettingsChanged() override;
    void Step(const StepSettings& step) override;

    std::optional<RayHit2D> CastRay(const Vec2& start, const Vec2& end) const override;
    std::optional<Impact2D> FindImpact(const Vec2& point, float seconds) const override;

private:
    bool ShouldCollide(b2Fixture* a, b2Fixture* b) override;
    void BeginContact(b2Contact* contact) override;
    void PreSolve(b2Contact* contact, const b2Manifold* previous) override;

    int GetResponse(b2Fixture& a, b2Fixture& b) const;
    void Report(b2Contact& contact);

    PhysicsWorld& world;
    b2World dynamics{{0, 0}};
    b2Body* ground; ///< What a joint without a parent holds on to.
};

} // namespace BrelkEngine::Physics
