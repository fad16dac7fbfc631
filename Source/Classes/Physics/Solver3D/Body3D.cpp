#include "Classes/Physics/Solver3D/Body3D.h"

#include "Classes/Math/Transform.h"
#include "Classes/Physics/PhysicsNode.h"
#include "Classes/Physics/PhysicsShape.h"
#include "Classes/Physics/Solver3D/Proximity.h"
#include "Classes/Physics/Solver3D/Simulation3D.h"

#include <LinearMath/btTransformUtil.h>

#include <utility>

namespace BrelkEngine::Physics {
namespace {

/// A body falls asleep once it has kept within this range for two seconds, in metres and in radians. Its speed says
/// less: a pendulum is slow where it turns back.
constexpr float REST_RANGE = 0.005f;

/// The same for bodies that lean on each other, since a tall stack never stops swaying.
constexpr float CROWDED_REST_RANGE = 0.1f;

bool IsWithin(float range, const btTransform& pose, const btTransform& other) {
    const btMatrix3x3 turn = pose.getBasis() - other.getBasis();
    return std::max({pose.getOrigin().distance2(other.getOrigin()), turn[0].length2(), turn[1].length2()}) <=
           range * range;
}

/// Scenery that the game moves farther than this in one step has been put elsewhere, and carries nothing along.
constexpr float MAX_SCENERY_TRAVEL = 1;

/// Bullet wants the share that is lost in a second.
float ToBulletDamping(float rate) {
    return 1 - std::exp(-Max(rate, 0.0f));
}

} // namespace

Body3D::Body3D(Simulation3D& simulation, PhysicsNode& node)
    : simulation(simulation), node(node), isPlayer(node.MovesItself()), rigid(0, nullptr, nullptr) {
    rigid.setUserPointer(this);
    rigid.setSleepingThresholds(SIMD_INFINITY, SIMD_INFINITY);
    rigid.setFlags(rigid.getFlags() | BT_DISABLE_WORLD_GRAVITY);
    if (isPlayer) rigid.setAngularFactor(0);
    ShapeChanged();
}

Body3D::~Body3D() {
    simulation.Remove(*this);
}

float Body3D::GetMass() const {
    return collision->GetSamples() ? 0 : node.GetSettings().mass;
}

void Body3D::ShapeChanged() {
    simulation.Remove(*this);
    collision = (node.GetShape() ? node.GetShape() : std::make_shared<PhysicsShape>())->GetCollision(node.GetScale());
    rigid.setCollisionShape(&collision->GetRoot());
    simulation.Add(*this);
    MatrixChanged();
    SettingsChanged();
}

void Body3D::ApplyMass() {
    const float mass = GetMass();

    // Bullet files fixed and moving bodies apart.
    if ((mass > 0) != IsDynamic()) {
        simulation.Remove(*this);
        simulation.Add(*this);
        if (IsDynamic()) {
            rigid.setLinearVelocity({0, 0, 0});
            rigid.setAngularVelocity({0, 0, 0});
            rigid.clearForces();
        }
    }
    rigid.setMassProps(mass, collision->GetInertia() * mass);
    rigid.updateInertiaTensor();
}

void Body3D::SettingsChanged() {
    const BodySettings& settings = node.GetSettings();
    ApplyMass();
    if (!isPlayer) {
        rigid.setDamping(ToBulletDamping(settings.damping.x), ToBulletDamping(settings.damping.y));
        rigid.setGravity(ToBullet(settings.gravityMode ? simulation.GetGravity() : Vec3()));
    }

    if (collisionType != settings.collisionType) simulation.WakeAround(*this);
    collisionType = settings.collisionType;
    Wake();
}

void Body3D::MatrixChanged() {
    simulation.WakeAround(*this);
    if (const unsigned substep = simulation.GetSubstepCount(); std::exchange(placedIn, substep) != substep)
        lastPose = rigid.getWorldTransform();
    rigid.setCenterOfMassTransform(ToBullet(node.GetMatrix()) * collision->GetMassFrame());
    if (MovesFreely() || !rigid.isInWorld()) FinishMove();
    simulation.UpdateBounds(*this);
    simulation.WakeAround(*this);
    Wake();
}

void Body3D::AddForce(const Vec3& force) {
    if (!IsDynamic()) return;
    rigid.applyCentralForce(ToBullet(force));
    Wake();
}

void Body3D::AddTorque(const Vec3& torque) {
    if (!IsDynamic()) return;
    rigid.applyTorque(ToBullet(torque));
    Wake();
}

void Body3D::AddPointForce(const Vec3& force, const Vec3& point) {
    AddForce(force);
    AddTorque((point - FromBullet(rigid.getCenterOfMassPosition())).Cross(force));
}

void Body3D::SetVelocity(const Vec3& velocity) {
    rigid.setLinearVelocity(ToBullet(velocity));
    IsDynamic() ? Wake() : simulation.WakeAround(*this);
}

void Body3D::SetOmega(const Vec3& omega) {
    rigid.setAngularVelocity(ToBullet(omega));
    IsDynamic() ? Wake() : simulation.WakeAround(*this);
}

Vec3 Body3D::GetPointVelocity(const Vec3& point) const {
    return FromBullet(rigid.getVelocityInLocalPoint(ToBullet(point) - rigid.getCenterOfMassPosition()));
}

void Body3D::Wake() {
    if (IsDynamic()) rigid.activate(true);
}

/// Where the body was before this substep. Scenery comes from where the game has taken it.
const btTransform& Body3D::GetStart() const {
    const btTransform& end = rigid.getInterpolationWorldTransform();
    const bool isCarrier =
        placedIn == simulation.GetSubstepCount() && end.getOrigin().distance(lastPose.getOrigin()) < MAX_SCENERY_TRAVEL;
    return MovesFreely() || isCarrier ? lastPose : end;
}

/// The way through this substep, if nothing stops the body.
PlacedShape Body3D::GetPath() const {
    const btTransform frame = collision->GetMassFrame().inverse();
    const btTransform start = GetStart() * frame, end = rigid.getInterpolationWorldTransform() * frame;
    btVector3 axis;
    float angle;
    btTransformUtil::calculateDiffAxisAngle(start, end, axis, angle);
    return {*collision, start, FromBullet(end.getOrigin() - start.getOrigin()), FromBullet(axis * angle)};
}

/// Meshes and height fields have no inside, so a body that has sunk too far into one is pushed out at the back. The
/// core of a body therefore never enters them, and with continuous collision nothing else that is solid either. Once it
/// has met something, the body goes along with that.
btTransform Body3D::FindEnd() const {
    const btTransform &start = GetStart(), &end = rigid.getInterpolationWorldTransform();
    const bool continuous = node.GetSettings().continuousCollision;
    if (!continuous && !simulation.HasSurfaces()) return end;

    const PlacedShape path = GetPath();
    Aabb area = TransformAABB(collision->GetBounds(), FromBullet(path.pose));
    area.Expand(Aabb(area.min + path.travel, area.max + path.travel));
    float fraction = 1;
    btVector3 carried(0, 0, 0);
    for (const Body3D* other : simulation.FindBodies(area)) {
        if (!(continuous || other->collision->HasSurface()) || !simulation.AreSolid(*this, *other)) continue;
        const PlacedShape obstacle = other->GetPath();
        const float free = CastCores(path, obstacle);
        if (free >= fraction) continue;
        fraction = free;
        carried = ToBullet(obstacle.travel);
    }
    if (fraction == 1) return end;
    return btTransform(start.getRotation().slerp(end.getRotation(), fraction),
                       start.getOrigin().lerp(end.getOrigin(), fraction) + carried * (1 - fraction));
}

void Body3D::PlanMove(float seconds) {
    btTransform& next = rigid.getInterpolationWorldTransform();
    next = rigid.getWorldTransform();
    if (!isPlayer) rigid.predictIntegratedTransform(seconds, next);
}

void Body3D::Move() {
    rigid.proceedToTransform(FindEnd());
}

void Body3D::ReportMotion() {
    const bool awake = rigid.isActive();
    const float range = std::exchange(isCrowded, false) ? CROWDED_REST_RANGE : REST_RANGE;
    if (awake && !IsWithin(range, rigid.getWorldTransform(), restPose)) Wake();
    if (rigid.getDeactivationTime() == 0) restPose = rigid.getWorldTransform();
    if (std::exchange(wasAwake, awake) || awake) node.OnMoved(FromBullet(GetPose()));
}

} // namespace BrelkEngine::Physics
