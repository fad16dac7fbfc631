#pragma once

#include "Tests/GUI/Support/TestDesktop.h"

// What a user sees and does in a window of another program. Call StartDesktop() first.

namespace BrelkEngine::Testing {

/// The title of the active window; empty when there is none.
String ActiveTitle();

/// The client area of the active window, as the screen shows it.
Screenshot ShowActive();

/// Clicks a point of the active window's client area.
void ClickActive(iVec2 point);

/// Whether the active window shows more than a plain colour.
bool HasDrawn();

} // namespace BrelkEngine::Testing
