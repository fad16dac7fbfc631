#pragma once

#include "Classes/Math/Vector.h"

#include <array>
#include <functional>

namespace BrelkEngine {

/// What a colour of an interface or widget is used for.
enum ColorRole {
    COLOR_ALL = -1, ///< only for Widget::ResetColor
    COLOR_BACKGROUND,
    COLOR_SUNKEN,
    COLOR_RAISED,
    COLOR_BORDER,
    COLOR_FOREGROUND,
    COLOR_SELECTION,
    COLOR_HIGHLIGHT,
    COLOR_SELECTED_TEXT,
    COLOR_SLIDER_ARROW,
    COLOR_SLIDER_TRACK,
    COLOR_SLIDER_TRACK_HOVERED,
    COLOR_MENU_BORDER,
    COLOR_POPUP,
    COLOR_ROLE_COUNT
};

/// Red, green, blue and alpha from 0 to 1, indexed by ColorRole.
using ColorScheme = std::array<Vec4, COLOR_ROLE_COUNT>;

/// Changes the colours of a scheme for one widget.
using ColorAdapter = std::function<void(ColorScheme&)>;

/// For Widget::AdaptColors: lets the parent show through.
void ClearBackground(ColorScheme& colors);

/// The same, for a panel as deep as a text field.
void SinkBackground(ColorScheme& colors);

/// The dark scheme that every interface starts with.
const ColorScheme& DefaultColorScheme();

/// The key of a role in colour-scheme files.
const char* ColorRoleName(int role);

/// Raises "Index out of range." unless 0 <= index < count.
void CheckIndex(int index, size_t count);

} // namespace BrelkEngine
