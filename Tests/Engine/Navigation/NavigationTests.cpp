#include "Classes/Brushes/Brush.h"
#include "Classes/Files/BufferStream.h"
#include "Classes/Models/Primitives.h"
#include "Classes/Navigation/NavAgent.h"
#include "Classes/Navigation/NavMesh.h"
#include "Classes/Physics/Collider.h"
#include "Classes/Scene/Pivot.h"
#include "Classes/Scene/Scene.h"
#include "Classes/Terrain/Terrain.h"
#include "Tests/Engine/Support/RenderTest.h"
#include "Tests/Engine/Support/RunLua.h"
#include "Tests/Support/IsNear.h"
#include "Tests/Support/PrintCapture.h"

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

TEST_F(Navigating, NoFloorIsNearAPitWhereTilesMeet) {
    floor->SetPosition(0, -0.5f, 25); // from Z 5 on
    wall = nullptr;
    mesh->Build();
    const auto agent = CreateNavAgent(mesh);
    EXPECT_FALSE(agent->Navigate(0, 0, 10)) << "from the origin";
    agent->SetPosition(0, 0, 6);
    EXPECT_TRUE(agent->Navigate(0, 0, 10));
}

TEST_F(Navigating, ObstaclesThatChangeRebuildTheirTiles) {
    const auto becomes = [&](float length) {
        return UpdateUntil([&] { return std::abs(Crossing() - length) < 1.5f; });
    };
    wall->SetPosition(5, 1.5f, 0);
    mesh->Build();
    wall->SetPosition(5.5f, 1.5f, 0);
    world->Update();
    wall->SetPosition(15, 1.5f, 0); // while its tiles are being built
    EXPECT_TRUE(becomes(STRAIGHT));
    wall->SetPosition(0, 1.5f, 0);
    EXPECT_TRUE(becomes(AROUND));
    wall->SetNavigationMode(false);
    EXPECT_TRUE(becomes(STRAIGHT));
    wall->SetNavigationMode(true);
    EXPECT_TRUE(becomes(AROUND));
    const auto house = CreatePivot(world);
    house->SetNavigationMode(true);
    wall->SetParent(house);
    EXPECT_TRUE(becomes(AROUND));
    house->SetHidden(true);
    mesh->Build();
    EXPECT_NEAR(Crossing(), STRAIGHT, 1.5f);
    house->SetHidden(false);
    EXPECT_TRUE(becomes(AROUND));
    house->SetHidden(true);
    EXPECT_TRUE(becomes(STRAIGHT));
    wall = nullptr;
    EXPECT_TRUE(becomes(STRAIGHT));

    floor = nullptr;
    EXPECT_TRUE(becomes(0));
    const auto slab = CreateBoxBrush(world, 40, 1, 40);
    slab->SetPosition(0, -0.5f, 0);
    EXPECT_TRUE(becomes(STRAIGHT));
}

