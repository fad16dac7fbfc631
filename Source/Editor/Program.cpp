#include "Editor/Program.h"

#include "Classes/Core/Report.h"
#include "Classes/Files/FileSystem.h"
#include "Classes/GUI/Display.h"
#include "Classes/GUI/Interface.h"
#include "Classes/GUI/Widgets/Panel.h"
#include "Classes/GUI/Widgets/ScrollPanel.h"
#include "Classes/GUI/Widgets/SplitterPanel.h"
#include "Classes/GUI/Window.h"
#include "Classes/Scene/Scene.h"
#include "Classes/Scripting/Lua.h"
#include "Editor/Bindings.h"
#include "Editor/Browser/AssetBrowser.h"
#include "Editor/MenuFile.h"
#include "Editor/Panels/SceneObject.h"
#include "Editor/Thumbnails/ThumbnailManager.h"
#include "Editor/Windows/Console.h"
#include "Editor/Windows/OptionsWindow.h"
#include "Editor/Windows/Placement.h"
#include "Editor/Windows/SplashScreen.h"
#include "Editor/Windows/Statusbar.h"

namespace BrelkEngine::Editor {
namespace {

constexpr const char* MENU_FILE = "/UI/Menus/AssetExplorer.json";
constexpr int MAIN_PANEL_MARGIN = 4;

/// The panels whose hiding is remembered: their settings group, and the command that hides them.
constexpr std::pair<const char*, const char*> PANEL_COMMANDS[] = {
    {"sidePanel", "Side Panel"}, {"bottomPanel", "Console"},  {"toolbar", "Toolbar"},
    {"statusbar", "Status Bar"}, {"objectbar", "Object Bar"},
};

/// Hears of a new colour scheme.
class MainPanel : public Panel {
protected:
    void ColorKids() override { program->ShareColorScheme(); }
};

Json LoadConfiguration() {
    const Json& option = Member(commandLineOptions, "config");
    return LoadJson(option.is_string() ? JsonToWString(option) : AppDir() + "/config.json");
}

void HideWithKids(const std::shared_ptr<Window>& window) {
    for (const auto& kid : std::vector(window->GetKids())) HideWithKids(kid);
    window->SetHidden(true);
}

} // namespace

std::shared_ptr<Program> program;
Json commandLineOptions;

Program::Program() : scene(std::make_shared<Scene>()) {}

Program::~Program() {
    // An entity and its scene object own each other.
    for (const auto& object : sceneObjects) object->Release();
}

bool Program::Start() {
    thumbnailManager = std::make_shared<ThumbnailManager>(materialExtensions, modelExtensions);
    thumbnailManager->Start();
    config = LoadConfiguration();
    if (const Json& text = Member(config, "appTitle"); text.is_string()) title = JsonToWString(text);
    if (!CreateMainWindow()) return false;

    LoadIcons();
    LoadPlugins();
    CreatePanels();
    ListenEvent(EVENT_NONE, nullptr, Self(), [this](const Event& event) { return ProcessEvent(event); });
    ApplyDisplayScale();

    Lua::Initialize();
    InitEditorLuaBindings();
    RunScripts(AppDir() + "/Scripts/Start");

    RestoreSavedState();
    window->SetHidden(false);
    window->Activate();
    return true;
}

bool Program::CreateMainWindow() {
    const auto displays = GetDisplays();
    if (!displays.empty()) {
        display = displays[0];

        // A remembered place may lie on a monitor that is gone.
        const Json& saved = Member(Member(settings, "mainWindow"), "position");
        const iVec2 position(ValueOr(Member(saved, "x"), 0), ValueOr(Member(saved, "y"), 0));
        const bool placed = saved.is_object() && GetDisplayAt(position.x, position.y);
        const iVec2 offset = placed ? position - display->GetPosition() : iVec2(0, 0);
        window = CreateWindow(title, offset.x, offset.y, defaultWindowSize.x, defaultWindowSize.y, display,
                              WINDOW_TITLEBAR | WINDOW_RESIZABLE | WINDOW_ACCEPTFILES | WINDOW_HIDDEN |
                                  (placed ? 0 : WINDOW_CENTER));
    }
    if (!window) {
        Print("Error: No display detected.");
        return false;
    }

    if (ValueOr(Member(settings, "splashScreen"), true)) {
        splashscreen = std::make_shared<SplashScreen>();
        splashscreen->Initialize(window);
    }
    while (PeekEvent()) WaitEvent();

    window->SetDarkTitleBar(true);
    ui = CreateInterface(window);
    menu = LoadMenu(AppDir() + MENU_FILE, ui->GetRoot());
    if (!menu) {
        Print("Error: Failed to load menu \"" + AppDir() + MENU_FILE + "\".");
        return false;
    }
    return true;
}

void Program::CreatePanels() {
    menu->AdaptColors(ClearBackground);
    const auto& root = ui->GetRoot();
    const int top = menu->GetSize().y, bottom = root->GetSize().y - statusbarHeight;
    mainPanel = CreateWidget<MainPanel>("", MAIN_PANEL_MARGIN, top, root->GetSize().x - 2 * MAIN_PANEL_MARGIN,
                                        bottom - top, root);
    mainPanel->SetLayout(1, 1, 1, 1);
    const iVec2 area = mainPanel->ClientSize();

    subsplitter = CreateSplitterPanel(0, 0, area.x, area.y, mainPanel, SPLITTER_HORIZONTAL);
    subsplitter->SetLayout(1, 1, 1, 1);
    subsplitter->SetMinimumSize(bottomPanelMinimum);
    subsplitter->SetOffset(bottomPanelHeight);
    const auto &browserPane = subsplitter->GetPane(0), &consolePane = subsplitter->GetPane(1);

    assetbrowser = std::make_shared<AssetBrowser>(*this);
    assetbrowser->Initialize(0, 0, browserPane->ClientSize().x, browserPane->ClientSize().y, browserPane);
    console = std::make_shared<Console>();
    console->Initialize(0, 0, consolePane->ClientSize().x, consolePane->ClientSize().y, consolePane);
    console->SetLayout(1, 1, 1, 1);

    statusbar = std::make_shared<Statusbar>();
    statusbar->Initialize(MAIN_PANEL_MARGIN, bottom, area.x - statusbarMargin, statusbarHeight, root);
    const auto& status = statusbar->labels[0];
    const iVec2 at = status->GetPosition();
    status->SetShape(at, statusbar->panel->ClientSize() - at);
    status->SetLayout(1, 1, 1, 1);
    UpdateStatus();
}

void Program::ApplyDisplayScale() {
    ui->SetScale(display->GetScale());
    const iVec2 smallest = FitToDisplay(*window, minWindowSize);
    window->SetMinSize(smallest.x, smallest.y);
    const bool centered = window->GetStyle() & WINDOW_CENTER;
    PlaceWindow(*window, FitToDisplay(*window, defaultWindowSize),
                centered ? std::nullopt : std::optional(window->GetPosition()));
    assetbrowser->ResetPaneSizes();
}

void Program::RestoreSavedState() {
    // Only now, since the start-up scripts are the editor's own.
    SetSandboxed(ValueOr(Member(settings, "sanboxLua"), false));

    // Before opening a folder, which saves the settings.
    const Json& offsets = Member(Member(Member(settings, "assetBrowser"), "splitter"), "offset");
    const auto scaled = [&](const Json& offset) { return SaturateCast<int>(ValueOr(offset, 0) * ui->GetScale()); };
    if (offsets.is_array() && offsets.size() >= 2 && offsets[0].is_number() && offsets[1].is_number())
        assetbrowser->splitter->SetOffsets(scaled(offsets[0]), scaled(offsets[1]));
    if (const Json& stored = Member(Member(settings, "bottomPanel"), "offset"); subsplitter && stored.is_number()) {
        subsplitter->SetOffset(scaled(stored));
        SettingsGroup("bottomPanel")["offset"] = subsplitter->GetOffset();
    }
    assetbrowser->UpdateLayout();

    WString folder = JsonToWString(Member(commandLineOptions, "openfolder"));
    if (folder.empty()) folder = JsonToWString(Member(settings, "openFolderPath"));
    if (!folder.empty()) OpenFolder(folder);
    UpdateRecentFoldersMenu();

    for (const auto& [group, command] : PANEL_COMMANDS) {
        SetMenuChecked(command, true);
        if (ValueOr(Member(Member(settings, group), "hidden"), false))
            ProcessMenuCommand(command, menu->FindChild(command));
    }
    if (ValueOr(Member(Member(settings, "mainWindow"), "maximized"), false)) window->Maximize();
}

void Program::Close() {
    if (window) HideWithKids(window);
    if (!SaveSettings()) Notify("Failed to save settings.", title, true);
    if (thumbnailManager) thumbnailManager->Stop();
    folderWatcher = nullptr;
    project = nullptr;
}

void Program::Quit() {
    if (!CloseAssetEditors()) return;
    Close();
    Print("Exiting");
    std::exit(EXIT_SUCCESS);
}

std::shared_ptr<OptionsWindow> Program::GetOptionsWindow() {
    return BuildOnce(optionsWindow, window);
}

} // namespace BrelkEngine::Editor
