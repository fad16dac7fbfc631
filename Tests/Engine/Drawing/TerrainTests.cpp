#include "Classes/Scene/DirectionalLight.h"
#include "Classes/Terrain/Terrain.h"
#include "Tests/Engine/Support/RenderTest.h"

#include <random>

using namespace BrelkEngine;
using namespace BrelkEngine::Testing;

namespace {

std::shared_ptr<Material> Glowing(const Vec3& color) {
    auto material = CreateMaterial();
    material->SetColor(0, 0, 0);
    material->SetMetalness(1);
    material->SetEmission(color);
    return material;
}

/// The camera looks down on a terrain of 256 by 256 samples, so that the point (x, 0, z) lands on the pixel
/// (128 + 4 x, 96 - 4 z). The parameter is its tessellation.
struct TerrainDrawing : RenderTest, testing::WithParamInterface<float> {
    TerrainDrawing() {
        camera->SetTessellation(GetParam());
        camera->SetClearColor(0, 0, 1);
        camera->SetPosition(0, 24, 0);
        camera->SetRotation(90, 0, 0);
        world->SetAmbientLight(Vec3(0, 0, 0));
        terrain->SetScale(1, 20, 1);
    }

    /// Visits the samples of a rectangle that is given in X and Z.
    void Edit(const iVec2& from, const iVec2& to, const std::function<void(int, int)>& edit) {
        for (int z = from.y; z <= to.y; ++z)
            for (int x = from.x; x <= to.x; ++x) edit(x + 128, z + 128);
    }

    std::shared_ptr<Terrain> terrain = CreateTerrain(world, 256, 256);
};

} // namespace

INSTANTIATE_TEST_SUITE_P(Tessellation, TerrainDrawing, testing::Values(0.0f, 8.0f));

TEST_P(TerrainDrawing, EditsShowOnTheNextFrames) {
    const auto green = Glowing({0, 1, 0});
    terrain->SetMaterial(Glowing({1, 0, 0}));
    EXPECT_THAT(Draw().At(128, 96), IsColor(RED));

    Edit({4, 4}, {10, 10}, [&](int x, int y) { terrain->SetMaterial(x, y, green); });
    Edit({-10, 4}, {-6, 8}, [&](int x, int y) { terrain->SetHole(x, y, true); });
    Screenshot picture = Draw();
    EXPECT_THAT(picture.At(156, 68), IsColor(GREEN));
    EXPECT_THAT(picture.At(142, 68), IsColor(0xA5CF00, 3)); // five eighths of the way from a red sample to a green one
    EXPECT_THAT(picture.At(88, 79), IsColor(BLUE));
    EXPECT_THAT(picture.At(87, 79), IsColor(RED));

    // At half the distance, the green square looks twice as large.
    Edit({0, 0}, {14, 14}, [&](int x, int y) { terrain->SetElevation(x, y, 12); });
    Edit({-10, 4}, {-6, 8}, [&](int x, int y) { terrain->SetHole(x, y, false); });
    picture = Draw();
    EXPECT_THAT(picture.At(200, 24), IsColor(GREEN));
    EXPECT_THAT(picture.At(148, 76), IsColor(RED));
    EXPECT_THAT(picture.At(88, 79), IsColor(RED));
}

TEST_P(TerrainDrawing, NoCracksOpenBetweenLevelsOfDetail) {
    std::mt19937 random(1);
    Edit({-128, -128}, {127, 127}, [&](int x, int y) { terrain->SetHeight(x, y, random() % 100 / 300.0f); });
    const auto ground = Glowing({1, 0, 0});
    ground->SetTexture(CreateTestTexture(2, {WHITE, BLACK, BLACK, WHITE}), TEXTURE_DISPLACEMENT);
    terrain->SetMaterial(ground);
    camera->SetPosition(20, 60, 10);
    camera->SetRotation(90, 20, 0);
    for (const float distance : {10.0f, 18.0f, 35.0f, 70.0f}) {
        terrain->SetLodDistance(distance);
        EXPECT_EQ(CoveredArea(Draw(), RED), iVec4(0, 0, 0, 0)) << distance;
    }
}

TEST_P(TerrainDrawing, SlopesFaceTheSunAndARidgeCastsAShadowExceptThroughHoles) {
    const auto sun = CreateDirectionalLight(world);
    sun->SetRotation(30, 90, 0); // towards +X
    const int level = Brightness(Draw().At(128, 96));
    EXPECT_GT(level, 100);

    Edit({-18, -30}, {-10, 30}, [&](int x, int y) { terrain->SetElevation(x, y, x - 110); });
    Screenshot picture = Draw();
    EXPECT_LT(Brightness(picture.At(128, 96)), 10);
    EXPECT_NEAR(Brightness(picture.At(170, 96)), level, 4);
    EXPECT_GT(Brightness(picture.At(62, 96)), level + 30);

    Edit({-18, -3}, {-10, 3}, [&](int x, int y) { terrain->SetHole(x, y, true); });
    EXPECT_NEAR(Brightness(Draw().At(128, 96)), level, 4);
}

TEST_P(TerrainDrawing, NoSlopeStandsInItsOwnShadowAtAnyLevelOfDetail) {
    std::mt19937 random(1);
    Edit({-128, -128}, {127, 127}, [&](int x, int y) { terrain->SetElevation(x, y, random() % 100 / 250.0f); });
    const auto ground = CreateMaterial();
    ground->SetRoughness(1);
    terrain->SetMaterial(ground);
    const auto sun = CreateDirectionalLight(world);
    sun->SetRotation(60, 30, 0); // steeper than any slope
    camera->SetClearColor(1, 1, 1);
    camera->SetPosition(0, 30, -60);
    camera->SetRotation(35, 0, 0);
    terrain->SetLodDistance(20);
    for (int move = 0; move < 3; ++move) {
        camera->Move(0, 0, 2.5f);
        EXPECT_GT(Brightness(std::ranges::min(Draw().pixels, {}, &Brightness)), 100) << move;
    }
}

TEST_P(TerrainDrawing, AMirroredTerrainIsLitLikeItsModel) {
    const auto sun = CreateDirectionalLight(world);
    sun->SetRotation(30, 90, 0);
    const auto ground = CreateMaterial();
    ground->SetTexture(CreateTestTexture(1, {0x4080E0}), TEXTURE_NORMAL); // leans towards the sun
    terrain->SetMaterial(ground);
    const int level = Brightness(Draw().At(128, 96));
    terrain->SetScale(-1, 20, 1);
    sun->SetRotation(30, -90, 0);
    EXPECT_NEAR(Brightness(Draw().At(128, 96)), level, 2);
}
