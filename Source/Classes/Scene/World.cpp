#include "Classes/Scene/World.h"

#include "Classes/Core/Report.h"
#include "Classes/Core/ThreadManager.h"
#include "Classes/Files/Clock.h"
#include "Classes/Physics/PhysicsThreadManager.h"
#include "Classes/Rendering/RenderOctreeNode.h"
#include "Classes/Rendering/RenderWorld.h"
#include "Classes/Scene/Actors/ActorBase.h"
#include "Classes/Scene/Entity.h"
#include "Classes/Scene/OctreeNode.h"
#include "Classes/Terrain/Terrain.h"

namespace BrelkEngine {
namespace {

using Physics::PhysicsWorld;
using Render::RenderWorld;

constexpr float DEFAULT_AMBIENT_LIGHT = 0.25f;
constexpr int MAX_SHADOW_QUALITY = 2;

constexpr float DEFAULT_OCTREE_SIZE = 1024;
constexpr float SMALLEST_CELL_SIZE = 16;

/// Lowers the octree's floor, so that things that stand at height 0 do not straddle the first split.
constexpr float OCTREE_FLOOR_OFFSET = 10;

constexpr struct {
    CollisionType a, b;
    CollisionResponse response;
} DEFAULT_RESPONSES[] = {
    {COLLISION_SCENE, COLLISION_PLAYER, RESPONSE_COLLIDE},
    {COLLISION_PLAYER, COLLISION_PLAYER, RESPONSE_COLLIDE},
    {COLLISION_PROP, COLLISION_PLAYER, RESPONSE_COLLIDE},
    {COLLISION_DEBRIS, COLLISION_SCENE, RESPONSE_COLLIDE},
    {COLLISION_DEBRIS, COLLISION_DEBRIS, RESPONSE_NONE},
    {COLLISION_DEBRIS, COLLISION_PROP, RESPONSE_COLLIDE},
    {COLLISION_SCENE, COLLISION_PROP, RESPONSE_COLLIDE},
    {COLLISION_PROP, COLLISION_PROP, RESPONSE_COLLIDE},
    {COLLISION_PLAYER, COLLISION_TRIGGER, RESPONSE_SENSOR},
    {COLLISION_PROJECTILE, COLLISION_PROP, RESPONSE_COLLIDE},
    {COLLISION_PROJECTILE, COLLISION_SCENE, RESPONSE_COLLIDE},
    {COLLISION_LINEOFSIGHT, COLLISION_SCENE, RESPONSE_COLLIDE},
};

} // namespace

std::shared_ptr<World> CreateWorld() {
    auto world = std::make_shared<World>();
    world->Initialize();
    return world;
}

World::World()
    : clock(CreateClock()), updatedEntities(&Entity::updateMark), unplacedEntities(&Entity::placementMark),
      movedObstacles(&Entity::navigationMark), movedBodies(&Entity::bodyMatrixMark),
      actorsToStart(&ActorBase::startMark), terrainsToRender(&Terrain::renderMark),
      terrainsToCollide(&Terrain::collisionMark), physicsThread(std::make_shared<Physics::PhysicsThreadManager>()),
      renderWorld(std::make_shared<RenderWorld>()) {}

World::~World() {
    physicsThread->Finish();
    RenderWorld::GetThreadManager()->Post(&RenderWorld::Release, std::move(renderWorld));
}

void World::Initialize() {
    SetAmbientLight(Vec3(DEFAULT_AMBIENT_LIGHT));
    BuildOctree(DEFAULT_OCTREE_SIZE);
    for (const auto& [a, b, response] : DEFAULT_RESPONSES) SetCollisionResponse(a, b, response);
}

uint64_t World::GetTime() const {
    return clock->GetTime();
}

void World::Pause() {
    clock->Pause();
}

void World::Resume() {
    clock->Resume();
}

void World::SetGravity(float x, float y, float z) {
    if (Vec3(x, y, z) == gravity) return;
    if (!std::isfinite(x + y + z)) return Print("Error: Gravity must be finite.");
    gravity = Vec3(x, y, z);
    physicsThread->Post(&PhysicsWorld::SetGravity, physicsThread->GetWorld(), gravity);
}

void World::SetCollisionResponse(int typeA, int typeB, int response) {
    collisionResponses.Set(typeA, typeB, response);
    physicsThread->Post(&PhysicsWorld::SetCollisionResponse, physicsThread->GetWorld(), typeA, typeB, response);
}

int World::GetCollisionResponse(int typeA, int typeB) const {
    return collisionResponses.Get(typeA, typeB);
}

void World::ClearCollisionResponses() {
    collisionResponses.Clear();
    physicsThread->Post(&PhysicsWorld::ClearCollisionResponses, physicsThread->GetWorld());
}

void World::SetAmbientLight(const Vec3& color) {
    if (color == ambientLight) return;
    ambientLight = color;
    Post(&RenderWorld::SetAmbientLight, renderWorld, color);
}

void World::SetShadowQuality(int level) {
    if (level < 0 || level > MAX_SHADOW_QUALITY || level == shadowQuality) return;
    shadowQuality = level;
    InvalidateShadows();
}

void World::InvalidateShadows() {
    for (const auto& entity : GetEntities())
        if (entity->GetShadows()) entity->InvalidateShadows();
}

void World::SetRenderParameter(float value) {
    if (value == renderParameter || std::isnan(value)) return;
    renderParameter = value;
    Post(&RenderWorld::SetRecordFactor, renderWorld, value);
}

void World::AddLinkedWorld(const std::shared_ptr<World>& other) {
    Assert(other, "World must not be NULL");
    linkedWorlds.push_back(other);
    Post(&RenderWorld::AddLinkedWorld, renderWorld, other->renderWorld);
}

void World::RecordStats(bool enable) {
    if (enable == recordStats) return;
    recordStats = enable;
    physicsThread->Post(&PhysicsWorld::SetRecordStats, physicsThread->GetWorld(), enable);
    Post(&RenderWorld::RecordStats, renderWorld, enable);
}

void World::SetOctreeSize(float size) {
    Assert(size > 0 && std::isfinite(size), "Invalid parameter.");
    if (size == octreeSize) return;

    std::vector<std::shared_ptr<Entity>> placed;
    octree->CollectEntities(placed);
    for (const auto& entity : placed) {
        entity->RemoveFromOctree();
        entity->UpdateOctree();
    }
    BuildOctree(size);
    FlushOctreeUpdates();
}

void World::BuildOctree(float size) {
    octreeSize = size;
    const Vec3 half(size / 2);
    const Aabb bounds(-half - Vec3(0, OCTREE_FLOOR_OFFSET, 0), half);
    octree = std::make_shared<Core::OctreeNode>(Self<World>(), bounds, Round(Log2(size / SMALLEST_CELL_SIZE)));
    Post(&RenderWorld::SetOctree, renderWorld, octree->GetMirror());
}

} // namespace BrelkEngine
