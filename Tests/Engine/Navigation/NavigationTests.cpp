#include "Classes/Brushes/Brush.h"
#include "Classes/Navigation/NavAgent.h"
#include "Classes/Navigation/NavMesh.h"
#include "Classes/Physics/Collider.h"
#include "Classes/Scene/Pivot.h"
#include "Classes/Terrain/Terrain.h"
#include "Tests/Engine/Support/RenderTest.h"
#include "Tests/Engine/Support/RunLua.h"

#include <nlohmann/json.hpp>

using namespace BrelkEngine;
using namespace BrelkEngine::Testing;

namespace {

float Length(const std::vector<Vec3>& path) {
    float length = 0;
    for (size_t i = 1; i < path.size(); ++i) length += path[i].DistanceToPoint(path[i - 1]);
    return length;
}

/// A floor of 40 by 40 under 4 by 4 tiles whose size is no multiple of the cell size, and a wall of 20 along Z.
struct Navigating : testing::Test {
    Navigating() {
        floor->SetPosition(0, -0.5f, 0);
        wall->SetPosition(0, 1.5f, 0);
    }

    float Crossing() { return Length(mesh->PlotPath({-10, 0, 0}, {10, 0, 0})); }

    bool UpdateUntil(const std::function<bool()>& condition) {
        return WaitUntil([&] { return world->Update(), condition(); });
    }

    std::shared_ptr<World> world = CreateWorld();
    std::shared_ptr<Model> floor = CreateBox(world, 40, 1, 40), wall = CreateBox(world, 1, 3, 20);
    std::shared_ptr<NavMesh> mesh = CreateNavMesh(world, 40, 20, 40, 4, 4, 0.22f);
};

constexpr float STRAIGHT = 20, AROUND = 29.5f;

} // namespace

TEST_F(Navigating, APathBendsRoundAWallAcrossTiles) {
    EXPECT_EQ(Crossing(), 0);
    mesh->Build();
    EXPECT_NEAR(Crossing(), AROUND, 1.5f);
    EXPECT_TRUE(mesh->PlotPath({-10, 0, 0}, {30, 0, 0}).empty());

    for (int i = 0; i < 100; ++i) {
        const Vec3 point = mesh->RandomPoint();
        EXPECT_TRUE(mesh->IntersectsPoint(point, 0.1f)) << point.ToString();
        EXPECT_FALSE(mesh->IntersectsPoint(point + Vec3(0, 0.2f, 0), 0.1f));
    }

    mesh->SetRotation(0, 90, 0);
    mesh->SetPosition(100, 0, 0);
    EXPECT_NEAR(Length(mesh->PlotPath({100, 0, -10}, {100, 0, 10})), AROUND, 1.5f);
}

TEST_F(Navigating, ObstaclesThatChangeRebuildTheirTiles) {
    const auto becomes = [&](float length) {
        return UpdateUntil([&] { return std::abs(Crossing() - length) < 1.5f; });
    };
    mesh->Build();
    wall->SetPosition(15, 1.5f, 0);
    EXPECT_TRUE(becomes(STRAIGHT));
    wall->SetPosition(0, 1.5f, 0);
    EXPECT_TRUE(becomes(AROUND));
    wall->SetNavigationMode(false);
    EXPECT_TRUE(becomes(STRAIGHT));
    wall->SetNavigationMode(true);
    EXPECT_TRUE(becomes(AROUND));
    wall = nullptr;
    EXPECT_TRUE(becomes(STRAIGHT));

    floor = nullptr;
    EXPECT_TRUE(becomes(0));
    const auto slab = CreateBoxBrush(world, 40, 1, 40);
    slab->SetPosition(0, -0.5f, 0);
    EXPECT_TRUE(becomes(STRAIGHT));
}

TEST_F(Navigating, AHullBlocksThePathAlsoOnceItWasStored) {
    const auto hull = CreateConvexHullCollider(wall);
    Json json;
    ASSERT_TRUE(hull->WriteJson(json));
    const auto stored = std::make_shared<Collider>();
    ASSERT_TRUE(stored->ReadJson(json));
    for (const auto& collider : {hull, stored}) {
        wall->SetCollider(collider);
        mesh->Build();
        EXPECT_NEAR(Crossing(), AROUND, 1.5f);
    }
}

TEST_F(Navigating, APathOverTerrainFollowsEdits) {
    floor = wall = nullptr;
    const auto terrain = CreateTerrain(world, 64, 64);
    terrain->SetScale(1, 8, 1);
    for (int y = 0; y < 64; ++y)
        for (int x = 0; x < 64; ++x) terrain->SetElevation(x, y, x / 16.0f);
    const auto crossing = [&] { return mesh->PlotPath({-10, 1.375f, 0}, {10, 2.625f, 0}); };
    mesh->Build();
    ASSERT_NEAR(Length(crossing()), STRAIGHT, 1);
    EXPECT_NEAR(crossing().back().y, 2.625f, 0.4f);

    for (int y = 22; y <= 42; ++y) terrain->SetElevation(32, y, 8);
    EXPECT_TRUE(UpdateUntil([&] { return Length(crossing()) > AROUND - 1; }));
}

