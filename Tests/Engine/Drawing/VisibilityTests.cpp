#include "Classes/Animation/Bone.h"
#include "Classes/Animation/Skeleton.h"
#include "Classes/Core/IDSystem.h"
#include "Classes/Materials/TextureBuffer.h"
#include "Classes/Models/Lod.h"
#include "Classes/Models/Mesh.h"
#include "Classes/Rendering/RenderingThreadManager.h"
#include "Classes/Scene/Pivot.h"
#include "Tests/Engine/Support/RenderTest.h"
#include "Tests/Engine/Support/Skeletons.h"

#include <map>
#include <random>

namespace BrelkEngine::Testing {
namespace {

constexpr Vec4 PAINT_RED(1, 0, 0, 1), PAINT_GREEN(0, 1, 0, 1), PAINT_BLUE(0, 0, 1, 1), PAINT_WHITE(1, 1, 1, 1);

class Drawing : public RenderTest {
protected:
    Drawing() { world->RecordStats(true); }

    const RenderStats& Count() {
        Step();
        return world->renderstats;
    }

    uint32_t DrawCenter() { return Draw().At(128, 96); }

    // A square from -1 to 1 in x and y that faces the camera, with the top left of its texture at the top left.
    std::shared_ptr<Mesh> AddSquare(const Vec3& position, const std::shared_ptr<Material>& material) {
        std::vector<Vertex> corners;
        for (const Vec2 uv : {Vec2(0, 0), Vec2(1, 0), Vec2(1, 1), Vec2(0, 1)}) {
            Vertex& corner = corners.emplace_back(Vec3(2 * uv.x - 1, 1 - 2 * uv.y, 0), Vec3(0, 0, -1), uv);
            corner.boneweights.x = 1;
            corner.boneindices[0] = uv.y == 0 ? 1 : 0;
        }
        const auto mesh = CreateMesh(MESH_TRIANGLES, corners, {0, 1, 2, 0, 2, 3});
        mesh->SetMaterial(material);
        const auto model = CreateModel(world);
        model->AddMesh(mesh);
        model->UpdateBounds();
        model->SetPosition(position);
        entities.push_back(model);
        return mesh;
    }
};

TEST_F(Drawing, BoxesLandWhereTheirTransformsAndTheCamerasPutThem) {
    const auto box = AddBox({0, 0, 0}, PAINT_RED, {1, 2, 4});
    const auto parent = CreatePivot(world);
    box->SetParent(parent);
    box->SetRotation(0, 90, 0); // now 4 wide and 1 deep
    parent->SetPosition(0, 1, 8.25f);
    parent->SetScale(0.5f);
    EXPECT_EQ(CoveredArea(Draw()), iVec4(116, 78, 24, 12));

    camera->SetPosition(8.5f, 1, 8.25f); // from the side: 0.5 wide, 1 high and 7.5 away
    camera->SetRotation(0, -90, 0);
    camera->SetZoom(2.5f);
    EXPECT_EQ(CoveredArea(Draw()), iVec4(120, 80, 16, 32));
}

TEST_F(Drawing, LeaningBoxesAreDrawnWherePicksHitThem) {
    const auto parent = CreatePivot(world);
    parent->SetPosition(0, 0, 5);
    const auto red = AddBox({0.2f, 0, 0}, PAINT_RED), green = AddBox({0, 0.9f, 0.1f}, PAINT_GREEN, {0.5f, 2, 0.5f});
    red->SetParent(parent, false);
    green->SetParent(red, false);
    const struct {
        Vec3 scale, rotation, redRotation, greenRotation;
    } poses[] = {
        {{3, 1, 1}, {0, 0, 0}, {0, 45, 0}, {0, 0, 0}},
        {{1, 0.3f, 2}, {20, 30, 0}, {40, 0, 30}, {0, 0, 50}},
        {{-2, 1, 0.5f}, {0, 60, 0}, {30, 40, 50}, {70, 0, 0}},
    };
    for (const auto& [scale, rotation, redRotation, greenRotation] : poses) {
        parent->SetScale(scale);
        parent->SetRotation(rotation);
        red->SetRotation(redRotation);
        green->SetRotation(greenRotation);
        const Screenshot picture = Draw();
        int shown = 0;
        for (int y = 2; y < SIZE.y; y += 5) {
            for (int x = 2; x < SIZE.x; x += 5) {
                const uint32_t color = picture.At(x, y);
                if (picture.At(x - 1, y - 1) != color || picture.At(x + 1, y + 1) != color) continue; // at an edge
                const auto picked = camera->Pick(framebuffer, x, y, 0, true).entity;
                ASSERT_EQ(color, picked == red ? RED : picked ? GREEN : BLACK) << scale << " at " << x << ", " << y;
                shown += color != BLACK;
            }
        }
        EXPECT_GT(shown, 10) << scale;
    }
}

TEST_F(Drawing, AfterAnyEditsEntitiesAreDrawnWherePicksHitThem) {
    std::mt19937 random(5);
    const auto between = [&](float low, float high) { return std::uniform_real_distribution(low, high)(random); };
    const auto point = [&](float reach) {
        return Vec3(between(-reach, reach), between(-reach, reach), between(-reach, reach));
    };
    std::vector<std::shared_ptr<Model>> boxes;
    std::map<std::shared_ptr<Entity>, uint32_t> colors{{nullptr, BLACK}};
    const auto edit = [&](const std::shared_ptr<Model>& box) {
        const auto parent = boxes[random() % boxes.size()];
        if (random() % 2) box->SetParent(nullptr);
        if (random() % 2 && !parent->GetParent() && parent != box && box->GetKids().empty()) box->SetParent(parent);
        box->SetPosition(point(2) + Vec3(0, 0, 7), true);
        box->SetRotation(point(180));
        box->SetScale(random() % 3 ? 1 : -1, between(0.3f, 2), between(0.3f, 2));
        box->lods[0]->meshes[0]->Translate(between(-0.2f, 0.2f), 0, 0);
        box->SetHidden(random() % 4 == 0);
    };
    for (const uint32_t color : {RED, GREEN, BLUE, RED | GREEN, GREEN | BLUE, BLUE | RED, WHITE}) {
        boxes.push_back(AddBox({}, Vec4(color >> 23, color >> 15 & 1, color & 1, 1)));
        colors[boxes.back()] = color;
        edit(boxes.back());
    }
    int shown = 0;
    for (int round = 0; round < 20; ++round) {
        for (int i = 0; i < 3; ++i) edit(boxes[random() % boxes.size()]);
        const bool flat = random() % 3 == 0;
        camera->SetProjectionMode(flat ? PROJECTION_ORTHOGRAPHIC : PROJECTION_PERSPECTIVE);
        camera->SetZoom(flat ? 25 : 1);
        camera->SetRotation(point(10));
        camera->SetScale(1, between(0.6f, 1.5f), 1);
        camera->SetViewport(random() % 2 ? iVec4() : iVec4(60, 20, 180, 120));
        const Screenshot picture = Draw();
        for (int y = 2; y < SIZE.y - 2; y += 5) {
            for (int x = 2; x < SIZE.x - 2; x += 5) {
                const uint32_t color = picture.At(x, y);
                const auto differs = [&](int dx, int dy) { return picture.At(x + dx, y + dy) != color; };
                if (differs(-2, -2) || differs(2, -2) || differs(-2, 2) || differs(2, 2)) continue; // at an edge
                const iVec4 view = camera->GetViewport();
                if (view != iVec4() && (x < view.x || y < view.y || x >= view.x + view.z || y >= view.y + view.w))
                    continue;
                const auto picked = camera->Pick(framebuffer, x + 0.5f, y + 0.5f, 0, true).entity;
                ASSERT_EQ(color, colors.at(picked)) << "round " << round << " at " << x << ", " << y;
                shown += color != BLACK;
            }
        }
    }
    EXPECT_GT(shown, 500);
}

TEST_F(Drawing, NearerSurfacesHideFartherOnesAndGlassBlendsFromFarToNear) {
    const auto near = AddBox({0, 0, 3}, PAINT_GREEN);
    AddBox({0, 0, 9}, PAINT_RED, {8, 8, 1});
    for (const bool prepass : {true, false}) {
        camera->SetDepthPrepass(prepass);
        const Screenshot picture = Draw();
        EXPECT_THAT(picture.At(128, 96), IsColor(GREEN));
        EXPECT_THAT(picture.At(160, 96), IsColor(RED));
    }

    near->SetHidden(true);
    const auto blue = AddBox({0, 0, 3}, {0, 0, 1, 0.5f});
    AddBox({0, 0, 5}, {0, 1, 0, 0.5f});
    EXPECT_THAT(DrawCenter(), IsColor(0x404080));
    blue->SetPosition(0, 0, 7);
    EXPECT_THAT(DrawCenter(), IsColor(0x408040));
}

TEST_F(Drawing, ModelsTooSmallForThePrepassStillHideAndAreHidden) {
    const auto large = AddBox({-3, 0, 6}, PAINT_GREEN);
    for (const Vec3 position : {Vec3(0, 0, 24), Vec3(24, 0, 48)}) {
        entities.push_back(large->Instantiate());
        entities.back()->SetPosition(position);
    }
    AddBox({0, 0, 30}, PAINT_BLUE, {2, 2, 1});
    AddBox({0, 0, 40}, PAINT_RED, {60, 60, 1});

    const Screenshot picture = Draw();
    EXPECT_THAT(picture.At(80, 96), IsColor(GREEN)) << "the large instance";
    EXPECT_THAT(picture.At(128, 96), IsColor(GREEN)) << "a small one before a small box";
    EXPECT_THAT(picture.At(130, 96), IsColor(BLUE)) << "that box before the wall";
    EXPECT_THAT(picture.At(176, 96), IsColor(RED)) << "a small one behind the wall";
}

TEST_F(Drawing, PointsCoverOnePixel) {
    const auto model = CreateModel(world);
    const auto mesh = CreateMesh(MESH_POINTS, {Vertex(Vec3(0, 0, 0), Vec3(0, 0, -1), Vec2())}, {0});
    mesh->SetMaterial(CreateUnlitMaterial(PAINT_RED));
    model->AddMesh(mesh);
    model->UpdateBounds();
    model->SetPosition(0.5f, 0.5f, 96);
    EXPECT_EQ(CoveredArea(Draw()), iVec4(128, 95, 1, 1));
}

TEST_F(Drawing, AMeshWithoutIndicesShowsItsVerticesInTheirOrder) {
    std::vector<Vertex> corners;
    for (const Vec2 at : {Vec2(-1, -1), Vec2(-1, 1), Vec2(1, 1), Vec2(-1, -1), Vec2(1, 1), Vec2(1, -1)})
        corners.emplace_back(Vec3(at, 0), Vec3(0, 0, -1), Vec2());
    const auto mesh = CreateMesh(MESH_TRIANGLES, corners);
    mesh->SetMaterial(CreateUnlitMaterial(PAINT_RED));
    const auto model = CreateModel(world);
    model->AddMesh(mesh);
    model->SetPosition(0, 0, 6);
    EXPECT_EQ(CoveredArea(Draw()), iVec4(112, 80, 32, 32));
    EXPECT_EQ(camera->Pick(framebuffer, 120, 90).entity, model);

    const auto twin = CreateModel(world);
    twin->AddMesh(mesh);
    twin->SetPosition(3, 0, 6);
    EXPECT_EQ(CoveredArea(Draw()), iVec4(112, 80, 80, 32));
    EXPECT_EQ(camera->Pick(framebuffer, 180, 90).entity, twin);
}

TEST_F(Drawing, OrthographicCamerasDrawInOrderAndClearOnlyWhatTheyAreTold) {
    camera->SetClearColor(0, 0, 1);
    const auto overlay = CreateCamera(world, PROJECTION_ORTHOGRAPHIC);
    overlay->SetRange(-10, 10);
    overlay->SetZoom(8);
    overlay->SetClearMode(CLEAR_DEPTH);
    const auto box = AddBox({4, 2, -5}, PAINT_RED, {2, 1, 1});
    EXPECT_EQ(CoveredArea(Draw(), BLUE), iVec4(152, 76, 16, 8));

    box->SetPosition(4, 2, -11);
    EXPECT_EQ(CoveredArea(Draw(), BLUE), iVec4()) << "nearer than the range";
    box->SetPosition(4, 2, -5);
    overlay->SetOrder(-1);
    EXPECT_EQ(CoveredArea(Draw(), BLUE), iVec4()) << "cleared by the camera that now comes later";
}

TEST_F(Drawing, TexturesAreUprightAndFollowTheEntitysColourAndMapping) {
    const auto material = CreateUnlitMaterial(PAINT_WHITE);
    material->SetTexture(CreateTestTexture(2, {RED, GREEN, BLUE, WHITE}));
    AddSquare({0, 0, 2}, material);
    const auto quarters = [&] {
        const Screenshot picture = Draw();
        return std::array{picture.At(104, 72), picture.At(152, 72), picture.At(104, 120), picture.At(152, 120)};
    };
    EXPECT_THAT(quarters(), testing::ElementsAre(RED, GREEN, BLUE, WHITE));

    entities[0]->SetTextureMapping(0.5f, 0, 1, 1);
    entities[0]->SetColor(1, 1, 0);
    EXPECT_THAT(quarters(), testing::ElementsAre(GREEN, RED, RED | GREEN, BLACK));
}

TEST_F(Drawing, AMirroredModelOrCameraShowsTheSameSidesTheOtherWayRound) {
    const auto material = CreateUnlitMaterial(PAINT_WHITE);
    material->SetTexture(CreateTestTexture(2, {RED, GREEN, BLUE, WHITE}));
    AddSquare({-1.5f, 0, 4}, material);
    entities.push_back(entities[0]->Instantiate());
    const auto holder = CreatePivot(world);
    holder->SetScale(-1, 1, 1);
    entities[1]->SetParent(holder, false);
    const auto topCorners = [](const Screenshot& picture) {
        return std::array{picture.At(80, 84), picture.At(104, 84), picture.At(152, 84), picture.At(176, 84)};
    };
    EXPECT_THAT(topCorners(Draw()), testing::ElementsAre(RED, GREEN, GREEN, RED));

    entities[1]->SetHidden(true);
    camera->SetScale(-1, 1, 1);
    EXPECT_THAT(topCorners(Draw()), testing::ElementsAre(BLACK, BLACK, GREEN, RED));
}

TEST_F(Drawing, WhatHidesNothingStillCoversWhatLiesBehindIt) {
    const auto near = AddBox({0, 0, 4}, PAINT_GREEN), far = AddBox({0, 0, 6}, PAINT_BLUE, {3, 3, 1});
    AddBox({0, 0, 9}, PAINT_RED, {8, 8, 1});
    const auto expectOrder = [&](const char* state) {
        const Screenshot picture = Draw();
        EXPECT_THAT(picture.At(128, 96), IsColor(GREEN)) << state;
        EXPECT_THAT(picture.At(148, 96), IsColor(BLUE)) << state;
    };
    for (const auto& box : {near, far}) box->lods[0]->meshes[0]->material->SetDepthWrite(false);
    expectOrder("without depth writes");
    for (const auto& box : {near, far}) box->lods[0]->meshes[0]->material->SetDepthTest(false);
    expectOrder("without depth tests");
    far->SetPosition(0, 0, 20);
    near->SetHidden(true);
    EXPECT_THAT(DrawCenter(), IsColor(BLUE)) << "an untested box shows through the wall";
}

TEST_F(Drawing, WireframesShowOnlyTheEdges) {
    AddBox({0, 0, 2}, PAINT_RED);
    camera->SetClearColor(0, 0, 1);
    camera->SetWireframe(true);
    const Screenshot picture = Draw();
    EXPECT_THAT(picture.At(120, 80), IsColor(BLUE));
    EXPECT_GE(CoveredArea(picture, BLUE).z, 63);
}

TEST_F(Drawing, SkinnedMeshesTakeThePoseOfTheirOwnSkeleton) {
    AddSquare({-2, 0, 6}, CreateUnlitMaterial(PAINT_RED))->SetSkinned(true);
    const auto model = Cast<Model>(entities[0]);
    const auto skeleton = CreateSkeleton();
    skeleton->AddBone(skeleton->AddBone(nullptr, 0), 1);
    skeleton->CaptureBindPose();
    model->SetSkeleton(skeleton);
    EXPECT_EQ(CoveredArea(Draw()), iVec4(80, 80, 32, 32));

    skeleton->GetBone(1)->SetPosition(0, 2, 0); // holds the upper edge
    EXPECT_EQ(CoveredArea(Draw()), iVec4(80, 48, 32, 64));

    // A roll turns +X to +Y, so the instance's stretched top swings to the left.
    const auto instance = Cast<Model>(model->Instantiate());
    instance->SetPosition(4, 0, 6);
    instance->skeleton->root->SetRotation(0, 0, 90);
    const Screenshot picture = Draw();
    EXPECT_EQ(CoveredArea(picture), iVec4(80, 48, 128, 64));
    EXPECT_THAT(picture.At(146, 96), IsColor(RED));
    EXPECT_THAT(picture.At(142, 96), IsColor(BLACK));
    EXPECT_EQ(world->renderstats.meshbatches, 1);
}

TEST_F(Drawing, LoopsKeepPaceWithTheStepsOfTheirWorld) {
    AddSquare({0, 0, 6}, CreateUnlitMaterial(PAINT_RED))->SetSkinned(true);
    const auto model = Cast<Model>(entities[0]);
    model->SetSkeleton(CreateArm());
    model->Animate(ARM_SLIDE, 1, 0);
    Draw();
    const auto slideAfter = [&](int updates, int frequency) {
        for (int i = 0; i < updates; ++i) world->Update(frequency);
        const float before = model->skeleton->root->GetPosition().x;
        world->Render(framebuffer, false, 0);
        world->Update(frequency); // takes the pose that this picture has asked for
        world->Render(framebuffer, false, 0);
        return Mod(model->skeleton->root->GetPosition().x - before, 10);
    };
    for (const auto& [updates, frequency] : {std::pair(1, 60), {1, 144}, {1, 30}, {3, 60}})
        EXPECT_NEAR(slideAfter(updates, frequency), 10.0f * updates / frequency, 1e-3f) << frequency;
    world->Pause();
    Draw(); // takes the pose of the last picture before
    EXPECT_EQ(slideAfter(1, 60), 0);
}

TEST_F(Drawing, LevelsOfDetailChangeAtDoublingDistances) {
    const auto model = AddBox({}, PAINT_RED);
    for (const Vec4& paint : {PAINT_GREEN, PAINT_BLUE}) {
        const auto level = CreateBox(nullptr);
        level->SetMaterial(CreateUnlitMaterial(paint));
        model->AddLod(level);
    }
    model->SetLodDistance(5);
    const std::pair<float, uint32_t> cases[] = {{4.9f, RED}, {5.1f, GREEN}, {9.9f, GREEN}, {10.1f, BLUE}, {30, BLUE}};
    for (const auto& [distance, color] : cases) {
        model->SetPosition(0, 0, distance);
        EXPECT_THAT(DrawCenter(), IsColor(color)) << distance;
    }
}

TEST_F(Drawing, StatisticsShowWhatIsCulled) {
    camera->SetRange(0.1f, 2000);
    const auto box = AddBox({}, PAINT_RED);
    const struct {
        const char* what;
        Vec3 position;
        int viewClass;
        bool seen;
    } cases[] = {
        {"ahead", {3, 3, 10}, VIEWDISTANCE_MAX, true},
        {"behind", {3, 3, -10}, VIEWDISTANCE_MAX, false},
        {"with a corner in view", {14.4f, 0, 10}, VIEWDISTANCE_MAX, true},
        {"just beside the view", {14.6f, 0, 10}, VIEWDISTANCE_MAX, false},
        {"above", {3, 11.5f, 10}, VIEWDISTANCE_MAX, false},
        {"outside the octree", {0, 0, 1500}, VIEWDISTANCE_MAX, true},
        {"beyond the range", {0, 0, 2001}, VIEWDISTANCE_INFINITE, false},
        {"within its view distance", {3, 3, 10}, VIEWDISTANCE_NEAR, true},
        {"beyond its view distance", {3, 3, 40}, VIEWDISTANCE_NEAR, false},
        {"as far away in a higher class", {3, 3, 40}, VIEWDISTANCE_FAR, true},
    };
    for (const auto& [what, position, viewClass, seen] : cases) {
        box->SetPosition(position);
        box->SetViewDistanceClass(viewClass);
        EXPECT_EQ(Count().instances, seen) << what;
    }
}

TEST_F(Drawing, HidingReachesChildrenButAMaskDoesNot) {
    const auto parent = AddBox({0, 0, 5}, PAINT_RED), child = AddBox({2, 0, 5}, PAINT_GREEN);
    child->SetParent(parent);
    EXPECT_EQ(Count().instances, 2);

    parent->SetRenderMask(2);
    EXPECT_THAT(DrawCenter(), IsColor(BLACK));
    EXPECT_EQ(Count().instances, 1);
    parent->SetHidden(true);
    EXPECT_EQ(Count().instances, 0);
    child->SetParent(nullptr);
    EXPECT_EQ(Count().instances, 1);
}

TEST_F(Drawing, InstancesShareADrawAndMeshesShareAPipeline) {
    const auto box = AddBox({0, 0, 60}, PAINT_RED);
    for (int i = 1; i < 1000; ++i)
        entities.emplace_back(box->Instantiate())->SetPosition(float(i % 40) * 2 - 39, float(i / 40) * 2 - 25, 60);
    AddBox({0, 0, 5}, PAINT_GREEN);
    const RenderStats& stats = Count();
    EXPECT_EQ(stats.instances, 1001);
    EXPECT_EQ(stats.polygons, 1001 * 12);
    EXPECT_EQ(stats.meshbatches, 2);
    EXPECT_EQ(stats.pipelines, 1);
}

TEST_F(Drawing, EditedMeshesAndRemovedMaterialsShow) {
    world->SetAmbientLight(1, 1, 1);
    const auto mesh = AddSquare({0, 0, 6}, CreateUnlitMaterial(PAINT_RED));
    Draw();
    mesh->SetVertexPosition(0, -3, 1, 0);
    mesh->SetVertexPosition(3, -3, -1, 0);
    EXPECT_EQ(CoveredArea(Draw()), iVec4(80, 80, 64, 32));

    mesh->SetMaterial(nullptr);
    EXPECT_THAT(DrawCenter(), IsColor(0xBFBFBF, 8)) << "the grey default material";
}

TEST_F(Drawing, ACameraDrawsIntoATextureBufferAndOnlyOnRequestWhenNotRealtime) {
    const auto buffer = CreateTextureBuffer(64, 64);
    const auto monitor = CreateCamera(world);
    monitor->SetRotation(0, 180, 0);
    monitor->SetRenderTarget(buffer);
    monitor->SetClearColor(0, 0, 1);
    const auto box = AddBox({1, 1, -2.5f}, PAINT_RED); // behind the main camera, at the monitor's top left

    const auto screen = CreateUnlitMaterial(PAINT_WHITE);
    screen->SetTexture(buffer->GetColorAttachment());
    AddSquare({0, 0, 2}, screen);
    const auto topLeft = [&] { return Draw().At(104, 72); };
    EXPECT_THAT(topLeft(), IsColor(RED));
    EXPECT_THAT(Draw().At(104, 120), IsColor(BLUE));

    monitor->SetRealtime(false);
    Draw();
    box->SetHidden(true);
    EXPECT_THAT(topLeft(), IsColor(RED));
    monitor->Render();
    EXPECT_THAT(topLeft(), IsColor(BLUE));
}

TEST_F(Drawing, LinkedWorldsDrawIntoTheSameFrame) {
    const auto other = CreateWorld();
    const auto otherCamera = CreateCamera(other);
    otherCamera->SetClearMode(CLEAR_DEPTH);
    const auto box = CreateBox(other);
    box->SetMaterial(CreateUnlitMaterial(PAINT_RED));
    world->AddLinkedWorld(other);
    Draw();
    box->SetPosition(0, 0, 3.5f);
    EXPECT_EQ(CoveredArea(Draw()), iVec4(112, 80, 32, 32));
}

TEST_F(Drawing, ReleasedEntitiesGiveEverythingBack) {
    const auto& manager = *Render::GetRenderingThreadManager();
    const auto inUse = [&] {
        Draw();
        return std::array{manager.nodeIds->GetEnd(), manager.materialIds->GetEnd(), manager.vertexSlots->GetEnd(),
                          manager.indexSlots->GetEnd()};
    };
    const auto before = inUse();
    for (int frame = 0; frame < 20; ++frame) {
        AddBox({0, 0, 5}, PAINT_RED)->SetParent(AddBox({1, 0, 5}, PAINT_GREEN));
        entities.push_back(CreateCamera(world));
        Step();
        entities.clear();
    }
    EXPECT_EQ(inUse(), before);
}

TEST(ThreadedDrawing, CatchesUpWithTheLastChange) {
    RunInOwnProcess([] {
        RenderScene scene(true);
        scene.world->RecordStats(true);
        const auto box = scene.AddBox({0, 0, -5}, PAINT_RED);
        for (int i = 0; i < 10; ++i) {
            box->Move(0, 0, 0.85f);
            scene.Step();
        }
        // Nothing is rendered from here on: the threads have to finish culling and gliding by themselves.
        EXPECT_TRUE(PumpUntil([&] { return CoveredArea(TakeScreenshot(scene.window)) == iVec4(112, 80, 32, 32); }));
        EXPECT_TRUE(scene.DrawUntil([&](const Screenshot&) {
            return scene.world->renderstats.instances == 1 && scene.world->renderstats.framerate > 0;
        }));
    });
}

} // namespace
} // namespace BrelkEngine::Testing
