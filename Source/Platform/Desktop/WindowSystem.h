#pragma once

#include "Platform/Desktop/NativeWindow.h"

#include <optional>
#include <vector>

namespace BrelkEngine::Desktop {

struct Monitor {
    /// Names the monitor for as long as it is connected.
    std::string name;
    Rect area, workArea;

    /// Dots per inch divided by 96.
    float scale = 1;
    std::vector<Size> modes;
};

struct WindowSettings {
    WindowRole role = WindowRole::Framed;
    std::shared_ptr<NativeWindow> parent;
    bool resizable = false, acceptsFiles = false;
};

/// A top-level window of any program of the same user.
struct ForeignWindow {
    uint64_t handle = 0;
    int process = 0;

    /// The file name of the process's executable.
    std::string program;
};

/// The desktop's windows, monitors, pointer and clipboard. Texts are UTF-8. Main thread only.
class WindowSystem {
public:
    virtual ~WindowSystem() = default;

    /// The primary monitor comes first.
    virtual std::vector<Monitor> GetMonitors() = 0;

    /// Switches a monitor to one of its modes or, with none, back to the desktop's.
    virtual bool SetMonitorMode(const std::string& monitor, std::optional<Size> mode) = 0;

    virtual std::shared_ptr<NativeWindow> CreateNativeWindow(const WindowSettings& settings) = 0;

    /// In screen pixels.
    virtual Point GetPointer() = 0;
    virtual void SetPointer(Point point) = 0;

    /// The longest pause within a double click, in milliseconds.
    virtual uint32_t GetDoubleClickTime() = 0;

    virtual std::string GetClipboardText() = 0;
    virtual void SetClipboardText(const std::string& text) = 0;

    virtual std::vector<ForeignWindow> FindWindows(const std::string& title) = 0;
    virtual void ActivateWindow(const ForeignWindow& window) = 0;

    /// False when the window's program does not take the data.
    virtual bool SendToWindow(const ForeignWindow& window, int tag, const std::string& bytes) = 0;
};

/// Connects on first use. Null while there is no desktop to connect to.
WindowSystem* GetWindowSystem();

/// Puts another window system in the desktop's place; null goes back to it. The caller keeps it alive.
void SetWindowSystem(WindowSystem* replacement);

} // namespace BrelkEngine::Desktop
