#include "Classes/GUI/Window.h"

#include "Classes/Core/Event.h"
#include "Classes/Core/GameEngine.h"
#include "Classes/Files/Buffer.h"
#include "Classes/GUI/Display.h"

namespace BrelkEngine {
namespace {

/// How far the pointer may drift between the presses of a double click, in pixels.
constexpr int DOUBLE_CLICK_SLACK = 2;

constexpr float WHEEL_FRACTIONS_PER_NOTCH = 100;

struct Focus {
    std::weak_ptr<Window> current;

    /// Stays set while another program has the focus.
    std::weak_ptr<Window> lastActive;

    /// The full-screen window that the user is in.
    std::weak_ptr<Window> fullScreen;
};

template <size_t COUNT>
bool IsSet(const std::array<bool, COUNT>& flags, int index) {
    return size_t(index) < COUNT && flags[index];
}

template <size_t COUNT>
bool Take(std::array<bool, COUNT>& flags, int index) {
    return size_t(index) < COUNT && std::exchange(flags[index], false);
}

} // namespace

std::shared_ptr<Window> ActiveWindow() {
    return Core::Global<Focus>().current.lock();
}

bool Window::KeyDown(int key) {
    ProcessMessages();
    return IsSet(keyDown, key);
}

bool Window::KeyHit(int key) {
    ProcessMessages();
    return Take(keyHit, key);
}

bool Window::MouseDown(int button) {
    ProcessMessages();
    return IsButtonHeld(button);
}

bool Window::MouseHit(int button) {
    ProcessMessages();
    return Take(mouseHit, button);
}

bool Window::IsButtonHeld(int button) const {
    return IsSet(mouseDown, button);
}

Vec3 Window::GetMouseAxis(float divisor) {
    ProcessMessages();
    return Vec3(rawMotion / divisor, wheelPosition);
}

iVec3 Window::GetMousePosition() {
    const auto pointer = Desktop::GetWindowSystem()->GetPointer();
    return iVec3(TransformCoord(pointer.x, pointer.y, nullptr, Self<Window>()), Round(wheelPosition));
}

void Window::SetMousePosition(int x, int y) {
    const iVec2 point = TransformCoord(x, y, Self<Window>(), nullptr);
    Desktop::GetWindowSystem()->SetPointer({point.x, point.y});
}

void Window::SetMousePosition(const iVec2& position) {
    SetMousePosition(position.x, position.y);
}

void Window::SetCursor(int kind) {
    cursorVisible = kind != CURSOR_NONE;
    if (kind >= CURSOR_ARROW && kind <= CURSOR_NO_DROP) cursor = kind;
    ApplyCursor();
}

void Window::HideMouse() {
    SetCursor(CURSOR_NONE);
}

void Window::ShowMouse() {
    SetCursor(cursor);
    ResetMouse();
    ResetKeys();
}

void Window::ApplyCursor() {
    native->SetCursor(cursorVisible ? cursor : CURSOR_NONE);
}

void Window::ResetKeys() {
    keyDown = keyHit = {};
}

void Window::ResetMouse() {
    rawMotion = Vec2();
    ++mouseResets;
    wheelPosition = 0;
    mouseDown = mouseHit = {};
}

bool Window::AcceptsInput() const {
    return enabled && !hidden && (!IsChild() || GetParent()->AcceptsInput());
}

void Window::OnFocus(bool focused) {
    auto& focus = Core::Global<Focus>();
    const auto self = Self<Window>();
    if (!focused) {
        if (focus.current.lock() == self) focus.current.reset();
        SendEvent(EVENT_WINDOWDEACTIVATE);
        ResetKeys();
        ResetMouse();
        return;
    }

    focus.current = self;
    // A full-screen window stays behind its own dialogs and child windows.
    if (const auto left = focus.fullScreen.lock(); left && !BelongsTo(left)) left->LeaveFullScreen();
    if (style & WINDOW_FULLSCREEN) {
        focus.fullScreen = self;
        if (!holdsDisplayMode) TakeDisplayMode();
    }
    const auto previous = std::exchange(focus.lastActive, self).lock();
    if (previous == self) return;
    if (previous) EmitEvent(EVENT_WINDOWDEACTIVATE, previous);
    EmitEvent(EVENT_WINDOWACTIVATE, self);
}

void Window::OnProgramLeft() {
    if (style & WINDOW_FULLSCREEN) LeaveFullScreen();
}

void Window::LeaveFullScreen() {
    Core::Global<Focus>().fullScreen.reset();
    ReleaseDisplayMode();
    if (!hidden) Minimize();
}

void Window::OnKey(int key, bool down) {
    if (!AcceptsInput() || key < 0 || key >= KEY_COUNT) return;
    const bool wasDown = std::exchange(keyDown[key], down);
    if (down && !wasDown) keyHit[key] = true;
    SendEvent(!down ? EVENT_KEYUP : wasDown ? EVENT_KEYREPEAT : EVENT_KEYDOWN, key);
}

void Window::OnCharacter(char16_t character) {
    const bool wanted = character >= ' ' || character == CHARACTER_COPY || character == CHARACTER_BACKSPACE ||
                        character == CHARACTER_PASTE || character == CHARACTER_CUT || character == CHARACTER_UNDO;
    if (wanted && AcceptsInput()) SendEvent(EVENT_KEYCHAR, character);
}

void Window::OnButton(int button, bool down, Desktop::Point point, uint32_t time) {
    if (!AcceptsInput() || button < 0 || button >= BUTTON_COUNT) return;
    if (!down) {
        mouseDown[button] = false;
        SendEvent(EVENT_MOUSEUP, button, point.x, point.y);
        return;
    }

    // Widgets must know that they are hovered, even in a window that has just appeared under a resting pointer.
    OnMotion(point);
    if ((style & WINDOW_TITLEBAR || parent.expired()) && ActiveWindow().get() != this) Activate();
    mouseDown[button] = mouseHit[button] = keyHit[button] = true;
    const int clicks = CountClick(button, iVec2(point.x, point.y), time);
    SendEvent(EVENT_MOUSEDOWN, button, point.x, point.y);
    if (clicks > 1) SendEvent(clicks == 2 ? EVENT_DOUBLECLICK : EVENT_TRIPLECLICK, button, point.x, point.y);
}

/// 1, 2 or 3: which press of a series this is. The third must hit the very pixel of the second.
int Window::CountClick(int button, const iVec2& position, uint32_t time) {
    Click& last = lastClicks[button];
    const int drift = std::max(std::abs(position.x - last.position.x), std::abs(position.y - last.position.y));
    const bool inTime = time - last.time <= Desktop::GetWindowSystem()->GetDoubleClickTime();
    const bool continues =
        inTime && ((last.count == 1 && drift <= DOUBLE_CLICK_SLACK) || (last.count == 2 && drift == 0));
    last = {position, time, continues ? last.count + 1 : 1};
    return last.count;
}

void Window::OnMotion(Desktop::Point point) {
    const iVec2 position(point.x, point.y);
    if (!AcceptsInput() || lastMotion == position) return;
    lastMotion = position;
    SendEvent(EVENT_MOUSEMOVE, 0, point.x, point.y);
}

void Window::OnRawMotion(float dx, float dy) {
    rawMotion += Vec2(dx, dy);
}

void Window::OnLeave() {
    lastMotion.reset();
    SendEvent(EVENT_MOUSELEAVE);

    // A pointer that went to a window lying on top of this one must not hover the widget beneath it.
    const iVec3 pointer = GetMousePosition();
    if (!Desktop::Rect{0, 0, ClientSize().x, ClientSize().y}.Contains(pointer.x, pointer.y))
        SendEvent(EVENT_MOUSEMOVE, 0, pointer.x, pointer.y);
}

void Window::OnWheel(float notches, Desktop::Point point) {
    if (!AcceptsInput()) return;
    const float before = std::exchange(wheelPosition, wheelPosition + notches);
    const int steps = Round(wheelPosition) - Round(before);
    if (const int fraction = Round(notches * WHEEL_FRACTIONS_PER_NOTCH))
        EmitEvent(EVENT_MOUSEWHEELFRACTION, Self(), fraction);
    if (steps != 0) SendEvent(EVENT_MOUSEWHEEL, steps, point.x, point.y);
}

void Window::OnFileDrop(const std::string& path, Desktop::Point point) {
    if (AcceptsInput()) EmitEvent(EVENT_FILEDROP, Self(), 0, point.x, point.y, 0, 0, nullptr, path);
}

void Window::OnData(int tag, const std::string& bytes) {
    EmitEvent(EVENT_COPYDATA, Self(), tag, 0, 0, 0, 0, CreateBuffer(bytes.data(), bytes.size()));
}

} // namespace BrelkEngine
