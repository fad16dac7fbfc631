#include "Platform/Desktop/X11/X11Window.h"

#include "Platform/Desktop/Input.h"
#include "Platform/Desktop/Painter.h"

#include <X11/Xatom.h>
#include <X11/extensions/shape.h>
#include <cairo-xlib.h>

namespace BrelkEngine::Desktop {
namespace {

constexpr int LARGEST_SIDE = 32767;
constexpr int LARGEST_AREA = 1 << 26; // two 8K screens; painting needs memory for every pixel
constexpr int FRAME_PATIENCE_MILLISECONDS = 500;

/// What shows until the window is painted.
constexpr GdkRGBA BLANK_COLOR{0.2, 0.2, 0.2, 1};

constexpr int EVENT_MASK = GDK_EXPOSURE_MASK | GDK_STRUCTURE_MASK | GDK_PROPERTY_CHANGE_MASK | GDK_FOCUS_CHANGE_MASK |
                           GDK_KEY_PRESS_MASK | GDK_KEY_RELEASE_MASK | GDK_BUTTON_PRESS_MASK | GDK_BUTTON_RELEASE_MASK |
                           GDK_POINTER_MOTION_MASK | GDK_ENTER_NOTIFY_MASK | GDK_LEAVE_NOTIFY_MASK | GDK_SCROLL_MASK |
                           GDK_SMOOTH_SCROLL_MASK;

/// Indexed by Cursor.
const char* const CURSOR_NAMES[] = {"none",      "default",   "pointer",     "crosshair",   "text",
                                    "ns-resize", "ew-resize", "nesw-resize", "nwse-resize", "move",
                                    "grabbing",  "copy",      "no-drop"};

} // namespace

X11Window::X11Window(X11System& system, const WindowSettings& settings)
    : system(system), parent(std::static_pointer_cast<X11Window>(settings.parent)), role(settings.role),
      resizable(settings.resizable), acceptsFiles(settings.acceptsFiles) {
    GdkWindowAttr attributes{};
    attributes.width = attributes.height = 1;
    attributes.wclass = GDK_INPUT_OUTPUT;
    attributes.window_type = role == WindowRole::Child ? GDK_WINDOW_CHILD : GDK_WINDOW_TOPLEVEL;
    attributes.event_mask = EVENT_MASK;
    window = gdk_window_new(role == WindowRole::Child ? parent->window : nullptr, &attributes, 0);
    gdk_window_ensure_native(window);
    handle = gdk_x11_window_get_xid(window);
    gdk_window_set_event_compression(window, false);
    G_GNUC_BEGIN_IGNORE_DEPRECATIONS
    gdk_window_set_background_rgba(window, &BLANK_COLOR);
    G_GNUC_END_IGNORE_DEPRECATIONS
    ApplyRole();

    // The window must exist on the server before another connection is given its handle.
    XSync(system.server, False);
}

X11Window::~X11Window() {
    system.windows.erase(handle);
    gdk_window_destroy(window);
    gdk_display_flush(system.display);
}

void* X11Window::GetDisplayHandle() const {
    // A connection of its own: a thread reading from GDK's would take events that the sleeping main thread never sees.
    static ::Display* const connection = XOpenDisplay(DisplayString(system.server));
    return connection;
}

bool X11Window::IsWithin(const X11Window& ancestor) const {
    return this == &ancestor || (role == WindowRole::Child && parent->IsWithin(ancestor));
}

std::shared_ptr<X11Window> X11Window::GetTopLevel() {
    return role == WindowRole::Child ? parent->GetTopLevel() : shared_from_this();
}

/// The dialog that a disabled window waits for: the focused one if it has several. Null when it waits for none.
std::shared_ptr<X11Window> X11Window::FindDialog() {
    std::shared_ptr<X11Window> dialog;
    if (enabled) return dialog;
    for (const auto& other : system.GetWindows()) {
        if (!other->IsManaged() || !other->visible || !other->parent || other->parent->GetTopLevel().get() != this)
            continue;
        const auto inner = other->FindDialog();
        const auto& candidate = inner ? inner : other;
        if (const auto focused = system.focus.lock(); !dialog || (focused && focused->GetTopLevel() == candidate))
            dialog = candidate;
    }
    return dialog;
}

/// Whether a point of the screen shows the frame of this window.
bool X11Window::IsFrameAt(Point point) const {
    if (!visible || !frame.Around(rect).Contains(point.x, point.y) || rect.Contains(point.x, point.y)) return false;
    XID shown = None, outermost = handle;
    int x = 0, y = 0;
    XTranslateCoordinates(system.server, system.root, system.root, point.x, point.y, &x, &y, &shown);
    for (XID above = handle; above != None && above != system.root;) {
        outermost = above;
        XID rootWindow = None, *children = nullptr;
        unsigned count = 0;
        if (!XQueryTree(system.server, outermost, &rootWindow, &above, &children, &count)) return false;
        XFree(children);
    }
    return shown == outermost;
}

void X11Window::ApplyRole() {
    frame = {};
    if (acceptsFiles) gdk_window_register_dnd(gdk_window_get_toplevel(window));
    if (role == WindowRole::Child) return;

    // We paint at once rather than by GDK's frame clock, so the window manager must not wait for that. Nor do we
    // take the focus on its invitation: GDK would accept one that a later activation has overtaken.
    Atom protocols[] = {gdk_x11_get_xatom_by_name("WM_DELETE_WINDOW"), gdk_x11_get_xatom_by_name("_NET_WM_PING")};
    XSetWMProtocols(system.server, handle, protocols, std::size(protocols));
    XDeleteProperty(system.server, handle, gdk_x11_get_xatom_by_name("_NET_WM_SYNC_REQUEST_COUNTER"));
    gdk_x11_window_set_frame_sync_enabled(window, false);

    const bool popup = role == WindowRole::Popup, framed = role == WindowRole::Framed;
    gdk_window_set_override_redirect(window, popup);
    gdk_window_set_accept_focus(window, !popup);
    gdk_window_set_focus_on_map(window, false);
    if (parent)
        gdk_window_set_transient_for(window, parent->GetTopLevel()->window);
    else
        XDeleteProperty(system.server, handle, gdk_x11_get_xatom_by_name("WM_TRANSIENT_FOR"));
    gdk_window_set_type_hint(window, popup ? GDK_WINDOW_TYPE_HINT_POPUP_MENU : GDK_WINDOW_TYPE_HINT_NORMAL);
    if (!popup) IntroduceProgram();
    gdk_window_set_decorations(window, GdkWMDecoration(framed ? GDK_DECOR_ALL : 0));
    ApplyShape();
    if (framed) AskForFrame();
}

/// Desktops group the windows of a program by its class, and find its shortcut by it.
void X11Window::IntroduceProgram() {
    std::string name = g_get_prgname();
    XClassHint hint{name.data(), name.data()};
    XSetClassHint(system.server, handle, &hint);
    const Handle<GList, g_list_free> pictures(gtk_window_get_default_icon_list());
    gdk_window_set_icon_list(window, pictures.get());
}

std::optional<Margins> X11Window::ReadFrame(XID of) const {
    const auto widths = system.ReadNumbers(of, "_NET_FRAME_EXTENTS");
    if (widths.size() < 4) return std::nullopt;
    return Margins{int(widths[0]), int(widths[1]), int(widths[2]), int(widths[3])};
}

std::optional<Margins> X11Window::AwaitFrame(XID of) const {
    std::optional<Margins> found;
    for (int waited = 0; waited < FRAME_PATIENCE_MILLISECONDS && !(found = ReadFrame(of)); ++waited) g_usleep(1000);
    return found;
}

/// For window managers that only tell the frame of a window that is shown: shows one that nobody can see.
std::optional<Margins> X11Window::TryFrame() const {
    constexpr int FAR_OUTSIDE = -5000;
    const XID trial = XCreateSimpleWindow(system.server, system.root, FAR_OUTSIDE, FAR_OUTSIDE, 1, 1, 0, 0, 0);
    for (const char* zeroed : {"_NET_WM_WINDOW_OPACITY", "_NET_WM_USER_TIME"}) {
        constexpr long ZERO = 0;
        XChangeProperty(system.server, trial, gdk_x11_get_xatom_by_name(zeroed), XA_CARDINAL, 32, PropModeReplace,
                        reinterpret_cast<const unsigned char*>(&ZERO), 1);
    }
    XSizeHints hints{};
    hints.flags = USPosition | (resizable ? 0 : PMinSize | PMaxSize);
    hints.min_width = hints.min_height = hints.max_width = hints.max_height = 1;
    XSetWMNormalHints(system.server, trial, &hints);
    XMapWindow(system.server, trial);
    const auto found = AwaitFrame(trial);
    XDestroyWindow(system.server, trial);
    return found;
}

/// Learns the frame before the window is shown, because sizes that include it are set and read from the start.
void X11Window::AskForFrame() {
    const auto isSupported = [this](const char* hint) {
        return gdk_x11_screen_supports_net_wm_hint(gdk_window_get_screen(window), gdk_atom_intern_static_string(hint));
    };
    constexpr auto REQUEST = "_NET_REQUEST_FRAME_EXTENTS";
    auto& known = system.knownFrames[resizable];
    if (!known && isSupported(REQUEST)) {
        system.SendToWindowManager(handle, REQUEST);
        known = AwaitFrame(handle);
    }
    if (!known && isSupported("_NET_FRAME_EXTENTS")) known = TryFrame().value_or(Margins());
    frame = known.value_or(Margins());
}

void X11Window::SetTitle(const std::string& title) {
    if (role == WindowRole::Child) return;
    const Handle<char, g_free> valid(g_utf8_make_valid(title.data(), gssize(title.size())));
    gdk_window_set_title(window, valid.get());
    gdk_display_flush(system.display);
}

void X11Window::SetDarkTitleBar(bool dark) {
    char variant[] = "dark";
    gdk_x11_window_set_theme_variant(window, dark ? variant : nullptr);
}

void X11Window::SetParent(std::shared_ptr<NativeWindow> newParent, WindowRole newRole) {
    const bool wasVisible = visible, wasChild = role == WindowRole::Child, child = newRole == WindowRole::Child;
    SetVisible(false);
    if (!child) rect = GetClientRect();
    const auto oldParent = std::exchange(parent, std::static_pointer_cast<X11Window>(newParent));
    role = newRole;
    if (child || wasChild) gdk_window_reparent(window, child ? parent->window : nullptr, rect.x, rect.y);
    ApplyRole();
    SetVisible(wasVisible);
}

Rect X11Window::GetClientRect() const {
    if (role != WindowRole::Child) return rect;
    const Rect outer = parent->GetClientRect();
    return {outer.x + rect.x, outer.y + rect.y, rect.width, rect.height};
}

void X11Window::SetClientRect(const Rect& value) {
    const int width = std::clamp(value.width, 0, LARGEST_SIDE);
    const int largestHeight = std::min(LARGEST_SIDE, LARGEST_AREA / std::max(width, 1));
    const Rect wanted{value.x, value.y, width, std::clamp(value.height, 0, largestHeight)};
    if (std::exchange(rect, wanted) == wanted) return;
    ApplyShape();
    XSync(system.server, False);
}

void X11Window::SetMinimumClientSize(Size size) {
    minimumSize = size;
    ApplyShape();
}

void X11Window::ApplyShape() {
    const int width = std::max(rect.width, 1), height = std::max(rect.height, 1);
    if (IsManaged()) {
        const bool fixed = !resizable && role != WindowRole::FullScreen;
        GdkGeometry limits{};
        limits.min_width = fixed ? width : std::max(minimumSize.width, 1);
        limits.min_height = fixed ? height : std::max(minimumSize.height, 1);
        limits.max_width = width;
        limits.max_height = height;
        limits.win_gravity = GDK_GRAVITY_STATIC; // positions mean the client area, not the frame
        const int hints = GDK_HINT_POS | GDK_HINT_USER_POS | GDK_HINT_WIN_GRAVITY | GDK_HINT_MIN_SIZE |
                          (fixed ? GDK_HINT_MAX_SIZE : 0);
        gdk_window_set_geometry_hints(window, &limits, GdkWindowHints(hints));
        awaitingShape = true;
        settleTimer.reset();
    }
    gdk_window_move_resize(window, rect.x, rect.y, width, height);
}

/// GDK cuts a child window to the size that it believes the parent to have, and can leave it so when the parent grows.
/// The server clips children by itself.
void X11Window::UncutChildren() {
    for (const auto& other : system.GetWindows())
        if (other.get() != this && other->IsWithin(*this))
            XShapeCombineMask(system.server, other->handle, ShapeBounding, 0, 0, None, ShapeSet);
}

void X11Window::SetVisible(bool value) {
    if (std::exchange(visible, value) == value) return;
    if (visible) {
        // What a maximised window is mapped with is the shape that the user can restore it to.
        const Rect reported = rect;
        if (state == WindowState::Maximized) rect = normalRect;
        ApplyShape();
        rect = reported;
        if (IsManaged()) ApplyState();
        gdk_window_show(window);
        XSync(system.server, False);
        return;
    }

    gdk_window_hide(window);
    gdk_display_flush(system.display);
    if (const auto focused = system.focus.lock(); focused && focused->IsWithin(*this))
        system.MoveFocus(role == WindowRole::Child ? GetTopLevel() : nullptr);
}

void X11Window::SetState(WindowState value) {
    if (state == WindowState::Normal) {
        normalRect = rect;
        normalFrame = frame;
    }
    const bool wasMinimized = std::exchange(state, value) == WindowState::Minimized;
    if (state == WindowState::Normal) frame = normalFrame;
    if (!IsManaged() || !visible) return;
    awaitingShape = true;
    ApplyState();
    // Some window managers bring a window back only together with the focus.
    if (wasMinimized && state != WindowState::Minimized) system.RequestFocus(shared_from_this());
    AwaitWindowManager();
    gdk_display_flush(system.display);
}

void X11Window::ApplyState() {
    if (role == WindowRole::FullScreen) gdk_window_fullscreen(window);
    if (state == WindowState::Minimized) return gdk_window_iconify(window);
    gdk_window_deiconify(window);
    state == WindowState::Maximized ? gdk_window_maximize(window) : gdk_window_unmaximize(window);
}

void X11Window::Activate() {
    gdk_window_raise(window);
    system.RequestFocus(shared_from_this());
}

void X11Window::SetCursor(int kind) {
    if (std::exchange(cursor, kind) == kind) return;
    const Handle<GdkCursor, g_object_unref> shape(gdk_cursor_new_from_name(system.display, CURSOR_NAMES[kind]));
    gdk_window_set_cursor(window, shape.get());
    system.UpdatePointerLock();
}

void X11Window::Present(const Painter& painter, const Rect& area) {
    if (!visible) return;
    using Surface = Handle<cairo_surface_t, cairo_surface_destroy>;
    const ImageView image = painter.GetImage();
    const auto [width, height] = image.size;
    auto* pixels = reinterpret_cast<unsigned char*>(const_cast<uint32_t*>(image.pixels));
    const Surface source(cairo_image_surface_create_for_data(pixels, CAIRO_FORMAT_RGB24, width, height, width * 4));
    Visual* visual = gdk_x11_visual_get_xvisual(gdk_window_get_visual(window));
    const Surface target(cairo_xlib_surface_create(system.server, handle, visual, width, height));

    const Handle<cairo_t, cairo_destroy> cairo(cairo_create(target.get()));
    cairo_set_operator(cairo.get(), CAIRO_OPERATOR_SOURCE);
    cairo_set_source_surface(cairo.get(), source.get(), 0, 0);
    cairo_rectangle(cairo.get(), area.x, area.y, area.width, area.height);
    cairo_fill(cairo.get());
    cairo_surface_flush(target.get());
    XFlush(system.server);
}

} // namespace BrelkEngine::Desktop
