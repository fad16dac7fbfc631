#include "Editor/Panels/EditMode.h"

#include "Classes/GUI/Widgets/ButtonStrip.h"
#include "Editor/JsonDocument.h"
#include "Editor/Panels/EditTool.h"
#include "Editor/Panels/PanelStyle.h"
#include "Editor/Panels/Toolbar.h"
#include "Editor/Program.h"

namespace BrelkEngine::Editor {
namespace {

constexpr int STRIP_MARGIN = 3;
constexpr float STRIP_ICON_SCALE = 0.8f;

void CheckToolsEntry(const EditTool& tool, bool checked) {
    const auto toolsMenu = program->menu->FindChild("Tools");
    if (const auto entry = toolsMenu ? toolsMenu->FindChild(tool.name, false) : nullptr) entry->SetState(checked);
}

} // namespace

EditMode::EditMode(const Json& description, int index)
    : name(JsonToWString(Member(description, "name"))), index(index) {
    ownIcon = program->GetIcon(JsonToWString(Member(description, "icon")));
    for (const Json& tool : ArrayMember(description, "tools"))
        if (Member(tool, "toolbarButton") == true)
            tools.push_back(std::make_shared<EditTool>(JsonToWString(Member(tool, "name")),
                                                       program->GetIcon(JsonToWString(Member(tool, "icon")))));
}

void EditMode::CreateToolStrip(const std::shared_ptr<Widget>& toolbarPanel) {
    if (tools.size() < 2) return;
    toolStrip = CreateButtonStrip(toolbarPanel->GetSize().x / 2, STRIP_MARGIN, STRIP_BUTTON_WIDTH * int(tools.size()),
                                  toolbarPanel->ClientSize().y - 2 * STRIP_MARGIN, toolbarPanel);
    MuteText(*toolStrip);
    toolStrip->SetFontScale(STRIP_ICON_SCALE);
    for (const auto& tool : tools) toolStrip->SetItemIcon(toolStrip->AddItem(tool->name), tool->GetIcon());
    toolStrip->SetHidden(true);
    toolStrip->SelectItem(currentTool);
    Listen(EVENT_WIDGETACTION, toolStrip);
}

void EditMode::SetCurrent(bool current) {
    if (button) button->SetState(current);
    if (toolStrip) toolStrip->SetHidden(!current);
}

bool EditMode::ProcessEvent(const Event& event) {
    if (event.id != EVENT_WIDGETACTION || !event.source) return true;
    if (event.source == button) program->SetEditMode(index);
    if (event.source == toolStrip) SelectTool(event.data);
    return true;
}

void EditMode::SelectTool(int tool) {
    if (tool < 0 || tool >= std::ssize(tools) || tool == currentTool) return;
    CheckToolsEntry(*tools[currentTool], false);
    currentTool = tool;
    toolStrip->SelectItem(tool);
    CheckToolsEntry(*tools[tool], true);
}

bool LoadToolTemplates() {
    const Json& descriptions = Member(program->config, "toolTemplates");
    if (!descriptions.is_array()) return false;

    for (const Json& description : descriptions) {
        const auto mode = std::make_shared<EditMode>(description, int(program->editModes.size()));
        program->editModes.push_back(mode);
        if (program->toolbar) mode->CreateToolStrip(program->toolbar->panel);
    }
    if (program->toolbar) program->toolbar->UpdateLayout();
    return true;
}

} // namespace BrelkEngine::Editor
