#include "Editor/Panels/Toolbar.h"

#include "Classes/GUI/Widgets/Button.h"
#include "Classes/GUI/Widgets/ButtonStrip.h"
#include "Editor/Panels/EditMode.h"
#include "Editor/Panels/ObjectTemplate.h"
#include "Editor/Panels/PanelStyle.h"
#include "Editor/Panels/ViewPanel.h"
#include "Editor/Program.h"

namespace BrelkEngine::Editor {
namespace {

constexpr int MARGIN = 4, GROUP_GAP = 8, PANEL_TOGGLE_COUNT = 3;
constexpr float STRIP_ICON_SCALE = 0.75f, BUTTON_ICON_SCALE = 0.6f;

enum FileButton { BUTTON_NEW, BUTTON_OPEN, BUTTON_SAVE };

/// Does what choosing the main menu's entry does. False when the menu has no such entry.
bool ChooseFromMenu(const WString& command) {
    const auto item = program->menu->FindChild(command);
    if (item && !item->GetDisabled()) {
        EmitEvent(EVENT_WIDGETACTION, item);
        EmitEvent(EVENT_WIDGETACTION, program->menu, 0, 0, 0, 0, 0, item);
    }
    return item != nullptr;
}

void PressFileButton(int index) {
    if (index == BUTTON_NEW) ChooseFromMenu("Scene");
    if (index == BUTTON_OPEN && !ChooseFromMenu("Open Scene...")) ChooseFromMenu("Open File");
    if (index == BUTTON_SAVE) ChooseFromMenu("Save");
}

void TogglePanel(int index) {
    if (index == Toolbar::TOGGLE_OBJECT_BAR) program->ProcessMenuCommand("Object Bar");
    if (index == Toolbar::TOGGLE_CONSOLE) program->ProcessMenuCommand("Console");
    if (index == Toolbar::TOGGLE_SIDE_PANEL) program->ProcessMenuCommand("Side Panel");
}

int RightEdge(const Widget& widget) {
    return widget.GetPosition().x + widget.GetSize().x;
}

} // namespace

bool Toolbar::Initialize(int x, int y, int width, int height, const std::shared_ptr<Widget>& parent) {
    panel = CreatePanel(x, y, width, height, parent);
    if (!panel) return false;
    panel->AdaptColors(ClearBackground);
    panel->SetLayout(1, 1, 1, 0);

    fileStrip = CreateStrip(0, {{"", "icons8-new-file"}, {"Open Scene...", "opened-folder"}, {"", "icons8-save"}});
    undoStrip = CreateStrip(RightEdge(*fileStrip) + GROUP_GAP, {{"Undo", "icons8-undo"}, {"Redo", "icons8-redo"}});
    const int togglesLeft = width - PANEL_TOGGLE_COUNT * STRIP_BUTTON_WIDTH;
    panelsStrip = CreateStrip(togglesLeft, {{"Left Panel", "icons8-show-left-side-panel"},
                                            {"Bottom Panel", "icons8-show-bottom-panel"},
                                            {"Side Panel", "icons8-show-right-side-panel"}});
    panelsStrip->SetLayout(0, 1, 1, 1);
    panelsStrip->SetItemState(TOGGLE_OBJECT_BAR, true);
    panelsStrip->SetItemState(TOGGLE_CONSOLE, true);

    const int propertiesLeft = RightEdge(*undoStrip) + GROUP_GAP;
    propertyArea = CreatePanel(propertiesLeft, 0, togglesLeft - GROUP_GAP - propertiesLeft, height, panel);
    propertyArea->AdaptColors(ClearBackground);
    propertyArea->SetLayout(1, 1, 1, 1);

    Listen(EVENT_WIDGETACTION, fileStrip);
    Listen(EVENT_WIDGETACTION, panelsStrip);
    return true;
}

std::shared_ptr<ButtonStrip> Toolbar::CreateStrip(int x, std::initializer_list<StripItem> stripItems) {
    const int width = int(stripItems.size()) * STRIP_BUTTON_WIDTH;
    const auto strip = CreateButtonStrip(x, MARGIN, width, panel->GetSize().y - 2 * MARGIN, panel);
    strip->SetLayout(1, 0, 1, 1);
    MuteText(*strip);
    strip->SetFontScale(STRIP_ICON_SCALE);
    for (const StripItem& item : stripItems) strip->SetItemIcon(strip->AddItem(item.text), program->GetIcon(item.icon));
    return strip;
}

bool Toolbar::ProcessEvent(const Event& event) {
    if (event.id != EVENT_WIDGETACTION) return true;
    if (event.source == fileStrip) PressFileButton(event.data);
    if (event.source == panelsStrip) TogglePanel(event.data);
    return true;
}

std::shared_ptr<Button> Toolbar::AddButton(const WString& group, const WString& iconName) {
    const auto picture = program->GetIcon(iconName);
    if (!picture) return nullptr;

    const int side = undoStrip->GetSize().y;
    auto found = std::ranges::find_if(groups, [&](const auto& entry) { return entry.first == group; });
    if (found == groups.end()) found = groups.emplace(found, group, CreatePanel(0, 0, 0, side, panel));

    const auto& holder = found->second;
    const auto button = CreateButton("", int(holder->GetKids().size()) * side, 0, side, side, holder);
    MuteText(*button);
    button->SetIcon(picture, PIXMAP_CENTER, BUTTON_ICON_SCALE);
    ArrangeGroups();
    return button;
}

void Toolbar::ArrangeGroups() {
    const int side = undoStrip->GetSize().y;
    int right = RightEdge(*undoStrip);
    for (const auto& [name, holder] : groups) {
        holder->SetShape(right + GROUP_GAP, undoStrip->GetPosition().y, int(holder->GetKids().size()) * side, side);
        right = RightEdge(*holder);
    }
}

void Toolbar::CenterToolStrip() {
    if (program->editMode < 0 || !program->viewpanel) return;
    const auto& strip = program->editModes[program->editMode]->toolStrip;
    if (!strip) return;

    const auto leftEdge = [&](const Widget& widget) { return widget.GetPosition(true).x - panel->GetPosition(true).x; };
    const int start = (groups.empty() ? RightEdge(*undoStrip) : RightEdge(*groups.back().second)) + GROUP_GAP;
    const auto properties = program->activeTool ? program->activeTool->propertyBar : nullptr;
    const int end = leftEdge(properties && !properties->GetHidden() ? *properties : *panelsStrip) - GROUP_GAP;

    const int fullWidth = strip->CountItems() * panelsStrip->GetSize().x / PANEL_TOGGLE_COUNT;
    const int width = std::clamp(end - start, fullWidth / 2, fullWidth);
    const ViewPanel& views = *program->viewpanel;
    const int centered = Round(float(leftEdge(views)) + float(views.GetSize().x - width) / 2);
    const int x = std::max(std::min(centered, end - width), start);
    strip->SetShape(x, strip->GetPosition().y, width, strip->GetSize().y);
}

} // namespace BrelkEngine::Editor
