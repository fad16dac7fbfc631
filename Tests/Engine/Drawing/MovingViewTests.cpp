#include "Classes/Core/Time.h"
#include "Classes/Rendering/RenderNode.h"
#include "Classes/Scene/Pivot.h"
#include "Tests/Engine/Support/RenderTest.h"
#include "Tests/Engine/Support/Skeletons.h"

#include <atomic>

namespace BrelkEngine::Testing {
namespace {

constexpr float ROOM_RADIUS = 10;
constexpr Vec3 ROOMS[] = {{0, 0, 0}, {40, 0, 40}};

/// A round room without a gap.
void AddRoom(RenderScene& scene, const Vec3& center) {
    constexpr int WALLS = 36;
    const auto wall = scene.AddBox({}, {1, 0, 0, 1}, {2, 60, 0.2f});
    for (int i = 0; i < WALLS; ++i) {
        const float angle = 360.0f / WALLS * float(i);
        const auto part = i == 0 ? wall : scene.entities.emplace_back(wall->Instantiate());
        part->SetPosition(center + Vec3(Sin(angle), 0, Cos(angle)) * ROOM_RADIUS);
        part->SetRotation(0, angle, 0);
    }
}

TEST(MovingView, LacksNoSceneryHoweverTheCameraMoves) {
    RunInOwnProcess([] {
        RenderScene scene(true);
        for (const Vec3& room : ROOMS) AddRoom(scene, room);
        const auto other = CreateCamera(scene.world);
        other->SetPosition(ROOMS[1]);
        other->SetHidden(true);
        for (const auto& camera : {scene.camera, other}) camera->SetClearColor(0, 0, 1);

        const auto isWhole = [](const Screenshot& picture) {
            for (int x = 0; x < picture.size.x; ++x)
                if (picture.At(x, picture.size.y / 2) != RED) return false;
            return true;
        };
        ASSERT_TRUE(scene.DrawUntil(isWhole));

        const struct {
            const char* what;
            std::function<void(int)> step;
            int frequency = 60;
        } moves[] = {
            {"turning", [&](int i) { scene.camera->SetRotation(0, 8 * float(i), 0); }},
            {"turning at a low rate", [&](int i) { scene.camera->SetRotation(0, 32 * float(i), 0); }, 15},
            {"looking to and fro", [&](int i) { scene.camera->SetRotation(0, 90 * Sin(20 * float(i)), 0); }},
            {"zooming", [&](int i) { scene.camera->SetFOV(i / 8 % 2 ? 20 : 90); }},
            {"cutting to another room",
             [&](int i) {
                 scene.camera->SetPosition(ROOMS[i / 8 % 2]);
                 scene.camera->SetRotation(0, 70 * float(i / 8), 0);
             }},
            {"switching cameras",
             [&](int i) {
                 scene.camera->SetHidden(i / 8 % 2);
                 other->SetHidden(!scene.camera->GetHidden());
             }},
        };
        for (const auto& [what, step, frequency] : moves) {
            int gaps = 0;
            for (int i = 0; i < 50; ++i) {
                step(i);
                scene.Step(frequency);
                gaps += !isWhole(TakeScreenshot(scene.window));
            }
            EXPECT_EQ(gaps, 0) << what;
        }
    });
}

TEST(MovingView, ThingsGlideForAsLongAsTheNextUpdateTakes) {
    RunInOwnProcess([] {
        RenderScene scene(true);
        AddRoom(scene, {});
        const auto car = scene.AddBox({0, 5, 0}, {0, 1, 0, 1});

        // Frames that show the car between two places although half of the time to the next update has passed.
        static std::atomic<uint64_t> updateTime;
        static std::atomic<int> lateFrames;
        const auto look = [node = car->GetRenderNode()](const Render::VkRenderer&, const std::shared_ptr<Object>&) {
            const float place = node->GetMatrix().t.x;
            lateFrames += Abs(place - Round(place)) > 0.01f && Microsecs() - updateTime > 50'000;
        };
        scene.world->AddHook(HOOKID_RENDER, look);

        const struct {
            const char* what;
            int updates, frequency; // they take a tenth of a second
            std::function<void(int)> step;
        } cases[] = {
            {"still", 1, 10, [](int) {}},
            {"turning", 1, 10, [&](int i) { scene.camera->SetRotation(0, 12 * float(i), 0); }},
            {"widening the view", 1, 10, [&](int i) { scene.camera->SetFOV(40 + float(i)); }},
            {"several updates a frame", 6, 60, [](int) {}},
        };
        for (const auto& [what, updates, frequency, step] : cases) {
            lateFrames = 0;
            int i = 0;
            EXPECT_TRUE(WaitUntil([&] {
                step(++i);
                car->SetPosition(float(i), 5, 0);
                for (int update = 0; update < updates; ++update) scene.world->Update(frequency);
                updateTime = Microsecs();
                scene.world->Render(scene.framebuffer, false, 0);
                return lateFrames > 10;
            })) << what;
        }
    });
}

TEST(MovingView, WhatIsCarriedJumpsWithItsCarrier) {
    RunInOwnProcess([] {
        RenderScene scene(true);
        const auto horse = CreatePivot(scene.world);
        const auto rider = CreateModel(scene.world);
        rider->SetSkeleton(CreateArm());
        rider->SetParent(horse);
        const auto sword = scene.AddBox({}, {0, 1, 0, 1});
        sword->Attach(rider, "Shoulder");

        static std::atomic<int> frames, framesOnTheWay;
        const auto look = [node = sword->GetRenderNode()](const Render::VkRenderer&, const std::shared_ptr<Object>&) {
            const float place = node->GetMatrix().t.x;
            ++frames;
            framesOnTheWay += place > 10 && place < 90;
        };
        scene.world->AddHook(HOOKID_RENDER, look);
        int jumps = 0;
        EXPECT_TRUE(WaitUntil([&] {
            horse->SetPosition(++jumps % 2 ? 100 : 0, 0, 0);
            horse->Sync();
            scene.Step(20);
            return frames > 100;
        }));
        EXPECT_EQ(framesOnTheWay, 0);
    });
}

} // namespace
} // namespace BrelkEngine::Testing