TEST_F(Navigating, TheInsideOfASolidIsNoFloor) {
    const auto getBox = [](const Vec3& size) { return CreateBoxCollider(size)->GetMeshes()[0]; };
    const auto room = getBox({9, 4, 9}), air = getBox({8, 3, 8});
    air->FlipNormals();
    air->AddTo(room);
    const auto sheet = CreatePlane(nullptr, 8, 8)->lods[0]->meshes[0];

    const struct {
        const char* name;
        std::shared_ptr<Collider> collider;
        float height;
        bool walkable;
    } cases[] = {
        {"box", CreateBoxCollider(8, 8, 8), 0, false},
        {"turned box", CreateBoxCollider(8, 8, 8, 0, 0, 0, 30, 40, 50), 0, false},
        {"hull", CreateConvexHullCollider(getBox(Vec3(8))), 0, false},
        {"closed mesh", CreateMeshCollider(getBox(Vec3(8))), 0, false},
        {"room with thick walls", CreateMeshCollider(room), 1.5f, true},
        {"roof", CreateBoxCollider(8, 0.2f, 8), 3, true},
        {"sheet", CreateMeshCollider(sheet), 3, true},
    };
    for (const auto& [name, collider, height, walkable] : cases) {
        wall->SetCollider(collider);
        wall->SetPosition(0, height, 0);
        mesh->Build();
        EXPECT_EQ(mesh->IntersectsPoint({0.3f, 0, 0.2f}, 0.5f, 0.1f), walkable) << name;
        EXPECT_TRUE(mesh->IntersectsPoint({-12, 0, 0.2f}, 0.5f, 0.1f)) << name;
    }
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

TEST_F(Navigating, FloorsThatReachFarBeyondATileAreWalkable) {
    wall = nullptr;
    mesh = CreateNavMesh(world, 10, 20, 10, 1, 1);
    const struct {
        float size, x, z;
    } cases[] = {
        {1e4f, 0, 0},
        {205510605.0f, 64468445.0f, -80629551.0f},
        {302405333.0f, 91813688.0f, -119349289.0f},
        {635037947.0f, 148644496.0f, -284942066.0f},
        {7e8f, 0, 0},
    };
    for (const auto& [size, x, z] : cases) {
        floor = CreateBox(world, size, 1, size);
        floor->SetPosition(x, -0.5f, z);
        mesh->Build();
        EXPECT_NEAR(Length(mesh->PlotPath({-3, 0, 1}, {3, 0, 1})), 6, 0.01f) << size;
    }
}

TEST_F(Navigating, AgentsWalkOnTheFloorWhateverTheSizeOfATile) {
    floor->SetCollider(CreateBoxCollider(200, 1, 200));
    wall->SetCollider(CreateBoxCollider(10, 1, 10));
    wall->SetRotation(0, 0, 20); // a ramp
    for (const float size : {16.0f, 25.0f, 64.0f, 150.0f}) {
        for (const float height : {0.0f, 0.33f}) {
            floor->SetPosition(0, height - 0.5f, 0);
            wall->SetPosition(0, height, 0);
            mesh = CreateNavMesh(world, size, 20, size, 1, 1);
            mesh->Build();
            const auto agent = CreateNavAgent(mesh);
            const auto walk = [&](const Vec3& goal) {
                EXPECT_TRUE(agent->Navigate(goal));
                for (int step = 0; step < 600; ++step) mesh->Update(60);
                EXPECT_THAT(agent->GetPosition(), IsNear(goal, 0.05)) << size << " " << height;
            };
            agent->SetPosition(-7, height + 0.9f, 0); // the middle of a body
            walk({-7, height, 3});
            walk({2, height + (0.5f + 2 * Sin(20.0f)) / Cos(20.0f), 0});
        }
    }
}

TEST_F(Navigating, AgentsWalkOnTheHillsBetweenTwoFences) {
    const auto terrain = CreateTerrain(world, 64, 64);
    terrain->SetScale(1, 40, 1);
    for (int y = 0; y < 64; ++y)
        for (int x = 0; x < 64; ++x) terrain->SetElevation(x, y, 20 + 5 * Sin(x * 9.0f) * Cos(y * 9.0f));
    for (const auto& [fence, x] : {std::pair(wall, 2.5f), {floor, -2.5f}}) {
        fence->SetCollider(CreateBoxCollider(0.2f, 90, 90));
        fence->SetRotation(0, 5, 0);
        fence->SetPosition(x * Cos(5.0f), 20, -x * Sin(5.0f));
    }
    mesh = CreateNavMesh(world, 60, 100, 60, 2, 2);
    mesh->Build();
    const auto agent = CreateNavAgent(mesh);
    for (float z = -28; z < 28; z += 0.5f) {
        for (float x = -1.5f; x <= 1.5f; x += 0.5f) {
            Vec3 place(x + z * Tan(5.0f), 0, z);
            place.y = terrain->GetElevation(place);
            agent->SetPosition(place);
            ASSERT_TRUE(agent->Navigate(place));
            EXPECT_THAT(agent->GetPosition(), IsNear(place, 0.4)) << z;
        }
    }
}

TEST_F(Navigating, AWayPastAHillIsStraightInALargeTile) {
    floor = wall = nullptr;
    const auto terrain = CreateTerrain(world, 128, 128);
    terrain->SetScale(1, 40, 1);
    for (int y = 0; y < 128; ++y)
        for (int x = 0; x < 128; ++x)
            terrain->SetElevation(x, y, 15 + 5 * Cos(Min(Vec2(x - 64, y - 64).Length() * 5, 180.0f)));
    mesh = CreateNavMesh(world, 120, 100, 120, 1, 1);
    mesh->Build();
    for (float x = -55; x <= 55; x += 10) {
        const Vec3 start(x, 10, -55), end(-55, 10, x);
        EXPECT_NEAR(Length(mesh->PlotPath(start, end)), start.DistanceToPoint(end), 0.5f) << x;
    }
}

/// A ground under 2 by 2 tiles of 16, and what a test builds on it from boxes.
struct Climbing : Navigating {
    Climbing() {
        wall = nullptr;
        mesh = CreateNavMesh(world, 32, 32, 32, 2, 2);
    }

    void Add(const Vec3& size, const Vec3& top) {
        parts.push_back(CreateBox(world, size.x, size.y, size.z));
        parts.back()->SetPosition(top - Vec3(0, size.y / 2, 0));
    }

    std::vector<std::shared_ptr<Model>> parts;
};

TEST_F(Climbing, AgentsStandOnEveryStepOfFlightsAboveEachOther) {
    std::vector<Vec3> steps;
    for (const float storey : {0.0f, 3.0f}) {
        for (int i = 1; i <= 15; ++i)
            Add({1.6f, 0.2f, 0.35f}, steps.emplace_back(-2, storey + 0.2f * i, 0.5f + 0.35f * i));
        Add({6, 0.2f, 3}, {-2, storey + 3, 7.425f});
        Add({6, 0.2f, 3}, {-2, storey + 3, -0.825f});
        Add({3, 0.2f, 5.25f}, {0.3f, storey + 3, 3.3f});
    }
    mesh->Build();
    const auto agent = CreateNavAgent(mesh);
    for (const Vec3& step : steps) {
        for (const float x : {-0.25f, 0.0f, 0.25f}) {
            const Vec3 place = step + Vec3(x, 0, 0);
            agent->SetPosition(place);
            ASSERT_TRUE(agent->Navigate(place));
            EXPECT_THAT(agent->GetPosition(), IsNear(place, 0.3));
        }
    }
}

TEST_F(Climbing, AgentsStandOnRampsWhereverTilesMeet) {
    constexpr float RUN = 7;
    const auto agent = CreateNavAgent(mesh);
    for (const Vec3& top : {Vec3(0, 5, 4), Vec3(0.25f, 3, 4), Vec3(0.25f, 5, 2)}) {
        parts.clear();
        Add({3, 0.2f, 8}, top - Vec3(0, 0, 4));
        Add({3, 0.2f, std::hypot(top.y, RUN)}, {});
        const float slope = ATan(top.y, RUN);
        parts.back()->SetRotation(slope, 0, 0);
        parts.back()->SetPosition(top + Vec3(0, -top.y / 2 - 0.1f / Cos(slope), RUN / 2));
        mesh->Build();
        float farthest = 0;
        for (float way = 0; way < RUN - 0.5f; way += 0.25f) {
            for (const float x : {-0.75f, -0.5f, -0.25f, 0.0f, 0.25f, 0.5f, 0.75f}) {
                const Vec3 place = top + Vec3(x, -top.y * way / RUN, way);
                agent->SetPosition(place);
                ASSERT_TRUE(agent->Navigate(place));
                farthest = Max(farthest, agent->GetPosition().DistanceToPoint(place));
            }
        }
        EXPECT_LT(farthest, 0.3f) << top.ToString();
    }
}

TEST_F(Climbing, TwoFlightsOfStairsMayMeetWhereTilesDo) {
    for (int i = 1; i <= 8; ++i) {
        Add({2, 0.2f, 0.4f}, {-2, i * 0.2f, i * 0.4f});
        Add({2, 0.2f, 0.4f}, {0, 1.6f + i * 0.2f, 3.6f - i * 0.4f});
    }
    Add({4, 0.2f, 2}, {-1, 1.6f, 4.4f});
    Add({4, 0.2f, 4}, {-1, 3.2f, -1.8f});
    mesh->Build();
    EXPECT_FALSE(mesh->PlotPath({-2, 0, -8}, {-2, 0.8f, 1.6f}).empty());
}

TEST_F(Climbing, AStairwellOfFourFlightsLeadsToItsTop) {
    for (int flight = 0; flight < 4; ++flight) {
        const float side = flight % 2 ? 1 : -1, foot = 2 * flight;
        for (int i = 1; i <= 10; ++i) Add({2, 0.2f, 0.35f}, {side * 1.1f, foot + i * 0.2f, side * (5.5f - i) * 0.35f});
        Add({4.2f, 0.2f, 2}, {0, foot + 2, side * -2.75f});
    }
    mesh = CreateNavMesh(world, 32, 32, 32, 3, 3, 0.3f);
    mesh->Build();
    const auto path = mesh->PlotPath({-10, 0, -10}, {0, 8, -2.75f});
    ASSERT_FALSE(path.empty());
    EXPECT_THAT(path.back(), IsNear(Vec3(0, 8, -2.75f), 0.1));
}

/// A bare floor of 60 by 60 and walkers who go to and fro on it.
struct Patrolling : Navigating {
    struct Guard {
        std::shared_ptr<NavAgent> agent;
        Vec3 next, last;
        int ways = 0;
    };

    Patrolling() {
        wall = nullptr;
        floor->SetCollider(CreateBoxCollider(60, 1, 60));
        mesh = CreateNavMesh(world, 60, 20, 60, 4, 4);
        mesh->Build();
    }

    void Add(const Vec3& from, const Vec3& to) {
        const auto& [agent, next, last, ways] = guards.emplace_back(Guard{CreateNavAgent(mesh), to, from});
        agent->SetPosition(from);
        EXPECT_TRUE(agent->Navigate(to));
    }

    void Walk(int seconds, const std::function<void(int step)>& disturb = {}) {
        for (int step = 0; step < seconds * 60; ++step) {
            if (disturb) disturb(step);
            mesh->Update(60);
            for (auto& [agent, next, last, ways] : guards) {
                if (agent->GetPosition().DistanceToPoint(next) > 0.7f) continue;
                ++ways;
                std::swap(next, last);
                agent->Navigate(next);
            }
            for (size_t i = 0; i < guards.size(); ++i)
                for (size_t j = 0; j < i; ++j)
                    closest =
                        Min(closest, guards[i].agent->GetPosition().DistanceToPoint(guards[j].agent->GetPosition()));
        }
    }

    int CountFewestWays() const { return std::ranges::min_element(guards, {}, &Guard::ways)->ways; }

    std::vector<Guard> guards;
    float closest = INFINITY;
};

TEST_F(Patrolling, TwoOnOneBeatPassEachOther) {
    Add({-10, 0, 0}, {10, 0, 0});
    Add({10, 0, 0}, {-10, 0, 0});
    Walk(60);
    EXPECT_GE(CountFewestWays(), 8);
    EXPECT_GT(closest, 0.6f);
}

TEST_F(Patrolling, AHundredCrossAFieldWithoutWalkingThroughEachOther) {
    for (int i = 0; i < 100; ++i) {
        const float row = i / 2 % 10 * 1.5f - 7, column = 12 + i / 20 * 1.5f;
        const Vec3 start = i % 4 < 2 ? Vec3(column, 0, row) : Vec3(row, 0, column);
        i % 2 ? Add(start, -start) : Add(-start, start);
    }
    Walk(40);
    EXPECT_GE(CountFewestWays(), 1);
    EXPECT_GT(closest, 0.5f);
}

TEST_F(Patrolling, ManyShareANarrowDoor) {
    const auto left = CreateBox(world, 1, 3, 29.2f), right = CreateBox(world, 1, 3, 29.2f);
    left->SetPosition(0, 1.5f, -15.4f);
    right->SetPosition(0, 1.5f, 15.4f);
    mesh->Build();
    for (int i = 0; i < 12; ++i)
        i % 2 ? Add({6, 0, i - 5.5f}, {-6, 0, i - 5.5f}) : Add({-6, 0, i - 5.5f}, {6, 0, i - 5.5f});
    Walk(120);
    EXPECT_GE(CountFewestWays(), 5);
}

TEST_F(Patrolling, ThoseWhoPassEachOtherOnARampStayOnIt) {
    const auto ramp = CreateBox(world, 1.6f, 0.3f, 6), landing = CreateBox(world, 10, 0.3f, 6);
    ramp->SetRotation(-30, 0, 0);
    ramp->SetPosition(0, 1.5f - 0.15f / Cos(30.0f), 0);
    landing->SetPosition(0, 2.85f, 3 * Cos(30.0f) + 3);
    mesh->Build();
    for (int i = 0; i < 12; ++i) {
        const Vec3 low(i / 2 - 2.5f, 0, -5.5f), high(i / 2 - 2.5f, 3, 5.5f);
        i % 2 ? Add(low, high) : Add(high, low);
    }
    float farthest = 0;
    Walk(30, [&](int) {
        for (const auto& guard : guards)
            if (const Vec3 place = guard.agent->GetPosition(); Abs(place.z) < 2)
                farthest = Max(farthest, Abs(place.y - 1.5f - place.z * Tan(30.0f)));
    });
    EXPECT_LT(farthest, 0.25f);
    EXPECT_GE(CountFewestWays(), 1);
}

TEST_F(Patrolling, ThoseMadeInOnePlacePartAtWalkingPace) {
    for (int i = 0; i < 30; ++i) Add({-10, 0, 0}, {20, 0, i - 15.0f});
    std::vector<Vec3> places(guards.size(), Vec3(-10, 0, 0));
    float farthest = 0;
    Walk(4, [&](int) {
        for (size_t i = 0; i < guards.size(); ++i) {
            const Vec3 before = std::exchange(places[i], guards[i].agent->GetPosition());
            farthest = Max(farthest, before.DistanceToPoint(places[i]));
        }
    });
    EXPECT_LT(farthest, 0.2f) << "in one update";
    closest = INFINITY;
    Walk(2);
    EXPECT_GT(closest, 0.5f);
}

TEST_F(Patrolling, ThoseWithOneGoalGatherAroundItAndStand) {
    for (const int count : {1, 2, 5, 30}) {
        std::vector<std::shared_ptr<NavAgent>> agents;
        for (int i = 0; i < count; ++i) {
            const auto& agent = agents.emplace_back(CreateNavAgent(mesh));
            agent->SetPosition(-15 + i % 3, 0, i - 15);
            agent->Navigate(0, 0.9f, 0);
        }
        Walk(30);
        std::vector<Vec3> places;
        for (const auto& agent : agents) places.push_back(agent->GetPosition());
        EXPECT_LT(std::ranges::min(places, {}, &Vec3::Length).Length(), count == 1 ? 0.1f : 0.5f) << count;
        Walk(2);
        for (int i = 0; i < count; ++i) {
            EXPECT_LT(places[i].Length(), 0.7f * std::sqrt(count)) << count;
            EXPECT_LT(agents[i]->GetPosition().DistanceToPoint(places[i]), 0.1f) << count;
            EXPECT_LT(agents[i]->GetVelocity().Length(), 0.1f) << count;
        }
    }
}

TEST_F(Patrolling, ThreeFromAllSidesStandAroundTheirGoal) {
    for (const auto& angles : {Vec3(0, 100, 200), Vec3(0, 90, 310)}) {
        std::vector<std::shared_ptr<NavAgent>> agents;
        for (const float angle : {angles.x, angles.y, angles.z}) {
            const auto& agent = agents.emplace_back(CreateNavAgent(mesh));
            agent->SetPosition(15 * Cos(angle), 0, 15 * Sin(angle));
            agent->Navigate(0, 0, 0);
        }
        Walk(20);
        for (const auto& agent : agents) {
            EXPECT_LT(agent->GetPosition().Length(), 1) << angles;
            EXPECT_LT(agent->GetVelocity().Length(), 0.1f) << angles;
        }
    }
}

TEST_F(Patrolling, AGuestStandsBesideAGuardAndStillPassesHim) {
    const auto guard = CreateNavAgent(mesh), guest = CreateNavAgent(mesh);
    guard->SetPosition(0, 0, 0);
    guest->SetPosition(4, 0, 0);
    guest->Navigate(0, 0, 0);
    Walk(10);
    EXPECT_LT(guest->GetPosition().Length(), 1.3f);
    EXPECT_LT(guest->GetVelocity().Length(), 0.1f);
    for (const float x : {-0.75f, 0.75f}) {
        guest->Navigate(x, 0, 0);
        Walk(8);
        EXPECT_LT(guest->GetPosition().DistanceToPoint({x, 0, 0}), 0.6f) << x;
    }
}

TEST_F(Patrolling, AGuestGoesRoundTheWallBehindWhichAGuardStands) {
    const auto partition = CreateBox(world, 6, 3, 0.1f);
    mesh->Build();
    const auto guard = CreateNavAgent(mesh, 1), guest = CreateNavAgent(mesh, 1);
    guard->SetPosition(0, 0, 1.1f);
    guest->SetPosition(0, 0, -1.1f);
    guest->SetMaxSpeed(1);
    guest->Navigate(0, 0, 1.1f);
    Walk(20);
    EXPECT_GT(guest->GetPosition().z, 0);
}

TEST_F(Patrolling, ThoseSentBelowTheRoofOnWhichTheyStandComeDown) {
    const auto ramp = CreateBox(world, 2.4f, 0.3f, 6), roof = CreateBox(world, 10, 0.3f, 8);
    ramp->SetRotation(-30, 0, 0);
    ramp->SetPosition(0, 1.5f - 0.15f / Cos(30.0f), 0);
    roof->SetPosition(0, 2.85f, 3 * Cos(30.0f) + 4);
    ramp->SetHidden(true);
    mesh->Build();
    std::vector<std::shared_ptr<NavAgent>> agents;
    for (int i = 0; i < 8; ++i) {
        const auto& agent = agents.emplace_back(CreateNavAgent(mesh));
        agent->SetPosition(i % 4 - 1.5f, 3, 7 + i / 4);
        agent->Navigate(0, 0, 7.5f);
    }
    Walk(10);
    ramp->SetHidden(false);
    mesh->Build();
    Walk(30);
    for (const auto& agent : agents) EXPECT_LT(agent->GetPosition().y, 0.1f);
}

TEST_F(Patrolling, ThoseBeforeAClosedGateStandBesideEachOther) {
    const auto gate = CreateBox(world, 1, 3, 60);
    gate->SetPosition(0, 1.5f, 0);
    mesh->Build();
    for (int i = 0; i < 12; ++i) Add({-12, 0, i * 1.5f - 8}, {20, 0, 0});
    Walk(15);
    EXPECT_GT(closest, 0.5f);
    gate->SetHidden(true);
    mesh->Build();
    Walk(5);
    for (const auto& guard : guards) EXPECT_GT(guard.agent->GetPosition().x, 4);
}

TEST_F(Patrolling, WhoIsSentOnEveryUpdateStillFindsTheWayPastManyWalls) {
    std::vector<std::shared_ptr<Model>> walls;
    for (int i = 0; i < 6; ++i) {
        walls.push_back(CreateBox(world, 56, 3, 0.4f));
        walls.back()->SetPosition(i % 2 ? 4 : -4, 1.5f, 4 * i - 10);
    }
    mesh->Build();
    for (const float pace : {0.0f, 1.0f}) {
        const auto zombie = CreateNavAgent(mesh);
        zombie->SetMaxSpeed(10);
        zombie->SetPosition(0, 0, -14);
        const auto getPlayer = [&](int step) { return Vec3(2 * Sin(step * pace), 0, 14); };
        Walk(60, [&](int step) { zombie->Navigate(getPlayer(step)); });
        EXPECT_LT(zombie->GetPosition().DistanceToPoint(getPlayer(3600)), 1.5f) << pace;
    }
}

TEST_F(Patrolling, WhoWasSentWhereHeCannotGetComesToAPlaceNearIt) {
    const auto crate = CreateBox(world, 3, 1.2f, 3);
    crate->SetPosition(0, 0.6f, 0);
    mesh->Build();
    const auto zombie = CreateNavAgent(mesh);
    zombie->SetPosition(0, 0, -8);
    Walk(5, [&](int) { zombie->Navigate(0, 1.2f, 0); });
    Walk(10, [&](int) { zombie->Navigate(0, 0, 3); });
    EXPECT_THAT(zombie->GetPosition(), IsNear(Vec3(0, 0, 3), 0.1));
}

TEST_F(Patrolling, WhoIsToldToStayStopsOnItsWayToAPlaceThatItCannotReach) {
    const auto wall = CreateBox(world, 1, 3, 60);
    wall->SetPosition(0, 1.5f, 0);
    mesh->Build();
    const auto agent = CreateNavAgent(mesh);
    agent->SetPosition(-3, 0, 1);
    agent->Navigate(1.5f, 0, 1);
    for (int step = 0; step < 30; ++step) mesh->Update(60);
    const Vec3 place = agent->GetPosition();
    agent->Navigate(place);
    Walk(1, [&](int) { EXPECT_THAT(agent->GetPosition(), IsNear(place, 0.2)); });
}

TEST_F(Patrolling, SquadsComeToRestInRanks) {
    for (const auto& [x, spacing] : {std::pair(-4.0f, 1.2f), {-1.0f, 1.2f}, {2.0f, 1.2f}, {2.0f, 1.0f}}) {
        std::vector<std::shared_ptr<NavAgent>> squad;
        for (int i = 0; i < 9; ++i) {
            const Vec3 rank(i % 3 * spacing, 0, i / 3 * spacing);
            const auto& soldier = squad.emplace_back(CreateNavAgent(mesh));
            soldier->SetPosition(rank + Vec3(0, 0, -6));
            soldier->Navigate(rank + Vec3(x, 0, 6));
        }
        Walk(20);
        for (const auto& soldier : squad) EXPECT_LT(soldier->GetVelocity().Length(), 0.1f) << x << " " << spacing;
    }
}

TEST_F(Patrolling, TwoWhoMeetAtTheCornerOfAHousePass) {
    const auto house = CreateBox(world, 8, 3, 8);
    house->SetPosition(-4, 1.5f, -4);
    mesh->Build();
    const std::pair<Vec3, Vec3> cases[] = {
        {{1.8f, 0, -8.4f}, {-7.15f, 0, 0.8f}},
        {{2, 0, -7.2f}, {-8.05f, 0, 1.1f}},
        {{1.2f, 0, -7.2f}, {-8.2f, 0, 1.4f}},
    };
    for (const auto& [start, end] : cases) {
        const auto one = CreateNavAgent(mesh), other = CreateNavAgent(mesh);
        for (const auto& [agent, from, to] : {std::tuple(one, start, end), {other, end, start}}) {
            agent->SetMaxSpeed(1);
            agent->SetPosition(from);
            agent->Navigate(to);
        }
        Walk(40);
        EXPECT_THAT(one->GetPosition(), IsNear(end, 0.5));
        EXPECT_THAT(other->GetPosition(), IsNear(start, 0.5));
    }
}

TEST_F(Patrolling, FollowersDoNotPushOneWhoStands) {
    const auto leader = CreateNavAgent(mesh);
    leader->SetPosition(0, 0, 0);
    std::vector<std::shared_ptr<NavAgent>> followers;
    for (int i = 0; i < 8; ++i) followers.emplace_back(CreateNavAgent(mesh))->SetPosition(-8 - i, 0, i % 3);
    Walk(30, [&](int step) {
        if (step % 12 == 0)
            for (const auto& follower : followers) follower->Navigate(leader->GetPosition());
    });
    EXPECT_LT(leader->GetPosition().Length(), 0.5f);
}

TEST_F(Patrolling, WhoIsSteeredByShortOrdersWalksPastHisCompanion) {
    const auto player = CreateNavAgent(mesh), companion = CreateNavAgent(mesh);
    player->SetPosition(0, 0, 0);
    companion->SetPosition(3, 0, 0);
    const auto follow = [&](int) { companion->Navigate(player->GetPosition()); };
    Walk(3, follow);
    const Vec3 towards = (companion->GetPosition() - player->GetPosition()).Normalize();
    Walk(5, [&](int step) {
        player->Navigate(player->GetPosition() + towards * 0.7f);
        follow(step);
    });
    EXPECT_GT(player->GetPosition().Length(), 10);
}

TEST_F(Patrolling, AFollowerDoesNotPushOneWhoWalksSlowly) {
    const auto leader = CreateNavAgent(mesh), follower = CreateNavAgent(mesh);
    leader->SetMaxSpeed(0.5f);
    leader->SetPosition(-8, 0, 0);
    leader->Navigate(14, 0, 0);
    follower->SetPosition(-11, 0, 0);
    Walk(20, [&](int step) {
        if (step % 12 == 0) follower->Navigate(leader->GetPosition());
    });
    EXPECT_NEAR(leader->GetPosition().x, 2, 0.5f);
}

TEST_F(Patrolling, WhoIsSentToTheSamePlaceAgainTakesAGateThatHasOpened) {
    const auto house = CreateBox(world, 34, 3, 12), gate = CreateBox(world, 13, 3, 1);
    house->SetPosition(-2, 1.5f, 0);
    gate->SetPosition(-25, 1.5f, 0);
    mesh->Build();
    const Vec3 start(-8, 0, -8), end(-8, 0, 8);
    const auto guard = CreateNavAgent(mesh);
    guard->SetPosition(start);
    guard->Navigate(end);
    Walk(1);
    EXPECT_GT(guard->GetPosition().x, -6) << "the long way round";
    gate->SetHidden(true);
    EXPECT_TRUE(WaitUntil([&] { return mesh->Update(0), Length(mesh->PlotPath(start, end)) < 45; }));
    Walk(4, [&](int) { guard->Navigate(end); });
    EXPECT_LT(guard->GetPosition().x, -8);
}

TEST_F(Patrolling, WhoSetsOutAlongTheBorderOfTwoTilesLooksAhead) {
    const auto guard = CreateNavAgent(mesh);
    guard->SetPosition(-15, 0, -15);
    guard->SetRotation(90);
    guard->Navigate(0, 0, -15);
    Walk(1, [&](int) { EXPECT_NEAR(guard->GetRotation(), 90, 10); });
}

TEST_F(Patrolling, AWayMayCrossHundredsOfTiles) {
    floor = CreateBox(world, 300, 1, 4);
    floor->SetPosition(0, -0.5f, 0);
    mesh = CreateNavMesh(world, 290, 20, 1, 290, 1, 0.1f);
    mesh->Build();
    const auto courier = CreateNavAgent(mesh);
    courier->SetPosition(-144, 0, 0);
    courier->SetMaxSpeed(20);
    courier->Navigate(144, 0, 0);
    Walk(20);
    EXPECT_THAT(courier->GetPosition(), IsNear(Vec3(144, 0, 0), 0.1));
}

TEST_F(Patrolling, WalksOnWhenItsTilesAreBuiltAgain) {
    floor = nullptr;
    const auto terrain = CreateTerrain(world, 64, 64);
    terrain->SetScale(1, 20, 1);
    for (int y = 0; y < 64; ++y)
        for (int x = 0; x < 64; ++x) terrain->SetHeight(x, y, 0.1f + 0.05f * Sin(x * 10.0f) * Cos(y * 8.0f));
    mesh->Build();
    const auto ground = [&](const Vec3& point) { return point + Vec3(0, terrain->GetElevation(point), 0); };
    for (int i = 0; i < 12; ++i) { // from all sides across a corner of four tiles
        const Vec3 start(5 * Cos(i * 30.0f), 0, 5 * Sin(i * 30.0f));
        Add(ground(start), ground(start * -2.0f));
    }
    Walk(10, [&](int step) {
        if (step == 40) mesh->Invalidate(terrain->GetBounds());
    });
    EXPECT_GE(CountFewestWays(), 1);
}

TEST_F(Patrolling, WalksOnOnceALostFloorIsBack) {
    Add({-12, 0, 0}, {12, 0, 0});
    Walk(1);
    const auto isThere = [&] { return !mesh->PlotPath({-12, 0, 0}, {12, 0, 0}).empty(); };
    floor->SetPosition(0, -100, 0);
    ASSERT_TRUE(UpdateUntil([&] { return !isThere(); }));
    floor->SetPosition(0, -0.5f, 0);
    ASSERT_TRUE(UpdateUntil(isThere));
    Walk(10);
    EXPECT_GE(CountFewestWays(), 1);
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
        agent->SetPosition(start);
        entity->Attach(agent);
        EXPECT_EQ(entity->GetPosition(), start + Vec3(0, 1, 0)) << "before the next frame shows it elsewhere";
        ASSERT_TRUE(agent->Navigate(goal));
    }
    for (int step = 0; step < 30; ++step) mesh->Update(60);
    EXPECT_NEAR(walkers[0].entity->GetRotation().y, 90, 10);
    EXPECT_NEAR(walkers[0].agent->GetVelocity().x, 3.5f, 0.3f);

    for (int step = 0; step < 1200; ++step) mesh->Update(30);
    for (const auto& [agent, entity, goal] : walkers) EXPECT_LT(entity->GetDistance(goal + Vec3(0, 1, 0)), 0.5f);
    EXPECT_FALSE(walkers[0].agent->Navigate(100, 0, 0));
}

