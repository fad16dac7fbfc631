#include "Classes/Files/Base64.h"

#include <array>
#include <cstdint>

namespace BrelkEngine {

namespace {

constexpr std::string_view ALPHABET = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
constexpr int DIGIT_BITS = 6;
constexpr uint32_t DIGIT_MASK = (1 << DIGIT_BITS) - 1;

constexpr auto DIGIT_VALUES = [] {
    std::array<int8_t, 256> values;
    values.fill(-1);
    for (size_t i = 0; i < ALPHABET.size(); ++i) values[ALPHABET[i]] = static_cast<int8_t>(i);
    return values;
}();

} // namespace

std::string DecodeBase64(std::string_view text) {
    std::string bytes;
    bytes.reserve(text.size() * DIGIT_BITS / 8);
    uint32_t bits = 0;
    int count = 0;
    for (const uint8_t digit : text) {
        if (DIGIT_VALUES[digit] < 0) break;
        bits = bits << DIGIT_BITS | DIGIT_VALUES[digit];
        count += DIGIT_BITS;
        if (count >= 8) bytes += static_cast<char>(bits >> (count -= 8));
    }
    return bytes;
}

std::string EncodeBase64(const void* data, size_t length) {
    std::string text;
    uint32_t bits = 0;
    int count = 0;
    for (const uint8_t byte : std::string_view(static_cast<const char*>(data), length)) {
        bits = bits << 8 | byte;
        count += 8;
        while (count >= DIGIT_BITS) text += ALPHABET[bits >> (count -= DIGIT_BITS) & DIGIT_MASK];
    }
    if (count > 0) text += ALPHABET[bits << (DIGIT_BITS - count) & DIGIT_MASK];
    while (text.size() % 4 != 0) text += '=';
    return text;
}

} // namespace BrelkEngine
