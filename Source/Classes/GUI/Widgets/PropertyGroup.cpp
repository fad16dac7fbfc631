#include "Classes/GUI/Widgets/PropertyGroup.h"

#include "Classes/Core/Event.h"
#include "Classes/GUI/Interface.h"
#include "Classes/GUI/Widgets/Button.h"
#include "Classes/GUI/Widgets/ColorEdit.h"
#include "Classes/GUI/Widgets/ComboBox.h"
#include "Classes/GUI/Widgets/LinkLabel.h"
#include "Classes/GUI/Widgets/Panel.h"
#include "Classes/GUI/Widgets/PathEdit.h"
#include "Classes/GUI/Widgets/PropertyGrid.h"
#include "Classes/GUI/Widgets/TextField.h"
#include "Classes/GUI/Widgets/VectorEdit.h"

namespace BrelkEngine {
namespace {

constexpr float HEADER_HEIGHT = 28;
constexpr float HEADER_ICON_WIDTH = 20;
constexpr float TITLE_GAP = 4;
constexpr float TITLE_WIDTH = 200;
constexpr float ARROW_SCALE = 0.5f;

constexpr float ROW_PITCH = 28;
constexpr float ROW_GAP = 2;
constexpr float LABEL_X = 12;
constexpr float LABEL_WIDTH = 100;
constexpr float RIGHT_MARGIN = 6;
constexpr float NUMBER_WIDTH = 60;
constexpr float CHECK_BOX_Y = 4;

enum RowKid { LABEL, EDITOR };

std::shared_ptr<Widget> CreateClearPanel(int x, int y, int width, int height, std::shared_ptr<Widget> parent) {
    auto panel = CreatePanel(x, y, width, height, std::move(parent));
    panel->AdaptColors(ClearBackground);
    return panel;
}

void RaiseHeader(ColorScheme& colors) {
    colors[COLOR_BACKGROUND] = colors[COLOR_RAISED];
    colors[COLOR_SELECTION] = colors[COLOR_BORDER];
}

} // namespace

int PropertyGroup::Scaled(float pixels) const {
    const auto owner = grid.lock();
    return owner ? owner->Scaled(pixels) : Round(pixels);
}

void PropertyGroup::Build(const std::shared_ptr<Widget>& parent, int top, const std::shared_ptr<Icon>& icon) {
    const int width = parent->GetSize().x, height = Scaled(HEADER_HEIGHT), slot = Scaled(HEADER_ICON_WIDTH);
    header = CreateButton("", 0, top, width, height, parent);
    header->SetCornerRadius(0);
    header->AdaptColors(RaiseHeader);
    header->SetLayout(1, 1, 1, 0);
    ListenEvent(EVENT_WIDGETACTION, header, Self(), [this](const Event&) {
        Toggle();
        return true;
    });

    const int titleX = (icon ? 2 : 1) * slot + Scaled(TITLE_GAP);
    CreateLabel(name, titleX, 0, Scaled(TITLE_WIDTH), height, header, LABEL_MIDDLE)->SetFontBold(true);
    arrow = CreateClearPanel(0, 0, slot, height, header);
    arrow->SetIcon(GetDefaultIcons().nodeExpandedIcon, PIXMAP_CENTER, ARROW_SCALE);
    if (icon) CreateClearPanel(slot, 0, slot, height, header)->SetIcon(icon);
    for (const auto& decoration : header->GetKids()) decoration->SetInteractive(false);

    body = CreateClearPanel(0, top + height, width, Scaled(ROW_GAP), parent);
    body->SetLayout(1, 1, 1, 0);
}

std::shared_ptr<Widget> PropertyGroup::AddProperty(const WString& label, int kind, int flags) {
    const iVec2 extent = body->GetSize();
    const int gap = Scaled(ROW_GAP), pitch = Scaled(ROW_PITCH);
    const auto row = CreateClearPanel(0, extent.y, extent.x - gap, pitch - gap, body);
    row->SetLayout(1, 1, 1, 0);
    body->SetShape(body->GetPosition(), extent + iVec2(0, pitch));

    CreateLabel(label, Scaled(LABEL_X), 0, Scaled(LABEL_WIDTH), row->GetSize().y - 1, row, LABEL_MIDDLE);
    const auto editor = CreateEditor(row, kind, flags);
    editor->SetLayout(1, kind == PROPERTY_NUMBER ? 0 : 1, 1, 0);
    if (const auto owner = grid.lock()) owner->Watch(editor, name + ":" + label);
    return editor;
}

std::shared_ptr<Widget> PropertyGroup::CreateEditor(const std::shared_ptr<Widget>& row, int kind, int flags) const {
    const int x = Scaled(LABEL_X + LABEL_WIDTH);
    const int width = row->GetSize().x - Scaled(RIGHT_MARGIN) - x, height = row->GetSize().y - 1;
    switch (kind) {
    case PROPERTY_NUMBER: return CreateSpinner(x, 0, Scaled(NUMBER_WIDTH), height, row, SPINNER_FLOAT);
    case PROPERTY_VEC2: return CreateVectorEdit(x, 0, width, height, row, VECTOREDIT_VEC2);
    case PROPERTY_VEC3: return CreateVectorEdit(x, 0, width, height, row, VECTOREDIT_VEC3);
    case PROPERTY_VEC4: return CreateVectorEdit(x, 0, width, height, row, VECTOREDIT_VEC4);
    case PROPERTY_COLOR: return CreateColorEdit(x, 0, width, height, row, flags);
    case PROPERTY_BOOLEAN: return CreateButton("False", x, Scaled(CHECK_BOX_Y), width, height, row, BUTTON_CHECKBOX);
    case PROPERTY_CHOICE: return CreateComboBox(x, 0, width, height, row, flags);
    case PROPERTY_PATH: return CreatePathEdit(x, 0, width, height, row, flags | PATHEDIT_PATH);
    case PROPERTY_FILE: return CreatePathEdit(x, 0, width, height, row, flags);
    case PROPERTY_LABEL: return CreateLabel("", x, 0, width, height, row, LABEL_MIDDLE);
    case PROPERTY_LINK: return CreateLinkLabel("", x, 0, width, height, row, LABEL_MIDDLE);
    default: return CreateTextField(x, 0, width, height, row);
    }
}

std::shared_ptr<Widget> PropertyGroup::FindProperty(const WString& label) const {
    for (const auto& row : body->GetKids())
        if (const auto& parts = row->GetKids(); parts.size() > EDITOR && parts[LABEL]->GetText() == label)
            return parts[EDITOR];
    return nullptr;
}

void PropertyGroup::Clear() {
    for (const auto& row : std::vector(body->GetKids())) row->SetParent(nullptr);
    body->SetShape(body->GetPosition(), iVec2(body->GetSize().x, Scaled(ROW_GAP)));
}

bool PropertyGroup::SetPropertyColor(const WString& label, const Vec4& color) {
    const auto editor = FindProperty(label);
    if (Cast<ColorEdit>(editor)) editor->SetColor(color);
    return editor != nullptr;
}

Vec4 PropertyGroup::GetPropertyColor(const WString& label) const {
    const auto editor = FindProperty(label);
    return editor ? editor->GetColor() : Vec4(0);
}

void PropertyGroup::SetHidden(bool hide) {
    if (std::exchange(hidden, hide) == hide) return;
    if (const auto owner = grid.lock()) owner->ArrangeGroups();
}

void PropertyGroup::SetExpanded(bool expand) {
    if (std::exchange(expanded, expand) == expand) return;
    const DefaultIcons& icons = GetDefaultIcons();
    arrow->SetIcon(expand ? icons.nodeExpandedIcon : icons.nodeCollapsedIcon, PIXMAP_CENTER, ARROW_SCALE);
    if (const auto owner = grid.lock()) owner->ArrangeGroups();
}

} // namespace BrelkEngine
