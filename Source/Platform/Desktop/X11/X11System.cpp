#include "Platform/Desktop/X11/X11System.h"

#include "Classes/Core/GameEngine.h"
#include "Classes/Files/Path.h"
#include "Classes/Images/Bitmap.h"
#include "Classes/Images/Icon.h"
#include "Classes/Images/Pixmap.h"
#include "Platform/Desktop/DesktopShell.h"
#include "Platform/Desktop/Painter.h"
#include "Platform/Desktop/X11/X11Window.h"

#include <cerrno>
#include <filesystem>
#include <sys/stat.h>
#include <unistd.h>

namespace BrelkEngine::Desktop {
namespace {

/// How long a window manager may take to move the focus before the request counts as refused.
constexpr int FOCUS_PATIENCE_MILLISECONDS = 1500;

/// How long the focus may take from one of our windows or dialogs to the next.
constexpr int LEAVE_PATIENCE_MILLISECONDS = 250;

/// Marks a request as made for the user, which window managers do not second-guess.
constexpr long SOURCE_USER = 2;

constexpr long LONGEST_PROPERTY = 1 << 16;

struct Property {
    Handle<unsigned char, XFree> data;
    int format = 0;
    unsigned long count = 0;
};

Property ReadProperty(::Display* server, XID window, const char* name) {
    const ErrorTrap trap;
    Property property;
    Atom type = None;
    unsigned long rest = 0;
    unsigned char* data = nullptr;
    if (XGetWindowProperty(server, window, gdk_x11_get_xatom_by_name(name), 0, LONGEST_PROPERTY, False, AnyPropertyType,
                           &type, &property.format, &property.count, &rest, &data) != Success)
        return {};
    property.data.reset(data);
    return property;
}

/// Takes the family of the desktop's font, unless that is only the toolkit's fallback.
void AdoptDesktopFont() {
    char* setting = nullptr;
    g_object_get(gtk_settings_get_default(), "gtk-font-name", &setting, nullptr);
    const Handle<char, g_free> name(setting);
    const Handle<PangoFontDescription, pango_font_description_free> font(
        pango_font_description_from_string(name ? name.get() : ""));
    const char* family = pango_font_description_get_family(font.get());
    if (family && g_ascii_strcasecmp(family, "Sans") != 0) Painter::SetSystemFont(std::string(family) + ",sans-serif");
}

/// Gives the program's windows and dialogs the picture that lies beside it.
void AdoptProgramIcon() {
    constexpr float SCALES[] = {0.25f, 0.5f, 1}; // 32, 64 and 128 pixels
    const auto icon = LoadIcon(AppDir() + "/" + PROGRAM_ICON, LOAD_QUIET);
    GList* pictures = nullptr;
    for (const float scale : SCALES) {
        const auto pixmap = icon ? icon->Rasterize(scale, false) : nullptr;
        const auto bitmap = pixmap ? pixmap->GetBitmap() : nullptr;
        if (!bitmap) continue;
        auto* pixels = reinterpret_cast<unsigned char*>(const_cast<uint32_t*>(bitmap->pixels.data()));
        const Handle<cairo_surface_t, cairo_surface_destroy> surface(cairo_image_surface_create_for_data(
            pixels, CAIRO_FORMAT_ARGB32, bitmap->width, bitmap->height, bitmap->width * 4));
        pictures =
            g_list_append(pictures, gdk_pixbuf_get_from_surface(surface.get(), 0, 0, bitmap->width, bitmap->height));
    }
    gtk_window_set_default_icon_list(pictures);
    g_list_free_full(pictures, g_object_unref);
}

/// Empty for a process of another user.
std::string ProgramOf(long process) {
    const std::string folder = "/proc/" + std::to_string(process);
    struct stat status{};
    if (stat(folder.c_str(), &status) != 0 || status.st_uid != getuid()) return {};

    std::error_code error;
    std::string name = std::filesystem::read_symlink(folder + "/exe", error).filename();
    constexpr std::string_view REPLACED_MARK = " (deleted)";
    if (name.ends_with(REPLACED_MARK)) name.resize(name.size() - REPLACED_MARK.size());
    return name;
}

bool IsUserInput(GdkEventType type) {
    return type == GDK_KEY_PRESS || type == GDK_BUTTON_PRESS || type == GDK_MOTION_NOTIFY || type == GDK_SCROLL ||
           type == GDK_ENTER_NOTIFY || type == GDK_DELETE;
}

} // namespace

X11System* X11System::Connect() {
    static X11System* system = nullptr;
    static std::string triedAddress;
    const char* address = g_getenv("DISPLAY");
    if (system || !address || std::exchange(triedAddress, address) == address) return system;

    XInitThreads();
    g_set_prgname(program_invocation_short_name);
    gdk_set_allowed_backends("x11");
    static bool localeKept = false;
    if (!std::exchange(localeKept, true)) gtk_disable_setlocale();

    // A preference for another backend is meant for programs that have the choice.
    constexpr auto PREFERENCE = "GDK_BACKEND";
    const Handle<char, g_free> preferred(g_strdup(g_getenv(PREFERENCE)));
    g_unsetenv(PREFERENCE);
    const bool connected = gtk_init_check(nullptr, nullptr);
    if (preferred) g_setenv(PREFERENCE, preferred.get(), true);
    if (connected) system = new X11System;
    return system;
}

X11System::X11System()
    : display(gdk_display_get_default()), server(gdk_x11_display_get_xdisplay(display)),
      root(DefaultRootWindow(server)), channel([this](const WindowMessage& message) {
          if (const auto window = Find(message.window))
              window->Tell(&WindowListener::OnData, message.tag, message.bytes);
      }),
      composer(gtk_im_context_simple_new()) {
    // Every coordinate is a real pixel; interfaces do their own scaling.
    gdk_x11_display_set_window_scale(display, 1);
    AdoptDesktopFont();
    AdoptProgramIcon();
    markWindow = XCreateSimpleWindow(server, root, 0, 0, markWidth, 1, 0, 0, 0);
    int firstEvent = 0, firstError = 0;
    XQueryExtension(server, "XInputExtension", &inputExtension, &firstEvent, &firstError);

    gdk_event_handler_set([](GdkEvent* event, gpointer self) { static_cast<X11System*>(self)->Receive(event); }, this,
                          nullptr);
    const auto filter = [](GdkXEvent* event, GdkEvent*, gpointer self) {
        return static_cast<X11System*>(self)->Filter(*static_cast<XEvent*>(event));
    };
    gdk_window_add_filter(nullptr, filter, this);

    const auto onCommit = +[](GtkIMContext*, const char* text, X11System* self) { self->composedText += text; };
    g_signal_connect(composer.get(), "commit", G_CALLBACK(onCommit), this);
    desktopScale = GetDesktopScale();

    GetEngine()->AtShutdown([this] {
        for (const auto& entry : std::map(desktopModes)) SetMonitorMode(entry.first, std::nullopt);
        WithEventsHeld([] { gtk_clipboard_store(gtk_clipboard_get(GDK_SELECTION_CLIPBOARD)); });
    });
}

std::shared_ptr<NativeWindow> X11System::CreateNativeWindow(const WindowSettings& settings) {
    auto window = std::make_shared<X11Window>(*this, settings);
    windows[window->GetHandle()] = window;
    return window;
}

std::shared_ptr<X11Window> X11System::Find(XID handle) const {
    const auto entry = windows.find(handle);
    return entry == windows.end() ? nullptr : entry->second.lock();
}

std::shared_ptr<X11Window> X11System::Find(GdkWindow* window) const {
    return window && !gdk_window_is_destroyed(window) && gdk_window_has_native(window)
               ? Find(gdk_x11_window_get_xid(window))
               : nullptr;
}

std::vector<std::shared_ptr<X11Window>> X11System::GetWindows() const {
    std::vector<std::shared_ptr<X11Window>> live;
    for (const auto& entry : windows)
        if (auto window = entry.second.lock()) live.push_back(std::move(window));
    return live;
}

GdkFilterReturn X11System::Filter(const XEvent& event) {
    if (event.type == GenericEvent && event.xcookie.extension == inputExtension) {
        HandleRawInput(event.xcookie);
        ShowWheelButtons(event.xcookie);
    }

    // Taken here because GDK would hold them back for its own frame clock.
    const auto window = event.type == Expose ? Find(event.xexpose.window) : nullptr;
    if (!window) return GDK_FILTER_CONTINUE;
    window->Tell(&WindowListener::OnExpose,
                 Rect{event.xexpose.x, event.xexpose.y, event.xexpose.width, event.xexpose.height});
    return GDK_FILTER_REMOVE;
}

void X11System::Receive(GdkEvent* event) {
    if (event->type == GDK_FOCUS_CHANGE && !event->focus_change.in) WatchForLeaving();
    if (event->type == GDK_SETTING) FollowDesktopScale();
    if (!Find(event->any.window)) return gtk_main_do_event(event);
    if (event->type == GDK_EXPOSE || (!dialogs.empty() && IsUserInput(event->type))) return;

    // Of several moves in a row only the last counts. A slow handler would otherwise fall behind the pointer, and leave
    // no time for paints and timers.
    const bool moves = event->type == GDK_MOTION_NOTIFY;
    if (moves && !events.empty() && events.back()->type == event->type &&
        events.back()->any.window == event->any.window)
        events.pop_back();
    events.emplace_back(gdk_event_copy(event));
    moves ? DispatchEventsLater() : DispatchEvents();
}

void X11System::DispatchEventsLater() {
    if (laterDispatch) return;
    laterDispatch = std::make_unique<Ticker>(0, [this] {
        laterDispatch.reset();
        DispatchEvents();
    });
}

void X11System::FollowDesktopScale() {
    const float scale = GetDesktopScale();
    if (std::exchange(desktopScale, scale) == scale) return;
    for (const auto& window : GetWindows()) RunHandler([&] { window->Tell(&WindowListener::OnScaleChange); });
}

void X11System::DispatchEvents() {
    while (holdDepth == 0 && !events.empty()) {
        const auto event = std::move(events.front());
        events.pop_front();
        const auto window = Find(event->any.window);
        if (!window) continue;
        RunHandler([&] {
            if (event->type == GDK_FOCUS_CHANGE) {
                FollowServerFocus();
                if (event->focus_change.in) ReleaseLostKeys();
            } else if (event->type == GDK_KEY_PRESS || event->type == GDK_KEY_RELEASE) {
                HandleKey(event->key, window);
            } else {
                window->HandleEvent(*event);
            }
        });
    }
}

/// GTK runs the message loop while it waits for another program. Input that arrives meanwhile must not overtake the
/// handler that is waiting.
void X11System::WithEventsHeld(const std::function<void()>& wait) {
    ++holdDepth;
    wait();
    --holdDepth;
    if (!events.empty()) DispatchEventsLater();
}

/// The focused window or else a full-screen one, which would cover a dialog that does not belong to it.
std::shared_ptr<X11Window> X11System::FindDialogOwner() const {
    if (auto focused = focus.lock()) return focused;
    for (auto& window : GetWindows())
        if (window->role == WindowRole::FullScreen && window->visible) return window;
    return nullptr;
}

int X11System::RunDialog(GtkWidget* dialog) {
    gtk_widget_realize(dialog);
    GdkWindow* surface = gtk_widget_get_window(dialog);
    const auto owner = FindDialogOwner();
    if (owner) {
        gdk_window_set_transient_for(surface, owner->GetTopLevel()->window);
        gdk_seat_ungrab(gdk_display_get_default_seat(display));
    }
    gdk_window_set_events(surface, GdkEventMask(gdk_window_get_events(surface) | GDK_PROPERTY_CHANGE_MASK));
    gtk_window_set_modal(GTK_WINDOW(dialog), true);
    gtk_window_present_with_time(GTK_WINDOW(dialog), gdk_x11_get_server_time(surface));

    focusDeadline.reset();
    dialogs.push_back(GTK_WINDOW(dialog));
    UpdatePointerLock();
    const int response = gtk_dialog_run(GTK_DIALOG(dialog));
    dialogs.pop_back();
    UpdatePointerLock();
    const bool stays = HasProgramFocus();
    gtk_widget_hide(dialog);
    if (owner && stays) RequestFocus(owner);
    gdk_display_flush(display);
    return response;
}

/// Whether one of our windows or dialogs has the focus or is about to get it.
bool X11System::HasProgramFocus() const {
    XID handle = None;
    int revert = 0;
    XGetInputFocus(server, &handle, &revert);
    return focusDeadline || gdk_x11_window_lookup_for_display(display, handle);
}

void X11System::WatchForLeaving() {
    leaveTimer = std::make_unique<Ticker>(LEAVE_PATIENCE_MILLISECONDS, [this] {
        leaveTimer.reset();
        if (HasProgramFocus()) return;
        for (const auto& window : GetWindows()) window->Tell(&WindowListener::OnProgramLeft);
    });
}

std::shared_ptr<X11Window> X11System::GetServerFocus() const {
    XID handle = None;
    int revert = 0;
    XGetInputFocus(server, &handle, &revert);
    const auto window = Find(gdk_x11_window_lookup_for_display(display, handle));
    return window ? window->GetTopLevel() : nullptr;
}

void X11System::RequestFocus(const std::shared_ptr<X11Window>& window) {
    const auto top = window->GetTopLevel();
    if (!top->visible || top->role == WindowRole::Popup) return;

    if (focusDeadline || GetServerFocus() != top) {
        gdk_window_focus(top->window, gdk_x11_get_server_time(top->window));
        focusDeadline = std::make_unique<Ticker>(FOCUS_PATIENCE_MILLISECONDS, [this] {
            focusDeadline.reset();
            FollowServerFocus();
        });
    }
    gdk_display_flush(display);
    MoveFocus(window);
}

/// Asks the server rather than believing an event, which may be older than our latest request.
void X11System::FollowServerFocus() {
    const auto actual = GetServerFocus();
    if (actual && !dialogs.empty())
        return gtk_window_present_with_time(dialogs.back(), gdk_x11_get_server_time(actual->window));
    if (const auto dialog = actual ? actual->FindDialog() : nullptr) return RequestFocus(dialog);
    const auto current = focus.lock();
    if (actual == (current ? current->GetTopLevel() : nullptr))
        focusDeadline.reset();
    else if (!focusDeadline)
        MoveFocus(actual && actual->visible ? actual : nullptr);
}

void X11System::MoveFocus(const std::shared_ptr<X11Window>& window) {
    const auto previous = std::exchange(focus, window).lock();
    if (previous == window) return;
    if (!window) {
        focusDeadline.reset();
        heldKeys.clear();
    }
    if (!previous || !window) ListenToRawInput(window != nullptr);
    UpdatePointerLock();
    gtk_im_context_reset(composer.get());
    if (previous) previous->Tell(&WindowListener::OnFocus, false);
    if (window && focus.lock() == window) window->Tell(&WindowListener::OnFocus, true);
}

Point X11System::GetPointer() {
    Point point;
    gdk_device_get_position(gdk_seat_get_pointer(gdk_display_get_default_seat(display)), nullptr, &point.x, &point.y);
    return point;
}

void X11System::SetPointer(Point point) {
    XWarpPointer(server, None, root, 0, 0, 0, 0, point.x, point.y);
    XFlush(server);
}

uint32_t X11System::GetDoubleClickTime() {
    int milliseconds = 0;
    g_object_get(gtk_settings_get_default(), "gtk-double-click-time", &milliseconds, nullptr);
    return milliseconds;
}

std::string X11System::GetClipboardText() {
    GtkClipboard* clipboard = gtk_clipboard_get(GDK_SELECTION_CLIPBOARD);
    Handle<char, g_free> text;
    Handle<GtkSelectionData, gtk_selection_data_free> bytes;
    WithEventsHeld([&] {
        // GTK's own text functions drop the carriage returns.
        bytes.reset(gtk_clipboard_wait_for_contents(clipboard, gdk_atom_intern_static_string("UTF8_STRING")));
        if (!bytes) text.reset(gtk_clipboard_wait_for_text(clipboard));
    });
    if (!bytes) return text ? text.get() : "";
    int length = 0;
    const guchar* data = gtk_selection_data_get_data_with_length(bytes.get(), &length);
    return Handle<char, g_free>(g_utf8_make_valid(reinterpret_cast<const char*>(data), std::max(length, 0))).get();
}

void X11System::SetClipboardText(const std::string& text) {
    const Handle<char, g_free> valid(g_utf8_make_valid(text.data(), gssize(text.size())));
    gtk_clipboard_set_text(gtk_clipboard_get(GDK_SELECTION_CLIPBOARD), valid.get(), -1);
    gdk_display_flush(display);
}

std::vector<long> X11System::ReadNumbers(XID window, const char* name) const {
    const Property property = ReadProperty(server, window, name);
    if (property.format != 32) return {};
    const auto* numbers = reinterpret_cast<const long*>(property.data.get());
    return {numbers, numbers + property.count};
}

std::string X11System::ReadText(XID window, const char* name) const {
    const Property property = ReadProperty(server, window, name);
    if (property.format != 8) return {};
    return {property.data.get(), property.data.get() + property.count};
}

void X11System::SendToWindowManager(XID window, const char* request, long argument) const {
    XEvent event{};
    event.xclient.type = ClientMessage;
    event.xclient.window = window;
    event.xclient.message_type = gdk_x11_get_xatom_by_name(request);
    event.xclient.format = 32;
    event.xclient.data.l[0] = argument;
    XSendEvent(server, root, False, SubstructureRedirectMask | SubstructureNotifyMask, &event);
    XFlush(server);
}

void X11System::MarkRequests() {
    constexpr unsigned WIDTHS = 1000;
    markWidth = markWidth % WIDTHS + 1;
    XResizeWindow(server, markWindow, markWidth, 1);
    XFlush(server);
}

bool X11System::HasReachedMark() const {
    XWindowAttributes attributes;
    return !XGetWindowAttributes(server, markWindow, &attributes) || unsigned(attributes.width) == markWidth;
}

std::vector<ForeignWindow> X11System::FindWindows(const std::string& title) {
    // The window manager lists the windows that are shown; hidden ones are children of the root.
    std::vector<long> candidates = ReadNumbers(root, "_NET_CLIENT_LIST");
    XID ignored = None, *children = nullptr;
    unsigned count = 0;
    XQueryTree(server, root, &ignored, &ignored, &children, &count);
    const Handle<XID, XFree> owner(children);
    candidates.insert(candidates.end(), children, children + count);

    std::vector<ForeignWindow> found;
    for (const long handle : candidates) {
        if (ReadText(handle, "_NET_WM_NAME") != title) continue;
        const auto process = ReadNumbers(handle, "_NET_WM_PID");
        const std::string program = process.empty() ? "" : ProgramOf(process[0]);
        if (!program.empty()) found.push_back({uint64_t(handle), int(process[0]), program});
    }
    return found;
}

void X11System::ActivateWindow(const ForeignWindow& window) {
    SendToWindowManager(window.handle, "_NET_ACTIVE_WINDOW", SOURCE_USER);
    XSync(server, False);
}

bool X11System::SendToWindow(const ForeignWindow& window, int tag, const std::string& bytes) {
    return DataChannel::Send(window.process, {window.handle, tag, bytes});
}

} // namespace BrelkEngine::Desktop
