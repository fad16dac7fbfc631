#include "Classes/GUI/Display.h"
#include "Classes/Scene/Actors/Actor.h"
#include "Classes/Scene/Actors/CameraControls.h"
#include "Tests/Engine/Scene/SceneTest.h"
#include "Tests/GUI/Support/TestDesktop.h"

#include <nlohmann/json.hpp>

namespace BrelkEngine::Testing {
namespace {

using FreeLook = SceneTest;

TEST_F(FreeLook, FollowsTheMouseAndKeysOfTheActiveWindow) {
    StartDesktop();
    const auto window = CreateWindow("Free look", 0, 0, 400, 300, GetDisplays().at(0));
    window->Activate();
    ASSERT_TRUE(WaitUntilShown(window));
    MovePointer(window, 50, 50);

    const auto camera = At({});
    camera->SetRotation(0, 90, 0);
    const auto actor = CreateActor(camera);
    actor->AddComponent(std::make_shared<CameraControls>());

    Xdotool("keydown w keydown shift");
    ASSERT_TRUE(PumpUntil([&] { return window->KeyDown(KEY_W) && window->KeyDown(KEY_SHIFT); }));
    world->Update(FAST);
    EXPECT_THAT(camera->GetPosition(), IsNear(Vec3(40.0f / 60, 0, 0)));

    const Vec3 before = window->GetMouseAxis();
    Xdotool("keyup w keyup shift mousemove_relative 100 50");
    ASSERT_TRUE(PumpUntil([&] { return window->GetMouseAxis() != before; }));
    world->Update(FAST);
    EXPECT_THAT(camera->GetRotation(), IsNear(Vec3(5, 100, 0), 1e-3));

    // Neither a load nor another window takes the mouse's way so far for a new motion.
    Json saved;
    ASSERT_TRUE(actor->Save(saved));
    const Vec3 turned = window->GetMouseAxis();
    Xdotool("mousemove_relative 100 50");
    ASSERT_TRUE(PumpUntil([&] { return window->GetMouseAxis() != turned; }));
    ASSERT_TRUE(actor->Load(saved));
    world->Update(FAST);
    EXPECT_THAT(camera->GetRotation(), IsNear(Vec3(5, 100, 0), 1e-3));
    window->ShowMouse();
    world->Update(FAST);
    EXPECT_THAT(camera->GetRotation(), IsNear(Vec3(5, 100, 0), 1e-3)) << "the axes start again at 0";
    const auto other = CreateWindow("Other", 0, 0, 200, 200, GetDisplays().at(0));
    other->Activate();
    ASSERT_TRUE(PumpUntil([&] { return ActiveWindow() == other; }));
    world->Update(FAST);
    EXPECT_THAT(camera->GetRotation(), IsNear(Vec3(5, 100, 0), 1e-3));
}

} // namespace
} // namespace BrelkEngine::Testing
