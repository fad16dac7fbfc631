#include "Classes/Models/Primitives.h"
#include "Classes/Scene/World.h"

#include <benchmark/benchmark.h>
#include <btBulletDynamicsCommon.h>

// Both drop the same 2,000 boxes and run the same steps. `ThroughWorld` should take at most 1.3 times as long.

namespace BrelkEngine {
namespace {

constexpr int BOXES = 2000, ROW = 20;
constexpr int STEPS = 150;
constexpr float FLOOR_SIZE = 200;

/// World::Update() also paces the frame. So that it never waits, time runs this much faster and gravity is stronger to
/// match, on both sides.
constexpr int SPEED_UP = 20, FREQUENCY = 60 * SPEED_UP;
constexpr float GRAVITY = -9.81f * SPEED_UP * SPEED_UP;

Vec3 PlaceOf(int box) {
    return Vec3(box % ROW, box / (ROW * ROW), box / ROW % ROW) * Vec3(1.5f, 1.05f, 1.5f) + Vec3(0, 1.1f, 0);
}

void ThroughWorld(benchmark::State& state) {
    const auto world = CreateWorld();
    world->SetGravity(0, GRAVITY, 0);
    const auto floor = CreateBox(world, FLOOR_SIZE, 1, FLOOR_SIZE);
    const auto original = CreateBox(nullptr);
    std::vector<std::shared_ptr<Entity>> boxes;
    for (int i = 0; i < BOXES; ++i) {
        const auto box = boxes.emplace_back(original->InstantiateInto(world));
        box->SetPosition(PlaceOf(i));
        box->SetElasticity(0);
        box->SetMass(1);
    }
    for (int i = 0; i < 2; ++i) world->Update(FREQUENCY);
    for (auto _ : state) world->Update(FREQUENCY);
}

void BulletAlone(benchmark::State& state) {
    btBoxShape floorShape({FLOOR_SIZE / 2, 0.5f, FLOOR_SIZE / 2}), boxShape({0.5f, 0.5f, 0.5f});
    btVector3 inertia;
    boxShape.calculateLocalInertia(1, inertia);
    std::vector<std::unique_ptr<btRigidBody>> bodies;

    btDefaultCollisionConfiguration configuration;
    btCollisionDispatcher dispatcher(&configuration);
    btDbvtBroadphase broadphase;
    btSequentialImpulseConstraintSolver solver;
    btDiscreteDynamicsWorld world(&dispatcher, &broadphase, &solver, &configuration);
    world.setGravity({0, GRAVITY, 0});
    world.getSolverInfo().m_solverMode |= SOLVER_USE_2_FRICTION_DIRECTIONS;

    world.addRigidBody(bodies.emplace_back(std::make_unique<btRigidBody>(0, nullptr, &floorShape)).get());
    for (int i = 0; i < BOXES; ++i) {
        auto& box = bodies.emplace_back(std::make_unique<btRigidBody>(1, nullptr, &boxShape, inertia));
        const Vec3 place = PlaceOf(i);
        box->translate({place.x, place.y, place.z});
        world.addRigidBody(box.get());
    }
    world.stepSimulation(1.0f / FREQUENCY, 0);
    for (auto _ : state) world.stepSimulation(1.0f / FREQUENCY, 0);
}

BENCHMARK(ThroughWorld)->Iterations(STEPS)->UseRealTime()->Unit(benchmark::kMillisecond);
BENCHMARK(BulletAlone)->Iterations(STEPS)->UseRealTime()->Unit(benchmark::kMillisecond);

} // namespace
} // namespace BrelkEngine
