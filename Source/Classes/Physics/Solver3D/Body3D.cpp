#include "Classes/Physics/Solver3D/Body3D.h"

#include "Classes/Physics/PhysicsNode.h"
#include "Classes/Physics/PhysicsShape.h"
#include "Classes/Physics/Solver3D/Simulation3D.h"

#include <utility>

namespace BrelkEngine::Physics {
namespace {

/// A body falls asleep after two seconds below this speed and within this range, in metres and in radians. The speed
/// allows for the trembling of a tall stack, while the range keeps a slow drift going.
constexpr float SLEEP_SPEED = 0.4f;
constexpr float SLEEP_RANGE = 0.1f;

bool HasStrayed(const btTransform& pose, const btTransform& anchor) {
    const btMatrix3x3 turn = pose.getBasis() - anchor.getBasis();
    return std::max({pose.getOrigin().distance2(anchor.getOrigin()), turn[0].length2(), turn[1].length2()}) >
           SLEEP_RANGE * SLEEP_RANGE;
}

/// The sphere that continuous collision sweeps, as a share of the shape's least extent. It must fit inside.
constexpr float SWEPT_RADIUS_SHARE = 0.4f;

/// Bullet wants the share that is lost in a second.
float ToBulletDamping(float rate) {
    return 1 - std::exp(-Max(rate, 0.0f));
}

} // namespace

Body3D::Body3D(Simulation3D& simulation, PhysicsNode& node)
    : simulation(simulation), node(node), isPlayer(node.MovesItself()), rigid(0, nullptr, nullptr) {
    rigid.setUserPointer(this);
    rigid.setSleepingThresholds(SLEEP_SPEED, SLEEP_SPEED);
    rigid.setFlags(rigid.getFlags() | BT_DISABLE_WORLD_GRAVITY);
    ShapeChanged();
}

Body3D::~Body3D() {
    simulation.Remove(*this);
}

float Body3D::GetMass() const {
    return isPlayer || collision->GetSamples() ? 0 : node.GetSettings().mass;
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
    rigid.setDamping(ToBulletDamping(settings.damping.x), ToBulletDamping(settings.damping.y));
    rigid.setGravity(ToBullet(settings.gravityMode ? simulation.GetGravity() : Vec3()));

    const Vec3& size = collision->GetBounds().size;
    const float sweptRadius =
        settings.continuousCollision ? std::min({size.x, size.y, size.z}) * SWEPT_RADIUS_SHARE : 0;
    rigid.setCcdSweptSphereRadius(sweptRadius);
    rigid.setCcdMotionThreshold(sweptRadius);

    if (collisionType != settings.collisionType) simulation.WakeAround(*this);
    collisionType = settings.collisionType;
    Wake();
}

void Body3D::MatrixChanged() {
    simulation.WakeAround(*this);
    rigid.setCenterOfMassTransform(ToBullet(node.GetMatrix()) * collision->GetMassFrame());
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

void Body3D::ReportMotion() {
    const bool awake = rigid.isActive();
    if (awake && HasStrayed(rigid.getWorldTransform(), sleepAnchor)) Wake();
    if (rigid.getDeactivationTime() == 0) sleepAnchor = rigid.getWorldTransform();
    if (std::exchange(wasAwake, awake) || awake) node.OnMoved(FromBullet(GetPose()));
}

} // namespace BrelkEngine::Physics
