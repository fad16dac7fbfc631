#pragma once

#include "Classes/Math/Vector.h"

#include <memory>
#include <optional>

namespace BrelkEngine {

class Window;

namespace Editor {

/// Scales a size for the window's display. It is never larger than the work area, which the desktop's panels leave
/// free.
iVec2 FitToDisplay(const Window& window, const iVec2& size);

/// Gives a window a size in pixels, and the nearest place to `corner` at which all of it is in view; without a corner,
/// the middle of its display.
void PlaceWindow(Window& window, const iVec2& size, std::optional<iVec2> corner = std::nullopt);

} // namespace Editor
} // namespace BrelkEngine
