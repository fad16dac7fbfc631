#include "Classes/GUI/Interface.h"

#include "Classes/Core/Event.h"
#include "Classes/GUI/Rectangles.h"
#include "Classes/GUI/Widgets/ScrollContainer.h"
#include "Classes/GUI/Window.h"

#include <algorithm>

namespace BrelkEngine {
namespace {

/// Calls a pointer handler of a widget, if there is one, with a window position in the widget's own coordinates.
template <typename Handler, typename... Leading>
void Deliver(const std::shared_ptr<Widget>& widget, Handler handler, int x, int y, Leading... leading) {
    if (!widget) return;
    const iVec2 origin = widget->GetPosition(true);
    (*widget.*handler)(leading..., x - origin.x, y - origin.y);
}

/// Lists the fields below a widget that can be used, and the focus wherever it is, in their order.
void ListTabStops(const Widget& owner, const std::shared_ptr<Widget>& focus,
                  std::vector<std::shared_ptr<Widget>>& fields) {
    for (const auto& kid : owner.GetKids()) {
        const bool usable = !kid->GetHidden() && !kid->GetDisabled();
        if (kid == focus || (usable && kid->IsTabStop())) fields.push_back(kid);
        if (usable || kid->Contains(focus)) ListTabStops(*kid, focus, fields);
    }
}

/// Closes the lists and menus below a widget, except the pressed one, which sees to its own. Menus can be open without
/// the focus, so its loss does not tell them.
void ClosePopups(const Widget& owner, const std::shared_ptr<Widget>& pressed = nullptr) {
    for (const auto& kid : std::vector(owner.GetKids())) {
        if (kid != pressed) kid->ClosePopup();
        ClosePopups(*kid, pressed);
    }
}

} // namespace

void Interface::ProcessEvent(const Event& event) {
    ProcessEvent(event.id, event.source, event.data, event.position.x, event.position.y, event.size.x, event.size.y);
}

void Interface::ProcessEvent(int id, std::shared_ptr<Object> source, int data, int x, int y, int width, int height) {
    if (!Cast<Window>(source)) return;
    const auto self = Self();

    switch (id) {
    case EVENT_WINDOWPAINT: return Paint(x, y, width, height);
    case EVENT_WINDOWSIZE:
        if (source == GetWindow()) root->SetShape(iVec2(), GetSize());
        return;
    case EVENT_WINDOWDEACTIVATE: ClosePopups(*root); return SetFocus(nullptr);
    case EVENT_SIZEMOVEBEGIN: return ClosePopups(*root);
    case EVENT_MOUSEMOVE: return RouteMove(x, y);
    case EVENT_MOUSEDOWN: return RoutePress(data, x, y);
    case EVENT_MOUSEUP: return RouteRelease(data, x, y);
    case EVENT_DOUBLECLICK: return Deliver(GetEnabledWidgetAtPoint(x, y), &Widget::DoubleClick, x, y, data);
    case EVENT_TRIPLECLICK: return Deliver(GetEnabledWidgetAtPoint(x, y), &Widget::TripleClick, x, y, data);
    case EVENT_MOUSEWHEEL: return Deliver(GetEnabledWidgetAtPoint(x, y), &Widget::MouseWheel, x, y, data);
    case EVENT_MOUSELEAVE: return RouteLeave(x, y);
    case EVENT_KEYDOWN: return RouteKey(data);
    case EVENT_KEYREPEAT:
        if (const auto focus = GetFocus(); focus && data != KEY_TAB && !focus->GetDisabled()) focus->KeyDown(data);
        return;
    case EVENT_KEYUP:
        if (const auto focus = GetFocus()) focus->KeyUp(data);
        return;
    case EVENT_KEYCHAR: return RouteCharacter(data);
    }
}

void Interface::RouteMove(int x, int y) {
    mousePosition = iVec2(x, y);
    auto target = GetWidgetAtPoint(x, y);
    if (target && !MouseDown(MOUSE_LEFT)) SetCursor(target->GetDisabled() ? CURSOR_ARROW : target->GetCursor());
    if (target && target->GetDisabled()) target.reset();

    // The focus doubles as the capture, so that a drag goes on outside its widget.
    if (const auto focus = GetFocus(); focus != target) Deliver(focus, &Widget::MouseMove, x, y);

    const auto previous = std::exchange(hoveredWidget, target).lock();
    if (previous == target) return Deliver(target, &Widget::MouseMove, x, y);
    Deliver(previous, &Widget::MouseLeave, x, y);
    Deliver(target, &Widget::MouseEnter, x, y);
}

void Interface::RoutePress(int button, int x, int y) {
    auto target = GetWidgetAtPoint(x, y);
    ClosePopups(*root, target);
    if (!target || target->disabled) return;
    if (target != GetFocus()) {
        // What was being typed is taken over before the press does anything, and may move the widgets.
        SetFocus(nullptr);
        target = GetWidgetAtPoint(x, y);
    }
    if (!target || target->GetDisabled()) return;
    // The widget may have appeared under a resting pointer.
    if (target != GetHoveredWidget()) RouteMove(x, y);
    Deliver(target, &Widget::MouseDown, x, y, button);
    SetFocus(target);
}

void Interface::RouteRelease(int button, int x, int y) {
    Deliver(GetFocus(), &Widget::MouseUp, x, y, button);
    if (const auto hovered = GetHoveredWidget(); hovered && button == MOUSE_LEFT) SetCursor(hovered->GetCursor());
}

void Interface::RouteLeave(int screenX, int screenY) {
    const iVec2 point = TransformCoord(screenX, screenY, nullptr, GetWindow());
    if (const auto hovered = std::exchange(hoveredWidget, {}).lock()) hovered->MouseLeave(point.x, point.y);
}

void Interface::RouteKey(int key) {
    if (key == KEY_TAB) return FocusNextField();
    if (key == KEY_ENTER && RouteDialogKey(&Widget::HandleEnter, &Widget::PressOkButton)) return;
    if (key == KEY_ESCAPE && RouteDialogKey(&Widget::HandleEscape, &Widget::PressCancelButton)) return;
    const auto focus = GetFocus();
    if (!focus) return;
    // A disabled widget reports the key, but does not act on it.
    focus->GetDisabled() ? focus->Widget::KeyDown(key) : focus->KeyDown(key);
}

bool Interface::RouteDialogKey(bool (Widget::*handle)(), bool (Widget::*press)()) {
    if (const auto focus = GetFocus(); focus && !focus->GetDisabled() && (*focus.*handle)()) return true;
    if ((*root.*handle)()) return true; // for what is open without the focus
    return std::ranges::any_of(GetTopLevelWidgets(),
                               [&](const auto& widget) { return !widget->GetHidden() && (*widget.*press)(); });
}

void Interface::RouteCharacter(int character) {
    const auto focus = GetFocus();
    if (!focus) return;
    switch (character) {
    case CHARACTER_COPY: return focus->Copy();
    case CHARACTER_PASTE: return focus->Paste();
    case CHARACTER_CUT: return focus->Cut();
    case CHARACTER_UNDO: return focus->Undo();
    default: return focus->KeyChar(character);
    }
}

void Interface::FocusNextField() {
    const auto focus = GetFocus();
    if (!focus) return;

    // All fields of the form around it, or those beside it; for a part of a composite widget, those further out.
    std::vector<std::shared_ptr<Widget>> fields;
    const auto form = FindScrollContainer(*focus);
    for (auto owner = form ? form : focus->GetParent(); owner && fields.size() < 2; owner = owner->GetParent()) {
        fields.clear();
        ListTabStops(*owner, focus, fields);
    }
    if (fields.size() < 2) return;
    const auto position = std::ranges::find(fields, focus);
    const auto next = position + 1 == fields.end() ? fields.front() : *(position + 1);
    SetFocus(next);
    ScrollIntoView(*next);
}

void Interface::SetFocus(std::shared_ptr<Widget> widget) {
    const auto previous = std::exchange(focusedWidget, widget).lock();
    if (previous == widget) return;
    if (previous) {
        previous->LoseFocus();
        previous->Redraw();
        EmitEvent(EVENT_WIDGETLOSEFOCUS, previous);
    }
    if (widget) {
        widget->GainFocus();
        widget->Redraw();
        EmitEvent(EVENT_WIDGETGAINFOCUS, widget);
    }
}

std::shared_ptr<Widget> Interface::GetFocus() {
    if (const auto focus = focusedWidget.lock(); focus && focus->GetHidden(true)) focusedWidget.reset();
    return focusedWidget.lock();
}

std::shared_ptr<Widget> Interface::GetWidgetAtPoint(int x, int y) const {
    for (const auto& widget : GetTopLevelWidgets()) {
        if (widget->GetHidden() || !GlobalRect(*widget).Contains(x, y)) continue;
        if (auto found = widget->GetWidgetAtPoint(x, y)) return found;
    }
    return nullptr;
}

std::shared_ptr<Widget> Interface::GetEnabledWidgetAtPoint(int x, int y) const {
    auto widget = GetWidgetAtPoint(x, y);
    return widget && !widget->GetDisabled() ? widget : nullptr;
}

iVec3 Interface::GetMousePosition() const {
    return iVec3(mousePosition, 0);
}

bool Interface::MouseDown(int button) const {
    const auto owner = GetWindow();
    return owner && owner->IsButtonHeld(button);
}

void Interface::SetCursor(int kind) {
    if (const auto owner = GetWindow()) owner->SetCursor(kind);
}

} // namespace BrelkEngine
