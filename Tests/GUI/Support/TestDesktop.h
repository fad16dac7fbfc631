#pragma once

#include "Classes/GUI/Window.h"
#include "Platform/Desktop/MessageLoop.h"
#include "Tests/Support/WaitUntil.h"

// Real windows on a screen that belongs to this test process. Input arrives some time after it was sent, so wait for
// its effect with PumpUntil.

namespace BrelkEngine::Testing {

inline constexpr iVec2 TEST_SCREEN_SIZE(1920, 1080);

/// Starts Xvfb and openbox, which end with the process, and points DISPLAY at them. Later calls do nothing.
void StartDesktop(int dotsPerInch = 96);

/// Handles window messages until the condition holds. Leaves the event queue alone.
template <class Condition>
[[nodiscard]] bool PumpUntil(Condition condition, uint32_t milliseconds = 30000) {
    return WaitUntil([&] { return Desktop::PumpMessages(), condition(); }, milliseconds);
}

/// Whether the server shows the window.
bool IsOnScreen(const std::shared_ptr<Window>& window);

/// Waits until the window is on the screen, painted, and really has the focus if it is the active one.
[[nodiscard]] bool WaitUntilShown(const std::shared_ptr<Window>& window);

/// The number of windows on the server, of all programs.
int CountServerWindows();

/// Runs a shell command while handling messages, and gives its output. Throws when it fails.
String RunWhilePumping(const String& command);

/// For example Xdotool("key ctrl+v"). Keys can overtake a "mousedown", so wait for its effect first.
String Xdotool(const String& arguments);

/// Types any characters, adding keys for those that the layout lacks.
void TypeText(const String& text);

/// Points are in the window's client area; buttons are X11's: 1 left, 2 middle, 3 right, 4 and 5 the wheel.
/// Clicks have been delivered when these return.
void MovePointer(const std::shared_ptr<Window>& window, int x, int y);
void ClickAt(const std::shared_ptr<Window>& window, int x, int y, int button = 1, int times = 1);
void ClickOn(const std::shared_ptr<Widget>& widget);

struct Screenshot {
    iVec2 size;
    std::vector<uint32_t> pixels;

    /// 0xRRGGBB.
    uint32_t At(int x, int y) const { return pixels.at(y * size.x + x); }

    /// Writes a PPM file, to be looked at.
    void Save(const String& path) const;
};

/// What the screen shows in the window's client area, with child windows and pop-ups; with null, the whole screen.
Screenshot TakeScreenshot(const std::shared_ptr<Window>& window = nullptr);

} // namespace BrelkEngine::Testing
