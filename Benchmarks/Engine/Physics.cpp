#include "Classes/Models/Primitives.h"
#include "Classes/Physics/Collider.h"
#include "Classes/Physics/PhysicsShape.h"
#include "Classes/Scene/World.h"
#include "Tests/Support/CompareSpeeds.h"

#include <benchmark/benchmark.h>
#include <btBulletDynamicsCommon.h>
#include <functional>

// The first two drop the same 2,000 boxes and run the same steps. `ThroughWorld` should take at most 1.3 times as long.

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

std::vector<std::shared_ptr<Entity>> PlaceBodies(const std::shared_ptr<World>& world, Entity& original, int count,
                                                 const std::function<Vec3(int)>& placeOf) {
    std::vector<std::shared_ptr<Entity>> bodies;
    for (int i = 0; i < count; ++i) {
        const auto body = bodies.emplace_back(original.InstantiateInto(world));
        body->SetPosition(placeOf(i));
        body->SetElasticity(0);
        body->SetMass(1);
    }
    return bodies;
}

void ThroughWorld(benchmark::State& state) {
    const auto world = CreateWorld();
    world->SetGravity(0, GRAVITY, 0);
    const auto floor = CreateBox(world, FLOOR_SIZE, 1, FLOOR_SIZE);
    const auto boxes = PlaceBodies(world, *CreateBox(nullptr), BOXES, PlaceOf);
    for (int i = 0; i < 2; ++i) world->Update(FREQUENCY);
    for (auto _ : state) world->Update(FREQUENCY);
}

/// Bullet's usual set-up.
struct BulletWorld {
    BulletWorld() {
        dynamics.setGravity({0, GRAVITY, 0});
        dynamics.getSolverInfo().m_solverMode |= SOLVER_USE_2_FRICTION_DIRECTIONS;
    }

    btRigidBody& Add(float mass, btCollisionShape& shape, const Vec3& place) {
        btVector3 inertia(0, 0, 0);
        if (mass > 0) shape.calculateLocalInertia(mass, inertia);
        auto& body = bodies.emplace_back(std::make_unique<btRigidBody>(mass, nullptr, &shape, inertia));
        body->translate({place.x, place.y, place.z});
        dynamics.addRigidBody(body.get());
        return *body;
    }

    void Step() { dynamics.stepSimulation(1.0f / FREQUENCY, 0); }

    std::vector<std::unique_ptr<btRigidBody>> bodies;
    btDefaultCollisionConfiguration configuration;
    btCollisionDispatcher dispatcher{&configuration};
    btDbvtBroadphase broadphase;
    btSequentialImpulseConstraintSolver solver;
    btDiscreteDynamicsWorld dynamics{&dispatcher, &broadphase, &solver, &configuration};
};

void BulletAlone(benchmark::State& state) {
    btBoxShape floorShape({FLOOR_SIZE / 2, 0.5f, FLOOR_SIZE / 2}), boxShape({0.5f, 0.5f, 0.5f});
    BulletWorld world;
    world.Add(0, floorShape, Vec3());
    for (int i = 0; i < BOXES; ++i) world.Add(1, boxShape, PlaceOf(i));
    world.Step();
    for (auto _ : state) world.Step();
}

