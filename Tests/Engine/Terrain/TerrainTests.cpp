#include "Classes/Terrain/Terrain.h"

#include "Classes/Images/Pixmap.h"
#include "Classes/Materials/Material.h"
#include "Classes/Models/Primitives.h"
#include "Classes/Physics/Joint.h"
#include "Classes/Scene/Scene.h"
#include "Classes/Scene/World.h"
#include "Classes/Scripting/Binding.h"
#include "Classes/Terrain/MaterialLayers.h"
#include "Classes/Terrain/PatchMesh.h"
#include "Classes/Terrain/TerrainPatch.h"
#include "Tests/Engine/Support/RunLua.h"
#include "Tests/Support/Folders.h"
#include "Tests/Support/IsNear.h"
#include "Tests/Support/PrintCapture.h"
#include "Tests/Support/WaitUntil.h"

#include <map>
#include <random>

using namespace BrelkEngine;
using namespace BrelkEngine::Testing;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

/// Two patches along X. The sample (x, y) lies at (x - 64, y - 32).
struct Terrains : testing::Test {
    void Shape(const std::function<float(int x, int y)>& height) {
        for (int y = 0; y < terrain->resolution.y; ++y)
            for (int x = 0; x < terrain->resolution.x; ++x) terrain->SetHeight(x, y, height(x, y));
    }

    PickInfo PickDown(float x, float z) { return world->Pick(Vec3(x, 100, z), Vec3(x, -100, z), 0, true); }

    bool UpdateUntil(const std::function<bool()>& condition) {
        return WaitUntil([&] { return world->Update(), condition(); });
    }

    std::shared_ptr<World> world = CreateWorld();
    std::shared_ptr<Terrain> terrain = CreateTerrain(world, 128, 64);
};

Vec2 HeightRange(Entity& entity) {
    const Aabb box = entity.GetBounds(BOUNDS_LOCAL);
    return {box.min.y, box.max.y};
}

// X and Z of a point in the world would pass for the numbers of a sample.
template <class T, class Number>
concept TellsTheElevationAt = requires(const T& terrain, Number number) { terrain.GetElevation(number, number); };
static_assert(TellsTheElevationAt<Terrain, int> && !TellsTheElevationAt<Terrain, float>);

} // namespace

TEST(PatchMeshes, EveryLevelCoversTheSquareOnceAndKeepsTheWholeBorder) {
    const uint32_t triangles[PATCH_LEVELS] = {8192, 2302, 766, 382, 286};
    for (int level = 0; level < PATCH_LEVELS; ++level) {
        const auto mesh = LoadPatchMesh(level);
        ASSERT_EQ(mesh->CountPrimitives(), triangles[level]);

        float area = 0;
        std::map<std::pair<uint32_t, uint32_t>, int> edges;
        for (size_t first = 0; first < mesh->indices.size(); first += 3) {
            const uint32_t* corners = &mesh->indices[first];
            const auto at = [&](int corner) { return mesh->vertices[corners[corner]].position; };
            const float up = (at(1) - at(0)).Cross(at(2) - at(0)).y;
            ASSERT_GT(up, 0) << level;
            area += up / 2;
            for (int i = 0; i < 3; ++i) ASSERT_EQ((++edges[{corners[i], corners[(i + 1) % 3]}]), 1) << level;
        }
        EXPECT_EQ(area, 4096) << level;
        const auto isOpen = [&](const auto& edge) { return !edges.contains({edge.first.second, edge.first.first}); };
        EXPECT_EQ(std::ranges::count_if(edges, isOpen), 256) << level;
    }
}

