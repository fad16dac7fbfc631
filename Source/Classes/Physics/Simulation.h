#pragma once

#include "Classes/Physics/ShapeQueries.h"

#include <memory>

// What the mirrors need of a solver. Solver3D/ and Solver2D/ implement it; only their files see the libraries.

namespace BrelkEngine::Physics {

class PhysicsNode;
class PhysicsWorld;
struct JointSettings;
struct StepSettings;

/// The solver's half of a PhysicsNode, in the node's units. It reads the node, which says when something has changed.
class Body {
public:
    virtual ~Body() = default;

    virtual void SettingsChanged() = 0;
    virtual void ShapeChanged() = 0;
    virtual void MatrixChanged() = 0;

    virtual void AddForce(const Vec3& force) = 0;
    virtual void AddTorque(const Vec3& torque) = 0;
    virtual void AddPointForce(const Vec3& force, const Vec3& point) = 0;
    virtual void SetVelocity(const Vec3& velocity) = 0;
    virtual void SetOmega(const Vec3& omega) = 0;
    virtual Vec3 GetVelocity() const = 0;
    virtual Vec3 GetOmega() const = 0;
    virtual Vec3 GetPointVelocity(const Vec3& point) const = 0;
    virtual void Wake() = 0;

    // For players, which only a 3-D world has.

    /// Of the node's origin, as others have pushed the body.
    virtual Vec3 GetPosition() const { return {}; }

    /// Whether they may also push it up and down.
    virtual void AllowLifting(bool) {}

    /// Takes a load along that this point of the body is faster than, by `lead`. Gives the share of it that the load
    /// gains. The body loses that momentum at once, so that the next load meets it as slow as it then is.
    virtual float TakeAlong(float /*loadMass*/, const Vec3& /*point*/, const Vec3& /*lead*/) { return 0; }
};

/// A body as players meet it.
struct SolidBody {
    PhysicsNode& node;
    MovingShape shape; ///< Where it is now.
};

/// The solver's half of a PhysicsJoint. It must go before its bodies do.
class Constraint {
public:
    virtual ~Constraint() = default;

    virtual void SettingsChanged() {}
    virtual float GetPose() const = 0;
};

struct RayHit2D {
    float fraction;
    Vec2 normal;
};

/// A point that a moving body has run into.
struct Impact2D {
    Vec2 position; ///< Where the body takes the point until the end of the coming step.
    Vec2 normal;
    Vec2 velocity; ///< The body's.
};

/// The solver's half of a PhysicsWorld. It must outlive its bodies.
class Simulation {
public:
    virtual ~Simulation() = default;

    virtual std::unique_ptr<Body> CreateBody(PhysicsNode& node) = 0;

    /// Null for a kind that this solver lacks. `settings` must outlive the result; `parent` may be null.
    virtual std::unique_ptr<Constraint> CreateConstraint(const JointSettings& settings, Body* parent, Body& child) = 0;

    /// The world's gravity or its collision responses.
    virtual void SettingsChanged() = 0;

    /// Reports contacts to the world and new poses to the nodes.
    virtual void Step(const StepSettings& step) = 0;

    virtual int GetThreadCount() const { return 1; }

    /// No step will follow, and every body is about to go: the solver may drop what makes that slow.
    virtual void PrepareToEnd() {}

    /// The bodies whose bounds meet the area. For players, which only a 3-D world has.
    virtual std::vector<SolidBody> FindSolids(const Aabb&) { return {}; }

    // For particles, which only a 2-D world has.

    /// The first shape that the segment enters.
    virtual std::optional<RayHit2D> CastRay(const Vec2&, const Vec2&) const { return {}; }

    /// Between the end of the last step and that of the coming one, which is `seconds` long.
    virtual std::optional<Impact2D> FindImpact(const Vec2&, float /*seconds*/) const { return {}; }
};

std::unique_ptr<Simulation> CreateSimulation2D(PhysicsWorld& world);
std::unique_ptr<Simulation> CreateSimulation3D(PhysicsWorld& world);

} // namespace BrelkEngine::Physics
