#include "Editor/Panels/ObjectTemplate.h"

#include "Classes/GUI/Interface.h"
#include "Classes/GUI/Widgets/ComboBox.h"
#include "Classes/GUI/Widgets/Label.h"
#include "Classes/GUI/Widgets/Menu.h"
#include "Classes/GUI/Widgets/Spinner.h"
#include "Editor/JsonDocument.h"
#include "Editor/Panels/Toolbar.h"
#include "Editor/Program.h"

#include <limits>

namespace BrelkEngine::Editor {
namespace {

constexpr int GAP = 4, CONTROL_WIDTH = 60;
constexpr float BAR_ICON_SCALE = 0.5f;

void StyleAsCaption(Widget& widget) {
    widget.SetLayout(1, 0, 1, 1);
    MuteText(widget);
    widget.SetFontScale(Program::captionFontScale);
}

std::shared_ptr<Widget> CreateCaption(const WString& text, int x, const std::shared_ptr<Widget>& bar) {
    const int width = bar->GetInterface()->GetTextWidth(bar->GetFont(), Program::captionFontScale, text) + GAP;
    const auto label = CreateLabel(text, x, 0, width, bar->GetSize().y, bar, LABEL_MIDDLE);
    StyleAsCaption(*label);
    return label;
}

/// Null for an unknown type.
std::shared_ptr<Widget> CreateControl(const Json& property, int x, const std::shared_ptr<Widget>& bar) {
    const Json& type = Member(property, "type");
    const int height = bar->GetSize().y - 2 * GAP;
    if (type == "INTEGER") return CreateSpinner(x, GAP, CONTROL_WIDTH, height, bar);
    if (type == "NUMBER") return CreateSpinner(x, GAP, CONTROL_WIDTH, height, bar, SPINNER_FLOAT);
    if (type != "CHOICE") return nullptr;

    const auto list = CreateComboBox(x, GAP, CONTROL_WIDTH, height, bar);
    for (const Json& option : ArrayMember(property, "options"))
        list->AddItem(JsonToWString(option), list->CountItems() == 0);
    return list;
}

void ApplyRangeAndValue(Json& property, Widget& control) {
    if (ArrayMember(property, "range").size() >= 2) {
        Json& range = property["range"];
        if (!range[0].is_number()) range[0] = std::numeric_limits<double>::lowest();
        if (!range[1].is_number()) range[1] = std::numeric_limits<double>::max();

        // A whole-number spinner counts in ints.
        const bool whole = Member(property, "type") == "INTEGER";
        const auto bound = [&](const Json& end) {
            return whole ? SaturateCast<int>(end.get<double>()) : end.get<double>();
        };
        control.SetRange(bound(range[0]), bound(range[1]));
    }
    if (const Json& value = Member(property, "value"); value.is_number()) control.SetValue(value.get<double>());
}

} // namespace

ObjectTemplate::ObjectTemplate(const Json& description)
    : name(JsonToWString(Member(description, "name"))),
      icon(program->GetIcon(JsonToWString(Member(description, "icon")))),
      properties(ArrayMember(description, "properties")) {}

std::shared_ptr<Widget> ObjectTemplate::CreatePropertyBar(const std::shared_ptr<Widget>& parent) {
    const iVec2 area = parent->ClientSize();
    propertyBar = CreatePanel(0, 0, area.x, area.y, parent);
    propertyBar->SetHidden(true);

    int x = 0;
    for (auto property = properties.rbegin(); property != properties.rend(); ++property) {
        if (!property->is_object()) continue;
        x += CreateCaption(JsonToWString(Member(*property, "name")) + ":", x, propertyBar)->GetSize().x + GAP;
        if (const auto control = CreateControl(*property, x, propertyBar)) {
            ApplyRangeAndValue(*property, *control);
            StyleAsCaption(*control);
            x += control->GetSize().x;
        }
        x += GAP;
    }
    if (icon) {
        const int side = area.y - 2 * GAP;
        CreatePanel(x, GAP, side, side, propertyBar)->SetIcon(icon, PIXMAP_CENTER, BAR_ICON_SCALE);
        x += side + GAP;
    }

    propertyBar->SetShape(area.x - x, 0, x, area.y);
    propertyBar->SetLayout(0, 1, 1, 1);
    return propertyBar;
}

void ObjectTemplate::SetActive(bool active) {
    if (menuItem) menuItem->SetState(active);
    if (button) button->SetState(active);
    if (propertyBar) propertyBar->SetHidden(!active);
}

bool LoadObjectTemplates() {
    const Json& descriptions = Member(program->config, "objectTemplates");
    if (!descriptions.is_array()) return false;

    const auto createMenu = program->menu->FindChild("Create", false);
    auto& groups = program->objectTemplateGroups;
    for (const Json& description : descriptions) {
        const WString groupName = JsonToWString(Member(description, "name"));
        const auto submenu = CreateMenu(groupName, createMenu);
        const int group = program->AddObjectTemplateGroup(groupName);

        for (const Json& object : ArrayMember(description, "objects")) {
            const auto entry = std::make_shared<ObjectTemplate>(object);
            entry->menuItem = CreateMenu(entry->name, submenu);
            if (program->toolbar) entry->CreatePropertyBar(program->toolbar->propertyArea);
            groups[group].templates.push_back(entry);
            if (groups.size() == 1 && groups[0].templates.size() == 1) program->SetActiveTool(entry);
        }
    }
    return true;
}

} // namespace BrelkEngine::Editor