TEST_F(Terrains, SidesArePowersOfTwoAndTheWorldIsOptional) {
    for (const iVec2 size : {iVec2(3072, 1024), {100, 64}, {64, 32}, {8192, 64}, {0, -64}})
        EXPECT_FALSE(CreateTerrain(world, size));
    ASSERT_EQ(terrain->GetPatches().size(), 2u);
    EXPECT_EQ(terrain->GetPatches()[1]->GetPosition(), Vec3(0, 0, -32));

    const auto loose = CreateTerrain(nullptr, 64, 64);
    loose->SetHeight(1, 1, 0.5f);
    loose->SetHole(2, 2, true);
    loose->MakeStatic();
    EXPECT_EQ(loose->GetHeight(1, 1), 32768 / 65535.0f);
    EXPECT_TRUE(loose->GetHole(2, 2));
    EXPECT_THAT(loose->GetPatches(), IsEmpty());
}

TEST_F(Terrains, HeightsAreClampedAndBoundsFollowThem) {
    terrain->SetHeight(0, 0, 0);
    terrain->SetHeight(-1, 64, 1);
    EXPECT_FALSE(terrain->heightmap);

    terrain->SetHeight(64, 5, 1.5f); // the column that both patches share
    world->Render(nullptr, false, 0);
    EXPECT_EQ(terrain->GetHeight(64, 5), 1);
    EXPECT_EQ(HeightRange(*terrain), Vec2(0, 1));
    for (const auto& patch : terrain->GetPatches()) EXPECT_EQ(HeightRange(*patch), Vec2(0, 1));

    terrain->SetHeight(64, 5, -0.2f);
    world->Render(nullptr, false, 0);
    for (const auto& patch : terrain->GetPatches()) EXPECT_EQ(HeightRange(*patch), Vec2(0, 0));
}

TEST_F(Terrains, HeightMapsLoadInBothFormatsAndOnlyAtTheRightSize) {
    const TempFolder folder;
    const auto save = [&](const String& name, int width, TextureFormat format, uint16_t value) {
        const auto image = CreatePixmap(width, 64, format);
        image->WritePixel(3, 7, uint32_t{value});
        EXPECT_TRUE(image->Save(folder / name));
        return folder / name;
    };
    save("small.dds", 64, TEXTURE_R16_UNORM, 1);
    save("colour.dds", 128, TEXTURE_RGBA, 1);
    for (const char* name : {"missing.dds", "small.dds", "colour.dds"}) {
        const PrintCapture printed;
        EXPECT_FALSE(terrain->LoadHeightmap(folder / name));
        EXPECT_TRUE(printed.Contains("Error: ") && printed.Contains(name)) << name;
    }
    EXPECT_FALSE(terrain->heightmap);

    for (const auto& [format, value] : {std::pair(TEXTURE_R16_UNORM, 50000), {TEXTURE_R16_UINT, 20000}}) {
        ASSERT_TRUE(terrain->LoadHeightmap(save(std::to_string(value) + ".dds", 128, format, value)));
        EXPECT_EQ(terrain->GetHeight(3, 7), value / 65535.0f);
        EXPECT_EQ(HeightRange(*terrain).y, value / 65535.0f);
    }
}

TEST_F(Terrains, NormalsFollowTheScaleAndTheNeighbours) {
    terrain->SetScale(2, 400, 4);
    Shape([](int x, int y) { return (x + 2 * y) / 400.0f; }); // rises by a half along X and along Z
    const Vec3 expected = Vec3(-1, 2, -1).Normalize();
    for (const bool fromMap : {false, true}) {
        if (fromMap) world->Render(nullptr, false, 0);
        EXPECT_EQ(bool(terrain->normalMap), fromMap);
        for (const iVec2 sample : {iVec2(0, 0), {50, 20}, {127, 63}})
            EXPECT_THAT(terrain->GetNormal(sample), IsNear(expected, 0.01));
        EXPECT_NEAR(terrain->GetSlope(50, 20), 35.26f, 0.5f);
    }
    EXPECT_THAT(terrain->GetNormal(1.5f, 0.0f, 0.5f), IsNear(expected, 0.01));
    EXPECT_EQ(terrain->GetNormal(128, 0), Vec3(0, 1, 0));

    terrain->SetElevation(51, 20, 0);
    world->Render(nullptr, false, 0);
    EXPECT_GT(terrain->GetNormal(50, 20).x, 0);

    terrain->SetScale(1, 400, 2);
    for (const bool rendered : {false, true}) {
        if (rendered) world->Render(nullptr, false, 0);
        EXPECT_THAT(terrain->GetNormal(9, 9), IsNear(Vec3(-1, 1, -1).Normalize(), 0.01));
        EXPECT_NEAR(terrain->GetSlope(9, 9), 54.74f, 0.5f);
    }
    terrain->SetScale(1, 100, 1);
    EXPECT_NEAR(terrain->GetElevation(10, 20), 12.5f, 0.01f);
    EXPECT_NEAR(terrain->GetElevation(-54.0f, 0.0f, -12.0f), 12.5f, 0.01f);
}

