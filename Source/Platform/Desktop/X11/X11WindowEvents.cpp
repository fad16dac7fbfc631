#include "Platform/Desktop/Input.h"
#include "Platform/Desktop/X11/X11Window.h"

#include <cmath>

namespace BrelkEngine::Desktop {
namespace {

/// A window manager answers one request in several steps; the shape counts once this long has passed since the first.
/// A busy one gets further periods to catch up.
constexpr int SETTLE_MILLISECONDS = 100;
constexpr int MOST_SETTLE_PERIODS = 20;

/// X11 does not say when a drag of the frame ends. It has when the buttons are up and nothing changed for this long.
constexpr int SIZE_MOVE_PAUSE_MILLISECONDS = 150;

constexpr unsigned ANY_BUTTON = GDK_BUTTON1_MASK | GDK_BUTTON2_MASK | GDK_BUTTON3_MASK;

template <typename PointerEvent>
Point PointOf(const PointerEvent& event) {
    return {int(std::floor(event.x)), int(std::floor(event.y))};
}

GdkAtom UriList() {
    return gdk_atom_intern_static_string("text/uri-list");
}

} // namespace

void X11Window::HandleEvent(GdkEvent& event) {
    switch (event.type) {
    case GDK_DELETE: return Tell(&WindowListener::OnCloseRequest);
    case GDK_CONFIGURE:
    case GDK_MAP: return HandleConfigure();
    case GDK_WINDOW_STATE: return HandleState(event.window_state);
    case GDK_BUTTON_PRESS:
    case GDK_BUTTON_RELEASE: return HandleButton(event.button);
    case GDK_MOTION_NOTIFY: return Tell(&WindowListener::OnMotion, PointOf(event.motion));
    case GDK_ENTER_NOTIFY: return Tell(&WindowListener::OnMotion, PointOf(event.crossing));
    case GDK_LEAVE_NOTIFY:
        // The pointer stays ours while a button is held, and window managers grab it briefly for each click.
        if (event.crossing.mode != GDK_CROSSING_GRAB && !(event.crossing.state & ANY_BUTTON))
            Tell(&WindowListener::OnLeave);
        return;
    case GDK_SCROLL: return HandleWheel(event.scroll);
    case GDK_DRAG_MOTION:
    case GDK_DROP_START: return HandleDrag(event.dnd);
    case GDK_SELECTION_NOTIFY: return FinishDrop();
    default: return;
    }
}

void X11Window::HandleButton(const GdkEventButton& event) {
    constexpr std::pair<unsigned, MouseButton> BUTTONS[] = {
        {1, MOUSE_LEFT}, {2, MOUSE_MIDDLE}, {3, MOUSE_RIGHT}, {8, MOUSE_EXTRA1}, {9, MOUSE_EXTRA2}};
    for (const auto& [number, button] : BUTTONS)
        if (event.button == number)
            Tell(&WindowListener::OnButton, button, event.type == GDK_BUTTON_PRESS, PointOf(event), event.time);
}

void X11Window::HandleWheel(const GdkEventScroll& event) {
    float notches = event.direction == GDK_SCROLL_UP ? -1 : event.direction == GDK_SCROLL_DOWN ? 1 : 0;
    if (event.direction == GDK_SCROLL_SMOOTH) {
        notches = float(event.delta_y);
        if (notches != 0) system.fineWheelTime = event.time;
    } else if (event.time == system.fineWheelTime) {
        return;
    }
    if (notches != 0) Tell(&WindowListener::OnWheel, notches, PointOf(event));
}

void X11Window::HandleState(const GdkEventWindowState& event) {
    if (event.changed_mask & (GDK_WINDOW_STATE_ICONIFIED | GDK_WINDOW_STATE_MAXIMIZED)) FollowServerState();
}

void X11Window::FollowServerState() {
    if (!visible) return;
    const GdkWindowState now = gdk_window_get_state(window);
    const bool maximized = now & GDK_WINDOW_STATE_MAXIMIZED && role != WindowRole::FullScreen;
    state = now & GDK_WINDOW_STATE_ICONIFIED ? WindowState::Minimized
            : maximized                      ? WindowState::Maximized
                                             : WindowState::Normal;
    Tell(&WindowListener::OnState, state);
}

void X11Window::HandleConfigure() {
    if (!IsManaged()) return;
    UncutChildren();
    if (!awaitingShape) return FollowServerShape(state == WindowState::Normal);
    if (!settleTimer) AwaitWindowManager();
}

/// Follows the window manager once it has worked through what was asked of it. It may have refused.
void X11Window::AwaitWindowManager() {
    system.MarkRequests();
    settleTimer = std::make_unique<Ticker>(SETTLE_MILLISECONDS, [this, periods = 0]() mutable {
        if (++periods < MOST_SETTLE_PERIODS && !system.HasReachedMark()) return;
        const auto self = shared_from_this();
        settleTimer.reset();
        awaitingShape = false;
        FollowServerState();
        FollowServerShape(false);
    });
}

/// The window manager may report the new shape before GDK knows of the new state.
bool X11Window::IsMaximizedOnServer() const {
    const auto states = system.ReadNumbers(handle, "_NET_WM_STATE");
    return std::ranges::count(states, long(gdk_x11_get_xatom_by_name("_NET_WM_STATE_MAXIMIZED_VERT"))) > 0;
}

/// Asks the server rather than believing an event, which may be out of date.
void X11Window::FollowServerShape(bool byUser) {
    XWindowAttributes attributes;
    if (!visible || !XGetWindowAttributes(system.server, handle, &attributes)) return;
    if (attributes.map_state != IsViewable) {
        awaitingShape = true;
        return;
    }

    Rect actual{0, 0, attributes.width, attributes.height};
    XID child = None;
    XTranslateCoordinates(system.server, handle, system.root, 0, 0, &actual.x, &actual.y, &child);
    frame = ReadFrame(handle).value_or(frame);
    if (!IsMaximizedOnServer()) {
        normalRect = actual;
        normalFrame = frame;
    }
    const Rect before = std::exchange(rect, actual);
    if (before == actual) return;

    if (byUser) {
        const bool begins = !sizeMoveTimer;
        WatchForSizeMoveEnd();
        if (begins) Tell(&WindowListener::OnSizeMoveBegin);
    }
    if (before.Origin() != actual.Origin()) Tell(&WindowListener::OnMove);
    if (before.Extent() != actual.Extent()) Tell(&WindowListener::OnResize);
}

void X11Window::WatchForSizeMoveEnd() {
    sizeMoveTimer = std::make_unique<Ticker>(SIZE_MOVE_PAUSE_MILLISECONDS, [this] {
        GdkModifierType held{};
        GdkDevice* pointer = gdk_seat_get_pointer(gdk_display_get_default_seat(system.display));
        gdk_window_get_device_position(gdk_get_default_root_window(), pointer, nullptr, nullptr, &held);
        if (held & ANY_BUTTON) return;
        const auto self = shared_from_this();
        sizeMoveTimer.reset();
        Tell(&WindowListener::OnSizeMoveEnd);
    });
}

/// The innermost window at a screen point that accepts files. Drags only ever reach top-level windows.
std::shared_ptr<X11Window> X11Window::FindDropTarget(Point point) {
    std::shared_ptr<X11Window> target;
    for (const auto& candidate : system.GetWindows()) {
        if (!candidate->acceptsFiles || !candidate->visible || !candidate->IsWithin(target ? *target : *this)) continue;
        if (candidate->GetClientRect().Contains(point.x, point.y)) target = candidate;
    }
    return target;
}

void X11Window::HandleDrag(const GdkEventDND& event) {
    dropPoint = {event.x_root, event.y_root};
    const bool accepted = system.dialogs.empty() && FindDropTarget(dropPoint) &&
                          g_list_find(gdk_drag_context_list_targets(event.context), GDK_ATOM_TO_POINTER(UriList()));
    if (event.type == GDK_DRAG_MOTION)
        return gdk_drag_status(event.context, GdkDragAction(accepted ? GDK_ACTION_COPY : 0), event.time);
    if (!accepted) return gdk_drop_finish(event.context, false, event.time);

    drop.reset(GDK_DRAG_CONTEXT(g_object_ref(event.context)));
    dropTime = event.time;
    gdk_selection_convert(window, gdk_drag_get_selection(event.context), UriList(), event.time);
}

void X11Window::FinishDrop() {
    const auto context = std::move(drop);
    if (!context) return;
    guchar* data = nullptr;
    const int length = gdk_selection_property_get(window, &data, nullptr, nullptr);
    const Handle<guchar, g_free> owner(data);
    const std::string list = data ? std::string(data, data + length) : std::string();
    gdk_drop_finish(context.get(), !list.empty(), dropTime);

    const auto target = FindDropTarget(dropPoint);
    if (!target) return;
    const Rect area = target->GetClientRect();
    const Point point{dropPoint.x - area.x, dropPoint.y - area.y};
    const Handle<char*, g_strfreev> uris(g_uri_list_extract_uris(list.c_str()));
    for (char** uri = uris.get(); *uri; ++uri)
        if (const Handle<char, g_free> path{g_filename_from_uri(*uri, nullptr, nullptr)})
            target->Tell(&WindowListener::OnFileDrop, std::string(path.get()), point);
}

} // namespace BrelkEngine::Desktop
