#pragma once

#include "Platform/Desktop/DataChannel.h"
#include "Platform/Desktop/Handle.h"
#include "Platform/Desktop/MessageLoop.h"
#include "Platform/Desktop/WindowSystem.h"

#include <X11/extensions/XInput2.h>
#include <deque>
#include <gdk/gdkx.h>
#include <gtk/gtk.h>
#include <map>
#include <mutex>

namespace BrelkEngine::Desktop {

class X11Window;

/// The desktop of an X server, reached through GDK. It takes GDK's events, hands those of our windows to them and the
/// rest to GTK, and keeps the keyboard focus itself: the server reports it late and knows nothing of child windows.
class X11System : public WindowSystem {
public:
    /// The one connection of the process, which is never closed; null while no server can be reached.
    static X11System* Connect();

    std::vector<Monitor> GetMonitors() override;
    bool SetMonitorMode(const std::string& monitor, std::optional<Size> mode) override;
    std::shared_ptr<NativeWindow> CreateNativeWindow(const WindowSettings& settings) override;
    Point GetPointer() override;
    void SetPointer(Point point) override;
    uint32_t GetDoubleClickTime() override;
    std::string GetClipboardText() override;
    void SetClipboardText(const std::string& text) override;
    std::vector<ForeignWindow> FindWindows(const std::string& title) override;
    void ActivateWindow(const ForeignWindow& window) override;
    bool SendToWindow(const ForeignWindow& window, int tag, const std::string& bytes) override;

    /// Shows a dialog over the focused window and withholds input from our windows until it is answered.
    int RunDialog(GtkWidget* dialog);

private:
    friend class X11Window;

    /// How to turn the readings of one pointing device into motion.
    struct PointerDevice {
        bool absolute = false;
        double pixelsPerUnit[2] = {1, 1};
        std::optional<double> last[2];
    };

    struct RawMotion {
        int device = 0;
        Time time = 0;
        double dx = 0, dy = 0;

        bool operator==(const RawMotion&) const = default;
    };

    X11System();

    /// The items of a window property of format 32, and the text of one of format 8.
    std::vector<long> ReadNumbers(XID window, const char* property) const;
    std::string ReadText(XID window, const char* property) const;
    void SendToWindowManager(XID window, const char* request, long argument = 0) const;

    /// Tells how far the window manager has got: it works in order, and a mark is a request to resize a hidden window.
    void MarkRequests();
    bool HasReachedMark() const;

    float GetDesktopScale() const;
    void FollowDesktopScale();
    void KeepDesktopMode(const std::string& monitor, XID mode);

    std::shared_ptr<X11Window> Find(XID handle) const;
    std::shared_ptr<X11Window> Find(GdkWindow* window) const;
    std::vector<std::shared_ptr<X11Window>> GetWindows() const;
    void Receive(GdkEvent* event);
    void DispatchEvents();
    void DispatchEventsLater();
    GdkFilterReturn Filter(const XEvent& event);
    std::shared_ptr<X11Window> FindDialogOwner() const;
    void WithEventsHeld(const std::function<void()>& wait);

    void RequestFocus(const std::shared_ptr<X11Window>& window);
    void MoveFocus(const std::shared_ptr<X11Window>& window);
    void FollowServerFocus();
    std::shared_ptr<X11Window> GetServerFocus() const;
    bool HasProgramFocus() const;
    void WatchForLeaving();

    void HandleKey(GdkEventKey& event, std::shared_ptr<X11Window> window);
    void ReleaseLostKeys();
    void UpdatePointerLock();
    void ListenToRawInput(bool listen);
    void HandleRawInput(const XGenericEventCookie& cookie);
    static void ShowWheelButtons(const XGenericEventCookie& cookie);
    void HandleRawMotion(const XIRawEvent& event, X11Window& window);
    PointerDevice& GetPointerDevice(int id);

    GdkDisplay* const display;
    ::Display* const server;
    const XID root;
    std::map<XID, std::weak_ptr<X11Window>> windows;
    DataChannel channel;

    float desktopScale = 1;
    XID markWindow = None;
    unsigned markWidth = 1;

    std::deque<Handle<GdkEvent, gdk_event_free>> events;
    std::unique_ptr<Ticker> laterDispatch;
    int holdDepth = 0;

    /// Those that are open, the last of which waits for its answer.
    std::vector<GtkWindow*> dialogs;

    std::weak_ptr<X11Window> focus;

    /// Runs while the window manager has yet to follow a focus request.
    std::unique_ptr<Ticker> focusDeadline;

    /// Runs from the loss of the focus until it is clear whether another program has got it.
    std::unique_ptr<Ticker> leaveTimer;

    Handle<GtkIMContext, g_object_unref> composer;
    std::string composedText;

    /// The KeyCode that each hardware key went down with; a modifier must not change it before it goes up.
    std::map<unsigned, int> heldKeys;

    /// False until the pointer has moved, and for tablets and the like: XWayland would hear nothing of one held in
    /// place.
    bool pointerReportsMotion = false;

    /// The window that keeps the hidden pointer inside.
    std::weak_ptr<X11Window> pointerLock;
    std::unique_ptr<Ticker> pointerLockRetry;
    int inputExtension = 0;
    std::map<int, PointerDevice> pointerDevices;

    /// When a wheel last moved by a known part of a notch. It presses the buttons of a plain wheel as well, and these
    /// count only where the part is not known: for the first notch after the pointer came from elsewhere.
    uint32_t fineWheelTime = 0;
    std::optional<RawMotion> awaitedTwin;

    /// The frames that the window manager gives to fixed and to resizable windows.
    std::optional<Margins> knownFrames[2];

    /// The desktop's own mode of each monitor that was switched.
    std::map<std::string, XID> desktopModes;
    std::mutex desktopModesMutex;
    bool guardsDesktopModes = false;
};

/// Makes GDK ignore the X errors of its scope, such as those for windows that have just gone.
class ErrorTrap {
public:
    ErrorTrap() { gdk_x11_display_error_trap_push(gdk_display_get_default()); }
    ~ErrorTrap() { gdk_x11_display_error_trap_pop_ignored(gdk_display_get_default()); }

    ErrorTrap(const ErrorTrap&) = delete;
    ErrorTrap& operator=(const ErrorTrap&) = delete;
};

} // namespace BrelkEngine::Desktop
