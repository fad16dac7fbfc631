#include "Classes/Physics/Solver3D/Body3D.h"

#include "Classes/Math/Transform.h"
#include "Classes/Physics/PhysicsNode.h"
#include "Classes/Physics/PhysicsShape.h"
#include "Classes/Physics/Solver3D/GroundEdits.h"
#include "Classes/Physics/Solver3D/Proximity.h"
#include "Classes/Physics/Solver3D/Simulation3D.h"
#include "Classes/Physics/Solver3D/Turning.h"

#include <utility>

namespace BrelkEngine::Physics {
namespace {

/// What Bullet asks for before it lets a body sleep.
constexpr float REST_SECONDS = 2;

/// A body falls asleep once it has kept within this range for that long, in metres and in radians. Its speed says
/// less: a pendulum is slow where it turns back.
constexpr float REST_RANGE = 0.005f;

/// The same for bodies that lean on each other, since a tall stack never stops swaying.
constexpr float CROWDED_REST_RANGE = 0.1f;

bool IsWithin(float range, const btTransform& pose, const btTransform& other) {
    const btMatrix3x3 turn = pose.getBasis() - other.getBasis();
    return std::max({pose.getOrigin().distance2(other.getOrigin()), turn[0].length2(), turn[1].length2()}) <=
           range * range;
}

/// The share of a joint's load that a body is still prepared for one substep later, since a chain may go slack and
/// tighten again.
constexpr float LOAD_FADING = 0.9f;

/// In metres per second. What is faster has to be stopped by continuous collision.
constexpr float BULLET_SPEED = 100;

/// Enough to follow a surface into a corner.
constexpr int MAX_SLIDES = 3;

/// A body that an obstacle lets go no farther than this, in metres, was there already when the solver had its turn.
constexpr float STUCK_DISTANCE = 1e-3f;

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
    const auto ground = rigid.isInWorld() ? collision->GetSamples() : nullptr;
    const GroundPlace formerPlace = ground ? GetGroundPlace(*this) : GroundPlace();
    simulation.Remove(*this);
    const auto shape = node.GetShape() ? node.GetShape() : std::make_shared<PhysicsShape>();
    collision = shape->GetCollision(node.GetScale());
    rigid.setCollisionShape(&collision->GetRoot());
    simulation.Add(*this);
    MatrixChanged();
    SettingsChanged();
    if (ground && collision->GetSamples() == ground) simulation.GroundMoved(*this, formerPlace);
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

void Body3D::AddJointLoad(const btVector3& force, const btVector3& point) {
    if (std::exchange(loadedIn, simulation.GetSubstepCount()) != simulation.GetSubstepCount()) jointLoad = 0;
    jointLoad += force.length() * point.distance(rigid.getCenterOfMassPosition());
}

void Body3D::ApplyJointLoad() {
    if (!IsDynamic()) return;
    const bool isLoaded = loadedIn == simulation.GetSubstepCount();
    heldLoad = isLoaded ? Max(jointLoad, heldLoad * LOAD_FADING) : 0;
    const float least = heldLoad * simulation.GetSubstep() * simulation.GetSubstep();
    btVector3 inertia = collision->GetInertia() * GetMass();
    inertia.setMax({least, least, least});
    rigid.setInvInertiaDiagLocal(btVector3(1, 1, 1) / inertia);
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
    if (rigid.isInWorld() && collision->GetSamples()) simulation.GroundMoved(*this, GetGroundPlace(*this));
    if (const unsigned substep = simulation.GetSubstepCount(); std::exchange(placedIn, substep) != substep)
        lastCenter = rigid.getCenterOfMassPosition();
    const btTransform before = rigid.getCenterOfMassTransform();
    rigid.setCenterOfMassTransform(ToBullet(node.GetMatrix()) * collision->GetMassFrame());
    if (!IsDynamic() && !isPlayer && rigid.isInWorld()) {
        NoteSceneryMotion(before);
        simulation.NoteSceneryTravel(GetPath().travel.Length());
    }
    if (MovesFreely() || !rigid.isInWorld()) FinishMove();
    simulation.UpdateBounds(*this);
    simulation.WakeAround(*this);
    Wake();
}

void Body3D::NoteSceneryMotion(const btTransform& before) {
    const unsigned step = simulation.GetStepCount();
    if (movedIn != step) {
        formerMotion = movedIn + 1 == step ? motion : Motion();
        formerPlace = before;
        movedIn = step;
    }
    motion = {};
    const btTransform& place = rigid.getCenterOfMassTransform();
    const btVector3 travel = place.getOrigin() - formerPlace.getOrigin();
    if (travel.length() < MAX_SCENERY_TRAVEL)
        motion = {travel, AnglesBetween(formerPlace.getBasis(), place.getBasis())};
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
    if (isPlayer && velocity == Vec3()) return; // so that what leans on it can sleep
    IsDynamic() ? Wake() : simulation.WakeAround(*this);
}

void Body3D::SetOmega(const Vec3& omega) {
    rigid.setAngularVelocity(ToBullet(omega));
    IsDynamic() ? Wake() : simulation.WakeAround(*this);
}

Vec3 Body3D::GetPointVelocity(const Vec3& point) const {
    const btVector3 own = rigid.getVelocityInLocalPoint(ToBullet(point) - rigid.getCenterOfMassPosition());
    if (own.isZero()) return GetSceneryVelocity(point);
    if (IsDynamic()) return FromBullet(own);

    // A conveyor belt stays in its place, but what it carries goes round the bend.
    return FromBullet(own + TurnArm(own, rigid.getAngularVelocity() * (simulation.GetSubstep() / 2)));
}

btVector3 Body3D::Motion::Continue(const btVector3& arm) const {
    return travel + TurnArm(arm + travel, angles);
}

Vec3 Body3D::GetSceneryVelocity(const Vec3& point) const {
    if (IsDynamic() || isPlayer || movedIn != simulation.GetStepCount()) return {};
    const btVector3 arm = ToBullet(point) - rigid.getCenterOfMassPosition();
    btVector3 way = motion.Continue(arm);
    const float length = way.length(), most = 2 * formerMotion.Continue(arm).length();
    if (most == 0) return {};

    // A substep takes the first part of an arc, where a whole step takes the short way.
    const float seconds = simulation.GetStepDuration();
    way += TurnArm(way, motion.angles * ((simulation.GetSubstep() / seconds - 1) / 2));
    return FromBullet(way) * (Min(1.0f, most / length) / seconds);
}

Vec3 Body3D::GetSceneryOmega() const {
    const Vec3 own = GetOmega();
    const float angle = motion.angles.length(), most = 2 * formerMotion.angles.length();
    if (own != Vec3() || movedIn != simulation.GetStepCount() || most == 0) return own;
    return FromBullet(motion.angles) * (Min(1.0f, most / angle) / simulation.GetStepDuration());
}

Vec3 Body3D::GetCarryingVelocity(const Body3D& load, const Vec3& point) const {
    const Vec3 center = FromBullet(load.rigid.getCenterOfMassPosition());
    return GetPointVelocity(center) + GetSceneryOmega().Cross(point - center);
}

float Body3D::GetSwerve(const Vec3& point) const {
    if (IsDynamic()) return 0;
    return GetSceneryOmega().Cross(GetPointVelocity(point)).Length() * simulation.GetSubstep();
}

float Body3D::TakeAlong(float loadMass, const Vec3& point, const Vec3& lead) {
    const btVector3 place = ToBullet(point), way = ToBullet(lead.Normalize());
    const float share = 1 / (1 + loadMass * rigid.computeImpulseDenominator(place, way));
    rigid.applyImpulse(ToBullet(lead * (-share * loadMass)), place - rigid.getCenterOfMassPosition());
    return share;
}

void Body3D::Wake() {
    if (IsDynamic()) rigid.activate(true);
}

bool Body3D::WasPlaced() const {
    return placedIn == simulation.GetSubstepCount();
}

PlacedShape Body3D::GetPath() const {
    btTransform center = rigid.getInterpolationWorldTransform();
    btVector3 travel = center.getOrigin() - lastCenter;
    const bool carries = WasPlaced() && travel.length() < MAX_SCENERY_TRAVEL;
    if (!MovesFreely() && !carries) travel = {0, 0, 0};
    center.setOrigin(center.getOrigin() - travel);
    return {*collision, center * collision->GetMassFrame().inverse(), FromBullet(travel)};
}

/// What the body must not pass on its way. Meshes and height fields have no inside, so a body that has sunk too far
/// into one would be pushed out at the back. A fast one may miss other scenery altogether. With continuous collision
/// nothing solid is left out.
std::vector<const Body3D*> Body3D::FindObstacles(const PlacedShape& path) const {
    const float seconds = simulation.GetSubstep(), way = path.travel.Length();
    const float turn = GetOmega().Length() * seconds * collision->GetBounds().size.Length() / 2;
    const bool continuous = node.GetSettings().continuousCollision;
    const bool isFast = way + turn > collision->GetInnerRadius() && way < BULLET_SPEED * seconds;
    const bool isOverrun = simulation.GetSceneryTravel() > collision->GetInnerRadius();
    if (!continuous && !isFast && !isOverrun && !simulation.HasSurfaces()) return {};

    Aabb area = TransformAABB(collision->GetBounds(), FromBullet(path.pose));
    area.Expand(Aabb(area.min + path.travel, area.max + path.travel));
    std::vector<const Body3D*> obstacles;
    for (const Body3D* other : simulation.FindBodies(area))
        if ((continuous || other->collision->HasSurface() || ((isFast || isOverrun) && !other->IsDynamic())) &&
            simulation.AreSolid(*this, *other))
            obstacles.push_back(other);
    return obstacles;
}

bool Body3D::MoveAmongScenery() {
    const PlacedShape path = GetPath();
    const auto obstacles = FindObstacles(path);
    if (std::ranges::any_of(obstacles, &Body3D::IsDynamic)) return false;
    Follow(path, obstacles);
    return true;
}

void Body3D::Move() {
    const PlacedShape path = GetPath();
    Follow(path, FindObstacles(path));
}

void Body3D::Follow(PlacedShape path, const std::vector<const Body3D*>& obstacles) {
    btTransform next = rigid.getInterpolationWorldTransform();
    if (!obstacles.empty()) {
        float elapsed = 0;
        for (int slide = 0; slide < MAX_SLIDES && elapsed < 1; ++slide) Slide(path, elapsed, obstacles);
        next.setOrigin(path.pose * collision->GetMassFrame().getOrigin());
    }
    rigid.proceedToTransform(next);
}

/// Follows the path to the first obstacle, and turns the rest of it along that. `elapsed` is a share of the substep.
void Body3D::Slide(PlacedShape& path, float& elapsed, const std::vector<const Body3D*>& obstacles) {
    Hold first;
    Vec3 obstacleTravel, obstacleVelocity; // in the rest of the substep
    for (const Body3D* other : obstacles) {
        PlacedShape obstacle = other->GetPath();
        obstacle.pose.setOrigin(obstacle.pose.getOrigin() + ToBullet(obstacle.travel * elapsed));
        obstacle.travel *= 1 - elapsed;
        const Hold hold = CastCores(path, obstacle);
        if (hold.fraction >= first.fraction) continue;
        first = hold;
        obstacleTravel = obstacle.travel * (1 - hold.fraction);
        obstacleVelocity = other->IsDynamic() ? obstacleTravel / simulation.GetSubstep()
                                              : other->GetSceneryVelocity(FromBullet(rigid.getCenterOfMassPosition()));
    }
    const bool isStuck = (path.travel * first.fraction).Length() < STUCK_DISTANCE;
    path.pose.setOrigin(path.pose.getOrigin() + ToBullet(path.travel * first.fraction));
    path.travel *= 1 - first.fraction;
    elapsed += (1 - elapsed) * first.fraction;
    if (first.fraction == 1) return;

    // What moves itself takes the body along.
    path.travel += first.normal * Max(first.normal.Dot(obstacleTravel - path.travel), 0.0f);
    if (isStuck) StopTowards(first.normal, obstacleVelocity);
}

/// For a body that the solver has failed to stop at an obstacle.
void Body3D::StopTowards(const Vec3& normal, const Vec3& obstacleVelocity) {
    const float closing = normal.Dot(obstacleVelocity - GetVelocity());
    if (closing > 0) rigid.setLinearVelocity(rigid.getLinearVelocity() + ToBullet(normal * closing));
}

void Body3D::PlanMove(float seconds) {
    btTransform& next = rigid.getInterpolationWorldTransform();
    next = rigid.getWorldTransform();
    if (!isPlayer) rigid.predictIntegratedTransform(seconds, next);
}

void Body3D::ReportMotion() {
    const bool awake = rigid.isActive();
    wasCrowded = std::exchange(isCrowded, false);
    const float range = wasCrowded ? CROWDED_REST_RANGE : REST_RANGE;
    if (awake && !IsWithin(range, rigid.getWorldTransform(), restPose)) Wake();

    // A heap sleeps once all of it is ready to, so its bodies stay ready for as long as they do no more than tremble.
    if (rigid.getDeactivationTime() >= 2 * REST_SECONDS) rigid.setDeactivationTime(REST_SECONDS);
    if (rigid.getDeactivationTime() == 0 || rigid.getDeactivationTime() == REST_SECONDS)
        restPose = rigid.getWorldTransform();
    if (std::exchange(wasAwake, awake) || awake) node.OnMoved(FromBullet(GetPose()));
}

} // namespace BrelkEngine::Physics
