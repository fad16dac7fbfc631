#pragma once

#include "Classes/Physics/Simulation.h"
#include "Classes/Physics/Solver3D/CollisionShape.h"

#include <BulletDynamics/Dynamics/btRigidBody.h>

namespace BrelkEngine::Physics {

class Simulation3D;
struct PlacedShape;

/// A Bullet body. Bullet places it by its centre of mass, the node by the entity's origin.
class Body3D : public Body {
public:
    Body3D(Simulation3D& simulation, PhysicsNode& node);
    ~Body3D() override;

    static Body3D& Of(const btCollisionObject& object) { return *static_cast<Body3D*>(object.getUserPointer()); }

    void SettingsChanged() override;
    void ShapeChanged() override;
    void MatrixChanged() override;

    void AddForce(const Vec3& force) override;
    void AddTorque(const Vec3& torque) override;
    void AddPointForce(const Vec3& force, const Vec3& point) override;
    void SetVelocity(const Vec3& velocity) override;
    void SetOmega(const Vec3& omega) override;
    Vec3 GetVelocity() const override { return FromBullet(rigid.getLinearVelocity()); }
    Vec3 GetOmega() const override { return FromBullet(rigid.getAngularVelocity()); }
    Vec3 GetPointVelocity(const Vec3& point) const override;
    void Wake() override;
    Vec3 GetPosition() const override { return FromBullet(GetPose().getOrigin()); }
    void AllowLifting(bool value) override { rigid.setLinearFactor({1, value ? 1.0f : 0.0f, 1}); }
    float TakeAlong(float loadMass, const Vec3& point, const Vec3& lead) override;

    PhysicsNode& GetNode() const { return node; }
    btRigidBody& GetRigidBody() { return rigid; }
    const btRigidBody& GetRigidBody() const { return rigid; }
    const CollisionShape& GetCollision() const { return *collision; }
    bool IsDynamic() const { return rigid.getInvMass() > 0; }
    bool IsPlayer() const { return isPlayer; }

    /// False for scenery and for players, which only the game and their own rules move.
    bool MovesFreely() const { return IsDynamic() && !isPlayer; }

    /// Where the entity's origin is.
    btTransform GetPose() const { return rigid.getWorldTransform() * collision->GetMassFrame().inverse(); }

    /// Whether the game has moved the body since the last substep.
    bool WasPlaced() const;

    /// The way through this substep, if nothing stops the body. Scenery comes from where the game has taken it.
    PlacedShape GetPath() const;

    // Each substep moves all awake bodies by these. Those that meet nothing but scenery go first and may do so at once,
    // and the others, for which MoveAmongScenery() does nothing and gives false, one after the other.
    void PlanMove(float seconds);
    bool MoveAmongScenery();
    void Move();
    void FinishMove() { lastCenter = rigid.getCenterOfMassPosition(); }

    /// The speed at which that point of scenery comes to where the game will put it next, if it goes on as in the last
    /// step.
    Vec3 GetSceneryVelocity(const Vec3& point) const;

    /// The velocity at which that point of another body goes along with this scenery, if the body keeps its shape.
    Vec3 GetCarryingVelocity(const Body3D& load, const Vec3& point) const;

    /// How much the velocity of that point changes in each substep because the scenery turns. 0 for other bodies.
    float GetSwerve(const Vec3& point) const;

    /// Between two strong pulls, a light body swings faster than the substeps can follow. It then gets as much inertia
    /// as keeps it calm. Each substep adds up the forces of all joints and then applies them.
    void AddJointLoad(const btVector3& force, const btVector3& point);
    void ApplyJointLoad();

    /// In each substep in which the body leans on another loose one, or is part of a chain that lies on something.
    void NoteNeighbour() { isCrowded = true; }
    bool IsCrowded() const { return isCrowded; }
    bool WasCrowded() const { return wasCrowded; } ///< In the last step.

    /// After a step: decides whether the body has come to rest, and tells the node where one is that is awake or has
    /// just fallen asleep.
    void ReportMotion();

private:
    /// What the game has done to scenery in one step.
    struct Motion {
        btVector3 travel{0, 0, 0}; ///< Of the centre of mass.
        btVector3 angles{0, 0, 0}; ///< About each axis, in radians.

        /// How far another such step takes a point.
        btVector3 Continue(const btVector3& arm) const;
    };

    void ApplyMass();
    void NoteSceneryMotion(const btTransform& before);
    Vec3 GetSceneryOmega() const;
    float GetMass() const;
    std::vector<const Body3D*> FindObstacles(const PlacedShape& path) const;
    void Follow(PlacedShape path, const std::vector<const Body3D*>& obstacles);
    void Slide(PlacedShape& path, float& elapsed, const std::vector<const Body3D*>& obstacles);
    void StopTowards(const Vec3& normal, const Vec3& obstacleVelocity);

    Simulation3D& simulation;
    PhysicsNode& node;
    const bool isPlayer; ///< Kept, since the node cannot be asked while it is being destroyed.
    std::shared_ptr<const CollisionShape> collision;
    btRigidBody rigid;
    int collisionType = 0;
    bool wasAwake = false;
    bool isCrowded = false, wasCrowded = false;
    float jointLoad = 0; ///< In newton metres, in the substep `loadedIn`.
    unsigned loadedIn = 0;
    float heldLoad = 0;                                ///< What the body is prepared for.
    btTransform restPose = btTransform::getIdentity(); ///< Where the body began to keep still.
    btVector3 lastCenter{0, 0, 0};                     ///< The centre of mass at the end of the last substep.
    unsigned placedIn = 0;                             ///< The substep before which the game has last moved the body.

    // Of scenery, in the step before which the game has last moved it. What it carries along gets no more than twice
    // the speed of the step before, since a single jump is no motion.
    Motion motion, formerMotion;
    btTransform formerPlace = btTransform::getIdentity();
    unsigned movedIn = 0;
};

} // namespace BrelkEngine::Physics
