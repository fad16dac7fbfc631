#pragma once

#include "Classes/Math/Vector.h"

namespace BrelkEngine::Editor {

inline constexpr Vec4 NO_COLOR(0, 0, 0, 0);

/// The width of one button of a strip in the toolbar.
inline constexpr int STRIP_BUTTON_WIDTH = 40;

} // namespace BrelkEngine::Editor
