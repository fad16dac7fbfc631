#pragma once

#include "Classes/Core/Object.h"
#include "Classes/Math/Mat4.h"

namespace BrelkEngine {

class Entity;

namespace Physics {
class PhysicsJoint;
enum class JointKind;
} // namespace Physics

/// Connects a child entity to a parent, or to the world when there is none, for as long as someone holds the joint.
/// It keeps both entities alive, and they do not collide with each other. Main thread only.
class Joint : public Object {
public:
    ~Joint() override;

    /// For the factories. Null without a child, or when its mass is 0.
    static std::shared_ptr<Joint> Create(Physics::JointKind kind, const Vec3& pivot, const Vec3& axis,
                                         std::shared_ptr<Entity> parent, std::shared_ptr<Entity> child);

    /// Lets go of the entities, for good.
    void Break();

    const std::shared_ptr<Entity>& GetParent() const { return parent; }
    const std::shared_ptr<Entity>& GetChild() const { return child; }

    /// Where a kinematic joint pulls its child, in world space.
    void SetTarget(const Vec3& position, const Quat& rotation);
    void SetTarget(const Vec3& position, const Vec3& angles) { SetTarget(position, Quat(angles)); }

    /// Where the motor drives a hinge (degrees) or a slider (metres), within the limits. 0 is where the child began.
    void SetPose(float value);

    /// The pose that was last measured or set.
    float GetPose() const { return pose; }

    /// The range of a hinge or a slider; (0, 0) is none. A ball joint takes the half-angle of its cone (0 is none) and
    /// its twist either way (360 is none).
    void SetLimits(float lower, float upper);
    Vec2 GetLimits() const { return limits; }

    /// Degrees or metres per second.
    void SetMotorSpeed(float speed);

    /// The strength of a slider's motor (at first 0: off) or of a kinematic joint (at first 1000), in newtons.
    void SetMaxForce(float force);

    /// The same for a hinge or a kinematic joint, in newton metres.
    void SetMaxTorque(float torque);

    /// The torque or force with which a hinge or a slider resists motion.
    void SetFriction(float friction);

    /// Pulls a hinge or a slider back to pose 0, by `spring` per radian or metre. The solver keeps a spring stable by
    /// itself and ignores `relaxation`.
    void SetSpring(float relaxation, float spring, float damper);

private:
    friend class Entity;
    friend class World;

    /// Takes up the bodies that the entities have now, once both have theirs.
    void Reconnect();

    template <class Method, class... Arguments>
    void PostToMirror(Method method, Arguments... arguments);

    std::shared_ptr<Physics::PhysicsJoint> mirror;
    std::shared_ptr<Entity> parent;
    std::shared_ptr<Entity> child;
    bool parentHadBody = false; ///< Otherwise the joint holds on to the world.
    float pose = 0;
    Vec2 limits;
};

// Pivots and directions are in world space. Each gives null without a child, when its mass is 0, or when either is not
// finite.

std::shared_ptr<Joint> CreateBallJoint(const Vec3& pivot, std::shared_ptr<Entity> parent,
                                       std::shared_ptr<Entity> child);
std::shared_ptr<Joint> CreateBallJoint(float x, float y, float z, std::shared_ptr<Entity> parent,
                                       std::shared_ptr<Entity> child);

std::shared_ptr<Joint> CreateHingeJoint(const Vec3& pivot, const Vec3& pin, std::shared_ptr<Entity> parent,
                                        std::shared_ptr<Entity> child);
std::shared_ptr<Joint> CreateHingeJoint(float x, float y, float z, float px, float py, float pz,
                                        std::shared_ptr<Entity> parent, std::shared_ptr<Entity> child);

std::shared_ptr<Joint> CreateSliderJoint(const Vec3& pivot, const Vec3& axis, std::shared_ptr<Entity> parent,
                                         std::shared_ptr<Entity> child);
std::shared_ptr<Joint> CreateSliderJoint(float x, float y, float z, float px, float py, float pz,
                                         std::shared_ptr<Entity> parent, std::shared_ptr<Entity> child);

/// Keeps the child in the plane through its own position, whatever the pivot, and lets it turn about the normal only.
std::shared_ptr<Joint> CreatePlaneJoint(const Vec3& pivot, const Vec3& normal, std::shared_ptr<Entity> parent,
                                        std::shared_ptr<Entity> child);
std::shared_ptr<Joint> CreatePlaneJoint(const dVec3& pivot, const dVec3& normal, std::shared_ptr<Entity> parent,
                                        std::shared_ptr<Entity> child);
std::shared_ptr<Joint> CreatePlaneJoint(float x, float y, float z, float nx, float ny, float nz,
                                        std::shared_ptr<Entity> parent, std::shared_ptr<Entity> child);

/// Holds the child by its own origin, whatever the point, and pulls it to Joint::SetTarget().
std::shared_ptr<Joint> CreateKinematicJoint(const Vec3& point, std::shared_ptr<Entity> child);
std::shared_ptr<Joint> CreateKinematicJoint(float x, float y, float z, std::shared_ptr<Entity> child);

} // namespace BrelkEngine