/// `ratio` compares 600 balls that roll on a mesh of 80,000 triangles through `World` to Bullet alone. It should stay
/// below 1.2.
void RollBalls(benchmark::State& state) {
    constexpr int BALLS = 600, CELLS = 200, STEPS_AT_ONCE = 20;
    const auto heightAt = [](float x, float z) { return 2 * std::sin(x / 9) * std::cos(z / 7); };
    const auto placeOf = [&](int ball) {
        const float x = ball % 30 * 6 - 87, z = ball / 30 * 9 - 85.5f;
        return Vec3(x, heightAt(x, z) + 1, z);
    };
    std::vector<Vertex> vertices;
    std::vector<uint32_t> indices;
    btTriangleMesh triangles;
    for (int z = 0; z <= CELLS; ++z) {
        for (int x = 0; x <= CELLS; ++x) {
            const float u = x - CELLS / 2, v = z - CELLS / 2;
            vertices.emplace_back(Vec3(u, heightAt(u, v), v), Vec3(), Vec2());
            const uint32_t a = x + z * (CELLS + 1), b = a + CELLS + 1;
            if (x < CELLS && z < CELLS) indices.insert(indices.end(), {a, b, a + 1, a + 1, b, b + 1});
        }
    }
    const auto cornerOf = [&](size_t i) {
        return btVector3(vertices[i].position.x, vertices[i].position.y, vertices[i].position.z);
    };
    for (size_t i = 0; i < indices.size(); i += 3)
        triangles.addTriangle(cornerOf(indices[i]), cornerOf(indices[i + 1]), cornerOf(indices[i + 2]));

    btBvhTriangleMeshShape groundShape(&triangles, true);
    btSphereShape ballShape(0.5f);
    BulletWorld peer;
    peer.Add(0, groundShape, Vec3());
    for (int i = 0; i < BALLS; ++i) peer.Add(1, ballShape, placeOf(i));

    const auto world = CreateWorld();
    world->SetGravity(0, GRAVITY, 0);
    const auto ground = CreateModel(world);
    const auto mesh = CreateMesh(MESH_TRIANGLES, std::move(vertices), std::move(indices));
    ground->AddMesh(mesh);
    ground->UpdateBounds();
    ground->SetCollider(CreateMeshCollider(mesh));
    const auto balls = PlaceBodies(world, *CreateSphere(nullptr), BALLS, placeOf);

    const auto roll = [&] {
        for (int i = 0; i < STEPS_AT_ONCE; ++i) world->Update(FREQUENCY);
    };
    const auto rollWithBullet = [&] {
        for (int i = 0; i < STEPS_AT_ONCE; ++i) peer.Step();
    };
    roll();
    rollWithBullet();
    Testing::CompareSpeeds(state, roll, rollWithBullet);
}

/// `ratio` compares 10,000 boxes in one place to the same boxes side by side, and should stay below 2.
void BuildCrowdedCollider(benchmark::State& state) {
    const auto build = [](float distance) {
        std::vector<std::shared_ptr<Collider>> boxes;
        for (int i = 0; i < 10000; ++i) boxes.push_back(CreateBoxCollider(1, 1, 1, i * distance));
        benchmark::DoNotOptimize(CreateCompoundCollider(boxes)->GetShape()->GetCollision(Vec3(1)));
    };
    Testing::CompareSpeeds(state, [&] { build(0); }, [&] { build(2); });
}

/// `ratio` compares two meshes of 4,096 triangles to two of 256, and should stay below 40.
void FindClosestPoints(benchmark::State& state) {
    const auto find = [](int segments) {
        const auto ball = CreateMeshCollider(CreateSphere(nullptr, 1, segments)->lods.front()->meshes.front());
        ball->GetBounds(); // builds what the queries need
        return [ball] {
            Vec3 point, other;
            for (const Vec3& way : {Vec3(0, 0, 3), Vec3(3, 4, 5), Vec3(-9, 9, 1)})
                ball->ClosestPoint(ball, Mat4(), Mat4(way, Quat(Vec3(10, 20, 30))), point, other);
        };
    };
    Testing::CompareSpeeds(state, find(64), find(16));
}

BENCHMARK(ThroughWorld)->Iterations(STEPS)->UseRealTime()->Unit(benchmark::kMillisecond);
BENCHMARK(BulletAlone)->Iterations(STEPS)->UseRealTime()->Unit(benchmark::kMillisecond);
BENCHMARK(RollBalls)->Iterations(20)->UseRealTime()->Unit(benchmark::kMillisecond);
BENCHMARK(BuildCrowdedCollider)->Iterations(5)->Unit(benchmark::kMillisecond);
BENCHMARK(FindClosestPoints)->Iterations(20)->Unit(benchmark::kMillisecond);

} // namespace
} // namespace BrelkEngine