TEST_F(Terrains, PicksAgreeWithTheTrianglesOnRandomRays) {
    std::mt19937 random(1);
    const auto between = [&](float low, float high) { return std::uniform_real_distribution(low, high)(random); };
    Shape([&](int, int) { return between(0, 1); });
    terrain->SetScale(2, 5, 3);
    terrain->SetRotation(10, 40, 0);
    terrain->SetPosition(7, -3, 20);
    const Mat4 matrix = terrain->GetMatrix();
    const auto mesh = terrain->BuildMesh(Aabb(-21, 0, -21, 21, 1, 21));
    mesh->Transform(matrix);

    int hits = 0;
    for (int i = 0; i < 300; ++i) {
        const auto point = [&] { return matrix * Vec3(between(-20, 20), between(-0.5f, 3), between(-20, 20)); };
        const Vec3 start = point(), end = point();
        PickInfo expected;
        const PickInfo actual = world->Pick(start, end, 0, true);
        ASSERT_EQ(actual.success, mesh->Pick(start, end, expected, 0, true)) << i;
        if (!actual.success) continue;
        ++hits;
        EXPECT_EQ(actual.entity, terrain);
        EXPECT_THAT(actual.position, IsNear(expected.position, 0.01)) << i;
        EXPECT_THAT(actual.normal, IsNear(expected.normal, 0.001)) << i;
        EXPECT_NEAR(terrain->GetElevation(actual.position), (matrix.Inverse() * actual.position).y * 5, 0.01) << i;
    }
    EXPECT_GT(hits, 50);
}

TEST_F(Terrains, PicksPassThroughHolesAndNowhereElse) {
    terrain->SetHole(64, 32, true);
    const auto cellar = CreateBox(world, 4, 1, 4);
    cellar->SetPosition(0, -5, 0);
    cellar->SetParent(terrain);
    EXPECT_EQ(PickDown(0.5f, 0.5f).entity, cellar);
    EXPECT_EQ(world->Pick(Vec3(0.5f, 0, 0.5f), Vec3(0.5f, -9, 0.5f)).entity, cellar); // starts in the hole
    for (const Vec2 point : {Vec2(1.5f, 0.5f), {5, 5}, {-64, -32}, {64, 32}})
        EXPECT_EQ(PickDown(point.x, point.y).entity, terrain) << point.ToString();
    EXPECT_FALSE(PickDown(64.1f, 0).success);

    for (int cell = 0; cell < 4096; ++cell) terrain->SetHole(64 + cell % 64, cell / 64, true);
    EXPECT_FALSE(terrain->GetPatches()[0]->GetHidden());
    EXPECT_TRUE(terrain->GetPatches()[1]->GetHidden());
    terrain->SetHole(70, 3, false);
    EXPECT_FALSE(terrain->GetPatches()[1]->GetHidden());
}

