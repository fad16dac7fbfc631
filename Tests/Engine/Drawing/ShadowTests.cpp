#include "Classes/Files/Buffer.h"
#include "Classes/Materials/TextureBuffer.h"
#include "Classes/Models/Mesh.h"
#include "Classes/Scene/BoxLight.h"
#include "Classes/Scene/DirectionalLight.h"
#include "Classes/Scene/Pivot.h"
#include "Classes/Scene/PointLight.h"
#include "Classes/Scene/Probe.h"
#include "Classes/Scene/SpotLight.h"
#include "Tests/Engine/Support/RenderTest.h"
#include "Tests/Support/PrintCapture.h"

#include <random>

namespace BrelkEngine::Testing {
namespace {

constexpr int DARK = 8, BRIGHT = 100;

/// A white wall 6 ahead, where a unit is 16 pixels, without ambient light. A light at (3, 0, 2) that shines through a
/// small caster at (2, 0, 4) throws its shadow on the wall's point (1, 0).
struct ShadowScene : RenderScene {
    explicit ShadowScene(bool multithreaded = false) : RenderScene(multithreaded) {
        world->SetAmbientLight(0, 0, 0);
        world->RecordStats(true);
        wall->SetPosition(0, 0, 6.5f);
        caster->SetPosition(2, 0, 4);
    }

    std::shared_ptr<Light> AddLight(int kind) {
        const auto light = CreateLight(world, kind);
        light->SetRange(20);
        light->SetShadowMapSize(512);
        light->SetPosition(3, 0, 2);
        light->Point(2, 0, 4);
        entities.push_back(light);
        return light;
    }

    static int WallAt(const Screenshot& picture, float x, float y) {
        return Brightness(picture.At(Round(128 + 16 * x), Round(96 - 16 * y)));
    }

    static bool ShowsShadowAt(const Screenshot& picture, float y) {
        return WallAt(picture, 1, y) < DARK && WallAt(picture, 1, y + 1) > BRIGHT &&
               WallAt(picture, 1, y - 1) > BRIGHT && WallAt(picture, -0.2f, y) > BRIGHT &&
               WallAt(picture, 1.9f, y) > BRIGHT;
    }

    const std::shared_ptr<Model> wall = CreateBox(world, 16, 12, 1), caster = CreateBox(world, 0.5f);
};

struct Lights : testing::Test, ShadowScene {};

struct EachLight : testing::TestWithParam<LightKind>, ShadowScene {
    /// How much farther than the caster its shadow moves.
    float GetSpread() const { return GetParam() == LIGHT_POINT || GetParam() == LIGHT_SPOT ? 2 : 1; }

