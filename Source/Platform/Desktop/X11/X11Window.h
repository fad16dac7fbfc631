#pragma once

#include "Platform/Desktop/X11/X11System.h"

namespace BrelkEngine::Desktop {

/// A native GDK window. It keeps its shape itself and only follows the server once a request has been answered.
class X11Window : public NativeWindow, public std::enable_shared_from_this<X11Window> {
public:
    X11Window(X11System& system, const WindowSettings& settings);
    ~X11Window() override;

    void SetListener(std::weak_ptr<WindowListener> value) override { listener = std::move(value); }
    uint64_t GetHandle() const override { return handle; }
    void* GetDisplayHandle() const override;
    void SetTitle(const std::string& title) override;
    void SetDarkTitleBar(bool dark) override;
    void SetParent(std::shared_ptr<NativeWindow> newParent, WindowRole newRole) override;
    Rect GetClientRect() const override;
    Margins GetFrame() const override { return frame; }
    void SetClientRect(const Rect& value) override;
    void SetMinimumClientSize(Size size) override;
    void SetVisible(bool value) override;
    void SetState(WindowState value) override;
    void SetEnabled(bool value) override { enabled = value; }
    void Activate() override;
    void SetCursor(int kind) override;
    void Present(const Painter& painter, const Rect& area) override;

private:
    friend class X11System;

    template <typename Method, typename... Arguments>
    void Tell(Method method, const Arguments&... arguments) {
        if (const auto target = listener.lock()) (*target.*method)(arguments...);
    }

    bool IsManaged() const { return role != WindowRole::Popup && role != WindowRole::Child; }
    bool IsWithin(const X11Window& ancestor) const;
    std::shared_ptr<X11Window> FindDialog();
    bool IsFrameAt(Point point) const;
    std::shared_ptr<X11Window> GetTopLevel();

    void ApplyRole();
    void IntroduceProgram();
    void ApplyShape();
    void UncutChildren();
    void ApplyState();
    void AskForFrame();
    std::optional<Margins> ReadFrame(XID of) const;
    std::optional<Margins> AwaitFrame(XID of) const;
    std::optional<Margins> TryFrame() const;

    void HandleEvent(GdkEvent& event);
    void HandleButton(const GdkEventButton& event);
    void HandleWheel(const GdkEventScroll& event);
    void HandleState(const GdkEventWindowState& event);
    void FollowServerState();
    void HandleConfigure();
    void AwaitWindowManager();
    bool IsMaximizedOnServer() const;
    void FollowServerShape(bool byUser);
    void WatchForSizeMoveEnd();
    std::shared_ptr<X11Window> FindDropTarget(Point point);
    void HandleDrag(const GdkEventDND& event);
    void FinishDrop();

    X11System& system;
    std::weak_ptr<WindowListener> listener;

    /// Kept alive, since the server destroys a window together with its parent.
    std::shared_ptr<X11Window> parent;
    WindowRole role;
    const bool resizable, acceptsFiles;
    GdkWindow* window = nullptr;
    XID handle = None;

    /// The client area: in the parent for a child, else on the screen.
    Rect rect{0, 0, 1, 1};

    /// Often thinner, or absent, while the window is maximised.
    Margins frame;

    /// What they were when the window was last neither maximised nor minimised.
    Rect normalRect{0, 0, 1, 1};
    Margins normalFrame;
    Size minimumSize;
    WindowState state = WindowState::Normal;
    bool visible = false, enabled = true;
    int cursor = -1;

    /// Set from a request to the window manager until its answers have died down.
    bool awaitingShape = false;
    std::unique_ptr<Ticker> settleTimer, sizeMoveTimer;

    Handle<GdkDragContext, g_object_unref> drop;
    Point dropPoint;
    uint32_t dropTime = 0;
};

} // namespace BrelkEngine::Desktop