TEST_F(Terrains, ABallRollsDownhillAndFallsThroughANewHole) {
    terrain->SetScale(1, 20, 1);
    Shape([](int x, int) { return 0.5f + Max(64 - x, 0) / 128.0f; });
    const auto ball = CreateSphere(world, 0.4f);
    ball->SetPosition(-3, 11, 0);
    ball->SetMass(1);
    ASSERT_TRUE(UpdateUntil([&] { return ball->GetPosition().x > 0.5f || ball->GetPosition().y < 9; }));
    EXPECT_NEAR(ball->GetPosition().y, 10.4f, 0.15f);

    for (int x = 60; x < 90; ++x)
        for (int y = 27; y < 37; ++y) terrain->SetHole(x, y, true);
    EXPECT_TRUE(UpdateUntil([&] { return ball->GetPosition().y < 9 || ball->GetPosition().x > 24; }));
    EXPECT_LT(ball->GetPosition().y, 9);
}

TEST_F(Terrains, HeightsWrittenInBulkCountOnceAnnounced) {
    terrain->SetScale(1, 20, 1);
    const auto ball = CreateSphere(world, 0.4f);
    ball->SetPosition(0, 14, 0);
    ball->SetMass(1);
    terrain->SetHeight(0, 0, 0.5f); // makes the height map
    world->Update();

    auto* heights = reinterpret_cast<uint16_t*>(terrain->heightmap->Data());
    for (int y = 0; y < 64; ++y)
        for (int x = 0; x < 128; ++x)
            heights[x + 128 * y] = uint16_t((x < 64 ? 0.5f : 0.5f + (x - 64) / 128.0f) * 65535);
    terrain->InvalidateHeights(0, 0, 128, 64);
    terrain->UpdateNormals();
    EXPECT_NEAR(terrain->GetSlope(100, 30), ATan(20.0f / 128), 0.5f);
    EXPECT_NEAR(HeightRange(*terrain).y, 1, 0.01f);
    EXPECT_NEAR(HeightRange(*terrain->GetPatches()[0]).y, 0.5f, 0.01f);

    EXPECT_TRUE(UpdateUntil([&] { return Abs(ball->GetVelocity().y) < 0.05f && ball->GetPosition().y < 12; }));
    EXPECT_NEAR(ball->GetPosition().y, 10.4f, 0.2f);

    terrain->InvalidateHeights(-5, 60, 1 << 20, 9);
    terrain->InvalidateHoles(0, 0, 9, 9);
    terrain->InvalidateMaterialWeights(0, 0, 9, 9);
    terrain->PackMaterialLayers(0, 0, 9, 9);
    world->Update();
}

TEST_F(Terrains, EditsInManyPlacesOfOneFrameAllArrive) {
    constexpr int PLACES = 16;
    terrain = CreateTerrain(world, 512, 512);
    terrain->SetScale(1, 20, 1);
    const auto columnOf = [](int place) { return 50 + place % 4 * 130; };
    const auto rowOf = [](int place) { return 50 + place / 4 * 130; };
    std::vector<std::shared_ptr<Entity>> balls;
    for (int i = 0; i < PLACES; ++i) {
        const int x = columnOf(i), y = rowOf(i);
        for (int column = x - 2; column <= x + 2; ++column)
            for (int row = y - 2; row <= y + 2; ++row) terrain->SetElevation(column, row, 5);
        const auto& ball = balls.emplace_back(CreateSphere(world));
        ball->SetPosition(x - 256, 5.6f, y - 256);
        ball->SetMass(1);
    }
    terrain->UpdateNormals(0, 0, 1, 1);
    for (int step = 0; step < 40; ++step) world->Update();
    for (int i = 0; i < PLACES; ++i) {
        EXPECT_NEAR(balls[i]->GetPosition().y, 5.5f, 0.05f) << i;
        EXPECT_LT(terrain->GetNormal(columnOf(i) + 2, rowOf(i)).y, 0.9f) << i;
    }
}

