#pragma once

#include <bit>
#include <cstdint>

namespace BrelkEngine {

/// IEEE 754 binary16, rounded to the nearest even. Too large a value becomes infinity.
constexpr uint16_t FloatToHalf(float value) {
    constexpr uint32_t FLOAT_INFINITY = 0x7F800000, FIRST_OVERFLOW = 0x47800000, FIRST_NORMAL = 0x38800000;
    constexpr uint32_t EXPONENT_SHIFT = (127 - 15) << 23;
    const uint32_t bits = std::bit_cast<uint32_t>(value);
    const uint32_t magnitude = bits & 0x7FFFFFFF;

    uint32_t half;
    if (magnitude >= FIRST_OVERFLOW) {
        half = magnitude > FLOAT_INFINITY ? 0x7E00 : 0x7C00;
    } else if (magnitude < FIRST_NORMAL) {
        // Beside 0.5 a float's last place is the half's subnormal step, so the addition does the rounding.
        half = std::bit_cast<uint32_t>(std::bit_cast<float>(magnitude) + 0.5f) - std::bit_cast<uint32_t>(0.5f);
    } else {
        half = (magnitude - EXPONENT_SHIFT + 0xFFF + ((magnitude >> 13) & 1)) >> 13;
    }
    return static_cast<uint16_t>(((bits >> 16) & 0x8000) | half);
}

constexpr float HalfToFloat(uint16_t half) {
    const uint32_t exponent = (half >> 10) & 0x1F;
    const uint32_t mantissa = half & 0x3FF;
    const uint32_t floatExponent = exponent == 0x1F ? 0xFF : exponent + (127 - 15);
    const float magnitude = exponent == 0 ? static_cast<float>(mantissa) * 0x1p-24f
                                          : std::bit_cast<float>(floatExponent << 23 | mantissa << 13);
    return half & 0x8000 ? -magnitude : magnitude;
}

} // namespace BrelkEngine