TEST_F(Navigating, AnEntityMaySendItsAgentElsewhereAsItIsMoved) {
    struct Traveller : Pivot {
        void SetPosition(const Vec3& value, bool global) override {
            Pivot::SetPosition(value, global);
            if (value.x > 5) agent->SetPosition(-10, 0, 0); // a portal
        }
        std::shared_ptr<NavAgent> agent;
    };
    wall = nullptr;
    mesh->Build();
    const auto traveller = std::make_shared<Traveller>();
    traveller->agent = CreateNavAgent(mesh);
    traveller->Attach(traveller->agent);
    traveller->agent->Navigate(10, 0, 0);
    for (int step = 0; step < 180; ++step) mesh->Update(60);
    EXPECT_THAT(traveller->GetPosition(), IsNear(Vec3(-10, 0, 0), 0.1));
}

TEST_F(Navigating, AReloadTakesTheAgentsAlong) {
    mesh->SetRotation(0, 90, 0);
    mesh->Build();
    const auto guard = CreatePivot(world);
    guard->SetPosition(0, 1, 0);
    guard->SetRotation(0, 30, 0);
    const auto agent = CreateNavAgent(mesh);
    guard->Attach(agent);
    const auto walk = [&] {
        for (int step = 0; step < 200; ++step) mesh->Update(60);
    };
    agent->SetPosition(-15, 0, -15);
    agent->Navigate(-15, 0, 0);
    walk();
    Scene scene;
    scene.entities = {guard};
    const auto save = CreateBufferStream();
    ASSERT_TRUE(scene.Save(save, nullptr, SAVE_QUIET));
    const Vec3 place = guard->GetPosition(), angles = guard->GetRotation();

    agent->Navigate(0, 0, 15);
    walk();
    save->Seek(0);
    ASSERT_TRUE(scene.Reload(save, nullptr, LOAD_QUIET));
    mesh->Update(60);
    EXPECT_THAT(guard->GetPosition(), IsNear(place, 0.01));
    EXPECT_THAT(guard->GetRotation(), IsNear(angles, 0.1));
    for (int times = 0; times < 4; ++times) walk();
    EXPECT_THAT(guard->GetPosition(), IsNear(Vec3(0, 1, 15), 0.1)) << "where it was going";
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

TEST_F(Navigating, RefusalsSayWhichNumberIsWrong) {
    const struct {
        float width, depth;
        int tiles;
        float cellSize, radius, height, climb;
        const char* word;
    } cases[] = {
        {100, 60, 4, 0.25f, 0.4f, 1.8f, 0.5f, "square"},  {0, 0, 4, 0.25f, 0.4f, 1.8f, 0.5f, "width"},
        {100, 100, 100, 0.25f, 0.4f, 1.8f, 0.5f, "4096"}, {100, 100, 4, 0, 0.4f, 1.8f, 0.5f, "cell size"},
        {100, 100, 4, 0.25f, 0, 1.8f, 0.5f, "radius"},    {100, 100, 4, 0.25f, 0.4f, -1, 0.5f, "agent height"},
        {100, 100, 4, 0.25f, 0.4f, 1.8f, -1, "step"},
    };
    for (const auto& [width, depth, tiles, cellSize, radius, height, climb, word] : cases) {
        PrintCapture printed;
        EXPECT_FALSE(CreateNavMesh(world, width, 10, depth, tiles, tiles, cellSize, radius, height, climb));
        EXPECT_TRUE(printed.Contains("Error: Invalid creation parameters") && printed.Contains(word)) << word;
    }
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
