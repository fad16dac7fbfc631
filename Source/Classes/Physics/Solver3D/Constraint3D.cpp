#include "Classes/Physics/Solver3D/Constraint3D.h"

#include "Classes/Physics/PhysicsJoint.h"
#include "Classes/Physics/Solver3D/Body3D.h"
#include "Classes/Physics/Solver3D/Simulation3D.h"

#include <algorithm>

namespace BrelkEngine::Physics {
namespace {

/// Joints start from nothing in each step, so they need more than contacts do.
constexpr int MIN_ITERATIONS = 50;

/// The share of the way that a servo tries to cover in one step.
constexpr float SERVO_GAIN = 0.5f;

/// A servo that is faster than this keeps its child awake, however slowly that moves.
constexpr float IDLE_SPEED = 1e-3f;

constexpr float UNLIMITED = SIMD_INFINITY;

// The friction in the joints of what lies on the ground, which lets the limbs of a doll come to rest: the load acts at
// these radii, in metres. That of a wheel's axle must not stop a car.
constexpr float SOCKET_RADIUS = 0.01f;
constexpr float AXLE_RADIUS = 0.002f;

btTransform MakeFrame(const JointSettings& settings, const Body3D& child) {
    if (settings.kind == JointKind::Kinematic) return child.GetPose();

    const Vec3 childPosition = FromBullet(child.GetPose().getOrigin());
    Mat4 frame;
    frame.AlignToVector(settings.kind == JointKind::Ball ? childPosition - settings.pivot : settings.axis, 0);
    frame.SetPosition(settings.kind == JointKind::Plane ? childPosition : settings.pivot);
    return ToBullet(frame);
}

/// How far `to` is turned about its X axis, once the X axis of `from` has been swung onto that.
float TwistBetween(const btMatrix3x3& from, const btMatrix3x3& to) {
    const btVector3 axis = to.getColumn(0);
    const btVector3 untwisted = quatRotate(shortestArcQuat(from.getColumn(0), axis), from.getColumn(1));
    return std::atan2(untwisted.cross(to.getColumn(1)).dot(axis), untwisted.dot(to.getColumn(1)));
}

} // namespace

Constraint3D::Constraint3D(Simulation3D& simulation, const JointSettings& settings, Body3D* parent, Body3D& child)
    : btTypedConstraint(MAX_CONSTRAINT_TYPE, child.GetRigidBody(),
                        parent ? parent->GetRigidBody() : simulation.GetGround()),
      simulation(simulation), settings(settings), parent(parent), child(child),
      parentEnd(simulation, parent, MakeFrame(settings, child)),
      childEnd(simulation, &child, MakeFrame(settings, child)) {
    setOverrideNumSolverIterations(MIN_ITERATIONS);
    setJointFeedback(&feedback);
    simulation.GetDynamics().addConstraint(this, true);

    // Contacts that the two already have would go on pushing them apart.
    if (auto* proxy = parent ? m_rbA.getBroadphaseHandle() : nullptr)
        simulation.GetDynamics().getPairCache()->cleanProxyFromPairs(proxy, simulation.GetDynamics().getDispatcher());
}

Constraint3D::~Constraint3D() {
    simulation.GetDynamics().removeConstraint(this);
    ApplyLoads();
}

bool Constraint3D::ShareNeighbours() {
    if (!parent || !parent->MovesFreely() || parent->IsCrowded() == child.IsCrowded()) return false;
    parent->NoteNeighbour();
    child.NoteNeighbour();
    return true;
}

void Constraint3D::ApplyLoads() {
    child.ApplyJointLoad();
    if (parent) parent->ApplyJointLoad();
}

void Constraint3D::ReportLoads() {
    if (simulation.GetElapsed() == 0) {
        parentEnd.BeginStep(childEnd);
        childEnd.BeginStep(parentEnd);
    }
    load = feedback.m_appliedForceBodyA.length();
    child.AddJointLoad(feedback.m_appliedForceBodyA, childEnd.GetFrame().getOrigin());
    if (parent) parent->AddJointLoad(feedback.m_appliedForceBodyB, parentEnd.GetFrame().getOrigin());
}

float Constraint3D::Measure() const {
    const btTransform from = parentEnd.GetFrame(), to = childEnd.GetFrame();
    if (settings.kind == JointKind::Slider)
        return (to.getOrigin() - from.getOrigin()).dot(from.getBasis().getColumn(0));
    if (settings.kind != JointKind::Hinge) return 0;
    return lastPosition + btNormalizeAngle(TwistBetween(from.getBasis(), to.getBasis()) - lastPosition);
}

float Constraint3D::GetPose() const {
    return settings.kind == JointKind::Hinge ? Degrees(Measure()) : Measure();
}

float Constraint3D::GetSpeed(const Freedom& freedom) const {
    return freedom.Along(childEnd.GetVelocity(anchor) - parentEnd.GetVelocity(anchor),
                         childEnd.GetOmega() - parentEnd.GetOmega());
}

void Constraint3D::FindUnseenMotion() {
    anchor = childEnd.GetFrame().getOrigin();
    const auto velocityOf = [&](const btRigidBody& body) {
        return body.getVelocityInLocalPoint(anchor - body.getCenterOfMassPosition());
    };
    unseenVelocity =
        (childEnd.GetVelocity(anchor) - velocityOf(m_rbA)) - (parentEnd.GetVelocity(anchor) - velocityOf(m_rbB));
    unseenOmega =
        (childEnd.GetOmega() - m_rbA.getAngularVelocity()) - (parentEnd.GetOmega() - m_rbB.getAngularVelocity());
}

void Constraint3D::getInfo1(btConstraintInfo1* info) {
    rows.clear();
    FindUnseenMotion();
    if (m_rbA.getInvMass() + m_rbB.getInvMass() > 0) AddRows();
    DecoupleRows();
    info->m_numConstraintRows = rows.size();
    info->nub = 0;
}

void Constraint3D::getInfo2(btConstraintInfo2* info) {
    int at = 0;
    for (const Row& row : rows) {
        for (int axis = 0; axis < 3; ++axis) {
            info->m_J1linearAxis[at + axis] = row.linear[axis];
            info->m_J2linearAxis[at + axis] = -row.linear[axis];
            info->m_J1angularAxis[at + axis] = row.childAngular[axis];
            info->m_J2angularAxis[at + axis] = -row.parentAngular[axis];
        }
        info->m_constraintError[at] = row.speed;
        info->m_lowerLimit[at] = row.minImpulse;
        info->m_upperLimit[at] = row.maxImpulse;
        at += info->rowskip;
    }
}

void Constraint3D::AddRow(const Freedom& freedom, float speed, float minImpulse, float maxImpulse) {
    const btVector3& direction = freedom.direction;
    const auto turnOf = [&](const btRigidBody& body) {
        return freedom.angular ? direction : (anchor - body.getCenterOfMassPosition()).cross(direction);
    };
    rows.push_back({freedom.angular ? btVector3(0, 0, 0) : direction, turnOf(m_rbA), turnOf(m_rbB),
                    speed - freedom.Along(unseenVelocity, unseenOmega), minImpulse, maxImpulse});
}

/// Rewrites the rows so that none disturbs a locked one. The solver visits rows in turn, and would otherwise need
/// thousands of rounds for a small body on a long arm.
void Constraint3D::DecoupleRows() {
    const auto coupling = [&](const Row& a, const Row& b) {
        return a.linear.dot(b.linear) * (m_rbA.getInvMass() + m_rbB.getInvMass()) +
               a.childAngular.dot(m_rbA.getInvInertiaTensorWorld() * b.childAngular) +
               a.parentAngular.dot(m_rbB.getInvInertiaTensorWorld() * b.parentAngular);
    };
    const auto isLocked = [](const Row& row) { return row.minImpulse == -UNLIMITED && row.maxImpulse == UNLIMITED; };
    std::ranges::stable_partition(rows, isLocked);

    for (auto locked = rows.begin(); locked != rows.end() && isLocked(*locked); ++locked) {
        const float mobility = coupling(*locked, *locked);
        for (auto row = locked + 1; row != rows.end() && mobility > 0; ++row) {
            const float share = coupling(*row, *locked) / mobility;
            row->linear -= locked->linear * share;
            row->childAngular -= locked->childAngular * share;
            row->parentAngular -= locked->parentAngular * share;
            row->speed -= locked->speed * share;
        }
    }
}

void Constraint3D::AddRows() {
    const btTransform from = parentEnd.GetFrame(), to = childEnd.GetFrame();
    if (settings.kind == JointKind::Kinematic) return AddKinematicRows(to);

    const btMatrix3x3& axes = from.getBasis();
    const btVector3 gap = to.getOrigin() - from.getOrigin();
    const btVector3 tilt = axes.getColumn(0).cross(to.getBasis().getColumn(0));
    const auto along = [&](int axis) { return Freedom{axes.getColumn(axis), false}; };
    const auto about = [&](int axis) { return Freedom{axes.getColumn(axis), true}; };

    if (settings.kind == JointKind::Hinge) AddDrive(about(0), Radians(1.0f), settings.maxTorque);
    if (settings.kind == JointKind::Slider) AddDrive(along(0), 1, settings.maxForce);
    if (settings.kind == JointKind::Slider) Lock(about(0), TwistBetween(axes, to.getBasis()));
    if (settings.kind == JointKind::Ball) AddBallLimits(axes, to.getBasis());
    if (child.WasCrowded()) {
        const float impulse = load * simulation.GetSubstep();
        const auto rub = [&](int axis, float radius) { AddRow(about(axis), 0, -impulse * radius, impulse * radius); };
        if (settings.kind == JointKind::Hinge) rub(0, AXLE_RADIUS);
        for (int axis = 0; axis < 3 && settings.kind == JointKind::Ball; ++axis) rub(axis, SOCKET_RADIUS);
    }

    for (const int axis : {1, 2}) {
        if (settings.kind != JointKind::Ball) Lock(about(axis), tilt.dot(axes.getColumn(axis)));
        if (settings.kind != JointKind::Plane) Lock(along(axis), gap.dot(axes.getColumn(axis)));
    }
    if (settings.kind != JointKind::Slider) Lock(along(0), gap.dot(axes.getColumn(0)));
}

void Constraint3D::AddBallLimits(const btMatrix3x3& parentAxes, const btMatrix3x3& childAxes) {
    const btVector3 center = parentAxes.getColumn(0), axis = childAxes.getColumn(0);
    const float cone = Radians(settings.limits.x), twist = Radians(settings.limits.y);
    if (const btVector3 swing = center.cross(axis); cone > 0 && !swing.fuzzyZero())
        Limit({swing.normalized(), true}, center.angle(axis), -SIMD_PI, cone);
    if (const btVector3 between = center + axis; twist < SIMD_PI && !between.fuzzyZero())
        Limit({between.normalized(), true}, TwistBetween(parentAxes, childAxes), -twist, twist);
}

void Constraint3D::AddKinematicRows(const btTransform& frame) {
    const btTransform target = ToBullet(Mat4(settings.targetPosition, settings.targetRotation));
    btQuaternion turn = (frame * target.inverse()).getRotation();
    if (turn.w() < 0) turn = -turn;
    const btVector3 halfSine(turn.x(), turn.y(), turn.z());
    const float angle = 2 * std::atan2(halfSine.length(), turn.w());

    // One row points at the target, so that the child takes the straight way there.
    const auto pull = [&](const btVector3& direction, float error, bool angular, float strength) {
        const btVector3 main = direction.fuzzyZero() ? btVector3(1, 0, 0) : direction.normalized();
        btVector3 side, up;
        btPlaneSpace1(main, side, up);
        Servo({main, angular}, error, UNLIMITED, strength);
        Servo({side, angular}, 0, UNLIMITED, strength);
        Servo({up, angular}, 0, UNLIMITED, strength);
    };
    const btVector3 gap = frame.getOrigin() - target.getOrigin();
    pull(halfSine, angle, true, settings.maxTorque);
    pull(gap, gap.length(), false, settings.maxForce);
}

/// The motor, friction, spring and limits of a hinge or a slider. `unit` converts from the settings.
void Constraint3D::AddDrive(const Freedom& freedom, float unit, float strength) {
    const float seconds = simulation.GetSubstep();
    const float position = lastPosition = Measure();

    if (strength > 0)
        Servo(freedom, position - settings.ClampPose(settings.poseTarget) * unit, Abs(settings.motorSpeed) * unit,
              strength);
    else if (settings.friction > 0)
        AddRow(freedom, 0, -settings.friction * seconds, settings.friction * seconds);

    if (settings.spring > 0) {
        // Hooke's force, but never past the speed at which it would have vanished by the end of the step.
        const float impulse = -(settings.spring * position + settings.damper * GetSpeed(freedom)) * seconds;
        const float speed = -settings.spring * position / (settings.spring * seconds + settings.damper);
        AddRow(freedom, speed, Min(impulse, 0.0f), Max(impulse, 0.0f));
    }
    if (settings.HasLimits())
        Limit(freedom, position, Min(settings.limits.x, settings.limits.y) * unit, settings.limits.y * unit);
}

void Constraint3D::Lock(const Freedom& freedom, float error) {
    // More iterations leave less of the error, but half of it at least. Else a chain that cracks like a whip
    // overshoots.
    const float rest = (1 - settings.stiffness) * (1 + 1.0f / simulation.GetIterations()) / 2, share = 1 - rest;
    AddRow(freedom, -error * share / simulation.GetSubstep(), -UNLIMITED, UNLIMITED);
}

void Constraint3D::Limit(const Freedom& freedom, float position, float lower, float upper) {
    // Short of a limit, the speed allowed is the one that just reaches it.
    const auto closingSpeed = [&](float room) {
        return room * (room > 0 ? 1 : settings.stiffness) / simulation.GetSubstep();
    };
    AddRow(freedom, -closingSpeed(position - lower), 0, UNLIMITED);
    AddRow(freedom, closingSpeed(upper - position), -UNLIMITED, 0);
}

void Constraint3D::Servo(const Freedom& freedom, float error, float topSpeed, float strength) {
    const float seconds = simulation.GetSubstep();
    const float mobility = freedom.angular ? m_rbA.computeAngularImpulseDenominator(freedom.direction) +
                                                 m_rbB.computeAngularImpulseDenominator(freedom.direction)
                                           : m_rbA.getInvMass() + m_rbB.getInvMass();

    // No faster than half its strength can brake from.
    const float speed =
        std::min({Abs(error) * SERVO_GAIN / seconds, std::sqrt(strength * mobility * Abs(error)), topSpeed});
    AddRow(freedom, -Sign(error) * speed, -strength * seconds, strength * seconds);
    if (speed > IDLE_SPEED) child.Wake();
}

} // namespace BrelkEngine::Physics