TEST_F(Terrains, RaisedGroundLiftsWhatStandsOnIt) {
    terrain->SetScale(1, 20, 1);
    const auto raise = [&](float height) {
        for (int x = 54; x < 74; ++x)
            for (int y = 22; y < 42; ++y) terrain->SetElevation(x, y, height);
    };
    raise(10);
    const auto crate = CreateBox(world), upper = CreateBox(world), ball = CreateSphere(world),
               player = CreateBox(world), barrel = CreateBox(world), cellar = CreateBox(world, 4, 1, 4);
    const std::pair<std::shared_ptr<Model>, Vec3> places[] = {
        {crate, {-5, 10.5f, 0}},  {upper, {-5, 11.5f, 0}}, {ball, {0, 10.5f, 0}},
        {player, {5, 10.01f, 0}}, {barrel, {0, 3, 5}},     {cellar, {0, 2, 5}},
    };
    for (const auto& [entity, place] : places) {
        entity->SetPosition(place);
        entity->SetMass(entity == cellar ? 0 : 10);
    }
    player->SetPhysicsMode(PHYSICS_PLAYER);
    for (int step = 0; step < 130; ++step) world->Update(); // until they sleep

    for (const float height : {10.6f, 15.0f}) {
        raise(height);
        for (int step = 0; step < 50; ++step) world->Update();
        EXPECT_NEAR(crate->GetPosition().y, height + 0.5f, 0.05f);
        EXPECT_NEAR(upper->GetPosition().y, height + 1.5f, 0.05f);
        EXPECT_NEAR(ball->GetPosition().y, height + 0.5f, 0.05f);
        EXPECT_NEAR(player->GetPosition().y, height, 0.05f);
        EXPECT_NEAR(barrel->GetPosition().y, 3, 0.05f) << "what lies below the ground stays there";
    }
    const std::tuple<float, float, float> moves[] = {{40, 0, 30}, {40, 0.6f, 30.6f}, {40, 20, 50}, {60, 40, 85}};
    for (const auto& [scale, altitude, height] : moves) {
        terrain->SetScale(1, scale, 1);
        terrain->SetPosition(2, altitude, 0);
        for (int step = 0; step < 50; ++step) world->Update();
        EXPECT_NEAR(crate->GetPosition().y, height + 0.5f, 0.05f);
        EXPECT_NEAR(upper->GetPosition().y, height + 1.5f, 0.05f);
        EXPECT_NEAR(player->GetPosition().y, height, 0.05f);
        EXPECT_NEAR(barrel->GetPosition().y, 3, 0.05f);
    }
}

TEST_F(Terrains, RaisedGroundLiftsAParkedCarAsOne) {
    const auto car = CreateBox(world, 2, 0.5f, 4), crate = CreateBox(world);
    car->SetPosition(0, 0.75f, 0);
    car->SetMass(1000);
    crate->SetPosition(0, 1.5f, 0);
    crate->SetMass(30);
    std::vector<std::shared_ptr<Entity>> bodies{car, crate};
    std::vector<std::shared_ptr<Joint>> axles;
    for (const Vec3& place : {Vec3(-1.2f, 0.4f, -1.4f), {1.2f, 0.4f, -1.4f}, {-1.2f, 0.4f, 1.4f}, {1.2f, 0.4f, 1.4f}}) {
        const auto& wheel = bodies.emplace_back(CreateCylinder(world, 0.4f, 0.3f));
        wheel->SetRotation(0, 0, 90);
        wheel->SetPosition(place);
        wheel->SetMass(20);
        axles.push_back(CreateHingeJoint(place, {1, 0, 0}, car, wheel));
    }
    for (int step = 0; step < 20; ++step) world->Update();

    terrain->SetScale(1, 20, 1);
    const std::function<void()> raises[] = {
        [&] { Shape([](int, int y) { return y > 20 ? 0.15f : 0; }); },
        [&] { terrain->SetPosition(0, 3, 0); },
    };
    for (const auto& raise : raises) {
        std::vector<Vec3> places;
        for (const auto& body : bodies) places.push_back(body->GetPosition() + Vec3(0, 3, 0));
        raise();
        for (int step = 0; step < 40; ++step) {
            world->Update();
            EXPECT_LT(car->GetPosition().y, places[0].y + 0.05f) << step;
        }
        for (size_t i = 0; i < bodies.size(); ++i) EXPECT_THAT(bodies[i]->GetPosition(), IsNear(places[i], 0.05)) << i;
    }
}

