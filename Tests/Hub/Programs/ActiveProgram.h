#pragma once

#include "Platform/System/ChildProcess.h"
#include "Tests/GUI/Support/TestDesktop.h"

// What a user sees and does in a window of another program. Call StartDesktop() first.

namespace BrelkEngine::Testing {

/// Milliseconds for a program to start, install or be built on a busy machine.
inline constexpr uint32_t LONG_WAIT = 600000;

/// The title of the active window; empty when there is none.
String ActiveTitle();

/// The client area of the active window, as the screen shows it.
Screenshot ShowActive();

/// Clicks a point of the active window's client area.
void ClickActive(iVec2 point);

/// Whether the active window shows more than a plain colour.
bool HasDrawn();

/// Waits until the program shows what it should, and closes its window. It must end well and report no error.
void ExpectPicture(Platform::ChildProcess& program, const std::function<bool()>& isShown = HasDrawn);

} // namespace BrelkEngine::Testing
