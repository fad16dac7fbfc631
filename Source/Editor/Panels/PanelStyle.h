#pragma once

namespace BrelkEngine::Editor {

/// The width of one button of a strip in the toolbar.
inline constexpr int STRIP_BUTTON_WIDTH = 40;

} // namespace BrelkEngine::Editor
