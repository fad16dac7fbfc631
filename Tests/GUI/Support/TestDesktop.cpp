#include "Tests/GUI/Support/TestDesktop.h"

#include "Classes/Files/BufferStream.h"
#include "Classes/GUI/Shell.h"
#include "Classes/GUI/Widget.h"
#include "Platform/Desktop/Handle.h"
#include "Platform/Desktop/Painter.h"
#include "Platform/Desktop/WindowSystem.h"
#include "Tests/Support/Folders.h"

#include <X11/Xatom.h>
#include <X11/Xutil.h>
#include <X11/extensions/XTest.h>
#include <filesystem>
#include <fstream>
#include <future>
#include <span>

namespace BrelkEngine::Testing {
namespace {

::Display* server = nullptr;

/// The shell around the program ends it when this process closes the pipe, which even a crash does.
void StartCompanion(const String& command) {
    if (!popen(("exec >/dev/null 2>&1; " + command + " & read line; kill $!").c_str(), "we"))
        throw std::runtime_error("cannot start " + command);
}

String AwaitLine(const String& path, const String& program) {
    if (!WaitUntil([&] { return ReadBytes(path).ends_with('\n'); }))
        throw std::runtime_error(program + " did not start");
    return String(ReadBytes(path)).Trim();
}

/// Handles everything that the server has sent so far.
void CatchUp() {
    Desktop::GetWindowSystem()->GetPointer();
    Desktop::PumpMessages();
}

std::vector<XID> ChildrenOf(XID window) {
    XID ignored = 0, *children = nullptr;
    unsigned count = 0;
    if (!XQueryTree(server, window, &ignored, &ignored, &children, &count)) return {};
    std::vector<XID> list(children, children + count);
    XFree(children);
    return list;
}

int CountDescendants(XID window) {
    int count = 0;
    for (const XID child : ChildrenOf(window)) count += 1 + CountDescendants(child);
    return count;
}

bool HasServerFocus(std::shared_ptr<Window> window) {
    while (window->GetStyle() & WINDOW_CHILD && window->GetParent()) window = window->GetParent();
    XID focus = 0;
    int revert = 0;
    XGetInputFocus(server, &focus, &revert);
    return focus == window->GetHandle() || std::ranges::count(ChildrenOf(window->GetHandle()), focus);
}

/// The first key from a new device counts as a change of layout, on which the window manager lets go of its shortcuts
/// for a moment. So that key must come before the window manager does.
void IntroduceKeyboard() {
    for (const bool down : {true, false})
        XTestFakeKeyEvent(server, XKeysymToKeycode(server, XK_Shift_L), down, CurrentTime);
}

/// Gives the character a key that had no meaning, unless it has one.
void ProvideKey(char32_t character) {
    constexpr KeySym UNICODE_SYMBOLS = 0x1000000;
    const KeySym wanted = character <= XK_ydiaeresis ? character : UNICODE_SYMBOLS + character;
    int first = 0, last = 0, levels = 0;
    XDisplayKeycodes(server, &first, &last);
    const Desktop::Handle<KeySym, XFree> layout(XGetKeyboardMapping(server, first, last - first + 1, &levels));
    const std::span symbols(layout.get(), (last - first + 1) * levels);
    if (std::ranges::count(symbols, wanted)) return;

    for (int key = last; key > first; --key) {
        if (std::ranges::count(symbols.subspan((key - first) * levels, levels), KeySym(NoSymbol)) < levels) continue;
        KeySym plainAndShifted[] = {wanted, wanted};
        XChangeKeyboardMapping(server, key, std::size(plainAndShifted), plainAndShifted, 1);
        XSync(server, False);
        return;
    }
    throw std::runtime_error("no key is free");
}

bool IsButtonDown(int button) {
    XID window = 0;
    int coordinate = 0;
    unsigned held = 0;
    XQueryPointer(server, DefaultRootWindow(server), &window, &window, &coordinate, &coordinate, &coordinate,
                  &coordinate, &held);
    return held & Button1Mask << (button - 1);
}

} // namespace

void StartDesktop(int dotsPerInch) {
    if (server) return;
    const TempFolder folder;
    StartCompanion("Xvfb -displayfd 3 -noreset -nolisten tcp -screen 0 " + String(TEST_SCREEN_SIZE.x) + "x" +
                   String(TEST_SCREEN_SIZE.y) + "x24 3>" + String(QuoteArgument(folder / "number")));
    setenv("DISPLAY", (":" + AwaitLine(folder / "number", "Xvfb")).c_str(), true);
    setenv("NO_AT_BRIDGE", "1", true);
    setenv("GSETTINGS_BACKEND", "memory", true);
    setenv("DBUS_SESSION_BUS_ADDRESS", "disabled:", true);

    server = XOpenDisplay(nullptr);
    if (!server) throw std::runtime_error("cannot connect to Xvfb");
    const String resources = "Xft.dpi: " + String(dotsPerInch) + "\n";
    XChangeProperty(server, DefaultRootWindow(server), XA_RESOURCE_MANAGER, XA_STRING, 8, PropModeReplace,
                    reinterpret_cast<const unsigned char*>(resources.data()), resources.GetSize());
    XWarpPointer(server, 0, DefaultRootWindow(server), 0, 0, 0, 0, TEST_SCREEN_SIZE.x - 1, TEST_SCREEN_SIZE.y - 1);
    IntroduceKeyboard();
    XSync(server, False);

    const String announce = folder.Write("announce", "echo >" + String(QuoteArgument(folder / "ready")));
    StartCompanion("openbox --sm-disable --startup " + String(QuoteArgument("sh " + QuoteArgument(announce))));
    AwaitLine(folder / "ready", "openbox");

    if (!Desktop::GetWindowSystem()) throw std::runtime_error("cannot open the test desktop");
    Desktop::Painter::SetSystemFont("Liberation Sans");
}

bool IsOnScreen(const std::shared_ptr<Window>& window) {
    XWindowAttributes attributes;
    return XGetWindowAttributes(server, window->GetHandle(), &attributes) && attributes.map_state == IsViewable;
}

bool WaitUntilShown(const std::shared_ptr<Window>& window) {
    const bool shown =
        PumpUntil([&] { return IsOnScreen(window) && (ActiveWindow() != window || HasServerFocus(window)); });
    CatchUp();
    return shown;
}

int CountServerWindows() {
    CatchUp();
    XGrabServer(server);
    const int count = CountDescendants(DefaultRootWindow(server));
    XUngrabServer(server);
    XSync(server, False);
    return count;
}

String RunWhilePumping(const String& command) {
    const auto output = CreateBufferStream();
    auto result = std::async(std::launch::async,
                             [&] { return Command("exec timeout 25 sh -c " + QuoteArgument(command), output); });
    const bool ended = PumpUntil([&] { return result.wait_for(std::chrono::seconds(0)) == std::future_status::ready; });
    if (!ended || result.get() != 0) throw std::runtime_error("failed: " + command);
    CatchUp();
    return output->GetSize() > 0 ? output->GetBuffer()->PeekString(0) : String();
}

String Xdotool(const String& arguments) {
    return RunWhilePumping("LC_ALL=C.UTF-8 xdotool " + arguments);
}

void TypeText(const String& text) {
    // Left to itself xdotool lends a key for one press, and may take it back before the window has looked it up.
    for (const char32_t character : std::filesystem::path(std::u8string(text.begin(), text.end())).u32string())
        ProvideKey(character);
    Xdotool("type -- " + String(QuoteArgument(text)));
}

void MovePointer(const std::shared_ptr<Window>& window, int x, int y) {
    window->SetMousePosition(x, y);
    CatchUp();
}

void ClickAt(const std::shared_ptr<Window>& window, int x, int y, int button, int times) {
    MovePointer(window, x, y);

    // Each press freezes the pointer until the window manager has passed it on. If it does so while the next press is
    // down, the server merges the two clicks, so the window manager is kept out until all are made.
    XGrabServer(server);
    for (int i = 0; i < times; ++i)
        for (const bool down : {true, false}) XTestFakeButtonEvent(server, button, down, CurrentTime);
    XUngrabServer(server);
    if (!WaitUntil([&] { return !IsButtonDown(button); })) throw std::runtime_error("the pointer stays frozen");
    CatchUp();
}

void ClickOn(const std::shared_ptr<Widget>& widget) {
    const iVec2 centre = widget->GetPosition(true) + widget->GetSize() / 2;
    ClickAt(widget->GetWindow(), centre.x, centre.y);
}

void Screenshot::Save(const String& path) const {
    std::ofstream file(path, std::ios::binary);
    file << "P6 " << size.x << ' ' << size.y << " 255\n";
    for (const uint32_t pixel : pixels) file << char(pixel >> 16) << char(pixel >> 8) << char(pixel);
}

Screenshot TakeScreenshot(const std::shared_ptr<Window>& window) {
    // The first round paints what is due; the second makes sure that the server has it.
    CatchUp();
    CatchUp();
    const iVec2 corner = TransformCoord(0, 0, window, nullptr), size = window ? window->ClientSize() : TEST_SCREEN_SIZE;
    const Desktop::Rect wanted{corner.x, corner.y, size.x, size.y};
    const Desktop::Rect area = wanted.Intersection({0, 0, TEST_SCREEN_SIZE.x, TEST_SCREEN_SIZE.y});

    Screenshot shot{size, std::vector<uint32_t>(size.x * size.y)};
    if (area.Empty()) return shot;
    XImage* image =
        XGetImage(server, DefaultRootWindow(server), area.x, area.y, area.width, area.height, AllPlanes, ZPixmap);
    for (int y = 0; y < area.height; ++y)
        for (int x = 0; x < area.width; ++x)
            shot.pixels[(area.y - corner.y + y) * size.x + area.x - corner.x + x] = XGetPixel(image, x, y) & 0xFFFFFF;
    XDestroyImage(image);
    return shot;
}

} // namespace BrelkEngine::Testing
