#pragma once

namespace BrelkEngine {

/// The first and the second UTF-16 unit of a character beyond the basic plane.
constexpr bool IsHighSurrogate(char32_t unit) {
    return unit >= 0xD800 && unit < 0xDC00;
}

constexpr bool IsLowSurrogate(char32_t unit) {
    return unit >= 0xDC00 && unit < 0xE000;
}

} // namespace BrelkEngine
