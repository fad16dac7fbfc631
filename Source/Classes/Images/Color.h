#pragma once

#include <cstdint>

namespace BrelkEngine {

/// Packs the low eight bits of each channel into a colour word, red in the lowest byte.
constexpr uint32_t Rgba(int r, int g, int b, int a = 255) {
    return uint32_t(r & 255) | uint32_t(g & 255) << 8 | uint32_t(b & 255) << 16 | uint32_t(a & 255) << 24;
}

constexpr uint8_t Red(uint32_t color) {
    return uint8_t(color);
}

constexpr uint8_t Green(uint32_t color) {
    return uint8_t(color >> 8);
}

constexpr uint8_t Blue(uint32_t color) {
    return uint8_t(color >> 16);
}

constexpr uint8_t Alpha(uint32_t color) {
    return uint8_t(color >> 24);
}

} // namespace BrelkEngine