TEST_F(Terrains, RaisedGroundLeavesAloneWhatHangsOnTheWorld) {
    terrain->SetScale(1, 20, 1);
    std::vector<std::shared_ptr<Entity>> links;
    std::vector<std::shared_ptr<Joint>> joints;
    for (int i = 0; i < 5; ++i) {
        const auto above = links.empty() ? nullptr : links.back();
        const auto& link = links.emplace_back(CreateBox(world, 0.1f, 0.9f, 0.1f));
        link->SetPosition(0, 4.5f - i, 0);
        link->SetMass(2);
        joints.push_back(CreateHingeJoint({0, 5.0f - i, 0}, {0, 0, 1}, above, link));
    }
    for (int step = 0; step < 60; ++step) {
        if (step == 20) Shape([](int, int) { return 0.015f; });
        world->Update();
        EXPECT_LT(links.back()->GetPosition().y, 0.9f) << step;
    }
}

TEST_F(Terrains, RaisedGroundLeavesAloneWhatFloatsBesideIt) {
    terrain->SetRotation(0, 45, 0);
    const auto crate = CreateBox(world), bystander = CreateBox(world);
    crate->SetPosition(0, 1, 0);
    bystander->SetPosition(60, 1, 60); // beyond a side of the terrain, but not beyond its corners
    for (const auto& box : {crate, bystander}) {
        box->SetGravityMode(false);
        box->SetMass(1);
    }
    for (const float altitude : {0, 50}) {
        terrain->SetPosition(0, altitude, 0);
        for (int step = 0; step < 5; ++step) world->Update();
    }
    EXPECT_GE(crate->GetPosition().y, 50);
    EXPECT_NEAR(bystander->GetPosition().y, 1, 1e-3f);
}

TEST_F(Terrains, TheLastCellsAreLevelForPicksAndBodies) {
    terrain->SetScale(4, 10, 4);
    terrain->SetHeight(127, 63, 1);
    const Vec3 point(255, 10, 127);
    EXPECT_NEAR(PickDown(point.x, point.z).position.y, 10, 1e-3);
    EXPECT_NEAR(terrain->GetElevation(point), 10, 1e-3);

    const auto ball = CreateSphere(world, 0.4f);
    ball->SetPosition(point + Vec3(0, 0.5f, 0));
    ball->SetMass(1);
    for (int step = 0; step < 40; ++step) world->Update();
    EXPECT_NEAR(ball->GetPosition().y, 10.4f, 0.1f);
}

TEST_F(Terrains, BodiesMeetTheSameDiagonalAsPicks) {
    // Split the other way, this cell would have a ridge of height 1 across its middle.
    terrain->SetScale(20, 1, 20);
    terrain->SetHeight(65, 32, 1);
    terrain->SetHeight(64, 33, 1);
    EXPECT_NEAR(PickDown(10, 10).position.y, 0, 1e-4);
    const auto ball = CreateSphere(world, 0.4f);
    ball->SetPosition(10, 1.5f, 10);
    ball->SetMass(1);
    EXPECT_TRUE(UpdateUntil([&] { return ball->GetPosition().y < 0.6f; }));
    EXPECT_THAT(ball->GetPosition(), IsNear(Vec3(10, 0.4f, 10), 0.25));
}

TEST_F(Terrains, BodiesStandOnMirroredGroundAndRiseWithIt) {
    const auto build = [&](float base) {
        Shape([&](int x, int y) { return base + (x < 64 ? 0 : 0.2f) + (y < 32 ? 0 : 0.4f); });
    };
    for (const Vec3& scale : {Vec3(-1, 10, 1), Vec3(1, 10, -1), Vec3(-1, 10, -1)}) {
        terrain->SetScale(scale);
        build(0.1f);
        std::vector<std::shared_ptr<Model>> balls;
        for (const Vec3& place : {Vec3(-20, 0, -10), Vec3(20, 0, -10), Vec3(-20, 0, 10), Vec3(20, 0, 10)}) {
            balls.push_back(CreateSphere(world));
            balls.back()->SetPosition(place + Vec3(0, terrain->GetElevation(place) + 0.6f, 0));
            balls.back()->SetMass(1);
        }
        for (const float base : {0.1f, 0.3f}) {
            build(base);
            for (int step = 0; step < 50; ++step) world->Update();
            for (const auto& ball : balls)
                EXPECT_NEAR(ball->GetPosition().y, terrain->GetElevation(ball->GetPosition()) + 0.5f, 0.05f);
        }
    }
}

