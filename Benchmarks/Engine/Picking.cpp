#include "Classes/Models/Primitives.h"
#include "Classes/Scene/World.h"
#include "Tests/Support/CompareSpeeds.h"

#include <btBulletCollisionCommon.h>

#include <random>

namespace BrelkEngine {
namespace {

constexpr int BOXES = 20000, RAYS = 20000;
constexpr float SIZE = 200;

btVector3 ToBullet(const Vec3& point) {
    return {point.x, point.y, point.z};
}

/// `ratio` compares 20,000 rays for the closest of 20,000 boxes to Bullet's ray test. It should stay below 2.
void PickClosest(benchmark::State& state) {
    std::mt19937 random;
    std::uniform_real_distribution<float> place(-SIZE / 2, SIZE / 2);
    const auto pickPoint = [&] { return Vec3(place(random), place(random), place(random)); };

    const auto world = CreateWorld();
    const auto original = CreateBox(nullptr);
    btBoxShape shape({0.5f, 0.5f, 0.5f});
    std::vector<std::unique_ptr<btCollisionObject>> objects;
    btDefaultCollisionConfiguration configuration;
    btCollisionDispatcher dispatcher(&configuration);
    btDbvtBroadphase broadphase;
    btCollisionWorld peer(&dispatcher, &broadphase, &configuration);
    std::vector<std::shared_ptr<Entity>> boxes;
    for (int i = 0; i < BOXES; ++i) {
        const Vec3 position = pickPoint();
        boxes.emplace_back(original->InstantiateInto(world))->SetPosition(position);
        auto& object = objects.emplace_back(std::make_unique<btCollisionObject>());
        object->setCollisionShape(&shape);
        object->getWorldTransform().setOrigin(ToBullet(position));
        peer.addCollisionObject(object.get());
    }

    std::vector<std::pair<Vec3, Vec3>> rays(RAYS);
    for (auto& [start, end] : rays) start = pickPoint(), end = pickPoint();
    int hits = 0, peerHits = 0;
    const auto pick = [&] {
        for (const auto& [start, end] : rays) hits += world->Pick(start, end, 0, true).success;
    };
    const auto pickWithBullet = [&] {
        for (const auto& [start, end] : rays) {
            btCollisionWorld::ClosestRayResultCallback result(ToBullet(start), ToBullet(end));
            peer.rayTest(result.m_rayFromWorld, result.m_rayToWorld, result);
            peerHits += result.hasHit();
        }
    };
    Testing::CompareSpeeds(state, pick, pickWithBullet);
    state.counters["hits"] = double(hits) / peerHits;
}

BENCHMARK(PickClosest)->Iterations(10)->UseRealTime()->Unit(benchmark::kMillisecond);

} // namespace
} // namespace BrelkEngine
