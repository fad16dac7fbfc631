#pragma once

#include "Classes/Physics/Simulation.h"

#include <box2d/box2d.h>

#include <optional>

namespace BrelkEngine::Physics {

/// A Box2D world.
class Simulation2D : public Simulation, private b2ContactListener, private b2ContactFilter {
public:
    struct RayHit {
        float fraction;
        Vec2 normal;
    };

    explicit Simulation2D(PhysicsWorld& world);

    std::unique_ptr<Body> CreateBody(PhysicsNode& node) override;
    std::unique_ptr<Constraint> CreateConstraint(const JointSettings& settings, Body* parent, Body& child) override;
    void SettingsChanged() override;
    void Step(const StepSettings& step) override;

    /// The first fixture that the segment enters.
    std::optional<RayHit> CastRay(const Vec2& start, const Vec2& end) const;

    /// A point that a moving body has run into.
    struct Impact {
        Vec2 position; ///< Where the body takes the point until the end of the coming step.
        Vec2 normal;
        Vec2 velocity; ///< The body's.
    };

    /// Between the end of the last step and that of the coming one, which is `seconds` long.
    std::optional<Impact> FindImpact(const Vec2& point, float seconds) const;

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
