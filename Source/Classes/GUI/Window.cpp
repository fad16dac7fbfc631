#include "Classes/GUI/Window.h"

#include "Classes/Core/Event.h"
#include "Classes/Core/GameEngine.h"
#include "Classes/Core/Report.h"
#include "Classes/Core/ScopedFlag.h"
#include "Classes/GUI/Display.h"
#include "Classes/GUI/Interface.h"
#include "Classes/GUI/Rectangles.h"
#include "Platform/Desktop/MessageLoop.h"
#include "Platform/Desktop/Painter.h"

#include <algorithm>

namespace BrelkEngine {

using Desktop::Rect;
using Desktop::WindowRole;
using Desktop::WindowState;

namespace {

std::shared_ptr<Window> MakeWindow(const WString& title, int x, int y, int width, int height,
                                   std::shared_ptr<Display> display, int style, std::shared_ptr<Window> parent) {
    auto window = std::make_shared<Window>();
    return window->Create(std::move(display), title, x, y, width, height, style, std::move(parent)) ? window : nullptr;
}

} // namespace

Window::Window() : painter(std::make_unique<Desktop::Painter>()) {}

Window::~Window() {
    ReleaseDisplayMode();
    // Child windows that live on keep the native window in existence.
    if (native) native->SetVisible(false);
}

bool Window::Create(std::shared_ptr<Display> onDisplay, const WString& title, int x, int y, int width, int height,
                    int newStyle, std::shared_ptr<Window> owner) {
    if (!onDisplay) RuntimeError("A display is required.");
    auto* system = Desktop::GetWindowSystem();
    if (!system) return false;

    display = std::move(onDisplay);
    scale = display->GetScale();
    style = newStyle;
    parent = owner;
    creationSize = iVec2(width, height);
    if (style & WINDOW_FULLSCREEN && !TakeDisplayMode()) return false;

    native = system->CreateNativeWindow({.role = ChooseRole(),
                                         .parent = owner ? owner->native : nullptr,
                                         .resizable = (style & WINDOW_RESIZABLE) != 0,
                                         .acceptsFiles = (style & WINDOW_ACCEPTFILES) != 0});
    if (!native) return false;
    native->SetListener(std::shared_ptr<WindowListener>(Self(), static_cast<WindowListener*>(this)));
    native->SetClientRect(InitialShape(x, y, width, height));
    SetText(title);
    ApplyCursor();
    if (owner) owner->kids.push_back(Self<Window>());

    if (!(style & WINDOW_HIDDEN)) {
        hidden = false;
        native->SetVisible(true);
        Activate();
    }
    return true;
}

bool Window::IsChild() const {
    return ChooseRole() == WindowRole::Child;
}

WindowRole Window::ChooseRole() const {
    const bool owned = !parent.expired();
    if (style & WINDOW_FULLSCREEN) return WindowRole::FullScreen;
    if (style & WINDOW_CHILD && owned) return WindowRole::Child;
    if (style & WINDOW_TITLEBAR) return WindowRole::Framed;
    return owned ? WindowRole::Popup : WindowRole::Frameless;
}

Rect Window::InitialShape(int x, int y, int width, int height) const {
    Rect frame = ToRect(LimitPixels(x, y), LimitPixels(width, height));
    const Rect& screen = display->monitor.area;
    if (style & WINDOW_FULLSCREEN) return {screen.x, screen.y, frame.width, frame.height};

    const auto margins = native->GetFrame();
    if (style & WINDOW_CLIENTCOORDS) {
        frame.width += margins.left + margins.right;
        frame.height += margins.top + margins.bottom;
    }
    if (IsChild()) return frame;

    frame.x = screen.x + (style & WINDOW_CENTER ? (screen.width - frame.width) / 2 : frame.x);
    frame.y = screen.y + (style & WINDOW_CENTER ? (screen.height - frame.height) / 2 : frame.y);
    return margins.Inside(frame);
}

bool Window::TakeDisplayMode() {
    const Desktop::Size mode{creationSize.x, creationSize.y};
    const auto& monitor = display->monitor;
    if (std::ranges::find(monitor.modes, mode) == monitor.modes.end() ||
        !Desktop::GetWindowSystem()->SetMonitorMode(monitor.name, mode)) {
        Print("Error: The display has no mode of " + String(mode.width) + " x " + String(mode.height) + " pixels.");
        return false;
    }
    return holdsDisplayMode = true;
}

void Window::ReleaseDisplayMode() {
    if (!std::exchange(holdsDisplayMode, false)) return;
    if (auto* system = Desktop::GetWindowSystem()) system->SetMonitorMode(display->monitor.name, std::nullopt);
}

uint64_t Window::GetHandle() const {
    return native->GetHandle();
}

void* Window::GetDisplayHandle() const {
    return native->GetDisplayHandle();
}

void Window::SetText(const WString& title) {
    text = title;
    native->SetTitle(title.ToUtf8());
}

void Window::SetDarkTitleBar(bool dark) {
    native->SetDarkTitleBar(dark);
}

void Window::SetParent(std::shared_ptr<Window> window) {
    if (window == GetParent()) return;
    const auto self = Self<Window>();
    if (window && window->BelongsTo(self)) return;

    LeaveParent();
    parent = window;
    if (window) window->kids.push_back(self);
    native->SetParent(window ? window->native : nullptr, ChooseRole());
}

/// Whether the other window is this one or one of its ancestors.
bool Window::BelongsTo(const std::shared_ptr<Window>& owner) const {
    const auto above = GetParent();
    return owner.get() == this || (above && above->BelongsTo(owner));
}

void Window::Discard() {
    const auto self = Self();
    Hide();
    LeaveParent();
}

void Window::LeaveParent() {
    if (const auto owner = GetParent()) std::erase_if(owner->kids, [this](auto& kid) { return kid.get() == this; });
}

iVec2 Window::GetPosition() const {
    const Rect frame = native->GetFrame().Around(native->GetClientRect());
    return {frame.x, frame.y};
}

iVec2 Window::GetSize() const {
    const Rect frame = native->GetFrame().Around(native->GetClientRect());
    return {frame.width, frame.height};
}

iVec2 Window::ClientSize() const {
    const Rect client = native->GetClientRect();
    return {client.width, client.height};
}

void Window::SetShape(int x, int y, int width, int height) {
    Restore();
    const bool resized = iVec2(width, height) != GetSize();
    if (resized && GetFramebuffer() && GetEngine()->IsMultithreaded())
        RuntimeError("Cannot change the size of a window that has a framebuffer in a multithreaded application.");
    Reshape(ToRect(LimitPixels(x, y), LimitPixels(width, height)));
}

void Window::SetShape(const iVec2& position, const iVec2& size) {
    SetShape(position.x, position.y, size.x, size.y);
}

void Window::SetSize(int width, int height) {
    const iVec2 position = TransformCoord(GetPosition(), nullptr, IsChild() ? GetParent() : nullptr);
    if (style & WINDOW_FULLSCREEN)
        SetShape(0, 0, width, height);
    else
        Reshape(ToRect(position, LimitPixels(width, height)));
}

void Window::Reshape(const Rect& frame) {
    const auto self = Self();
    const iVec2 oldPosition = GetPosition(), oldSize = ClientSize();
    if (style & WINDOW_FULLSCREEN) {
        const iVec2 oldMode = std::exchange(creationSize, iVec2(frame.width, frame.height));
        if (!TakeDisplayMode()) {
            creationSize = oldMode;
            return;
        }
        native->SetClientRect(InitialShape(0, 0, frame.width, frame.height));
    } else {
        native->SetClientRect(native->GetFrame().Inside(frame));
    }

    if (GetPosition() != oldPosition) OnMove();
    if (ClientSize() != oldSize) OnResize();
    if (!hidden) Paint(0, 0, ClientSize().x, ClientSize().y);
}

void Window::SetMinSize(int width, int height) {
    minimumSize = LimitPixels(width, height);
    native->SetMinimumClientSize(native->GetFrame().Inside(ToRect({}, minimumSize)).Extent());
}

void Window::Show() {
    hidden = false;
    native->SetVisible(true);
    Paint(0, 0, ClientSize().x, ClientSize().y);
}

void Window::Hide() {
    // The desktop tells of the lost focus only later, when the program may have ended.
    for (const auto& ui : std::vector(interfaces)) ui->SetFocus(nullptr);
    hidden = true;
    native->SetVisible(false);
    ResetKeys();
    mouseDown = mouseHit = {};
    lastMotion.reset();
}

void Window::SetHidden(bool hide) {
    hide ? Hide() : Show();
}

void Window::Activate() {
    if (!hidden) native->Activate();
}

void Window::Maximize() {
    SetState(WindowState::Maximized);
}

void Window::Minimize() {
    SetState(WindowState::Minimized);
}

void Window::Restore() {
    if (state != WindowState::Normal) SetState(WindowState::Normal);
}

void Window::SetState(WindowState value) {
    state = value;
    native->SetState(value);
    if (hidden && value != WindowState::Normal) Show();
}

void Window::Enable() {
    enabled = true;
    native->SetEnabled(true);
}

void Window::Disable() {
    enabled = false;
    native->SetEnabled(false);
    ResetKeys();
    mouseDown = mouseHit = {};
}

void Window::Close() {
    closed = true;
    EmitEvent(EVENT_WINDOWCLOSE, Self());
}

bool Window::Closed() {
    ProcessMessages();
    return std::exchange(closed, false);
}

void Window::ProcessMessages() {
    if (pumping) return;
    const auto self = Self();
    const ScopedFlag guard(pumping);
    Desktop::PumpMessages();
}

void Window::SendEvent(int id, int data, int x, int y, int width, int height) {
    const auto self = Self();
    // By index, because a handler may add an interface.
    for (size_t i = 0; i < interfaces.size(); ++i)
        if (!interfaces[i]->GetHidden()) interfaces[i]->ProcessEvent(id, self, data, x, y, width, height);
    EmitEvent(id, self, data, x, y, width, height);
}

void Window::OnMove() {
    if (sizeMove) sizeMove->moved = true;
    const iVec2 origin = TransformCoord(0, 0, Self<Window>(), IsChild() ? GetParent() : nullptr);
    EmitEvent(Event(EVENT_WINDOWMOVE, Self(), 0, origin.x, origin.y), false);
}

void Window::OnResize() {
    if (sizeMove) sizeMove->resized = true;
    const iVec2 size = ClientSize();
    SendEvent(EVENT_WINDOWSIZE, 0, 0, 0, size.x, size.y);
    Invalidate(0, 0, size.x, size.y);
}

void Window::OnState(WindowState value) {
    state = value;
}

void Window::OnFramePress() {
    SendEvent(EVENT_SIZEMOVEBEGIN);
}

void Window::OnSizeMoveBegin() {
    sizeMove = SizeMove();
    SendEvent(EVENT_SIZEMOVEBEGIN);
}

void Window::OnSizeMoveEnd() {
    const SizeMove done = std::exchange(sizeMove, std::nullopt).value_or(SizeMove());
    SendEvent(EVENT_SIZEMOVEEND);
    const iVec2 position = GetPosition(), size = ClientSize();
    if (done.resized) EmitEvent(EVENT_WINDOWSIZE, Self(), 0, position.x, position.y, size.x, size.y);
    if (done.moved) EmitEvent(EVENT_WINDOWMOVE, Self(), 0, position.x, position.y);
    if (done.painted) EmitEvent(EVENT_WINDOWPAINT, Self(), 0, 0, 0, size.x, size.y);
}

void Window::OnCloseRequest() {
    if (enabled) Close();
}

void Window::OnScaleChange() {
    const iVec2 position = GetPosition(), size = GetSize(), center = position + size / 2;
    if (auto nearest = GetDisplayAt(center.x, center.y)) display = std::move(nearest);
    const float factor = display->GetScale() / std::exchange(scale, display->GetScale());
    EmitEvent(EVENT_DPICHANGE, Self(), Round(scale * 100), position.x, position.y, Round(size.x * factor),
              Round(size.y * factor));
}

std::shared_ptr<Window> CreateWindow(const WString& title, int x, int y, int width, int height,
                                     std::shared_ptr<Display> display, int style) {
    if (!display) {
        const auto displays = GetDisplays();
        if (displays.empty()) {
            Print("Error: A window needs a display.");
            return nullptr;
        }
        display = displays.front();
    }
    return MakeWindow(title, x, y, width, height, std::move(display), style, nullptr);
}

std::shared_ptr<Window> CreateWindow(const WString& title, int x, int y, int width, int height,
                                     std::shared_ptr<Window> parent, int style) {
    return parent ? MakeWindow(title, x, y, width, height, parent->GetDisplay(), style, parent) : nullptr;
}

iVec2 TransformCoord(int x, int y, const std::shared_ptr<Window>& from, const std::shared_ptr<Window>& to) {
    const Rect source = from ? from->native->GetClientRect() : Rect();
    const Rect target = to ? to->native->GetClientRect() : Rect();
    return LimitPixels(x, y) + iVec2(source.x - target.x, source.y - target.y);
}

iVec2 TransformCoord(const iVec2& point, const std::shared_ptr<Window>& from, const std::shared_ptr<Window>& to) {
    return TransformCoord(point.x, point.y, from, to);
}

} // namespace BrelkEngine