TEST_F(Terrains, PaintingKeepsFourWeightedMaterialsOutOf255) {
    const auto a = CreateMaterial(), b = CreateMaterial();
    EXPECT_TRUE(terrain->SetMaterial(1, 1, nullptr));
    EXPECT_FALSE(terrain->SetMaterial(128, 1, a));

    terrain->SetMaterial(b, true);
    EXPECT_EQ(terrain->GetPatches()[0]->lods[0]->meshes[0]->material, terrain->material);
    terrain->SetMaterial(1, 1, a, 0.2f);
    EXPECT_EQ(terrain->GetMaterialWeight(1, 1, a), 51 / 255.0f);
    EXPECT_EQ(terrain->GetMaterialWeight(1, 1, b), 245 / 255.0f);

    for (int count = 2; count < 255; ++count) EXPECT_TRUE(terrain->SetMaterial(1, 1, CreateMaterial(), 0.5f, false));
    EXPECT_FALSE(terrain->SetMaterial(2, 2, CreateMaterial()));
    EXPECT_EQ(terrain->GetMaterials(1, 1).size(), 4u);

    terrain->SetMaterial(1, 1, a, 1);
    EXPECT_THAT(terrain->GetMaterials(1, 1), ElementsAre(a));
    terrain->SetMaterial(1, 1, nullptr);
    EXPECT_THAT(terrain->GetMaterials(1, 1), IsEmpty());
    EXPECT_THAT(terrain->GetMaterials(2, 2), ElementsAre(b));
}

TEST(MaterialLayers, ACellKeepsTheFourHeaviestMaterialsOfItsCorners) {
    MaterialLayers layers({2, 2});
    for (const auto& [x, y, weight] : {std::tuple(0, 0, 0.2f), {0, 0, 0.6f}, {1, 0, 0.1f}, {1, 0, 0.4f}, {0, 1, 0.8f}})
        layers.Paint(x, y, CreateMaterial(), weight, false);
    layers.PackMaterialLayers(SampleRegion::Whole({2, 2}));

    const auto texel = [](const std::shared_ptr<Pixmap>& map, int x, int y) {
        const uint8_t* first = map->Data() + 4 * (x + y * map->size.x);
        return std::vector<int>(first, first + 4);
    };
    EXPECT_THAT(texel(layers.packedIndexMap, 0, 0), ElementsAre(5, 2, 4, 1));
    EXPECT_THAT(texel(layers.packedWeightMap, 0, 0), ElementsAre(0, 191, 0, 64));
    EXPECT_THAT(texel(layers.packedWeightMap, 1, 0), ElementsAre(0, 0, 255, 0));
    EXPECT_THAT(texel(layers.packedWeightMap, 0, 1), ElementsAre(255, 0, 0, 0));
    EXPECT_THAT(texel(layers.packedIndexMap, 1, 0), ElementsAre(4, 3, 0, 0));
}

