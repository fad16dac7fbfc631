#include "Classes/Core/Report.h"
#include "Platform/Desktop/Input.h"
#include "Platform/Desktop/X11/X11System.h"
#include "Platform/Desktop/X11/X11Window.h"

#include <span>

namespace BrelkEngine::Desktop {
namespace {

constexpr int LOCK_RETRY_MILLISECONDS = 50;

/// A run of `count` key symbols and the KeyCode of the first.
const struct {
    unsigned symbol;
    int key;
    unsigned count = 1;
} KEYS[] = {
    // clang-format off
    {GDK_KEY_a, KEY_A, 26}, {GDK_KEY_0, KEY_D0, 10}, {GDK_KEY_KP_0, KEY_NUMPAD0, 10}, {GDK_KEY_F1, KEY_F1, 24},
    {GDK_KEY_BackSpace, KEY_BACKSPACE}, {GDK_KEY_Tab, KEY_TAB}, {GDK_KEY_Return, KEY_ENTER},
    {GDK_KEY_Escape, KEY_ESCAPE}, {GDK_KEY_space, KEY_SPACE}, {GDK_KEY_Pause, KEY_PAUSE},
    {GDK_KEY_Shift_L, KEY_SHIFT}, {GDK_KEY_Shift_R, KEY_SHIFT}, {GDK_KEY_Control_L, KEY_CONTROL},
    {GDK_KEY_Control_R, KEY_CONTROL}, {GDK_KEY_Alt_L, KEY_ALT}, {GDK_KEY_Alt_R, KEY_ALT},
    {GDK_KEY_Super_L, KEY_LEFTSUPER, 2}, {GDK_KEY_Menu, KEY_CONTEXTMENU}, {GDK_KEY_Print, KEY_PRINTSCREEN},
    {GDK_KEY_Caps_Lock, KEY_CAPSLOCK}, {GDK_KEY_Num_Lock, KEY_NUMLOCK}, {GDK_KEY_Scroll_Lock, KEY_SCROLLLOCK},
    {GDK_KEY_Home, KEY_HOME, 5}, {GDK_KEY_Page_Up, KEY_PAGEUP, 3}, {GDK_KEY_Insert, KEY_INSERT},
    {GDK_KEY_Delete, KEY_DELETE},
    {GDK_KEY_KP_Home, KEY_HOME, 5}, {GDK_KEY_KP_Page_Up, KEY_PAGEUP, 3}, {GDK_KEY_KP_Insert, KEY_INSERT, 2},
    {GDK_KEY_KP_Begin, KEY_CLEAR}, {GDK_KEY_KP_Enter, KEY_ENTER}, {GDK_KEY_KP_Multiply, KEY_NUMPADMULTIPLY, 2},
    {GDK_KEY_KP_Separator, KEY_NUMPADPERIOD}, {GDK_KEY_KP_Subtract, KEY_NUMPADSUBTRACT, 3},
    {GDK_KEY_semicolon, KEY_SEMICOLON}, {GDK_KEY_equal, KEY_EQUALS}, {GDK_KEY_plus, KEY_EQUALS},
    {GDK_KEY_comma, KEY_COMMA, 4}, {GDK_KEY_grave, KEY_TILDE}, {GDK_KEY_bracketleft, KEY_OPENBRACKET, 3},
    {GDK_KEY_apostrophe, KEY_QUOTES},
    // clang-format on
};

int KeyOfSymbol(unsigned symbol) {
    for (const auto& run : KEYS)
        if (symbol - run.symbol < run.count) return run.key + int(symbol - run.symbol);
    return 0;
}

/// The KeyCode that a hardware key has on a US keyboard, or 0. X11 counts the keys of every PC keyboard alike.
int KeyOfPosition(unsigned hardwareKey) {
    constexpr struct {
        unsigned first;
        std::string_view symbols;
    } ROWS[] = {{10, "1234567890-="}, {24, "qwertyuiop[]"}, {38, "asdfghjkl;'`"}, {51, "\\zxcvbnm,./"}};
    for (const auto& [first, symbols] : ROWS)
        if (hardwareKey - first < symbols.size()) return KeyOfSymbol(symbols[hardwareKey - first]);
    return 0;
}

/// Whether some key of a layout gives this code. Group -1 stands for any of the keyboard's layouts.
bool HasKeyFor(GdkKeymap* keymap, int key, int group = -1) {
    for (const auto& run : KEYS) {
        if (unsigned(key - run.key) >= run.count) continue;
        GdkKeymapKey* found = nullptr;
        int count = 0;
        gdk_keymap_get_entries_for_keyval(keymap, run.symbol + (key - run.key), &found, &count);
        const Handle<GdkKeymapKey, g_free> owner(found);
        if (std::ranges::any_of(std::span(found, count), [group](const GdkKeymapKey& entry) {
                return entry.level == 0 && (group < 0 || entry.group == group);
            }))
            return true;
    }
    return false;
}

bool IsLetter(int key) {
    return key >= KEY_A && key <= KEY_Z;
}

bool IsDigit(int key) {
    return key >= KEY_D0 && key <= KEY_D9;
}

/// 0 for a key without a code. Letters follow the layout, and Shift changes nothing.
int TranslateKey(GdkDisplay* display, const GdkEventKey& event) {
    if (event.keyval >= GDK_KEY_KP_Space && event.keyval <= GDK_KEY_KP_Equal) return KeyOfSymbol(event.keyval);

    GdkKeymap* keymap = gdk_keymap_get_for_display(display);
    const auto keyAt = [&](int group, int modifiers) {
        unsigned symbol = 0;
        gdk_keymap_translate_keyboard_state(keymap, event.hardware_keycode, GdkModifierType(modifiers), group, &symbol,
                                            nullptr, nullptr, nullptr);
        return KeyOfSymbol(gdk_keyval_to_lower(symbol));
    };

    // Some layouts have their digits on the shifted level; others have their Latin letters in another group.
    const int shifted = keyAt(event.group, GDK_SHIFT_MASK);
    if (IsDigit(shifted)) return shifted;

    // Layouts without Latin letters, such as the Hebrew and the Kazakh one, have punctuation in some places of letters
    // and digits.
    const int place = KeyOfPosition(event.hardware_keycode);
    if ((IsLetter(place) || IsDigit(place)) && !HasKeyFor(keymap, KEY_A, event.group)) {
        for (const int group : {0, 1, 2, 3})
            if (const int key = keyAt(group, 0); IsLetter(key) || IsDigit(key)) return key;
        return place;
    }
    for (const int group : {int(event.group), 0, 1, 2, 3})
        if (const int key = keyAt(group, 0)) return key;

    // Another letter that has no code of its own goes by its place.
    return HasKeyFor(keymap, place) ? 0 : place;
}

/// 0 when the key stands for none.
char16_t ControlCharacterOf(int key, unsigned modifiers) {
    const bool control = (modifiers & (GDK_CONTROL_MASK | GDK_MOD1_MASK)) == GDK_CONTROL_MASK;
    if (key == KEY_BACKSPACE) return control ? CHARACTER_DELETE_WORD : CHARACTER_BACKSPACE;
    return control && IsLetter(key) ? char16_t(key - KEY_A + 1) : 0;
}

} // namespace

void X11System::HandleKey(GdkEventKey& event, std::shared_ptr<X11Window> window) {
    if (auto focused = focus.lock()) window = std::move(focused);

    const bool down = event.type == GDK_KEY_PRESS;
    const auto held = heldKeys.extract(event.hardware_keycode);
    const int key = down || held.empty() ? TranslateKey(display, event) : held.mapped();
    if (down) heldKeys[event.hardware_keycode] = key;

    const bool composing = gtk_im_context_filter_keypress(composer.get(), &event);
    std::u16string typed = WString(std::exchange(composedText, {}));
    // Numbers are written with a point, whatever the layout puts on the keypad.
    if (key == KEY_NUMPADPERIOD && typed == u",") typed = u".";
    if (const char16_t control = down && !composing ? ControlCharacterOf(key, event.state) : 0) typed += control;

    if (key != 0) window->Tell(&WindowListener::OnKey, key, down);
    for (const char16_t unit : typed) window->Tell(&WindowListener::OnCharacter, unit);
}

/// The window manager borrows the keyboard for its shortcuts, and keeps the releases of that time to itself.
void X11System::ReleaseLostKeys() {
    char down[32] = {};
    XQueryKeymap(server, down);
    for (const auto& [hardwareKey, key] : std::map(heldKeys)) {
        if (hardwareKey / 8 < sizeof down && down[hardwareKey / 8] >> hardwareKey % 8 & 1) continue;
        heldKeys.erase(hardwareKey);
        if (const auto window = focus.lock(); window && key != 0) window->Tell(&WindowListener::OnKey, key, false);
    }
}

/// Keeps the pointer in the focused window while it is hidden, so that it can neither click elsewhere nor, under
/// XWayland, run out of motion at the window's edge.
void X11System::UpdatePointerLock() {
    const auto focused = focus.lock();
    const bool hidesPointer = focused && focused->visible && focused->cursor == CURSOR_NONE;
    const auto wanted = hidesPointer && pointerReportsMotion && dialogs.empty() ? focused : nullptr;
    pointerLockRetry.reset();
    if (wanted == pointerLock.lock()) return;

    if (!pointerLock.expired()) XUngrabPointer(server, CurrentTime);
    pointerLock.reset();
    if (wanted) {
        constexpr unsigned EVENTS = ButtonPressMask | ButtonReleaseMask | PointerMotionMask;
        if (XGrabPointer(server, wanted->handle, True, EVENTS, GrabModeAsync, GrabModeAsync, wanted->handle, None,
                         CurrentTime) == GrabSuccess)
            pointerLock = wanted;
        else // the window is not on the screen yet, or the window manager is busy with a click
            pointerLockRetry = std::make_unique<Ticker>(LOCK_RETRY_MILLISECONDS, [this] { UpdatePointerLock(); });
    }
    XFlush(server);
}

/// Raw input comes for the whole screen, so it is only asked for while one of our windows has the focus.
void X11System::ListenToRawInput(bool listen) {
    unsigned char bits[XIMaskLen(XI_LASTEVENT)] = {};
    if (listen) {
        XISetMask(bits, XI_RawMotion);
        XISetMask(bits, XI_RawButtonPress);
    }
    XIEventMask mask{XIAllMasterDevices, sizeof bits, bits};
    const ErrorTrap trap;
    if (!inputExtension || XISelectEvents(server, root, &mask, 1) != Success)
        Warn("Error: Failed to register raw input devices.");
    pointerDevices.clear();
}

X11System::PointerDevice& X11System::GetPointerDevice(int id) {
    const auto [entry, added] = pointerDevices.try_emplace(id);
    PointerDevice& device = entry->second;
    if (!added) return device;

    const ErrorTrap trap;
    int count = 0;
    const Handle<XIDeviceInfo, XIFreeDeviceInfo> info(XIQueryDevice(server, id, &count));
    if (!info) return device;
    // Whatever range XWayland gives for its pointer.
    const bool countsPixels = std::string_view(info->name).starts_with("xwayland-");
    const int screen[] = {DisplayWidth(server, DefaultScreen(server)), DisplayHeight(server, DefaultScreen(server))};
    for (const XIAnyClassInfo* feature : std::span(info->classes, info->num_classes)) {
        if (feature->type != XIValuatorClass) continue;
        const auto* axis = reinterpret_cast<const XIValuatorClassInfo*>(feature);
        if (axis->number > 1 || axis->mode != XIModeAbsolute || axis->max <= axis->min) continue;
        device.absolute = true;
        if (!countsPixels) device.pixelsPerUnit[axis->number] = screen[axis->number] / (axis->max - axis->min);
    }
    return device;
}

void X11System::HandleRawInput(const XGenericEventCookie& cookie) {
    const auto window = cookie.data ? focus.lock() : nullptr;
    if (!window) return;
    const auto& event = *static_cast<const XIRawEvent*>(cookie.data);
    if (cookie.evtype == XI_RawMotion) return HandleRawMotion(event, *window);

    // The window manager keeps the presses on its frames to itself.
    constexpr int LEFT_BUTTON = 1;
    if (cookie.evtype != XI_RawButtonPress || event.detail != LEFT_BUTTON) return;
    const auto top = window->GetTopLevel();
    if (top->IsFrameAt(GetPointer())) RunHandler([&] { top->Tell(&WindowListener::OnFramePress); });
}

/// GDK would keep back the buttons that a fine wheel presses.
void X11System::ShowWheelButtons(const XGenericEventCookie& cookie) {
    constexpr int WHEEL_UP = 4, WHEEL_DOWN = 5;
    if (cookie.evtype != XI_ButtonPress || !cookie.data) return;
    auto& event = *static_cast<XIDeviceEvent*>(cookie.data);
    if (event.detail == WHEEL_UP || event.detail == WHEEL_DOWN) event.flags &= ~XIPointerEmulated;
}

void X11System::HandleRawMotion(const XIRawEvent& event, X11Window& window) {
    const auto hasAxis = [&](int axis) {
        return event.valuators.mask_len > 0 && XIMaskIsSet(event.valuators.mask, axis);
    };
    if (!hasAxis(0) && !hasAxis(1)) return; // a wheel

    // Tablets and virtual machines report positions instead of motion.
    PointerDevice& device = GetPointerDevice(event.sourceid);
    double motion[2] = {};
    const double* reading = event.raw_values;
    for (const int axis : {0, 1}) {
        if (!hasAxis(axis)) continue;
        const double value = *reading++ * device.pixelsPerUnit[axis];
        motion[axis] = device.absolute ? value - std::exchange(device.last[axis], value).value_or(value) : value;
    }
    if (std::exchange(pointerReportsMotion, !device.absolute) == device.absolute) UpdatePointerLock();

    // The server reports to a client that holds the pointer twice: as that, and as one that asked.
    const RawMotion report{event.sourceid, event.time, motion[0], motion[1]};
    if (!pointerLock.expired() && std::exchange(awaitedTwin, std::nullopt) == report) return;
    awaitedTwin = report;
    window.Tell(&WindowListener::OnRawMotion, float(motion[0]), float(motion[1]));
}

} // namespace BrelkEngine::Desktop
