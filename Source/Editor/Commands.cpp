#include "Editor/Commands.h"

#include "Classes/Core/Report.h"
#include "Classes/Files/AssetLoading.h"
#include "Classes/Files/Path.h"
#include "Classes/GUI/Dialogs.h"
#include "Classes/GUI/Shell.h"
#include "Classes/GUI/Widgets/SplitterPanel.h"
#include "Classes/Scripting/Lua.h"
#include "Editor/Panels/ObjectBar.h"
#include "Editor/Panels/ObjectTemplate.h"
#include "Editor/Panels/Toolbar.h"
#include "Editor/Panels/ViewPanel.h"
#include "Editor/Program.h"
#include "Editor/Project.h"
#include "Editor/SceneCommands.h"
#include "Editor/Windows/AboutWindow.h"
#include "Editor/Windows/OptionsWindow.h"
#include "Editor/Windows/ProjectDialog.h"
#include "Editor/Windows/Statusbar.h"

namespace BrelkEngine::Editor {
namespace {

/// The chosen menu entry; null when the command comes from elsewhere.
using Item = const std::shared_ptr<Widget>&;

void Toggle(Program&, Item item) {
    if (item) item->SetState(item->GetState() != STATE_ON);
}

void ToggleAgainst(Program& editor, Item item, const WString& partner) {
    if (!item) return;
    Toggle(editor, item);
    editor.SetMenuChecked(partner, item->GetState() != STATE_ON);
}

void ChooseFolder(Program& editor, Item) {
    const WString start = JsonToWString(Member(editor.settings, "loadFolderPath"));
    const WString folder = RequestDir("Open Folder", start.empty() ? GetSettingsFolder() + "/Projects/" : start);
    if (folder.empty()) return;
    editor.settings["loadFolderPath"] = WStringToJson(ExtractDir(CleanPath(folder)) + "/");
    editor.OpenFolder(folder);
}

void ChooseScript(Program&, Item) {
    const WString path = RequestFile("Open File", AppDir() + "/Scripts/", "Lua script (*.lua):lua");
    if (path.empty()) return;

    // RunScript takes any other text for code, and a file's name must never be run.
    const bool isScriptPath = ExtractExt(path).Lower() == "lua" && !path.Contains("\"");
    if (!isScriptPath || !RunScript(path)) Print("Error: Failed to execute script \"" + path + "\"");
}

void ConfirmResetLayout(Program& editor, Item) {
    if (Confirm("Reset to default layout?", editor.title)) editor.ResetLayout();
}

void ToggleSidePanel(Program& editor, Item) {
    if (editor.mainsplitter) editor.SetSidePanelHidden(editor.mainsplitter->GetOffset() != 0);
}

void ToggleConsole(Program& editor, Item) {
    if (editor.subsplitter) editor.SetConsoleHidden(editor.subsplitter->GetOffset() != 0);
}

void ToggleToolbar(Program& editor, Item) {
    if (editor.toolbar) editor.SetToolbarHidden(!editor.toolbar->panel->GetHidden());
}

void ToggleObjectBar(Program& editor, Item) {
    if (editor.objectbar) editor.SetObjectBarHidden(!editor.objectbar->panel->GetHidden());
}

void ToggleViewportToolbars(Program& editor, Item item) {
    if (!editor.viewpanel || !item) return;
    Toggle(editor, item);
    editor.viewpanel->SetToolbarsHidden(item->GetState() != STATE_ON);
    editor.viewpanel->UpdateLayout();
}

void SetViewLayout(Program& editor, ViewPanel::Layout layout) {
    if (!editor.viewpanel) return;
    const bool single = layout == ViewPanel::Layout::Single;
    editor.SetMenuChecked("Single Viewport", single);
    editor.SetMenuChecked("Four Viewports", !single);
    editor.viewpanel->layout = layout;
    if (single) editor.viewpanel->SetActiveIndex(0);
    editor.viewpanel->UpdateLayout();
}

void StartScene(Program& editor, Item) {
    if (OfferToSaveScene(editor)) editor.ClearScene();
}

const std::map<WString, void (*)(Program&, Item)> COMMANDS = {
    {"Open Folder", ChooseFolder},
    {"Open Folder...", ChooseFolder},
    {"Close Folder", [](Program& editor, Item) { editor.CloseFolder(); }},
    {"Exit", [](Program&, Item) { EmitEvent(EVENT_QUIT); }},

    {"Scene", StartScene},
    {"Open File", [](Program& editor, Item) { OpenModelOrScene(editor); }},
    {"Open", [](Program& editor, Item) { OpenScene(editor); }},
    {"Import", [](Program& editor, Item) { ImportModel(editor); }},
    {"Save", [](Program& editor, Item) { SaveScene(editor); }},
    {"Export", [](Program& editor, Item) { ExportScene(editor); }},

    {"Grid Snap", Toggle},
    {"Ignore Groups", Toggle},
    {"Show Colliders", Toggle},
    {"Show NavMeshes", Toggle},
    {"Texture Lock", Toggle},
    {"Local Coordinates", [](Program& editor, Item item) { ToggleAgainst(editor, item, "Global Coordinates"); }},
    {"Global Coordinates", [](Program& editor, Item item) { ToggleAgainst(editor, item, "Local Coordinates"); }},

    {"Side Panel", ToggleSidePanel},
    {"Console", ToggleConsole},
    {"Status Bar", [](Program& editor, Item) { editor.SetStatusbarHidden(!editor.statusbar->panel->GetHidden()); }},
    {"Toolbar", ToggleToolbar},
    {"Object Bar", ToggleObjectBar},
    {"Viewport Toolbars", ToggleViewportToolbars},
    {"Single Viewport", [](Program& editor, Item) { SetViewLayout(editor, ViewPanel::Layout::Single); }},
    {"Four Viewports", [](Program& editor, Item) { SetViewLayout(editor, ViewPanel::Layout::Four); }},
    {"Reset Layout", ConfirmResetLayout},

    {"Run Script", ChooseScript},
    {"Open Scripts Folder", [](Program&, Item) { OpenInShell(AppDir() + "/Scripts"); }},
    {"Enable Sandboxing", [](Program& editor, Item) { editor.SetSandboxed(!editor.IsSandboxed()); }},

    {"Options", [](Program& editor, Item) { editor.GetOptionsWindow()->Show(); }},
    {"Project Settings", [](Program& editor, Item) { BuildOnce(editor.projectDialog, editor.window)->Show(); }},
    {"About", [](Program& editor, Item) { BuildOnce(editor.aboutWindow, editor.window)->Show(); }},
};

/// The path that a menu entry of a recent list stands for, or empty.
WString FindRecentEntry(const std::vector<WString>& paths, const WString& text) {
    for (size_t i = 0; i < paths.size(); ++i)
        if (RecentEntryText(i, paths[i]) == text) return paths[i];
    return {};
}

} // namespace

bool OpenHelp(const WString& command) {
    WString address;
    if (command == "Brelk Engine Documentation") address = JsonToWString(Member(program->settings, "helpURL"));
    if (address.empty()) address = JsonToWString(Member(Member(program->config, "helpLinks"), String(command)));
    if (!address.empty()) OpenInShell(ExpandPathVariables(address));
    return !address.empty();
}

void OpenInShell(const WString& path) {
    if (!OpenDocument(path)) Print("Error: No application opens " + ShownPath(path));
}

void Program::ProcessMenuCommand(const WString& text, std::shared_ptr<Widget> item) {
    if (const auto command = COMMANDS.find(text); command != COMMANDS.end()) return command->second(*this, item);
    if (OpenHelp(text)) return;

    if (item && editMode == 0)
        for (const auto& tool : GetObjectTemplates())
            if (tool->menuItem == item) SetActiveTool(tool);

    const WString folder = FindRecentEntry(recentFolders, text);
    if (!folder.empty() && !(project && project->path == folder)) OpenFolder(folder);
    if (!FindRecentEntry(recentFiles, text).empty()) Notify(text, "");
}

} // namespace BrelkEngine::Editor