TEST_F(Navigating, OnlySlopesBelow45DegreesAreWalkableAndQuadsAreWhole) {
    const auto quad = CreateMesh(MESH_QUADS);
    for (const Vec3& corner : {Vec3(-8, 0, -8), Vec3(8, 0, -8), Vec3(8, 0, 8), Vec3(-8, 0, 8)}) quad->AddVertex(corner);
    quad->AddPrimitive(0, 1, 2, 3, 0);
    wall = nullptr;
    floor->SetCollider(CreateMeshCollider(quad));
    for (const auto& [pitch, walkable] : {std::pair(0.0f, true), {40.0f, true}, {46.0f, false}}) {
        floor->SetRotation(pitch, 0, 0);
        mesh->Build();
        EXPECT_EQ(!mesh->PlotPath({-6, -0.5f, 0}, {6, -0.5f, 0}).empty(), walkable) << pitch;
    }
}

TEST_F(Navigating, AHundredAgentsReachTheirGoalsCarryingTheirEntities) {
    mesh->Build();
    struct Walker {
        std::shared_ptr<NavAgent> agent;
        std::shared_ptr<Entity> entity;
        Vec3 goal;
    };
    std::vector<Walker> walkers;
    for (int i = 0; i < 100; ++i) {
        const Vec3 start(-18 + i % 5 * 3, 0, -18 + i / 5 * 1.9f);
        const auto& [agent, entity, goal] =
            walkers.emplace_back(Walker{CreateNavAgent(mesh, 0.25f), CreatePivot(world), start + Vec3(24, 0, 0)});
        entity->SetPosition(0, 1, 0);
        entity->Attach(agent);
        agent->SetPosition(start);
        ASSERT_TRUE(agent->Navigate(goal));
    }
    for (int step = 0; step < 30; ++step) mesh->Update(60);
    EXPECT_NEAR(walkers[0].entity->GetRotation().y, 90, 10);
    EXPECT_NEAR(walkers[0].agent->GetVelocity().x, 3.5f, 0.3f);

    for (int step = 0; step < 1200; ++step) mesh->Update(30);
    for (const auto& [agent, entity, goal] : walkers) EXPECT_LT(entity->GetDistance(goal + Vec3(0, 1, 0)), 0.5f);
    EXPECT_FALSE(walkers[0].agent->Navigate(100, 0, 0));
}

TEST_F(Navigating, AMeshCanBeReleasedInMidBuild) {
    world->Update(1000);
    const std::weak_ptr<NavMesh> watched = std::exchange(mesh, nullptr);
    floor = nullptr;
    world->Update(1000);
    EXPECT_TRUE(watched.expired());
}

TEST(NavigationDisplay, ShowsTheWalkableFloor) {
    RenderScene scene;
    scene.AddBox({0, -0.5f, 0}, {0, 0, 0, 1}, {10, 1, 10});
    scene.camera->SetPosition(0, 10, 0);
    scene.camera->SetRotation(90, 0, 0);
    const auto mesh = CreateNavMesh(scene.world, 20, 10, 20, 2, 2);
    mesh->Build();
    EXPECT_FALSE(mesh->PlotPath({-3, 0, -3}, {3, 0, 3}).empty());
    mesh->SetDebugging(true);
    // After another test in the same process, rendering runs on its own threads and the picture takes longer.
    iVec4 shown;
    EXPECT_TRUE(scene.DrawUntil([&](const Screenshot& picture) { return (shown = CoveredArea(picture)) != iVec4(); }));
    EXPECT_NEAR(shown.z, 86, 6);
    EXPECT_NEAR(shown.w, 86, 6);
    mesh->SetDebugging(false);
    EXPECT_TRUE(scene.DrawUntil([](const Screenshot& picture) { return CoveredArea(picture) == iVec4(); }));
}

TEST(NavigationScripts, MeshesWithoutSenseAreHarmless) {
    EXPECT_TRUE(RunLua(R"(
        local world = CreateWorld()
        assert(not CreateNavMesh(world, 100, 10, 60, 4, 4, 0.25, 0.4, 1.8, 0.5, 0))
        assert(not CreateNavMesh(world, 100, 10, 100, 0, 0, 0, 0.4, 1.8, 0.5, 0))
        local blank = NavMeshClass()
        blank:Build()
        assert(#blank:PlotPath(Vec3(0), Vec3(1)) == 0 and blank:RandomPoint() == Vec3(0))
        assert(not blank:IntersectsPoint(Vec3(0)) and not CreateNavAgent(blank):Navigate(0, 0, 0)))"));
}
