#pragma once

#include "Platform/Desktop/Geometry.h"

#include <cstdint>
#include <memory>
#include <string>

namespace BrelkEngine::Desktop {

class Painter;

enum class WindowState { Normal, Minimized, Maximized };

enum class WindowRole {
    Framed,     ///< a top-level window with a title bar
    Frameless,  ///< a top-level window without one
    FullScreen, ///< covers its monitor
    Popup,      ///< floats above its parent, unknown to the window manager, and never takes the focus
    Child,      ///< lies inside its parent
};

/// What a native window reports. Points are in its client area. It reports no change of shape that was asked for.
class WindowListener {
public:
    virtual void OnExpose(const Rect& area) = 0;
    virtual void OnMove() = 0;
    virtual void OnResize() = 0;
    virtual void OnState(WindowState state) = 0;

    /// A press of the left button on the frame.
    virtual void OnFramePress() = 0;

    /// These two enclose the moves and resizes of one drag of the frame.
    virtual void OnSizeMoveBegin() = 0;
    virtual void OnSizeMoveEnd() = 0;
    virtual void OnFocus(bool focused) = 0;

    /// The user went from this program's windows and dialogs to another program.
    virtual void OnProgramLeft() = 0;
    virtual void OnCloseRequest() = 0;

    /// A KeyCode. A held key goes down repeatedly.
    virtual void OnKey(int key, bool down) = 0;

    /// One UTF-16 unit of typed text, or a ControlCharacter.
    virtual void OnCharacter(char16_t character) = 0;

    /// A MouseButton; `time` is in milliseconds on the window system's clock.
    virtual void OnButton(int button, bool down, Point point, uint32_t time) = 0;
    virtual void OnMotion(Point point) = 0;

    /// Device units without acceleration; reported to the focused window.
    virtual void OnRawMotion(float dx, float dy) = 0;
    virtual void OnLeave() = 0;

    /// Positive towards the user.
    virtual void OnWheel(float notches, Point point) = 0;
    virtual void OnFileDrop(const std::string& path, Point point) = 0;

    /// Data that another program sent with WindowSystem::SendToWindow.
    virtual void OnData(int tag, const std::string& bytes) = 0;
    virtual void OnScaleChange() = 0;

protected:
    ~WindowListener() = default;
};

/// A window of the window system, created hidden. What was set can be read back at once.
class NativeWindow {
public:
    virtual ~NativeWindow() = default;

    /// Held weakly, and kept alive during each call.
    virtual void SetListener(std::weak_ptr<WindowListener> listener) = 0;

    virtual uint64_t GetHandle() const = 0;
    virtual void* GetDisplayHandle() const = 0;

    virtual void SetTitle(const std::string& title) = 0;
    virtual void SetDarkTitleBar(bool dark) = 0;
    virtual void SetParent(std::shared_ptr<NativeWindow> parent, WindowRole role) = 0;

    /// The client area in screen pixels.
    virtual Rect GetClientRect() const = 0;
    virtual Margins GetFrame() const = 0;

    /// In screen pixels, or for a child in its parent's client area.
    virtual void SetClientRect(const Rect& rect) = 0;
    virtual void SetMinimumClientSize(Size size) = 0;
    virtual void SetVisible(bool visible) = 0;
    virtual void SetState(WindowState state) = 0;

    /// A window that is disabled leaves the focus to the dialogs that belong to it.
    virtual void SetEnabled(bool enabled) = 0;

    /// Raises the window and moves the focus to it; the listeners hear of that before it returns.
    virtual void Activate() = 0;

    /// A Cursor.
    virtual void SetCursor(int kind) = 0;

    /// Copies a rectangle of the painter's picture to the screen.
    virtual void Present(const Painter& painter, const Rect& area) = 0;
};

} // namespace BrelkEngine::Desktop
