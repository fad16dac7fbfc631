#include "Editor/Windows/OptionsWindow.h"

#include "Classes/Core/Report.h"
#include "Classes/Files/Plugin.h"
#include "Classes/GUI/Widgets/Button.h"
#include "Classes/GUI/Widgets/ComboBox.h"
#include "Classes/GUI/Widgets/Label.h"
#include "Classes/GUI/Widgets/ListBox.h"
#include "Classes/GUI/Widgets/Tabber.h"
#include "Classes/GUI/Widgets/TextArea.h"
#include "Classes/GUI/Widgets/TreeView.h"
#include "Classes/GUI/Window.h"
#include "Editor/Program.h"

namespace BrelkEngine::Editor {
namespace {

constexpr iVec2 WINDOW_SIZE(460, 500);

using Parent = const std::shared_ptr<Widget>&;

std::shared_ptr<Widget> CreateCheckBox(const WString& text, int x, int y, Parent parent) {
    return CreateButton(text, x, y, 200, 24, parent, BUTTON_CHECKBOX);
}

std::shared_ptr<Widget> CreateGroup(const WString& caption, int y, Parent page) {
    const auto group = CreatePanel(8, y, page->ClientSize().x - 16, 80, page, PANEL_GROUP);
    group->SetLayout(1, 1, 1, 0);
    group->SetText(caption);
    return group;
}

void CreateUnavailableChoice(const WString& caption, int x, std::initializer_list<const char*> choices, Parent page) {
    const int width = page->ClientSize().x / 2 - 16;
    CreateLabel(caption, x, 68, width, 22, page)->Disable();
    const auto box = CreateComboBox(x, 90, width, 28, page);
    for (const char* choice : choices) box->AddItem(choice, box->CountItems() == 0);
    box->Disable();
}

void MarkEmpty(Parent page) {
    const iVec2 area = page->ClientSize();
    const auto label =
        CreateLabel("There is nothing to set here.", 0, 0, area.x, area.y, page, LABEL_CENTER | LABEL_MIDDLE);
    label->SetLayout(1, 1, 1, 1);
    label->Disable();
}

/// Of a string, number or boolean.
WString ValueText(const Json& value) {
    if (value.is_string()) return "\"" + JsonToWString(value) + "\"";
    return value.is_number_float() ? WString(value.get<double>()) : WString(value.dump());
}

} // namespace

void AddJsonToTree(Widget& node, const Json& value) {
    if (!value.is_object()) return;
    for (const auto& [key, member] : value.items()) {
        if (member.is_object()) {
            AddJsonToTree(*node.AddNode(key), member);
        } else if (member.is_array()) {
            const auto list = node.AddNode(key);
            for (const Json& element : member) {
                if (element.is_string() || element.is_number()) list->AddNode(ValueText(element));
                AddJsonToTree(*list, element);
            }
        } else if (!member.is_null()) {
            node.AddNode(WString(key) + ": " + ValueText(member));
        }
    }
}

bool OptionsWindow::Initialize(const std::shared_ptr<Window>& parentWindow) {
    BeginBuild("Options", WINDOW_SIZE, parentWindow);
    const auto& tabs = CreatePages({"General", "Video", "Viewports", "Colors", "Menus", "Plugins"})->GetKids();
    BuildGeneralPage(tabs.front());
    BuildPluginsPage(tabs.back());
    for (const auto& page : tabs)
        if (page->GetKids().empty()) MarkEmpty(page);

    okButton = CreateDialogButton("OK", 2, BUTTON_OK);
    cancelButton = CreateDialogButton("Cancel", 1, BUTTON_CANCEL);
    applyButton = CreateDialogButton("Apply", 0, BUTTON_DEFAULT);
    EndBuild();
    return true;
}

/// The controls that stand for no setting are disabled.
void OptionsWindow::BuildGeneralPage(const std::shared_ptr<Widget>& page) {
    const int middle = page->ClientSize().x / 2;
    reloadBox = CreateCheckBox("Automatic file reload", 8, 8, page);
    CreateCheckBox("Open last scene at start", middle, 8, page)->Disable();
    sandboxBox = CreateCheckBox("Sandbox Lua", 8, 38, page);
    CreateCheckBox("Allow usage analytics", middle, 38, page)->Disable();
    CreateUnavailableChoice("UI Element:", 8, {"Asset Browser", "Console", "Object Panel", "Scene Browser"}, page);
    CreateUnavailableChoice("Location:", middle, {"Side Panel", "Bottom Panel", "Separate Window"}, page);
    CreateCheckBox("Enable autosave", 8, 8, CreateGroup("Autosave", 126, page))->Disable();
    splashBox = CreateCheckBox("Enable splash screen", 8, 8, CreateGroup("Splash sceen", 214, page));
}

void OptionsWindow::BuildPluginsPage(const std::shared_ptr<Widget>& page) {
    constexpr int MARGIN = 12, LIST_HEIGHT = 150, INFO_TOP = LIST_HEIGHT + 2 * MARGIN;
    const int width = page->GetSize().x - 2 * MARGIN;
    pluginList = CreateListBox(MARGIN, MARGIN, width, LIST_HEIGHT, page);
    pluginList->SetLayout(1, 1, 1, 0);
    Listen(EVENT_WIDGETSELECT, pluginList);

    const auto info = CreateTabber(MARGIN, INFO_TOP, width, page->GetSize().y - INFO_TOP - MARGIN, page);
    info->SetLayout(1, 1, 1, 1);
    for (const char* name : {"Description", "Properties", "Functions"}) info->AddItem(name, info->CountItems() == 0);
    const iVec2 inner = info->ClientSize() - iVec2(2 * MARGIN, 2 * MARGIN);
    description = CreateTextArea(MARGIN, MARGIN, inner.x, inner.y, info, TEXTAREA_WORDWRAP);
    propertiesTree = CreateTreeView(MARGIN, MARGIN, inner.x, inner.y, info);
    CreateListBox(MARGIN, MARGIN, inner.x, inner.y, info);
    for (const auto& view : info->GetKids()) {
        view->SetLayout(1, 1, 1, 1);
        view->SetHidden(view != description);
    }
    FollowTabs(info);
    Listen(EVENT_WIDGETACTION, propertiesTree);
}

void OptionsWindow::Show() {
    if (!reloadBox) return;
    if (window->GetHidden()) {
        ReadSettings();
        RefreshPlugins();
    }
    Dialog::Show();
}

bool OptionsWindow::ProcessEvent(const Event& event) {
    if (event.source == okButton || event.source == applyButton) ApplySettings();
    if (event.source == okButton) Hide();
    if (event.source == pluginList) ShowPlugin(event.data);
    if (const auto node = Cast<TreeViewNode>(event.extra); node && event.source == propertiesTree) node->Toggle();
    return Dialog::ProcessEvent(event);
}

void OptionsWindow::ReadSettings() {
    reloadBox->SetState(ValueOr(Member(program->settings, "hotReloadAssets"), true));
    splashBox->SetState(ValueOr(Member(program->settings, "splashScreen"), true));
    sandboxBox->SetState(program->IsSandboxed());
}

void OptionsWindow::ApplySettings() {
    program->settings["hotReloadAssets"] = reloadBox->GetState() == STATE_ON;
    program->settings["splashScreen"] = splashBox->GetState() == STATE_ON;
    program->SetSandboxed(sandboxBox->GetState() == STATE_ON);
    if (!program->SaveSettings()) Notify("Failed to save settings.", program->title, true);
    ReadSettings(); // the user may have kept the sandbox on after all
}

void OptionsWindow::RefreshPlugins() {
    pluginList->ClearItems();
    for (const auto& plugin : program->plugins) pluginList->AddItem(JsonToWString(Member(plugin->GetInfo(), "title")));
    if (pluginList->CountItems() == 0) return;
    pluginList->SelectItem(0);
    EmitEvent(EVENT_WIDGETSELECT, pluginList, 0);
}

void OptionsWindow::ShowPlugin(int index) {
    if (index < 0 || index >= int(program->plugins.size())) return;
    const Plugin& plugin = *program->plugins[index];
    description->SetText(plugin.GetDescription());
    propertiesTree->GetRoot()->ClearNodes();
    AddJsonToTree(*propertiesTree->GetRoot(), plugin.GetInfo());
}

} // namespace BrelkEngine::Editor
