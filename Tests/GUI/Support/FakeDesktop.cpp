#include "Tests/GUI/Support/FakeDesktop.h"

#include "Platform/Desktop/Painter.h"

namespace BrelkEngine::Testing {

using Desktop::WindowRole;

void FakeWindow::SetParent(std::shared_ptr<NativeWindow> newParent, WindowRole newRole) {
    parent = std::move(newParent);
    role = newRole;
}

Desktop::Rect FakeWindow::GetClientRect() const {
    const Desktop::Rect outer = role == WindowRole::Child ? parent->GetClientRect() : Desktop::Rect();
    return {outer.x + rect.x, outer.y + rect.y, rect.width, rect.height};
}

void FakeWindow::Activate() {
    if (role == WindowRole::Popup) return;
    const auto previous = std::exchange(desktop.focus, weak_from_this()).lock();
    if (previous.get() == this) return;
    if (previous && previous->Input()) previous->Input()->OnFocus(false);
    Input()->OnFocus(true);
}

FakeDesktop::FakeDesktop() {
    Desktop::SetWindowSystem(this);
    Desktop::Painter::SetSystemFont("Liberation Sans");
}

FakeDesktop::~FakeDesktop() {
    Desktop::SetWindowSystem(nullptr);
}

FakeWindow& FakeDesktop::NativeOf(const std::shared_ptr<Window>& window) {
    return *reinterpret_cast<FakeWindow*>(window->GetHandle());
}

int FakeDesktop::CountWindows() const {
    return int(std::ranges::count_if(windows, [](const auto& window) { return !window.expired(); }));
}

std::shared_ptr<Desktop::NativeWindow> FakeDesktop::CreateNativeWindow(const Desktop::WindowSettings& settings) {
    auto window = std::make_shared<FakeWindow>(*this, settings);
    windows.push_back(window);
    return window;
}

} // namespace BrelkEngine::Testing
