#include "Tests/Engine/Documents/SampleTest.h"
#include "Tests/Engine/Support/RunLua.h"
#include "Tests/GUI/Support/EventLog.h"

namespace BrelkEngine::Testing {
namespace {

/// Every window closes after three rounds, and there is always an event to wait for.
constexpr const char* PREPARE = R"lua(
    local rounds = 0
    function WindowClass:Closed()
        rounds = rounds + 1
        return rounds > 3
    end
    local wait = WaitEvent
    function WaitEvent()
        if not PeekEvent() then EmitEvent(EVENT_WINDOWCLOSE, window) end
        return wait()
    end
    function AddBox()
        local box = CreateBox(world)
        box.collisiontype = COLLISION_SCENE
        return box
    end
    floor, guard, model, door = AddBox(), AddBox(), AddBox(), AddBox()
    ui, Handle = CreateInterface(world, LoadFont("Fonts/arial.ttf"), iVec2(640, 480)), print
    root = ui:GetWidgetAtPoint(0, 0)
    floor:SetScale(40, 0.1, 40)
    scene, entity = Scene(), {}
    scene.entities = {guard}
    dofile(APP .. "/Scripts/Start/AttachScript.lua")
)lua";

/// By the page and the place on it, as in "Scene2".
std::map<std::string, std::string> FindScripts() {
    std::map<std::string, std::string> samples;
    for (const String file : LoadDir(RepositoryFolder() + "/Docs")) {
        if (ExtractExt(file) != "md" || file == "Editor.md") continue; // the editor's own tests run that one
        const auto codes = ReadSamples("Docs/" + file, "lua");
        for (size_t i = 0; i < codes.size(); ++i) samples[String(StripExt(file)) + std::to_string(i + 1)] = codes[i];
    }
    return samples;
}

std::vector<std::string> NameScripts() {
    std::vector<std::string> names;
    for (const auto& [name, code] : FindScripts()) names.push_back(name);
    return names;
}

class ScriptSamples : public SampleTest, public testing::WithParamInterface<std::string> {};

TEST_P(ScriptSamples, Run) {
    Lua::Global("window", window);
    Lua::Global("framebuffer", framebuffer);
    Lua::Global("world", world);
    Lua::Global("camera", camera);
    Lua::Global("APP", AppDir());
    ASSERT_TRUE(RunLua(PREPARE));
    EXPECT_TRUE(RunLua(FindScripts().at(GetParam())));
    Lua::Shutdown();
}

INSTANTIATE_TEST_SUITE_P(, ScriptSamples, testing::ValuesIn(NameScripts()),
                         [](const auto& info) { return info.param; });

using MouseLook = SampleTest;

TEST_F(MouseLook, TurnsOnlyByWhatTheMouseMovesInTheGame) {
    Lua::Global("window", window);
    Lua::Global("camera", camera);
    ASSERT_TRUE(RunLua(ReadSamples("Docs/Recipes.md", "lua").at(1) + "\nlook = Look"));
    const auto activate = [](const std::shared_ptr<Window>& next) {
        next->Activate();
        ASSERT_TRUE(WaitUntilShown(next) && PumpUntil([&] { return ActiveWindow() == next; }));
    };
    const auto yawAfterLooks = [&] {
        for (int i = 0; i < 3; ++i) EXPECT_TRUE(RunLua("look()"));
        return camera->GetRotation().y;
    };
    activate(window);
    MovePointer(window, 900, 500);
    EXPECT_EQ(yawAfterLooks(), 0) << "the pointer was elsewhere before the game began";
    MovePointer(window, 580, 270);
    EXPECT_NEAR(yawAfterLooks(), 10, 1e-3);

    const auto other = CreateWindow("Other", 1000, 600, 200, 200, GetDisplays().at(0));
    activate(other);
    MovePointer(other, 100, 100);
    EXPECT_NEAR(yawAfterLooks(), 10, 1e-3);
    activate(window);
    EXPECT_NEAR(yawAfterLooks(), 10, 1e-3) << "the pointer comes from another window";
    Lua::Shutdown();
}

using Chat = SampleTest;

TEST_F(Chat, OpensAndSendsWithOnePressOfEnterEach) {
    window->Activate();
    ASSERT_TRUE(WaitUntilShown(window) && PumpUntil([&] { return ActiveWindow() == window; }));
    Lua::Global("window", window);
    const auto interface = CreateInterface(world, LoadFont("Fonts/arial.ttf"), window->ClientSize());
    Lua::Global("interface", interface);
    ASSERT_TRUE(RunLua("root = interface:GetWidgetAtPoint(0, 0)\n" + ReadSamples("Docs/HUD.md", "lua").at(2) + R"lua(
        function Frame()
            while PeekEvent() do HandleChat(WaitEvent()) end
        end)lua"));
    const auto playUntil = [](auto condition) { return WaitUntil([&] { return RunLua("Frame()") && condition(); }); };
    const auto chat = interface->GetRoot()->GetKids().at(0);
    const EventLog log(window);
    for (const char* line : {"Grüße", "jpqy"}) {
        Xdotool("keydown Return"); // the first time until it repeats
        ASSERT_TRUE(playUntil([&] { return !chat->GetHidden() && log.Count(EVENT_KEYREPEAT) > 0; }));
        Xdotool("keyup Return");
        TypeText(line);
        ASSERT_TRUE(playUntil([&] { return chat->GetText() == line; }));

        ClickAt(window, 20, 300);
        ASSERT_TRUE(playUntil([&] { return interface->GetFocus() != chat; }));
        EXPECT_TRUE(RunLua("Frame()"));
        EXPECT_FALSE(printed.Contains(line)) << "half-typed";
        Xdotool("key Return");
        ASSERT_TRUE(playUntil([&] { return printed.Contains(line); }));
        EXPECT_TRUE(RunLua("Frame()"));
        EXPECT_TRUE(chat->GetHidden());
    }
    Lua::Shutdown();
}

TEST(JsonSamples, AreWellFormed) {
    for (const String file : LoadDir(RepositoryFolder() + "/Docs")) {
        if (ExtractExt(file) != "md") continue;
        for (const std::string& code : ReadSamples("Docs/" + file, "json"))
            EXPECT_TRUE(Json::accept(code)) << file << "\n" << code;
    }
}

} // namespace
} // namespace BrelkEngine::Testing
