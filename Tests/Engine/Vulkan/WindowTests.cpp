#include "Classes/Core/GameEngine.h"
#include "Classes/GUI/Display.h"
#include "Classes/GUI/Interface.h"
#include "Classes/GUI/Widgets/Button.h"
#include "Classes/Models/Mesh.h"
#include "Classes/Rendering/RenderingThreadManager.h"
#include "Classes/Rendering/Vulkan/DriverEnvironment.h"
#include "Classes/Rendering/Vulkan/GPUDevice.h"
#include "Classes/Rendering/Vulkan/VulkanBuffer.h"
#include "Tests/Engine/Support/RenderTest.h"
#include "Tests/Engine/Support/Skeletons.h"
#include "Tests/GUI/Support/EventLog.h"
#include "Tests/Support/Folders.h"
#include "Tests/Support/PrintCapture.h"

#include <filesystem>

namespace BrelkEngine::Testing {
namespace {

using WindowRendering = RenderTest;

/// The front of a unit box there is 3 away, so it covers 32 pixels each way in the default window.
const Vec3 BOX_POSITION(0, 0, 3.5f);
const iVec4 BOX_AREA(112, 80, 32, 32);

TEST_F(WindowRendering, ShowsABoxWhereItsGeometrySays) {
    AddBox(BOX_POSITION, {1, 0, 0, 1});
    camera->SetClearColor(0, 0, 1);
    const Screenshot picture = Draw();
    EXPECT_EQ(CoveredArea(picture, BLUE), BOX_AREA);
    EXPECT_THAT(picture.At(128, 96), IsColor(RED));
}

TEST_F(WindowRendering, FollowsResizingAndVSyncChanges) {
    AddBox(BOX_POSITION, {1, 0, 0, 1});
    camera->SetRefraction(true); // with the glass, the camera has buffers of its own to resize
    const auto glass = AddBox({0, 0, 10}, {1, 1, 1, 0.5f});

    for (const iVec2 size : {iVec2(300, 120), iVec2(6, 6), iVec2(128, 384)}) {
        window->SetSize(size.x, size.y);
        const int edge = size.y / 6;
        const auto fits = [&](const Screenshot& picture) {
            const iVec4 area = CoveredArea(picture);
            return picture.size == size &&
                   (edge < 2 || area == iVec4((size.x - edge) / 2, (size.y - edge) / 2, edge, edge));
        };
        ASSERT_TRUE(PumpUntil([&] { return TakeScreenshot(window).size == size; }));
        EXPECT_TRUE(DrawUntil(fits)) << size.x << " x " << size.y;
        for (bool vsync : {true, true, false, true}) world->Render(framebuffer, vsync, 0);
        EXPECT_TRUE(DrawUntil(fits));
    }
}

TEST_F(WindowRendering, AChildWindowShowsAnotherWorld) {
    AddBox(BOX_POSITION, {1, 0, 0, 1});
    const auto child = CreateWindow("", 10, 20, 60, 40, window, WINDOW_CHILD);
    auto childFramebuffer = CreateFramebuffer(child);
    const auto otherWorld = CreateWorld();
    const auto otherCamera = CreateCamera(otherWorld);
    otherCamera->SetClearColor(0, 1, 0);

    EXPECT_TRUE(DrawUntil([&](const Screenshot& picture) {
        otherWorld->Render(childFramebuffer, false, 0);
        return picture.At(128, 96) == RED && picture.At(10, 20) == GREEN && picture.At(69, 59) == GREEN &&
               picture.At(70, 60) == BLACK;
    }));

    childFramebuffer.reset();
    child->Discard();
    EXPECT_TRUE(DrawUntil([](const Screenshot& picture) { return CoveredArea(picture) == BOX_AREA; }));
}

TEST_F(WindowRendering, WidgetsThatTheWindowCannotShowAreReported) {
    const PrintCapture printed;
    const auto ui = CreateInterface(window);
    CreateButton("Start", 10, 10, 80, 30, ui->GetRoot());
    EXPECT_TRUE(PumpUntil([&] { return printed.Contains("Widgets do not show"); }));
}

TEST_F(WindowRendering, ViewportsAreClippedToTheWindow) {
    camera->SetClearColor(1, 0, 0);
    const struct {
        iVec4 viewport, covered;
    } cases[] = {
        {{10, 20, 30, 40}, {10, 20, 30, 40}},
        {{-10, -20, 30, 40}, {0, 0, 20, 20}},
        {{200, 150, 500, 500}, {200, 150, 56, 42}},
        {{300, 0, 10, 10}, {}},
        {{10, 10, -5, 10}, {}},
    };
    for (const auto& [viewport, covered] : cases) {
        camera->SetViewport(viewport);
        EXPECT_EQ(CoveredArea(Draw()), covered);
    }
}

TEST_F(WindowRendering, ACameraThatIsNotRealtimeKeepsItsPictureUntilAskedForAnother) {
    const auto box = AddBox(BOX_POSITION, Vec4(1));
    box->SetColor(1, 0, 0);
    camera->SetRealtime(false);
    Draw();
    box->SetColor(0, 1, 0);
    const Screenshot kept = Draw();
    EXPECT_EQ(CoveredArea(kept), BOX_AREA);
    EXPECT_THAT(kept.At(128, 96), IsColor(RED));

    camera->Render();
    EXPECT_THAT(Draw().At(128, 96), IsColor(GREEN));
}

TEST_F(WindowRendering, HooksRunUntilTheyOrTheirObjectsEnd) {
    const auto calls = std::make_shared<std::string>();
    const auto note = [=](char letter) {
        return [=](const Render::VkRenderer& renderer, std::shared_ptr<Object>) {
            if (renderer.device && renderer.instance && renderer.commandbuffer) *calls += letter;
        };
    };
    const auto linked = CreateWorld();
    const auto linkedCamera = CreateCamera(linked);
    world->AddLinkedWorld(linked); // its camera is culled first
    world->AddHook(HOOKID_RENDER, note('r'));
    world->AddHook(HOOKID_RENDER, note('1'), nullptr, false);
    world->AddHook(HOOKID_TRANSFER, note('t'));
    world->AddHook(HOOKID_TRANSFER, note('x'), std::make_shared<Object>());
    Step();
    Step();
    EXPECT_EQ(*calls, "tr1tr");
}

TEST(ThreadedRendering, HooksEndWithTheirObjectsAndLeaveThemToTheMainThread) {
    struct Witness : Object {
        explicit Witness(std::vector<bool>& ends) : ends(ends) {}
        ~Witness() override { ends.push_back(Core::IsMainThread()); }
        std::vector<bool>& ends;
    };
    RunInOwnProcess([] {
        RenderScene scene(true);
        static std::vector<bool> ends;
        static std::atomic<int> calls;
        auto object = std::make_shared<Witness>(ends);
        auto count = [captured = std::make_shared<Witness>(ends)](const auto&, const auto&) { ++calls; };
        scene.world->AddHook(HOOKID_TRANSFER, count, object);
        scene.world->AddHook(HOOKID_RENDER, std::move(count), object);
        ASSERT_TRUE(WaitUntil([&] { return scene.Step(), calls > 10; }));
        object.reset();
        EXPECT_TRUE(WaitUntil([&] { return scene.Step(), ends.size() == 2; }));
        EXPECT_EQ(ends, std::vector<bool>(2, true)) << "the object and what the function holds";
    });
}

TEST(ThreadedRendering, WhatHooksHoldEndsAsTheProgramExits) {
    RunInOwnProcess([] {
        static int endCount = 0;
        static const std::shared_ptr<void> exitCheck(&endCount, [](void*) {
            if (endCount != 2) std::_Exit(EXIT_FAILURE);
        });
        static std::shared_ptr<World> globalWorld; // which ends after the engine
        auto& scene = *new RenderScene(true);      // whose end would still take results
        static std::atomic<bool> isCalled = false;
        const auto create = [] {
            return std::shared_ptr<Object>(new Object, [](Object* ended) {
                ++endCount;
                delete ended;
            });
        };
        auto object = create();
        scene.world->AddHook(HOOKID_TRANSFER, [captured = create()](const auto&, const auto&) {});
        scene.world->AddHook(HOOKID_RENDER, [](const auto&, const auto&) { isCalled = true; }, object);
        EXPECT_TRUE(WaitUntil([&] { return scene.Step(), isCalled.load(); }));
        object.reset();
        scene.framebuffer.reset();
        globalWorld = std::move(scene.world);
    });
}

TEST_F(WindowRendering, TheValidationLayersNoticeAMissingBarrier) {
    const auto overwriteTwice = [](const Render::VkRenderer& renderer, std::shared_ptr<Object>) {
        const VkBuffer spare = Render::GPUDevice::Get().GetBuffer(Render::BUFFER_SPARE).storage->GetHandle();
        for (int i = 0; i < 2; ++i) vkCmdFillBuffer(renderer.commandbuffer, spare, 0, 16, 0);
    };
    world->AddHook(HOOKID_TRANSFER, overwriteTwice, nullptr, false);
    Step();
    EXPECT_THAT(TakeValidationMessages(), testing::HasSubstr("SYNC-HAZARD-WRITE-AFTER-WRITE"));
}

TEST(ThreadedRendering, SurvivesAssetsReleasedInUseAndExitMidFrame) {
    RunInOwnProcess([] {
        const EventLog events;
        static auto& scene = *new RenderScene(true); // still drawing when the process exits
        for (const uint32_t color : {RED, GREEN, BLUE, WHITE}) {
            scene.entities.clear();
            const auto material = CreateUnlitMaterial({1, 1, 1, 1});
            material->SetTexture(CreateTestTexture(1, {color}));
            scene.AddBox(BOX_POSITION, {})->SetMaterial(material);
            EXPECT_TRUE(scene.DrawUntil([&](const Screenshot& picture) { return picture.At(128, 96) == color; }));
            scene.world->Render(scene.framebuffer, true, 0);
        }
        ASSERT_EQ(events.Data(EVENT_STARTRENDERER), std::vector{1});
        EXPECT_THAT(String(events.Of(EVENT_STARTRENDERER)[0].text), testing::HasSubstr("llvmpipe"));
        scene.Step();
    });
}

TEST(ThreadedRendering, ACameraThatIsAskedForOnePictureShowsTheLatestChange) {
    RunInOwnProcess([] {
        RenderScene scene(true);
        const auto box = scene.AddBox(BOX_POSITION, Vec4(1));
        scene.camera->SetRealtime(false);
        for (int round = 0; round < 20; ++round) {
            const bool isThere = round % 2;
            box->SetPosition(isThere ? 0 : 9, 0, 3.5f);
            scene.camera->Render();
            ASSERT_TRUE(scene.DrawUntil(
                [&](const Screenshot& picture) { return picture.At(128, 96) == (isThere ? WHITE : BLACK); }));
        }
    });
}

TEST(ThreadedRendering, WhatABoneHoldsIsShownWhereTheBoneIs) {
    RunInOwnProcess([] {
        RenderScene scene(true);
        std::vector<Vertex> corners;
        for (const Vec3 place : {Vec3(-1, 0, 0), Vec3(-1, 2, 0), Vec3(1, 2, 0), Vec3(1, 0, 0)})
            corners.emplace_back(place, Vec3(0, 0, -1), Vec2()).boneweights.x = 1;
        const auto mesh = CreateMesh(MESH_TRIANGLES, corners, {0, 1, 2, 0, 2, 3});
        mesh->SetMaterial(CreateUnlitMaterial({1, 0, 0, 1}));
        mesh->SetSkinned(true);
        const auto arm = CreateModel(scene.world);
        arm->AddMesh(mesh);
        arm->SetSkeleton(CreateArm());
        arm->SetPosition(0, 0, 12); // where a unit is 8 pixels
        arm->UpdateBounds();
        const auto held = scene.AddBox({0, -1, 0}, {0, 0, 1, 1}, {2, 2, 0.01f});
        held->Attach(arm, "Shoulder");

        const auto leftEdge = [](const Screenshot& picture, int y, uint32_t color) {
            int x = 0;
            while (x < picture.size.x && picture.At(x, y) != color) ++x;
            return x;
        };
        const auto isThere = [&](const Screenshot& picture) { return leftEdge(picture, 104, BLUE) == 120; };
        ASSERT_TRUE(scene.DrawUntil(isThere));
        int update = 0, onTheWay = 0;
        EXPECT_TRUE(WaitUntil([&] {
            arm->skeleton->root->SetPosition(++update % 2 ? -8 : 8, 0, 0);
            scene.world->Update(20);
            scene.world->Render(scene.framebuffer, false, 0);
            for (int i = 0; i < 5; ++i) {
                const Screenshot picture = TakeScreenshot(scene.window);
                const int edge = leftEdge(picture, 88, RED);
                EXPECT_NEAR(leftEdge(picture, 104, BLUE), edge, 1) << update;
                onTheWay += edge != 56 && edge != 184;
            }
            return onTheWay > 20;
        }));
    });
}

TEST(ThreadedRendering, AReleasedWindowGoesWithoutAnotherFrame) {
    RunInOwnProcess([] {
        RenderScene scene(true);
        EXPECT_TRUE(scene.DrawUntil([](const Screenshot& picture) { return picture.size == RenderScene::SIZE; }));
        const std::weak_ptr<Window> window = scene.window;
        scene.framebuffer.reset();
        scene.window.reset();
        EXPECT_TRUE(PumpUntil([&] {
            while (PeekEvent()) WaitEvent(); // its own events keep it too
            return window.expired();
        }));
    });
}

TEST(ThreadedRendering, ExitLeavesNoVulkanObjectBehind) {
    RunInOwnProcess([] {
        RenderScene scene(true);
        scene.AddBox(BOX_POSITION, {1, 0, 0, 1});
        EXPECT_TRUE(scene.DrawUntil([](const Screenshot& picture) { return CoveredArea(picture) == BOX_AREA; }));
    });
}

void ExpectStartFailure(bool multithreaded, const std::string& message) {
    const EventLog events;
    RenderScene scene(multithreaded);
    scene.AddBox(BOX_POSITION, {1, 0, 0, 1});
    ASSERT_TRUE(WaitUntil([&] { return scene.Step(), events.Count(EVENT_STARTRENDERER) > 0; }));
    for (int i = 0; i < 3; ++i) scene.Step();
    ASSERT_EQ(events.Data(EVENT_STARTRENDERER), std::vector{0});
    EXPECT_EQ(String(events.Of(EVENT_STARTRENDERER)[0].text), message);
}

TEST(DeviceSetUp, ReportsAMissingDriver) {
    for (bool multithreaded : {false, true}) {
        RunInOwnProcess([=] {
            setenv("VK_ICD_FILENAMES", "/nonexistent.json", true);
            ExpectStartFailure(multithreaded, "Cannot find a compatible Vulkan ICD");
        });
    }
}

TEST(DeviceSetUp, FallsBackOnTheEnginesOwnDriver) {
    for (const char* list : {"VK_ICD_FILENAMES", "VK_ADD_DRIVER_FILES"}) {
        RunInOwnProcess([=] {
            const std::string driver = std::getenv("VK_ICD_FILENAMES");
            unsetenv("VK_ICD_FILENAMES");
            setenv(list, "/nonexistent.json", true);
            Render::OfferSoftwareDriver(driver);
            RenderScene scene(true);
            scene.AddBox(BOX_POSITION, {1, 0, 0, 1});
            EXPECT_TRUE(scene.DrawUntil([](const Screenshot& picture) { return CoveredArea(picture) == BOX_AREA; }));
        });
    }
}

TEST(DeviceSetUp, ReportsLimitsBeyondTheDevice) {
    RunInOwnProcess([] {
        const TempFolder project;
        project.Write("Brelk.json", R"({"project": {"maxShadowmaps": 1000000000}})");
        std::filesystem::current_path(project.Path().c_str());
        ExpectStartFailure(false, "Not enough shader samplers");
    });
}

} // namespace
} // namespace BrelkEngine::Testing
