#include "Editor/EditorMain.h"

#include "Classes/Core/GameEngine.h"
#include "Classes/Core/Report.h"
#include "Classes/Core/Time.h"
#include "Classes/Files/FileSystem.h"
#include "Classes/Files/Utilities.h"
#include "Classes/Scene/DirectionalLight.h"
#include "Classes/Scene/World.h"
#include "Classes/Scripting/Lua.h"
#include "Editor/AssetEditor/ModelEditor.h"
#include "Editor/Panels/ViewPanel.h"
#include "Editor/Program.h"
#include "Editor/SceneCommands.h"
#include "Editor/ThumbnailFile.h"
#include "Editor/Windows/Console.h"

namespace BrelkEngine::Editor {
namespace {

constexpr int EXIT_START_FAILED = 2;

/// The values of "genthumbnail", "genthumbnail1" and so on, up to the first that is missing.
std::vector<WString> GetBatchFiles() {
    std::vector<WString> files;
    for (;;) {
        const String name = "genthumbnail" + (files.empty() ? String() : String(files.size()));
        const WString path = JsonToWString(Member(commandLineOptions, name)).Trim();
        if (path.empty()) return files;
        files.push_back(path);
    }
}

int GenerateThumbnails(const std::vector<WString>& files) {
    // Most picture formats come from plug-ins.
    Program pluginHolder;
    pluginHolder.LoadPlugins();

    int result = EXIT_SUCCESS;
    for (const WString& file : files)
        if (!GenerateThumbnailFile(file)) result = EXIT_FAILURE;
    return result;
}

void ProcessQueuedEvent(const Event& event) {
    switch (event.id) {
    case EVENT_ASSETEDITORREDRAW:
        if (const auto editor = Cast<ModelEditor>(event.source)) editor->RenderPreview();
        break;
    case EVENT_ASSETEDITORDRAG:
        if (const auto editor = Cast<ModelEditor>(event.source)) editor->NavigateView(event.position);
        break;
    case EVENT_WIDGETACTION:
        if (program->console && event.source && event.source == program->console->inputfield) {
            program->console->inputfield->Activate();
        } else if (const auto item = Cast<Widget>(event.extra); item && event.source == program->menu) {
            program->ProcessMenuCommand(item->GetText(), item);
        }
        break;
    }
}

} // namespace

bool ProcessNextEvent() {
    const Event event = WaitEvent();
    if (event.id == EVENT_QUIT) return !OfferToSaveScene(*program) || !program->CloseAssetEditors();
    ProcessQueuedEvent(event);
    if (PeekEvent()) return true;
    program->FollowChanges();
    Lua::FlushDebuggerPrints();
    if (const auto console = program->console) console->Update();
    if (const auto views = program->viewpanel) views->Update();
    return true;
}

int EditorMain(int argc, const char* const* argv) {
    SetMultithreading(false);
    commandLineOptions = ParseCommandLine(argc, argv);
    if (const auto files = GetBatchFiles(); !files.empty()) return GenerateThumbnails(files);

    Lua::SetErrorsFatal(false);
    CreateDir(GetSettingsFolder(), true);
    const uint32_t startTime = Millisecs();
    program = std::make_shared<Program>();
    program->world = CreateWorld();
    GetEngine()->AtShutdown([] { program = nullptr; });
    program->LoadSettings();
    if (!program->Start()) return EXIT_START_FAILED;

    const auto sun = CreateDirectionalLight(program->world);
    sun->SetColor(4, 4, 4, 1);
    sun->SetRotation(45, 35, 0);
    EmitEvent(EVENT_PROGRAMSTART, nullptr, int(Millisecs() - startTime));
    program->ClearScene(); // so that levels are saved without the sun and what start-up scripts make each time

    // A command that fails must not take the user's unsaved work with it.
    for (bool running = true; running;) Core::ReportExceptions([&] { running = ProcessNextEvent(); });
    program->Quit();
    return EXIT_SUCCESS;
}

} // namespace BrelkEngine::Editor
