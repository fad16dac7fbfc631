#include "Tests/Editor/Support/EditorTest.h"

#include "Classes/Core/GameEngine.h"
#include "Classes/Files/Path.h"
#include "Classes/GUI/Widget.h"
#include "Classes/Scene/World.h"
#include "Classes/Scripting/Lua.h"
#include "Editor/EditorMain.h"

namespace BrelkEngine::Testing {

using Editor::program;

EditorTest::EditorTest() : previousFolder(CurrentDir()), previousHome(getenv("HOME")) {
    setenv("HOME", home.Path().c_str(), true);
    SetMultithreading(false);
    Lua::SetErrorsFatal(false);
    Desktop::SetSystemDialogs(this);
    previousHandler = Core::SetMessageBoxHandler([this](const Core::MessageBox& box) {
        boxes.push_back(box);
        return answer;
    });
}

EditorTest::~EditorTest() {
    Stop();
    Editor::commandLineOptions = nullptr;
    Core::SetMessageBoxHandler(previousHandler);
    Desktop::SetSystemDialogs(nullptr);
    ChangeDir(previousFolder);
    setenv("HOME", previousHome.c_str(), true);
}

void EditorTest::Start() {
    Stop();
    program = std::make_shared<Editor::Program>();
    program->world = CreateWorld();
    program->LoadSettings();
    ASSERT_TRUE(program->Start());
    Settle();
}

void EditorTest::Stop() {
    if (program) program->Close();
    Lua::Shutdown();
    while (PeekEvent()) WaitEvent();
    program = nullptr;
}

void EditorTest::Settle() {
    constexpr int WAKE_UP = 20000;
    EmitEvent(WAKE_UP);
    while (PeekEvent()) Editor::ProcessNextEvent();
}

void EditorTest::Choose(const WString& command) {
    const auto item = program->menu->FindChild(command);
    ASSERT_TRUE(item) << command;
    EmitEvent(EVENT_WIDGETACTION, program->menu, 0, 0, 0, 0, 0, item);
    Settle();
}

String EditorTest::SettingsPath() const {
    return Editor::GetSettingsFolder() + "/Settings.json";
}

std::optional<Desktop::FileChoice> EditorTest::ChooseFile(const Desktop::FileRequest& request) {
    fileRequests.push_back(request);
    return chosenPath.empty() ? std::nullopt : std::optional(Desktop::FileChoice{chosenPath});
}

} // namespace BrelkEngine::Testing
