#include "Classes/GUI/Widgets/PropertyGrid.h"

#include "Classes/Core/Event.h"
#include "Classes/GUI/Interface.h"
#include "Classes/GUI/Widgets/Button.h"
#include "Classes/GUI/Widgets/ColorEdit.h"
#include "Classes/GUI/Widgets/Panel.h"
#include "Classes/GUI/Widgets/ScrollContainer.h"
#include "Classes/GUI/Widgets/Slider.h"
#include "Classes/GUI/Widgets/VectorEdit.h"

#include <algorithm>

namespace BrelkEngine {
namespace {

constexpr float SCROLL_STEP = 28;

void CaptionCheckBox(const std::shared_ptr<Widget>& editor) {
    if (Cast<Button>(editor) && editor->GetStyle() & BUTTON_CHECKBOX)
        editor->SetText(editor->GetState() == STATE_ON ? "True" : "False");
}

/// Writes the first `count` components, as far as the editor has them. A colour takes three or four.
void SetComponents(const std::shared_ptr<Widget>& editor, const Vec4& components, int count) {
    if (Cast<ColorEdit>(editor) && count > 2) editor->SetColor(components);
    if (const auto vectorEdit = Cast<VectorEdit>(editor)) {
        const auto& spinners = vectorEdit->GetSpinners();
        for (int i = 0; i < std::min(count, int(spinners.size())); ++i) spinners[i]->SetValue(components[i]);
    }
}

} // namespace

void PropertyGrid::CreateKids() {
    contentPanel = CreatePanel(0, 0, size.x, size.y, Self<Widget>());
    contentPanel->SetLayout(1, 1, 1, 1);
    scrollbar = CreateSlider(0, 0, 0, 0, Self<Widget>(), SLIDER_SCROLLBAR | SLIDER_VERTICAL);
    scrollbar->Hide();
    Listen(EVENT_WIDGETACTION, scrollbar, [this](const Event&) {
        ClosePopupIn(*this);
        ArrangeGroups();
        return true;
    });
    Listen(EVENT_MOUSEWHEEL, nullptr, [this](const Event& event) {
        if (IsWheelFor(*this, event)) MouseWheel(event.data, 0, 0);
        return true;
    });
}

void PropertyGrid::EnsureVisible(int y, int height) {
    const int shift = y < 0 ? y : std::max(y + height - ClientSize().y, 0);
    if (shift == 0) return;
    scrollbar->SetValue(scrollbar->GetValue() + shift);
    ArrangeGroups();
}

void PropertyGrid::MouseWheel(int delta, int, int) {
    if (!scrollbar->GetHidden()) scrollbar->Scroll(delta);
}

std::shared_ptr<PropertyGroup> PropertyGrid::AddGroup(const WString& name, std::shared_ptr<Icon> groupIcon) {
    if (!contentPanel) return nullptr;
    if (auto existing = FindGroup(name)) return existing;
    int top = 0;
    for (const auto& group : groups) top = std::max(top, group->body->GetPosition().y + group->body->GetSize().y);

    auto group = std::make_shared<PropertyGroup>();
    group->name = name;
    group->grid = Self<PropertyGrid>();
    group->Build(contentPanel, top, groupIcon);
    groups.push_back(group);
    return group;
}

std::shared_ptr<PropertyGroup> PropertyGrid::FindGroup(const WString& name) const {
    const auto found = std::ranges::find_if(groups, [&](const auto& group) { return group->name == name; });
    return found == groups.end() ? nullptr : *found;
}

int PropertyGrid::MeasureGroups() const {
    int height = 0;
    for (const auto& group : groups)
        if (!group->hidden) height += group->header->GetSize().y + (group->expanded ? group->body->GetSize().y : -1);
    return height;
}

void PropertyGrid::ArrangeGroups() {
    if (!scrollbar) return;
    const iVec2 view = ClientSize();
    const int height = MeasureGroups(), thickness = Scaled(defaultRowHeight);
    const bool scrolls = height > view.y;
    scrollbar->SetHidden(!scrolls);
    scrollbar->SetShape(view.x - thickness, 0, thickness, view.y);
    scrollbar->SetRange(view.y, height, Scaled(SCROLL_STEP));
    scrollbar->SetValue(scrolls ? scrollbar->GetValue() : 0);

    const int overhang = style & PROPERTYGRID_FLAT ? 1 : 0, width = scrolls ? view.x - thickness : view.x;
    int y = -overhang - Round(scrollbar->GetValue());
    for (const auto& group : groups) {
        Widget &header = *group->header, &body = *group->body;
        header.SetHidden(group->hidden);
        body.SetHidden(group->hidden || !group->expanded);
        if (group->hidden) continue;

        header.SetShape(-overhang, y, width + 2 * overhang, header.GetSize().y);
        y += header.GetSize().y;
        body.SetShape(0, y, width, body.GetSize().y);

        // Headers that meet share a border line.
        y += group->expanded ? body.GetSize().y : -1;
    }
}

void PropertyGrid::Watch(const std::shared_ptr<Widget>& editor, const WString& path) {
    for (const int id : {EVENT_WIDGETACTION, EVENT_WIDGETSELECT})
        Listen(id, editor, [this, path](const Event& event) {
            CaptionCheckBox(Cast<Widget>(event.source));
            EmitEvent(EVENT_WIDGETACTION, Self(), event.data, event.position.x, event.position.y, event.size.x,
                      event.size.y, event.source, path);
            return true;
        });
}

std::shared_ptr<Widget> PropertyGrid::FindProperty(const WString& group, const WString& name) const {
    const auto found = FindGroup(group);
    return found ? found->FindProperty(name) : nullptr;
}

void PropertyGrid::SetPropertyState(const WString& group, const WString& name, WidgetState newState) {
    if (const auto editor = FindProperty(group, name)) {
        editor->SetState(newState);
        CaptionCheckBox(editor);
    }
}

void PropertyGrid::SetPropertyState(const WString& group, const WString& name, bool on) {
    SetPropertyState(group, name, on ? STATE_ON : STATE_OFF);
}

void PropertyGrid::SetPropertyValue(const WString& group, const WString& name, double number) {
    if (const auto editor = FindProperty(group, name)) editor->SetValue(number);
}

void PropertyGrid::SetPropertyValue(const WString& group, const WString& name, const Vec2& vector) {
    SetComponents(FindProperty(group, name), Vec4(vector.x, vector.y, 0, 1), 2);
}

void PropertyGrid::SetPropertyValue(const WString& group, const WString& name, const Vec3& vectorOrColor) {
    SetComponents(FindProperty(group, name), Vec4(vectorOrColor, 1), 3);
}

void PropertyGrid::SetPropertyValue(const WString& group, const WString& name, const Vec4& vectorOrColor) {
    SetComponents(FindProperty(group, name), vectorOrColor, 4);
}

void PropertyGrid::SetPropertyText(const WString& group, const WString& name, const WString& newText) {
    if (const auto editor = FindProperty(group, name)) editor->SetText(newText);
}

void PropertyGrid::SelectPropertyItem(const WString& group, const WString& name, int index) {
    const auto editor = FindProperty(group, name);
    if (editor && index >= -1 && index < editor->CountItems()) editor->SelectItem(index);
}

std::shared_ptr<PropertyGrid> CreatePropertyGrid(int x, int y, int width, int height, std::shared_ptr<Widget> parent,
                                                 int style) {
    return CreateWidget<PropertyGrid>("", x, y, width, height, std::move(parent), style);
}

} // namespace BrelkEngine
