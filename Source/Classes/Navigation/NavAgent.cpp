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

} // namespace

NavAgent::NavAgent(std::shared_ptr<NavMesh> home, float radius, float height)
    : mesh(std::move(home)), radius(radius > 0 ? radius : mesh->settings.agentRadius),
      height(height > 0 ? height : mesh->boxHeight) {}

NavAgent::~NavAgent() {
    LeaveCrowd();
}

void NavAgent::JoinMesh() {
    mesh->agents.Add(Self<NavAgent>());
}

dtCrowdAgentParams NavAgent::GetCrowdParameters() const {
    dtCrowdAgentParams parameters{};
    parameters.radius = radius;
    parameters.height = height;
    parameters.maxAcceleration = acceleration;
    parameters.maxSpeed = maxSpeed;
    parameters.collisionQueryRange = radius * 12;
    parameters.pathOptimizationRange = radius * 30;
    parameters.separationWeight = radius * radius;
    parameters.updateFlags = DT_CROWD_ANTICIPATE_TURNS;
    return parameters;
}

void NavAgent::SendCrowdParameters() {
    const dtCrowdAgentParams parameters = GetCrowdParameters();
    if (crowdIndex >= 0) mesh->detour->crowd.updateAgentParameters(crowdIndex, &parameters);
}

bool NavAgent::AddToCrowd() {
    if (crowdIndex >= 0 || !mesh->detour) return crowdIndex >= 0;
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

bool NavAgent::Navigate(const Vec3& destination) {
    if (!AddToCrowd()) return false;
    Detour& detour = *mesh->detour;

    // An agent that lost the mesh under its feet looks for it again.
    dtCrowdAgent& walker = *detour.crowd.getEditableAgent(crowdIndex);
    if (walker.state == DT_CROWDAGENT_STATE_INVALID) walker.state = DT_CROWDAGENT_STATE_WALKING;

    const Vec3 reach =
        Detour::GetReach(std::max(radius, mesh->settings.agentRadius), std::max(height, mesh->settings.agentHeight));
    Vec3 target;
    const dtPolyRef polygon = detour.FindPolygon(mesh->matrix.Inverse() * destination, reach, &target);
    return polygon && detour.crowd.requestMoveTarget(crowdIndex, polygon, &target.x);
}

void NavAgent::Stop() {
    if (crowdIndex >= 0) mesh->detour->crowd.resetMoveTarget(crowdIndex);
}

void NavAgent::SetPosition(const Vec3& point) {
    if (!std::isfinite(point.x + point.y + point.z)) return;
    LeaveCrowd(); // the next update or Navigate() enters it at the new place, standing still
    position = mesh->matrix.Inverse() * point;
    UpdateEntities();
}

void NavAgent::SetRotation(float degrees) {
    if (std::exchange(rotation, degrees) != degrees) UpdateEntities();
}

void NavAgent::Update() {
    if (crowdIndex < 0) {
        AddToCrowd();
        return;
    }
    const auto& [x, y, z] = mesh->detour->crowd.getAgent(crowdIndex)->npos;
    velocity = (Vec3(x, y, z) - position) * VELOCITY_SCALE;
    position = {x, y, z};
    if (Vec2(velocity.x, velocity.z).Length() > MIN_TURNING_SPEED)
        rotation = MixAngle(ATan(velocity.x, velocity.z), rotation, TURN_INERTIA);
    UpdateEntities();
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
