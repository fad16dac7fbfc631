#pragma once

#include "Classes/GUI/Widget.h"
#include "Platform/Desktop/Geometry.h"

namespace BrelkEngine {

/// Brings a caller's position or size into a range far beyond any screen, within which sums of them cannot overflow.
inline int LimitPixels(int value) {
    constexpr int LIMIT = 1 << 26;
    return std::clamp(value, -LIMIT, LIMIT);
}

inline iVec2 LimitPixels(int x, int y) {
    return {LimitPixels(x), LimitPixels(y)};
}

inline Desktop::Rect ToRect(const iVec2& position, const iVec2& size) {
    return {position.x, position.y, size.x, size.y};
}

/// A widget's rectangle in window coordinates.
inline Desktop::Rect GlobalRect(const Widget& widget) {
    return ToRect(widget.GetPosition(true), widget.GetSize());
}

/// The same, less the padding.
inline Desktop::Rect GlobalClientRect(const Widget& widget) {
    const iVec4 padding = widget.GetPadding();
    return Desktop::Margins{padding.x, padding.y, padding.z, padding.w}.Inside(GlobalRect(widget));
}

} // namespace BrelkEngine