    const std::shared_ptr<Light> light = AddLight(GetParam());
};

INSTANTIATE_TEST_SUITE_P(Kinds, EachLight, testing::Values(LIGHT_POINT, LIGHT_SPOT, LIGHT_BOX, LIGHT_DIRECTIONAL));

TEST_P(EachLight, ShadowFollowsItsCasterAndIsRedrawnOnlyThen) {
    const auto map = CreateCamera(world);
    map->SetRenderTarget(CreateTextureBuffer(16, 16));
    map->SetTessellation(8);
    EXPECT_TRUE(ShowsShadowAt(Draw(), 0));
    EXPECT_EQ(world->renderstats.shadows, 0);

    caster->Move(0, 0.5f, 0);
    Step();
    EXPECT_GT(world->renderstats.shadows, 0);
    EXPECT_TRUE(ShowsShadowAt(Draw(), 0.5f * GetSpread()));

    const auto distant = AddBox({0, 900, 0}, Vec4(1));
    Step();
    EXPECT_EQ(world->renderstats.shadows, 0) << "for a caster out of reach";

    light->SetShadowMapSize(1024);
    EXPECT_TRUE(ShowsShadowAt(Draw(), 0.5f * GetSpread()));
}

TEST_P(EachLight, FollowsLaterChangesOfColourShadowsAndVisibility) {
    Draw();
    light->SetColor(0, 1, 0);
    light->SetShadows(false);
    const uint32_t unshadowed = Draw().At(144, 96);
    EXPECT_GT(unshadowed, 0x8000u);
    EXPECT_EQ(unshadowed & ~GREEN, 0u);

    const auto holder = CreatePivot(world);
    light->SetParent(holder);
    light->SetColor(1, 1, 1);
    light->SetShadows(true);
    Draw();
    holder->SetHidden(true);
    EXPECT_EQ(CoveredArea(Draw()), iVec4());

    caster->Move(0, -0.5f, 0);
    Draw();
    holder->SetHidden(false);
    EXPECT_TRUE(ShowsShadowAt(Draw(), -0.5f * GetSpread()));
}

TEST_P(EachLight, LightsAnOrthographicView) {
    camera->SetProjectionMode(PROJECTION_ORTHOGRAPHIC);
    camera->SetRange(5, 20); // leaves the caster out of the picture
    camera->SetZoom(16);
    EXPECT_TRUE(ShowsShadowAt(Draw(), 0));
}

TEST_F(Lights, ProjectionModesTradeParallelForSpreadingShadows) {
    caster->SetPosition(2, 0.5f, 4);
    const std::tuple<LightKind, CameraProjectionMode, float> cases[] = {{LIGHT_SPOT, PROJECTION_ORTHOGRAPHIC, 1},
                                                                        {LIGHT_BOX, PROJECTION_PERSPECTIVE, 2}};
    for (const auto& [kind, mode, spread] : cases) {
        const auto light = AddLight(kind);
        light->SetProjectionMode(mode);
        EXPECT_TRUE(ShowsShadowAt(Draw(), 0.5f * spread)) << kind;
        light->SetHidden(true);
    }
}

TEST_F(Lights, APointLightThrowsShadowsInAllSixDirections) {
    const auto rig = CreatePivot(world);
    const auto light = AddLight(LIGHT_POINT);
    for (const auto& entity : std::vector<std::shared_ptr<Entity>>{camera, wall, caster, light}) entity->SetParent(rig);
    for (const Vec3 turn : {Vec3(0, 90, 0), {0, -90, 0}, {90, 0, 0}, {-90, 0, 0}, {0, 180, 0}, {35, 70, 20}}) {
        rig->SetRotation(turn);
        EXPECT_TRUE(ShowsShadowAt(Draw(), 0)) << turn;
    }
}

TEST_F(Lights, ScaleLeavesTheShapeOfPointAndSpotLightsAlone) {
    caster->SetHidden(true);
    for (const int kind : {LIGHT_SPOT, LIGHT_POINT}) {
        const auto light = CreateLight(world, kind);
        light->SetRange(6);
        light->SetPosition(0, 0, 3);
        const Screenshot plain = Draw();
        ASSERT_GT(WallAt(plain, 0, 0), BRIGHT);
        const auto holder = CreatePivot(world);
        light->SetParent(holder);
        for (const float scale : {0.1f, 3.0f}) {
            light->SetScale(scale);
            EXPECT_EQ(Draw().pixels, plain.pixels) << kind << ", " << scale;
            EXPECT_TRUE(light->IntersectsPoint({0, 0, 8}));
            EXPECT_FALSE(light->IntersectsPoint({0, 0, 10}));
        }
    }
}

TEST_F(Lights, ALeaningCasterHasTheShadowOfItsRealShape) {
    const auto sun = AddLight(LIGHT_DIRECTIONAL);
    sun->SetShadowMapSize(2048);
    const auto sky = CreatePivot(world);
    sky->SetScale(2, 1, 1); // so that the sun leans too
    sun->SetParent(sky, false);
    const auto isShadowed = [&](float x, float y) {
        const Vec3 point(x, y, 5.99f);
        return bool(world->Pick(point, point - sun->GetMatrix(true).k.xyz() * 10).entity);
    };
    const auto holder = CreatePivot(world);
    holder->SetPosition(2, 0, 4);
    caster->SetParent(holder, false);
    caster->SetPosition(0, 0, 0);
    for (const Vec3 scale : {Vec3(6, 2, 2), {1, 5, 2}, {3, -2, 4}}) {
        holder->SetScale(scale);
        caster->SetRotation(20, 40, 50);
        const Screenshot picture = Draw();
        int dark = 0;
        for (float y = -3; y <= 3; y += 0.125f) {
            for (float x = -3; x <= 3; x += 0.125f) {
                constexpr float EDGE = 0.12f;
                if (camera->Pick(framebuffer, 128 + 16 * x, 96 - 16 * y, EDGE, true).entity != wall) continue;
                const int hits = isShadowed(x - EDGE, y) + isShadowed(x + EDGE, y) + isShadowed(x, y - EDGE) +
                                 isShadowed(x, y + EDGE);
                if (hits % 4 != 0) continue;
                ASSERT_EQ(WallAt(picture, x, y) < BRIGHT, hits > 0) << scale << " at " << x << ", " << y;
                dark += hits > 0;
            }
        }
        EXPECT_GT(dark, 4) << scale;
    }
}

TEST_F(Lights, AHiddenParentTakesAwayTheShadowsOfStaticModels) {
    const auto holder = CreatePivot(world);
    caster->SetParent(holder);
    caster->MakeStatic();
    AddLight(LIGHT_SPOT)->MakeStatic();
    EXPECT_TRUE(ShowsShadowAt(Draw(), 0));
    holder->SetHidden(true);
    EXPECT_GT(WallAt(Draw(), 1, 0), BRIGHT);
    holder->SetHidden(false);
    EXPECT_TRUE(ShowsShadowAt(Draw(), 0));

    const auto hidden = CreatePivot(world);
    hidden->SetHidden(true);
    caster->SetParent(hidden);
    EXPECT_GT(WallAt(Draw(), 1, 0), BRIGHT) << "moved under a hidden one";
    caster->SetParent(nullptr);
    EXPECT_TRUE(ShowsShadowAt(Draw(), 0));
}

TEST_F(Lights, AStaticLightCachesStaticCastersAndStillSeesNewOnes) {
    const auto light = AddLight(LIGHT_POINT);
    for (const auto& entity : std::vector<std::shared_ptr<Entity>>{wall, caster, light}) entity->MakeStatic();
    const auto second = CreateBox(world, 0.5f);
    second->SetPosition(2, 1.5f, 4);
    const auto bothShadows = [&](float y) {
        const Screenshot picture = Draw();
        return ShowsShadowAt(picture, 0) && WallAt(picture, 1, y) < DARK && WallAt(picture, 1, -y) > BRIGHT;
    };
    EXPECT_TRUE(bothShadows(3));

    second->SetPosition(2, -1.5f, 4);
    second->MakeStatic();
    EXPECT_TRUE(bothShadows(-3));
    light->SetShadowMapSize(256);
    EXPECT_TRUE(bothShadows(-3));
}

TEST_F(Lights, ShadowsFollowEditsOfMeshesAndMaterialsEvenInTheStaticCache) {
    const auto material = CreateMaterial();
    caster->SetMaterial(material);
    caster->MakeStatic();
    AddLight(LIGHT_SPOT)->MakeStatic();
    const auto mesh = caster->lods[0]->meshes[0];
    const auto distant = AddBox({0, 900, 0}, Vec4(1));
    Draw();

    const std::pair<const char*, std::function<void(bool)>> edits[] = {
        {"shadow", [&](bool on) { material->SetShadow(on); }},
        {"transparency", [&](bool on) { material->SetTransparent(!on); }},
        {"mask",
         [&](bool on) {
             material->SetAlphaMask(true);
             Draw();
             material->SetTexture(CreateTestTexture(1, {on ? WHITE : 0xFF000000}));
         }},
        {"pixels of the mask",
         [&](bool on) { material->GetTexture(0)->SetPixels(CreateBuffer(on ? "\xFF\xFF\xFF\xFF" : "\0\0\0\0", 4)); }},
        {"vertices", [&](bool on) { mesh->Translate(0, on ? -1 : 1, 0); }},
        {"render mask", [&](bool on) { caster->SetRenderMask(on ? 1 : 2); }},
        {"hiding", [&](bool on) { caster->SetHidden(!on); }},
    };
    for (const auto& [name, cast] : edits) {
        cast(false);
        EXPECT_GT(WallAt(Draw(), 1, 0), BRIGHT) << name;
        cast(true);
        EXPECT_TRUE(ShowsShadowAt(Draw(), 0)) << name;
    }

    distant->SetMaterial(CreateMaterial());
    Step();
    EXPECT_EQ(world->renderstats.shadows, 0) << "for an edit out of reach";
}

TEST_F(Lights, ShadowsAfterAnyEditsEqualThoseOfAFreshRender) {
    std::mt19937 random(11);
    const auto between = [&](float low, float high) { return std::uniform_real_distribution(low, high)(random); };
    const auto flip = [&] { return between(0, 1) < 0.5f; };

    std::vector<std::shared_ptr<Light>> lights;
    for (const int kind : {LIGHT_POINT, LIGHT_SPOT, LIGHT_BOX, LIGHT_DIRECTIONAL}) {
        lights.push_back(AddLight(kind));
        lights.back()->SetShadowMapSize(256);
        lights.back()->SetColor(0.4f, 0.4f, 0.4f);
    }
    lights[1]->MakeStatic();

    const auto holder = CreatePivot(world);
    const auto grille = CreateMaterial();
    grille->SetAlphaMask(true);
    grille->SetTexture(CreateTestTexture(2, {WHITE, 0xFF000000, 0xFF000000, WHITE}));
    const auto addCaster = [&] {
        const auto added = CreateBox(world, between(0.3f, 1));
        added->SetPosition(between(0, 3), between(-2, 2), between(3, 5));
        if (flip()) added->SetMaterial(grille);
        return added;
    };
    std::vector<std::shared_ptr<Model>> casters;
    for (int i = 0; i < 6; ++i) casters.push_back(addCaster());

    const std::pair<const char*, std::function<void(std::shared_ptr<Model>&)>> edits[] = {
        {"move", [&](auto& model) { model->Move(between(-1, 1), between(-1, 1), 0); }},
        {"turn", [&](auto& model) { model->Turn(between(0, 90), 0, 0); }},
        {"hide", [&](auto& model) { model->SetHidden(!model->GetHidden()); }},
        {"shadows", [&](auto& model) { model->SetShadows(!model->GetShadows()); }},
        {"parent", [&](auto& model) { model->SetParent(model->GetParent() ? nullptr : holder); }},
        {"move parent", [&](auto&) { holder->Move(0, between(-1, 1), 0); }},
        {"hide parent", [&](auto&) { holder->SetHidden(!holder->GetHidden()); }},
        {"replace", [&](auto& model) { model = addCaster(); }},
        {"make static", [&](auto& model) { model->MakeStatic(); }},
        {"reshape", [&](auto& model) { model->lods[0]->meshes[0]->Translate(0, between(-0.5f, 0.5f), 0); }},
        {"material", [&](auto& model) { model->SetMaterial(flip() ? grille : CreateMaterial()); }},
        {"fade",
         [&](auto&) {
             for (const auto& model : casters) model->SetColor(1, 1, 1, model->GetColor().a < 1 ? 1 : 0.1f);
         }},
        {"slide texture",
         [&](auto&) {
             for (const auto& model : casters) model->SetTextureMapping(0.5f, 0, 1, 1);
         }},
        {"move light", [&](auto&) { lights[0]->Move(0, between(-0.5f, 0.5f), 0); }},
        {"light range", [&](auto&) { lights[2]->SetRange(between(2, 20)); }},
    };
    std::string done;
    for (size_t round = 0; round < 2 * std::size(edits); ++round) {
        const auto& [name, edit] = edits[round * 7 % std::size(edits)];
        edit(casters[random() % casters.size()]);
        done += std::string(name) + ", ";
        const Screenshot edited = Draw();
        for (const auto& light : lights) {
            light->SetShadows(false);
            light->SetShadows(true);
        }
        ASSERT_EQ(edited.pixels, Draw().pixels) << done;
    }
}

TEST_F(Lights, CascadesCoverTheViewAndStayPutWhileTheCameraBarelyMoves) {
    const auto sun = Cast<DirectionalLight>(AddLight(LIGHT_DIRECTIONAL));
    const size_t listed = world->GetEntities().size();
    Draw();
    const auto cascades = sun->GetCascades(camera);
    ASSERT_EQ(cascades.size(), 4u);
    EXPECT_EQ(world->GetEntities().size(), listed);
    EXPECT_EQ(world->GetEntitiesInArea(Aabb(-1, -1, 50, 1, 1, 51)).size(), 0u);

    camera->Move(0.1f, 0, 0);
    Step();
    EXPECT_EQ(world->renderstats.shadows, 0);

    // Back away and zoom in by as much, so that the same picture comes from ever later cascades and from their borders.
    sun->SetShadowMapSize(1024);
    for (float distance = 6; distance < 145; distance *= 1.08f) {
        camera->SetPosition(0, 0, 6 - distance);
        camera->SetZoom(distance / 6);
        const Screenshot picture = Draw();
        EXPECT_LT(WallAt(picture, 1, 0), BRIGHT) << distance;
        EXPECT_GT(WallAt(picture, 1, 1), BRIGHT) << distance;
    }
}

TEST_F(Lights, ShadowEdgesOfTheSunStandStillWhileTheCameraPasses) {
    AddLight(LIGHT_DIRECTIONAL);
    const Screenshot start = Draw();
    for (int pixels = 8; pixels <= 32; pixels += 8) { // farther than the shadow maps lag behind
        camera->SetPosition(float(pixels) / 16, 0, 0);
        const Screenshot picture = Draw();
        for (int y = 80; y < 112; ++y)
            for (int x = 128; x < 160; ++x)
                ASSERT_NEAR(Brightness(picture.At(x - pixels, y)), Brightness(start.At(x, y)), 2)
                    << "at " << x << ", " << y << " after " << pixels << " pixels";
    }
}

TEST_F(Lights, ManySmallLightsEachLightTheirOwnSpotEvenBeyondTheShadowMapLimit) {
    const PrintCapture output;
    caster->SetHidden(true);
    for (int i = 0; i < 70; ++i) {
        const auto light = CreateSpotLight(world);
        light->SetRange(1);
        light->SetShadowMapSize(16);
        light->SetPosition(float(i % 10) * 1.5f - 7, float(i / 10) * 1.5f - 5, 5.6f);
        entities.push_back(light);
    }
    const Screenshot picture = Draw();
    for (const auto& light : entities) {
        const Vec3 spot = light->GetPosition();
        EXPECT_GT(WallAt(picture, spot.x, spot.y), BRIGHT) << spot;
        EXPECT_LT(WallAt(picture, spot.x + 0.75f, spot.y), DARK) << spot;
    }
    EXPECT_EQ(output.Count("Too many shadow maps"), 1);

    caster->SetHidden(false);
    const auto late = AddLight(LIGHT_SPOT);
    EXPECT_GT(WallAt(Draw(), 1, 0), BRIGHT);
    entities = {late};
    EXPECT_TRUE(ShowsShadowAt(Draw(), 0)) << "there is room again";
}

TEST_F(Lights, AProbeCapturesItsSurroundingsAgainWhenTheyChange) {
    const auto mirror = CreateMaterial();
    mirror->SetMetalness(1);
    mirror->SetRoughness(0);
    mirror->SetShadow(false);
    wall->SetMaterial(mirror);
    const auto probe = CreateProbe(world);
    probe->SetShadowMapSize(16);
    probe->SetPosition(0, 0, 4);
    probe->SetScale(10);
    probe->SetRange(0.1f, 20);
    const auto behind = AddBox({0, 0, -0.75f}, {1, 0, 0, 1}, {10, 10, 0.5f});
    EXPECT_THAT(Draw().At(128, 96), IsColor(RED, 16));
    behind->SetCullingValue(0);
    EXPECT_THAT(Draw().At(128, 96), IsColor(BLACK));
    behind->SetCullingValue(1);
    EXPECT_THAT(Draw().At(128, 96), IsColor(RED, 16));

    const auto paint = behind->lods[0]->meshes[0]->material;
    const std::tuple<const char*, std::function<void()>, uint32_t> changes[] = {
        {"the colour of its material", [&] { paint->SetColor(0, 1, 1); }, GREEN | BLUE},
        {"its own colour", [&] { behind->SetColor(1, 0, 1); }, BLUE},
        {"its texture", [&] { paint->SetTexture(CreateTestTexture(1, {RED})); }, BLACK},
        {"new pixels in that", [&] { paint->GetTexture(0)->SetPixels(CreateBuffer("\0\0\xFF\xFF", 4)); }, BLUE},
        {"hiding", [&] { behind->SetHidden(true); }, BLACK},
    };
    for (const auto& [what, change, shown] : changes) {
        change();
        EXPECT_THAT(Draw().At(128, 96), IsColor(shown, 16)) << what;
        Step();
        EXPECT_EQ(world->renderstats.shadows, 0) << what;
    }

    behind->SetHidden(false);
    behind->SetColor(1, 1, 1);
    behind->SetMaterial(CreateMaterial());
    world->SetAmbientLight(1, 1, 1);
    EXPECT_THAT(Draw().At(128, 96), IsColor(WHITE));
    world->SetAmbientLight(0, 0, 0);
    EXPECT_THAT(Draw().At(128, 96), IsColor(BLACK)) << "by night";
    world->SetEnvironmentMap(CreateTestCube({WHITE, WHITE, WHITE, WHITE, WHITE, WHITE}), ENVIRONMENTMAP_DIFFUSE);
    EXPECT_GT(Brightness(Draw().At(128, 96)), BRIGHT) << "under a bright sky";
    for (int face = 0; face < 6; ++face)
        world->GetEnvironmentMap(ENVIRONMENTMAP_DIFFUSE)->SetPixels(CreateBuffer(4 * 8 * 8), 0, face);
    EXPECT_THAT(Draw().At(128, 96), IsColor(BLACK)) << "when the sky has darkened";
}

TEST_F(Lights, AProbeShowsWhatAnotherCameraDraws) {
    const auto mirror = CreateMaterial(), screen = CreateUnlitMaterial(Vec4(1));
    mirror->SetMetalness(1);
    mirror->SetRoughness(0);
    wall->SetMaterial(mirror);
    const auto probe = CreateProbe(world);
    probe->SetPosition(0, 0, 4);
    probe->SetScale(10);
    probe->SetRange(0.1f, 20);
    const auto eye = CreateCamera(world);
    eye->SetPosition(0, 100, 0);
    eye->SetRenderTarget(CreateTextureBuffer(16, 16));
    screen->SetTexture(eye->GetRenderTarget()->GetColorAttachment());
    AddBox({0, 0, -0.75f}, Vec4(1), {10, 10, 0.5f})->SetMaterial(screen);
    for (const uint32_t shown : {RED, GREEN}) {
        eye->SetClearColor(shown == RED, shown == GREEN, 0);
        EXPECT_THAT(Draw().At(128, 96), IsColor(shown, 16));
    }
}

TEST(ThreadedLights, ShadowsEndUpWhereTheLastMovePutThem) {
    RunInOwnProcess([] {
        ShadowScene scene(true);
        scene.AddLight(LIGHT_SPOT);
        const auto restsAt = [&](float y) {
            return scene.DrawUntil([&](const Screenshot& picture) {
                return scene.ShowsShadowAt(picture, y) && scene.world->renderstats.shadows == 0;
            });
        };
        for (const int frequency : {60, 4}) { // a slow update has the caster glide while many lists are drawn
            scene.caster->SetPosition(2, 0, 4);
            EXPECT_TRUE(restsAt(0));
            scene.caster->Move(0, 1, 0);
            scene.Step(frequency);
            EXPECT_TRUE(restsAt(2)) << frequency;
        }
    });
}

} // namespace
} // namespace BrelkEngine::Testing
