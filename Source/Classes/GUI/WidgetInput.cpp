#include "Classes/GUI/Widget.h"

#include "Classes/Core/Event.h"
#include "Classes/GUI/Interface.h"
#include "Classes/GUI/Window.h"

#include <algorithm>

namespace BrelkEngine {
namespace {

/// Asks the visible kids in order until one answers true. Works on a copy, since the answer may change the kids.
bool AskKids(std::vector<std::shared_ptr<Widget>> kids, bool (Widget::*question)()) {
    return std::ranges::any_of(kids, [&](const auto& kid) { return !kid->GetHidden() && (*kid.*question)(); });
}

void ShowCursor(const Widget& widget, int kind) {
    if (const auto ui = widget.GetInterface(); ui && widget.GetCursor() != CURSOR_ARROW) ui->SetCursor(kind);
}

} // namespace

void Widget::Emit(int id, int data, int x, int y) {
    EmitEvent(id, Self(), data, x, y);
}

void Widget::Listen(int id, std::shared_ptr<Object> source, std::function<bool(const Event&)> handler) {
    ListenEvent(id, source, Self(), std::move(handler));
}

void Widget::Activate() {
    if (const auto ui = GetInterface()) ui->SetFocus(Self<Widget>());
}

bool Widget::HasFocus() const {
    const auto ui = GetInterface();
    return ui && ui->GetFocus().get() == this;
}

bool Widget::IsLeftButtonHeld() const {
    const auto ui = GetInterface();
    return ui && ui->MouseDown(MOUSE_LEFT);
}

void Widget::SetCursor(int kind) {
    const auto ui = GetInterface();
    if (std::exchange(cursor, kind) == kind || !ui) return;
    if (ui->GetWidgetAtPoint(ui->mousePosition.x, ui->mousePosition.y).get() == this) ui->SetCursor(kind);
}

void Widget::RefreshHover() {
    const auto ui = GetInterface();
    if (!ui || ui->GetHoveredWidget().get() != this) return;

    const auto self = Self<Widget>();
    const iVec2 pointer = ui->mousePosition;
    const auto hovered = ui->GetWidgetAtPoint(pointer.x, pointer.y);
    ui->hoveredWidget = hovered;
    const bool dragging = IsLeftButtonHeld();
    if (!dragging) ui->ProcessEvent(EVENT_MOUSEMOVE, ui->GetWindow(), 0, pointer.x, pointer.y);
    ui->SetCursor(dragging || !hovered || hovered->GetDisabled() ? CURSOR_ARROW : hovered->cursor);
    if (hovered == self) return;
    const iVec2 local = pointer - GetPosition(true);
    MouseLeave(local.x, local.y);
}

void Widget::MouseMove(int x, int y) {
    if (IsInside(x, y) && !IsLeftButtonHeld()) ShowCursor(*this, cursor);
    Emit(EVENT_MOUSEMOVE, 0, x, y);
}

void Widget::MouseEnter(int x, int y) {
    ShowCursor(*this, cursor);
    Emit(EVENT_MOUSEENTER, 0, x, y);
}

void Widget::MouseLeave(int x, int y) {
    ShowCursor(*this, CURSOR_ARROW);
    Emit(EVENT_MOUSELEAVE, 0, x, y);
}

void Widget::MouseDown(int button, int x, int y) {
    Emit(EVENT_MOUSEDOWN, button, x, y);
}

void Widget::MouseUp(int button, int x, int y) {
    Emit(EVENT_MOUSEUP, button, x, y);
}

void Widget::DoubleClick(int button, int x, int y) {
    Emit(EVENT_DOUBLECLICK, button, x, y);
}

void Widget::TripleClick(int button, int x, int y) {
    Emit(EVENT_TRIPLECLICK, button, x, y);
}

void Widget::MouseWheel(int delta, int x, int y) {
    Emit(EVENT_MOUSEWHEEL, delta, x, y);
}

void Widget::KeyDown(int key) {
    Emit(EVENT_KEYDOWN, key);
}

void Widget::KeyUp(int key) {
    Emit(EVENT_KEYUP, key);
}

void Widget::KeyChar(int character) {
    Emit(EVENT_KEYCHAR, character);
}

bool Widget::HandleEscape() {
    // Also hidden ones, as a context menu hangs from a bar that is not shown.
    return std::ranges::any_of(std::vector(kids), [](const auto& kid) { return kid->HandleEscape(); });
}

bool Widget::PressOkButton() {
    return AskKids(kids, &Widget::PressOkButton);
}

bool Widget::PressCancelButton() {
    return AskKids(kids, &Widget::PressCancelButton);
}

} // namespace BrelkEngine
