#pragma once

#include "Classes/Core/Object.h"
#include "Classes/Math/Mat4.h"

#include <optional>

namespace BrelkEngine {

class Joint;

namespace Physics {

class Constraint;
class PhysicsNode;

/// Ball and plane joints exist in 3-D worlds only, and the rope in 2-D ones.
enum class JointKind { Ball, Hinge, Slider, Plane, Kinematic, Rope };

/// The twist of a ball joint that sets no limit, in degrees.
inline constexpr float FREE_TWIST = 360;

/// Poses, limits and speeds are degrees for a hinge and metres for a slider.
struct JointSettings {
    JointKind kind = JointKind::Hinge;
    Vec3 pivot; ///< Global, as is the axis, at the time of building.
    Vec3 axis;
    Vec2 limits;
    float poseTarget = 0;
    float motorSpeed = 1;
    float maxForce = 0;
    float maxTorque = 0;
    float friction = 0;
    float spring = 0;
    float damper = 0;
    float stiffness = 0.5f; ///< The share of its error that the joint makes up in one step.
    Vec3 targetPosition;
    Quat targetRotation;
    float targetAngle = 0; ///< The same in a 2-D world, where whole turns count.

    bool HasLimits() const { return limits != Vec2(); }
    float ClampPose(float pose) const { return HasLimits() ? Clamp(pose, limits.x, limits.y) : pose; }
};

/// The mirror of a Joint. It is made on the main thread and from then on belongs to the physics thread, which must also
/// be the one to run Release(). Without a parent it holds on to the world.
class PhysicsJoint : public Object {
public:
    PhysicsJoint(JointKind kind, const Vec3& pivot, const Vec3& axis, std::weak_ptr<Joint> owner = {});
    ~PhysicsJoint() override;

    /// Builds nothing unless the child has a body, or when its world has no joints of this kind. Can run again once a
    /// body was replaced: the pivot and the pose that counts as 0 are still those of the first time.
    void Build(const std::shared_ptr<PhysicsNode>& parentNode, const std::shared_ptr<PhysicsNode>& childNode);

    /// Before building: where the bodies were when the pivot was chosen, if they have moved on.
    void SetOrigin(const Mat4& parentPlace, const Mat4& childPlace) { origin = {parentPlace, childPlace}; }

    /// Also happens when either body is destroyed.
    void Release();

    void SetLimits(float lower, float upper);
    void SetMotorSpeed(float speed);
    void SetMaxForce(float force);
    void SetMaxTorque(float torque);

    // 3-D only.
    void SetPose(float target);
    void SetFriction(float friction);
    void SetSpring(float spring, float damper);
    void SetStiffness(float stiffness);

    /// The target of a kinematic joint, and in a 2-D world that of a slider's or a hinge's motor.
    void SetTargetPosition(const Vec3& position);

    /// In a 2-D world this takes the short way round from the last target.
    void SetTargetRotation(const Quat& rotation);

    /// 2-D only. Counts whole turns.
    void SetTargetAngle(float roll);

    /// Wakes both bodies.
    void Wake();

    /// The angle of a hinge or the travel of a slider, else 0. In a 2-D world always the angle between the bodies.
    float GetPose() const;

    JointKind GetKind() const { return settings.kind; }

    /// Null until the joint is built, and for the world.
    PhysicsNode* GetParent() const { return parent; }
    PhysicsNode* GetChild() const { return child; }

    bool Joins(const PhysicsNode& node) const { return &node == parent || &node == child; }

    const std::weak_ptr<Joint>& GetOwner() const { return owner; }

private:
    template <class T>
    void Change(T& setting, const T& value);

    const std::weak_ptr<Joint> owner;
    /// Where the two were when the joint was made.
    struct Origin {
        Mat4 parent, child;
    };

    JointSettings settings;
    std::optional<Origin> origin;
    std::unique_ptr<Constraint> constraint;

    // Set while the constraint exists. A node releases its joints before its body goes.
    PhysicsNode* parent = nullptr;
    PhysicsNode* child = nullptr;
};

} // namespace Physics
} // namespace BrelkEngine
