#pragma once

#include <algorithm>

namespace BrelkEngine::Desktop {

struct Point {
    int x = 0, y = 0;

    bool operator==(const Point&) const = default;
};

struct Size {
    int width = 0, height = 0;

    bool operator==(const Size&) const = default;
};

/// Whole pixels; the right and bottom edges lie outside.
struct Rect {
    int x = 0, y = 0, width = 0, height = 0;

    bool operator==(const Rect&) const = default;

    int Right() const { return x + width; }
    int Bottom() const { return y + height; }
    Point Origin() const { return {x, y}; }
    Size Extent() const { return {width, height}; }
    bool Empty() const { return width <= 0 || height <= 0; }
    bool Contains(int px, int py) const { return px >= x && py >= y && px < Right() && py < Bottom(); }

    Rect Intersection(const Rect& other) const {
        const int left = std::max(x, other.x), top = std::max(y, other.y);
        return {left, top, std::max(std::min(Right(), other.Right()) - left, 0),
                std::max(std::min(Bottom(), other.Bottom()) - top, 0)};
    }

    /// The smallest rectangle around both; an empty one adds nothing.
    Rect Union(const Rect& other) const {
        if (Empty()) return other;
        if (other.Empty()) return *this;
        const int left = std::min(x, other.x), top = std::min(y, other.y);
        return {left, top, std::max(Right(), other.Right()) - left, std::max(Bottom(), other.Bottom()) - top};
    }
};

/// The widths of a window's frame.
struct Margins {
    int left = 0, right = 0, top = 0, bottom = 0;

    bool operator==(const Margins&) const = default;

    Rect Around(const Rect& r) const {
        return {r.x - left, r.y - top, r.width + left + right, r.height + top + bottom};
    }
    Rect Inside(const Rect& r) const {
        return {r.x + left, r.y + top, std::max(r.width - left - right, 0), std::max(r.height - top - bottom, 0)};
    }
};

} // namespace BrelkEngine::Desktop
