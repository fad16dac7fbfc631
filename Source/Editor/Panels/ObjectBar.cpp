#include "Editor/Panels/ObjectBar.h"

#include "Classes/GUI/Interface.h"
#include "Classes/GUI/Widgets/Button.h"
#include "Classes/GUI/Widgets/ComboBox.h"
#include "Classes/GUI/Widgets/Label.h"
#include "Editor/Panels/EditMode.h"
#include "Editor/Panels/ObjectTemplate.h"
#include "Editor/Program.h"

#include <ranges>

namespace BrelkEngine::Editor {
namespace {

constexpr float MARGIN = 4, BUTTON_GAP = 2, GROUP_GAP = 8, BUTTON_ICON_SCALE = 0.75f;

std::shared_ptr<ObjectTemplate> FindTemplate(const std::shared_ptr<Widget>& button) {
    for (const auto& entry : program->GetObjectTemplates())
        if (entry->button == button) return entry;
    return nullptr;
}

void CreatePickerList(const char* caption, int top, std::initializer_list<const char*> names,
                      const std::shared_ptr<Widget>& parent) {
    constexpr int INSET = 8, CAPTION_WIDTH = 200, ROW_HEIGHT = 30, LIST_OFFSET = 24;
    CreateLabel(caption, INSET, top, CAPTION_WIDTH, ROW_HEIGHT, parent);
    const auto list = CreateComboBox(INSET, top + LIST_OFFSET, parent->GetSize().x - 2 * INSET, ROW_HEIGHT, parent);
    list->SetLayout(1, 1, 1, 0);
    for (const char* name : names) list->AddItem(name, list->CountItems() == 0);
}

} // namespace

bool ObjectBar::Initialize(int x, int y, int width, int height, const std::shared_ptr<Widget>& parent) {
    panel = CreatePanel(x, y, width, height, parent);
    if (!panel) return false;
    panel->AdaptColors(ClearBackground);
    panel->SetLayout(1, 0, 1, 1);

    const int modeGroup = AddGroup("Edit Mode");
    for (const auto& mode : program->editModes) {
        mode->button = AddButton(modeGroup, mode->GetIcon());
        mode->Listen(EVENT_WIDGETACTION, mode->button);
    }
    program->SetEditMode(0);

    for (const ObjectTemplateGroup& category : program->objectTemplateGroups) {
        for (const auto& entry : category.templates) {
            if (!entry->icon) continue;
            entry->button = AddButton(AddGroup(category.name), entry->icon);
            entry->button->SetState(entry == program->activeTool);
        }
    }
    UpdateLayout();
    return true;
}

int ObjectBar::AddGroup(const WString& name) {
    auto found = std::ranges::find(groups, name, &ObjectBarGroup::name);
    if (found == groups.end()) found = groups.insert(found, {name, {}});
    return int(found - groups.begin());
}

std::shared_ptr<Widget> ObjectBar::AddButton(int group, std::shared_ptr<Icon> picture) {
    auto& buttons = groups.at(group).buttons;
    const auto button = CreateButton("", 0, 0, 0, 0, panel, BUTTON_TOOLBAR);
    button->SetIcon(std::move(picture), PIXMAP_CENTER, BUTTON_ICON_SCALE);
    button->AdaptColors([](ColorScheme& colors) { colors[COLOR_BORDER] = Vec4(0); });
    Listen(EVENT_WIDGETACTION, button);
    return buttons.emplace_back(button);
}

void ObjectBar::UpdateLayout() {
    if (!panel) return;
    const float scale = panel->GetInterface()->GetScale();
    const int margin = Round(MARGIN * scale), side = panel->GetSize().x - 2 * margin;
    int y = 0;
    for (const ObjectBarGroup& group : groups) {
        const bool offered = &group == &groups.front() || program->editMode == 0;
        for (const auto& button : group.buttons) {
            button->SetShape(margin, y, side, side);
            button->SetHidden(!offered || y + side >= panel->GetSize().y);
            y += side + Round(BUTTON_GAP * scale);
        }
        if (!group.buttons.empty()) y += Round(GROUP_GAP * scale);
    }
}

bool ObjectBar::ProcessEvent(const Event& event) {
    const auto button = Cast<Widget>(event.source);
    if (event.id != EVENT_WIDGETACTION || !button || button->GetParent() != panel) return true;

    if (const auto entry = FindTemplate(button))
        program->SetActiveTool(entry);
    else
        PressOnly(button);

    // The mode of a mode button hears of the click after this, and takes over.
    program->SetEditMode(0);
    return true;
}

/// The modes and templates look after their own buttons.
void ObjectBar::PressOnly(const std::shared_ptr<Widget>& button) {
    for (const ObjectBarGroup& group : groups | std::views::drop(1))
        for (const auto& other : group.buttons)
            if (!FindTemplate(other)) other->SetState(false);
    button->SetState(true);
}

bool BuildObjectPicker(const std::shared_ptr<Widget>& parent) {
    constexpr int CATEGORY_TOP = 12, OBJECT_TOP = 80;
    if (!parent) return false;
    const auto picker = CreatePanel(0, 0, parent->ClientSize().x, parent->ClientSize().y, parent);
    picker->SetLayout(1, 1, 1, 1);
    CreatePickerList("Category:", CATEGORY_TOP, {"Primitives", "Compound", "Lights", "Effects", "Miscellaneous"},
                     picker);
    CreatePickerList("Object:", OBJECT_TOP, {"Box", "Wedge", "Cylinder", "Cone", "Sphere"}, picker);
    return true;
}

} // namespace BrelkEngine::Editor
