#pragma once

#include "Classes/Core/Object.h"
#include "Classes/Math/Mat4.h"
#include "Classes/Physics/BodySettings.h"

#include <vector>

namespace BrelkEngine {

class Entity;

namespace Physics {

class Body;
class PhysicsJoint;
class PhysicsShape;
class PhysicsWorld;
struct PhysicsBodyDescription;

/// The mirror of an entity's body. It is made on the main thread and from then on belongs to the physics thread, which
/// must also be the one to run DestroyBody(). Settings are kept for a body that is built later; motion is not.
///
/// Vectors are global. Angular velocities are radians per second in a 3-D world and degrees per second in a 2-D one.
class PhysicsNode : public Object {
public:
    explicit PhysicsNode(std::shared_ptr<PhysicsWorld> world, std::weak_ptr<Entity> entity = {},
                         const BodySettings& settings = {}, const Mat4& matrix = {});
    ~PhysicsNode() override;

    /// Does nothing without a world, or when the body exists.
    virtual void Build();

    /// Also ends the node's joints, and leaves the world for good.
    void DestroyBody();

    /// Null collides with nothing. Builds the body if need be.
    virtual void SetShape(std::shared_ptr<PhysicsShape> value);

    /// Places the body, and gives its shape the matrix's scale.
    virtual void SetMatrix(const Mat4& value);

    /// The same, but the body stays where the simulation has taken it.
    void SetOrientation(Mat4 value);

    /// Takes all settings at once.
    void SetSettings(const BodySettings& value);

    /// Leaves a 3-D body without mass.
    void SetDensity(float value);

    // Forces add up, and act during the next step.
    void AddForce(const Vec3& force);
    void AddTorque(const Vec3& torque);
    void AddPointForce(const Vec3& force, const Vec3& point, bool global);
    /// Both are global, and turn the body as they would have where it was when the game chose them.
    void AddForceAt(const Mat4& place, const Vec3& force, const Vec3& point);

    /// The next body with a mass above the entity, if any, which does not stand on this one. One without a mass moves
    /// along with it.
    void SetCarrier(const std::shared_ptr<PhysicsNode>& value);

    /// Whether the other has no mass of its own and moves along with this body, or with one that is joined to it.
    bool Carries(const PhysicsNode& other) const;

    virtual void SetVelocity(const Vec3& value);
    virtual void SetOmega(const Vec3& value);
    virtual Vec3 GetVelocity() const;
    Vec3 GetOmega() const;
    Vec3 GetPointVelocity(const Vec3& point) const;

    /// During a step: whether the game has set the velocity for this one and the last, as for a moving platform.
    bool IsDriven() const;

    virtual void Wake();

    /// Runs before the solver in each step, for nodes that move by their own rules.
    virtual void Update(float /*seconds*/) {}

    /// True for a node whose body is pushed by others, but not moved by the solver.
    virtual bool MovesItself() const { return false; }

    virtual PhysicsBodyDescription Describe() const;

    /// For the solver, after it has moved the body.
    void OnMoved(const Mat4& pose);

    const BodySettings& GetSettings() const { return settings; }
    const std::weak_ptr<Entity>& GetEntity() const { return entity; }
    const std::shared_ptr<PhysicsWorld>& GetWorld() const { return world; }
    const std::shared_ptr<PhysicsShape>& GetShape() const { return shape; }
    const std::vector<PhysicsJoint*>& GetJoints() const { return joints; }

    /// Global, without scale.
    const Mat4& GetMatrix() const { return matrix; }

    /// Negative in x for a mirrored entity.
    const Vec3& GetScale() const { return scale; }

    /// Null until built.
    Body* GetBody() const { return body.get(); }

protected:
    std::shared_ptr<PhysicsWorld> world;
    std::shared_ptr<PhysicsShape> shape;
    std::unique_ptr<Body> body;
    BodySettings settings;
    Mat4 matrix;
    Vec3 scale = Vec3(1);
    bool registered = false; ///< Whether the world lists the node.

private:
    friend class PhysicsJoint;

    void LeaveCarrier();

    /// True when the scale changed. Ignores a matrix that is not finite.
    bool StoreMatrix(const Mat4& value);

    const std::weak_ptr<Entity> entity;
    std::vector<PhysicsJoint*> joints;
    unsigned drivenIn = 0, drivenBefore = 0; ///< The last two step counts at which the game has set the velocity.
    PhysicsNode* carrier = nullptr;
    std::vector<PhysicsNode*> carried;
};

} // namespace Physics
} // namespace BrelkEngine
