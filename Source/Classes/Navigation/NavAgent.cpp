#include "Classes/Navigation/NavAgent.h"

#include "Classes/Core/Report.h"
#include "Classes/Math/Quat.h"
#include "Classes/Navigation/Detour.h"
#include "Classes/Navigation/NavMesh.h"
#include "Classes/Scene/Entity.h"

namespace BrelkEngine {

using Navigation::Detour;

namespace {

constexpr float VELOCITY_SCALE = 60;
constexpr float MIN_TURNING_SPEED = 0.25f;
constexpr float TURN_INERTIA = 0.05f;

// An agent that has got nowhere for a while makes itself thin, and so gets past others in a narrow door.
constexpr float PATIENCE = 2;          ///< Seconds.
constexpr float SLOW_PROGRESS = 0.25f; ///< The share of its speed.
constexpr float WIDTH_CHANGE = 0.5f;   ///< Per second.
constexpr float MIN_WIDTH = 0.01f;     ///< The share of its radius.
constexpr float CROWDED_DISTANCE = 3;  ///< In radii.
constexpr float ARRIVAL_DISTANCE = 10; ///< In radii. Nobody forces a way to a place that others have taken.

// Where a way is barred, or its goal moves on, the crowd looks for another.
constexpr float SECONDS_BETWEEN_ATTEMPTS = 1;
constexpr int CROWD_LOOKAHEAD = 10; ///< In polygons. So near to the bar it does so by itself, but for the former goal.

// Agents with one destination gather around it, instead of pushing each other off it for ever.
constexpr float WAITING_PATIENCE = 1;                               ///< Seconds without coming nearer.
constexpr float MIN_APPROACH = 0.05f;                               ///< In radii. Less is trembling.
constexpr float TOUCHING_DISTANCE = 1.4f, LEAVING_DISTANCE = 1.75f; ///< In the sum of two radii.
constexpr float CONTACT_DISTANCE = 1.1f; ///< Likewise. Who gets so near to one on the goal itself stops at once.

float GetLevelDistance(const Vec3& a, const Vec3& b) {
    return (a.xz() - b.xz()).Length();
}

Vec3 ToVec3(const float* point) {
    return {point[0], point[1], point[2]};
}

/// Whether the way that the crowd has found, or looks for, will do for a goal close to its own. Each new request drops
/// it, and who is sent on every update would never get past a few walls.
bool KeepWay(Detour& detour, dtCrowdAgent& walker, dtPolyRef polygon, const Vec3& goal) {
    if (walker.corridor.getFirstPoly() == polygon) return false; // found at once, and the agent may be meant to halt
    if (walker.targetState != DT_CROWDAGENT_TARGET_VALID)
        return walker.targetState == DT_CROWDAGENT_TARGET_WAITING_FOR_PATH;

    const bool isFresh = walker.targetReplanTime < SECONDS_BETWEEN_ATTEMPTS;
    if (walker.corridor.getLastPoly() != walker.targetRef)
        return isFresh && walker.corridor.getPathCount() >= CROWD_LOOKAHEAD;
    const bool isOutdated = goal != ToVec3(walker.targetPos) || detour.unchangedFor <= walker.targetReplanTime;
    if (!isFresh && isOutdated) return false; // or else it would follow the goal's trail, or miss a gate that opened
    if (!walker.corridor.moveTargetPosition(&goal.x, &detour.query, &detour.filter)) return false;
    if (walker.corridor.getLastPoly() != polygon) return false;
    walker.targetRef = polygon; // but `targetPos` still tells what the way was found for
    return true;
}

} // namespace

NavAgent::NavAgent(std::shared_ptr<NavMesh> home, float radius, float height)
    : mesh(std::move(home)), radius(radius > 0 ? radius : mesh->settings.agentRadius),
      height(height > 0 ? height : mesh->settings.agentHeight),
      searchHeight(std::max(height > 0 ? height : mesh->boxHeight, mesh->settings.agentHeight)) {}

NavAgent::~NavAgent() {
    LeaveCrowd();
}

void NavAgent::JoinMesh() {
    mesh->agents.Add(Self<NavAgent>());
}

dtCrowdAgentParams NavAgent::GetCrowdParameters() const {
    dtCrowdAgentParams parameters{};
    parameters.radius = radius * width;
    parameters.height = height;
    parameters.maxAcceleration = acceleration;
    parameters.maxSpeed = waits ? 0 : maxSpeed;
    parameters.userData = const_cast<NavAgent*>(this);
    parameters.collisionQueryRange = radius * 12;
    parameters.pathOptimizationRange = radius * 30;
    parameters.separationWeight = radius * radius;
    parameters.updateFlags = DT_CROWD_ANTICIPATE_TURNS | DT_CROWD_OPTIMIZE_VIS | DT_CROWD_OPTIMIZE_TOPO;
    if (width == 1 && !settles) parameters.updateFlags |= DT_CROWD_OBSTACLE_AVOIDANCE; // or else it would not dare
    return parameters;
}

void NavAgent::SendCrowdParameters() {
    const dtCrowdAgentParams parameters = GetCrowdParameters();
    if (crowdIndex >= 0) mesh->detour->crowd.updateAgentParameters(crowdIndex, &parameters);
}

Vec3 NavAgent::GetReach() const {
    return Detour::GetReach(std::max(radius, mesh->settings.agentRadius), searchHeight);
}

bool NavAgent::AddToCrowd() {
    if (crowdIndex >= 0 || !mesh->detour) return crowdIndex >= 0;

    // The crowd itself looks for the floor only just around the point.
    if (!mesh->detour->FindPolygon(position, GetReach(), &position)) return false;
    const dtCrowdAgentParams parameters = GetCrowdParameters();
    crowdIndex = mesh->detour->crowd.addAgent(&position.x, &parameters);
    return crowdIndex >= 0;
}

void NavAgent::LeaveCrowd() {
    if (crowdIndex >= 0) mesh->detour->crowd.removeAgent(std::exchange(crowdIndex, -1));
}

void NavAgent::SetMaxSpeed(float value) {
    maxSpeed = value;
    SendCrowdParameters();
}

void NavAgent::SetAcceleration(float value) {
    acceleration = value;
    SendCrowdParameters();
}

bool NavAgent::Navigate(const Vec3& point) {
    const Vec3 target = mesh->matrix.Inverse() * point;
    const Vec3 formerGoal = goal;
    if (!AddToCrowd() || !HeadFor(target)) return false;
    const float change = destination ? formerGoal.DistanceToPoint(goal) : INFINITY;
    nearest = change > radius ? INFINITY : nearest + change;
    if (change > radius) slowFor = 0;
    if (change > radius && std::exchange(waits, false)) SendCrowdParameters();
    destination = target;
    return true;
}

bool NavAgent::HeadFor(const Vec3& target) {
    constexpr Vec3 OFF_BORDER(0.0001f, 0, 0.0001f); // of two tiles, along which a way zigzags
    Detour& detour = *mesh->detour;
    const dtPolyRef polygon = detour.FindPolygon(target + OFF_BORDER, GetReach(), &goal);
    if (!polygon) return false;
    dtCrowdAgent& walker = *detour.crowd.getEditableAgent(crowdIndex);
    const bool isClose = goal.DistanceToPoint(ToVec3(walker.targetPos)) < ARRIVAL_DISTANCE * radius;
    return (isClose && KeepWay(detour, walker, polygon, goal)) ||
           detour.crowd.requestMoveTarget(crowdIndex, polygon, &goal.x);
}

/// The crowd gives up an agent, or its goal, when it finds no floor there while tiles are rebuilt.
void NavAgent::Recover() {
    const dtCrowdAgent& walker = *mesh->detour->crowd.getAgent(crowdIndex);
    if (walker.state == DT_CROWDAGENT_STATE_INVALID) return LeaveCrowd(); // the next update looks for the floor again
    const bool hasNoGoal =
        walker.targetState == DT_CROWDAGENT_TARGET_NONE || walker.targetState == DT_CROWDAGENT_TARGET_FAILED;

    // Where the way was barred it has gone as far as it could. The crowd only sometimes looks whether it is free again.
    const bool isBarred = walker.partial && (waits || walker.ncorners == 0);
    const bool triesAgain = isBarred && walker.targetReplanTime > SECONDS_BETWEEN_ATTEMPTS;
    const bool isElsewhere = walker.targetState == DT_CROWDAGENT_TARGET_VALID && ToVec3(walker.targetPos) != goal;
    if (destination && (hasNoGoal || triesAgain || isElsewhere)) HeadFor(*destination);
}

void NavAgent::Stop() {
    destination.reset();
    if (crowdIndex >= 0) mesh->detour->crowd.resetMoveTarget(crowdIndex);
}

void NavAgent::SetPosition(const Vec3& point) {
    if (!std::isfinite(point.x + point.y + point.z)) return;
    destination.reset();
    LeaveCrowd(); // the next update or Navigate() enters it at the new place, standing still
    position = mesh->matrix.Inverse() * point;
    UpdateEntities();
}

void NavAgent::SetRotation(float degrees) {
    if (std::exchange(rotation, degrees) != degrees) UpdateEntities();
}

/// As the crow flies, to its destination or, where the way is barred, as far as it can go.
float NavAgent::GetWayLeft() const {
    return position.DistanceToPoint(ToVec3(mesh->detour->crowd.getAgent(crowdIndex)->corridor.getTarget()));
}

/// `step` is the way that the agent has made in that time.
void NavAgent::UpdateWidth(const Vec3& step, float seconds) {
    if (!(seconds > 0)) return;
    const dtCrowdAgent& walker = *mesh->detour->crowd.getAgent(crowdIndex);
    const float crowdedDistance = CROWDED_DISTANCE * radius;
    const bool isCrowded =
        walker.nneis > 0 && walker.neis[0].dist < crowdedDistance * crowdedDistance; // it is a square
    const bool isUnderway = destination && GetWayLeft() > ARRIVAL_DISTANCE * radius;

    // Over a second, so that being pushed to and fro does not count.
    progress = Mix(progress, step / seconds, Min(seconds, 1.0f));
    slowFor = progress.Length() < SLOW_PROGRESS * maxSpeed ? slowFor + seconds : 0;
    const bool isBlocked = isCrowded && isUnderway && slowFor > 0;
    blockedFor = isBlocked ? blockedFor + seconds : 0;
    if (isBlocked && blockedFor <= PATIENCE) return;
    const float change = isBlocked ? -WIDTH_CHANGE : WIDTH_CHANGE;
    const float former = std::exchange(width, Clamp(width + change * seconds, MIN_WIDTH, 1.0f));
    if (width != former) SendCrowdParameters();
}

/// Who shies away from those that stand beyond its place runs to and fro before it for ever. At the end of its way an
/// agent stops doing so, unless somebody wants to pass.
void NavAgent::UpdateSettling() {
    dtCrowd& crowd = mesh->detour->crowd;
    const dtCrowdAgent& walker = *crowd.getAgent(crowdIndex);
    const float crowdedDistance = CROWDED_DISTANCE * radius;
    const bool isAtEnd = destination && GetWayLeft() < crowdedDistance && slowFor > WAITING_PATIENCE;
    const auto isPassing = [&](const dtCrowdNeighbour& neighbour) {
        const dtCrowdAgent& agent = *crowd.getAgent(neighbour.idx);
        if (!agent.active || neighbour.dist > crowdedDistance * crowdedDistance) return false;
        const auto& other = *static_cast<const NavAgent*>(agent.params.userData);
        return other.destination && other.GetWayLeft() > crowdedDistance;
    };
    const bool isInTheWay = std::any_of(walker.neis, walker.neis + walker.nneis, isPassing);
    if (std::exchange(settles, isAtEnd && !isInTheWay) != settles) SendCrowdParameters();
}

void NavAgent::UpdateWaiting(float seconds) {
    const float distance = destination ? position.DistanceToPoint(goal) : INFINITY;
    const bool isNearer = distance < nearest - MIN_APPROACH * radius;
    nearestFor = isNearer ? 0 : nearestFor + seconds;
    if (isNearer) nearest = distance;
    if (std::exchange(waits, destination && IsGoalTaken(distance)) != waits) SendCrowdParameters();
}

/// Whether the agent touches another that is before it in the crowd around its goal, or shares the place itself with
/// one that stands. Who has no destination belongs to the crowd where he stands.
bool NavAgent::IsGoalTaken(float distance) const {
    dtCrowd& crowd = mesh->detour->crowd;
    const dtCrowdAgent& walker = *crowd.getAgent(crowdIndex);
    const bool isStuck = waits || nearestFor >= WAITING_PATIENCE;
    return std::any_of(walker.neis, walker.neis + walker.nneis, [&](const dtCrowdNeighbour& neighbour) {
        const dtCrowdAgent& agent = *crowd.getAgent(neighbour.idx);
        if (!agent.active) return false;
        const auto& other = *static_cast<const NavAgent*>(agent.params.userData);
        if ((!isStuck || !other.destination) && walker.ncorners > 1) return false; // the way there leads round a corner
        const float reach = radius + other.radius, gap = GetLevelDistance(position, other.position);
        const float apart = goal.DistanceToPoint(other.destination ? other.goal : other.position);
        const bool isOnGoal = Max(apart, other.position.DistanceToPoint(goal)) < reach / 3;
        if (apart > reach || (!isStuck && !(isOnGoal && gap < reach * CONTACT_DISTANCE))) return false;
        const bool stands = !other.destination || other.waits;
        const bool isBehind = other.position.DistanceToPoint(goal) < distance && (stands || other.GetWayLeft() < reach);
        return (isBehind || (stands && GetWayLeft() < reach)) &&
               gap < reach * (waits ? LEAVING_DISTANCE : TOUCHING_DISTANCE);
    });
}

void NavAgent::Update(float seconds) {
    if (!AddToCrowd()) return;
    const auto& [x, y, z] = mesh->detour->crowd.getAgent(crowdIndex)->npos;
    const Vec3 step = Vec3(x, y, z) - position;
    velocity = step * VELOCITY_SCALE;
    position = {x, y, z};
    UpdateWidth(step, seconds);
    UpdateSettling();
    UpdateWaiting(seconds);
    if (Vec2(velocity.x, velocity.z).Length() > MIN_TURNING_SPEED)
        rotation = MixAngle(ATan(velocity.x, velocity.z), rotation, TURN_INERTIA);
    Recover();
    UpdateEntities(); // last, since an entity may send its own agent elsewhere as it is moved
}

void NavAgent::UpdateEntities() {
    std::erase_if(riders, [](const Rider& rider) { return rider.entity.expired(); });
    const Quat heading = Quat(Vec3(0, rotation, 0)) * mesh->matrix.GetQuaternion();
    for (const auto& [rider, offset] : riders) {
        const auto entity = rider.lock();
        entity->SetPosition(mesh->matrix * position + offset.GetPosition(), true);
        entity->SetRotation(offset.GetQuaternion() * heading, true);
    }
}

void NavAgent::ReturnWith(const Entity& entity) {
    const auto isEntity = [&](const Rider& rider) { return rider.entity.lock().get() == &entity; };
    const Mat4 offset = std::ranges::find_if(riders, isEntity)->offset;
    const Quat heading = offset.GetQuaternion().Inverse() * entity.GetQuaternion(true);
    rotation = (heading * mesh->matrix.GetQuaternion().Inverse()).ToEuler().y;
    const auto wanted = destination;
    SetPosition(entity.GetPosition(true) - offset.GetPosition());
    destination = wanted;
    nearest = INFINITY;
}

std::shared_ptr<NavAgent> CreateNavAgent(const std::shared_ptr<NavMesh>& mesh, float radius, float height) {
    constexpr float MAX_RADIUS = 50; // the crowd's search for neighbours grows with its square
    if (!mesh || !std::isfinite(radius + height) || radius > MAX_RADIUS) {
        Print("Error: A navigation agent needs a navigation mesh and a radius of at most 50.");
        return nullptr;
    }
    auto agent = std::make_shared<NavAgent>(mesh, radius, height);
    agent->JoinMesh();
    return agent;
}

} // namespace BrelkEngine
