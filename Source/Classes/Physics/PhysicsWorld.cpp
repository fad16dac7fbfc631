#include "Classes/Physics/PhysicsWorld.h"

#include "Classes/Physics/PhysicsJoint.h"
#include "Classes/Physics/PhysicsNode.h"
#include "Classes/Physics/Simulation.h"

#include <chrono>
#include <utility>

namespace BrelkEngine::Physics {

PhysicsWorld::PhysicsWorld(Dimension dimension) : dimension(dimension) {}

PhysicsWorld::~PhysicsWorld() = default;

void PhysicsWorld::Initialize() {
    if (simulation) return;
    simulation = dimension == Dimension::Two ? CreateSimulation2D(*this) : CreateSimulation3D(*this);
    simulation->SettingsChanged();
}

void PhysicsWorld::DestroyWorlds() {
    const auto self = shared_from_this(); // the nodes may be the last owners
    if (simulation) simulation->PrepareToEnd();
    while (!nodes.empty()) (*nodes.begin())->DestroyBody();
    simulation.reset();
}

Simulation& PhysicsWorld::GetSimulation() {
    Initialize();
    return *simulation;
}

std::shared_ptr<PhysicsThreadResult> PhysicsWorld::Step(const StepSettings& step) {
    using std::chrono::steady_clock;
    const auto start = steady_clock::now();
    ++stepCount;
    for (PhysicsNode* node : updatedNodes) node->Update(step.GetDuration());
    GetSimulation().Step(step);

    for (const PhysicsJoint* joint : std::exchange(movedJoints, {}))
        result->joints.push_back({joint->GetOwner(), joint->GetPose()});

    PhysicsStats& stats = result->stats;
    stats.threads = simulation->GetThreadCount();
    if (recordStats) {
        stats.physicstime = std::chrono::round<std::chrono::milliseconds>(steady_clock::now() - start).count();
        stats.substeps = step.substeps;
        stats.iterations = step.iterations;
        stats.collisions = result->contacts.size();
        stats.activebodies = result->bodies.size();
        stats.activejoints = result->joints.size();
    }

    auto finished = std::exchange(result, std::make_shared<PhysicsThreadResult>());
    result->bodies.reserve(finished->bodies.size());
    result->contacts.reserve(finished->contacts.size());
    return finished;
}

void PhysicsWorld::SetGravity(const Vec3& value) {
    gravity = value;
    SettingsChanged();
}

void PhysicsWorld::SetCollisionResponse(int typeA, int typeB, int response) {
    responses.Set(typeA, typeB, response);
    SettingsChanged();
}

void PhysicsWorld::ClearCollisionResponses() {
    responses.Clear();
    SettingsChanged();
}

void PhysicsWorld::SettingsChanged() {
    if (simulation) simulation->SettingsChanged();
    for (PhysicsNode* node : nodes) node->Wake();
}

int PhysicsWorld::GetCollisionResponse(const PhysicsNode& a, const PhysicsNode& b) const {
    if (a.Carries(b) || b.Carries(a)) return RESPONSE_NONE;
    return responses.Get(a.GetSettings().collisionType, b.GetSettings().collisionType);
}

void PhysicsWorld::AddNode(PhysicsNode& node, bool updated) {
    if (nodes.insert(&node).second && updated) updatedNodes.push_back(&node);
}

void PhysicsWorld::RemoveNode(PhysicsNode& node) {
    nodes.erase(&node);
    std::erase(updatedNodes, &node);
}

void PhysicsWorld::AddContact(const PhysicsNode& a, const PhysicsNode& b, const Vec3& position, const Vec3& normal,
                              float speed, int subIndex) {
    result->contacts.push_back({a.GetEntity(), b.GetEntity(), position, normal, speed, subIndex});
}

void PhysicsWorld::AddMovedNode(const PhysicsNode& node) {
    result->bodies.push_back(node.Describe());
    movedJoints.insert(node.GetJoints().begin(), node.GetJoints().end());
}

} // namespace BrelkEngine::Physics