TEST_F(Terrains, ASoftBrushLeavesNoSampleWithoutAMaterial) {
    const auto grass = CreateMaterial(), rock = CreateMaterial();
    const auto expectCover = [&](int x, int y) {
        EXPECT_GT(terrain->GetMaterialWeight(x, y, grass) + terrain->GetMaterialWeight(x, y, rock), 0) << x << " " << y;
    };
    const auto holdBrush = [&](const std::shared_ptr<Material>& paint, int y) {
        for (int stroke = 0; stroke < 20; ++stroke)
            for (int x = 1; x < 128; ++x) terrain->SetMaterial(x, y, paint, std::pow(x / 128.0f, 3.0f));
    };
    holdBrush(grass, 0);
    for (int x = 1; x < 128; ++x) expectCover(x, 0); // on bare ground
    terrain->SetMaterial(grass, true);
    for (const auto& paint : {grass, rock, grass}) {
        holdBrush(paint, 1);
        for (int x = 0; x < 128; ++x) expectCover(x, 1);
    }
    terrain->SetMaterial(5, 1, rock, 0);
    expectCover(5, 1);
}

TEST_F(Terrains, CopiesAreFlatAndInstancesShareEdits) {
    terrain->SetScale(1, 10, 1);
    terrain->SetHeight(10, 10, 0.2f);
    const auto copy = terrain->Copy()->As<Terrain>(), instance = terrain->Instantiate()->As<Terrain>();
    EXPECT_EQ(copy->GetHeight(10, 10), 0);
    EXPECT_NE(copy->GetCollider(), terrain->GetCollider());
    EXPECT_EQ(copy->GetPatches()[0]->GetMatrix(), terrain->GetPatches()[0]->GetMatrix());
    EXPECT_EQ(instance->GetBounds(), terrain->GetBounds());

    instance->SetPosition(1000, 0, 0);
    terrain->SetHeight(100, 32, 0.8f);
    world->Render(nullptr, false, 0);
    EXPECT_NEAR(PickDown(1036, 0).position.y, 8, 0.01);
    EXPECT_NEAR(instance->GetPatches()[1]->GetBounds().max.y, 8, 0.01);
}

TEST_F(Terrains, AStaticTerrainIsUploadedAndThenReadOnly) {
    const PrintCapture prints;
    const auto grass = CreateMaterial();
    terrain->SetMaterial(grass);
    terrain->SetHeight(5, 5, 1);
    terrain->MakeStatic();
    EXPECT_EQ(prints.Count("Warning: Failed to convert to BC7"), 1);
    EXPECT_TRUE(terrain->material->GetTexture(7));
    EXPECT_FALSE(terrain->normalMap);
    EXPECT_LT(terrain->GetNormal(4, 5).x, 0);

    terrain->SetHeight(5, 5, 0);
    terrain->SetHole(5, 5, true);
    terrain->SetMaterial(nullptr);
    EXPECT_EQ(terrain->GetHeight(5, 5), 1);
    EXPECT_FALSE(terrain->GetHole(5, 5));
    EXPECT_THAT(terrain->GetMaterials(5, 5), ElementsAre(grass));
    EXPECT_FALSE(terrain->Copy() || terrain->Instantiate());
}

TEST_F(Terrains, ASceneFileKeepsTheChildrenButNoPatches) {
    const TempFolder folder;
    const auto hut = CreateBox(world);
    hut->SetParent(terrain);
    ASSERT_TRUE(terrain->SaveBinary(folder / "land.json", SAVE_DEFAULT));
    const auto scene = LoadScene(CreateWorld(), folder / "land.json");
    ASSERT_TRUE(scene);
    EXPECT_EQ(scene->entities.at(0)->GetKids().size(), 1u);
}

TEST(TerrainScripts, CreateAndEdit) {
    ASSERT_TRUE(RunLua(""));
    Lua::Function("heightOf", [](Terrain& terrain, int x, int y) { return terrain.GetHeight(x, y); });
    EXPECT_TRUE(RunLua(R"(
        local world = CreateWorld()
        assert(CreateTerrain(world, 65, 64) == nil)
        local terrain = CreateTerrain(world, 64, 64)
        terrain:SetHeight(32, 31, 0.5)
        near(heightOf(terrain, 32, 31), 0.5)
        assert(not terrain:LoadHeightmap("missing.r16"))

        local bare = TerrainClass()
        bare:SetHeight(0, 0, 1)
        bare:SetMaterial(CreateMaterial())
        bare:SetScale(1, 2, 1)
    )"));
}
