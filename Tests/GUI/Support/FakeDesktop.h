#pragma once

#include "Classes/GUI/Window.h"
#include "Platform/Desktop/WindowSystem.h"

namespace BrelkEngine::Testing {

class FakeDesktop;

/// A frameless window that exists only in memory.
class FakeWindow : public Desktop::NativeWindow, public std::enable_shared_from_this<FakeWindow> {
public:
    FakeWindow(FakeDesktop& desktop, const Desktop::WindowSettings& settings)
        : desktop(desktop), parent(settings.parent), role(settings.role) {}

    /// Takes input as it would come from the desktop.
    std::shared_ptr<Desktop::WindowListener> Input() const { return listener.lock(); }

    void SetListener(std::weak_ptr<Desktop::WindowListener> value) override { listener = std::move(value); }
    uint64_t GetHandle() const override { return reinterpret_cast<uint64_t>(this); }
    void* GetDisplayHandle() const override { return nullptr; }
    void SetTitle(const std::string&) override {}
    void SetDarkTitleBar(bool) override {}
    void SetParent(std::shared_ptr<NativeWindow> newParent, Desktop::WindowRole newRole) override;
    Desktop::Rect GetClientRect() const override;
    Desktop::Margins GetFrame() const override { return {}; }
    void SetClientRect(const Desktop::Rect& value) override { rect = value; }
    void SetMinimumClientSize(Desktop::Size) override {}
    void SetVisible(bool value) override { visible = value; }
    void SetState(Desktop::WindowState) override {}
    void SetEnabled(bool) override {}
    void Activate() override;
    void SetCursor(int kind) override { cursor = kind; }
    void Present(const Desktop::Painter&, const Desktop::Rect& area) override { presented.push_back(area); }

    bool visible = false;
    int cursor = CURSOR_ARROW;
    std::vector<Desktop::Rect> presented;

private:
    FakeDesktop& desktop;
    std::shared_ptr<NativeWindow> parent;
    Desktop::WindowRole role;
    Desktop::Rect rect;
    std::weak_ptr<Desktop::WindowListener> listener;
};

/// Stands in for the desktop while it lives, so that windows and widgets work without a screen.
class FakeDesktop : public Desktop::WindowSystem {
public:
    FakeDesktop();
    ~FakeDesktop() override;

    static FakeWindow& NativeOf(const std::shared_ptr<Window>& window);

    /// The native windows that exist.
    int CountWindows() const;

    std::vector<Desktop::Monitor> GetMonitors() override { return {monitor}; }
    bool SetMonitorMode(const std::string&, std::optional<Desktop::Size> size) override { return mode = size, true; }
    std::shared_ptr<Desktop::NativeWindow> CreateNativeWindow(const Desktop::WindowSettings& settings) override;
    Desktop::Point GetPointer() override { return pointer; }
    void SetPointer(Desktop::Point point) override { pointer = point; }
    uint32_t GetDoubleClickTime() override { return doubleClickTime; }
    std::string GetClipboardText() override { return clipboard; }
    void SetClipboardText(const std::string& text) override { clipboard = text; }
    std::vector<Desktop::ForeignWindow> FindWindows(const std::string&) override { return {}; }
    void ActivateWindow(const Desktop::ForeignWindow&) override {}
    bool SendToWindow(const Desktop::ForeignWindow&, int, const std::string&) override { return false; }

    Desktop::Monitor monitor{"Fake", {0, 0, 1920, 1080}, {0, 0, 1920, 1040}, 1, {{1280, 720}, {1920, 1080}}};
    std::optional<Desktop::Size> mode;
    Desktop::Point pointer;
    uint32_t doubleClickTime = 50;
    std::string clipboard;
    std::weak_ptr<FakeWindow> focus;

private:
    std::vector<std::weak_ptr<FakeWindow>> windows;
};

} // namespace BrelkEngine::Testing
