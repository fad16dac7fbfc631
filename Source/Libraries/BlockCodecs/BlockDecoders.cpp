#include "Libraries/BlockCodecs/BlockDecoders.h"

#include <algorithm>
#include <array>
#include <cstring>

namespace BrelkEngine {
namespace {

using Pixel = std::array<uint8_t, 4>;
using Block = std::array<Pixel, 16>;
using Ramp = std::array<uint8_t, 8>;

constexpr int ALPHA = 3;
constexpr int HALF_BLOCK_BYTES = 8;

thread_local BC2ChannelOrder bc2Order = BC2_BGRA;

template <class T>
T Load(const uint8_t* bytes) {
    T value;
    std::memcpy(&value, bytes, sizeof value);
    return value;
}

/// Runs `decode(block bytes) -> Block` over the images and stores the pixels that lie inside them.
template <class Decode>
void DecodeImages(const uint8_t* blocks, int blockBytes, uint8_t* pixels, int width, int height, int count,
                  Decode decode) {
    for (int image = 0; image < count; ++image, pixels += size_t(width) * height * sizeof(Pixel)) {
        for (int y = 0; y < height; y += 4) {
            for (int x = 0; x < width; x += 4, blocks += blockBytes) {
                const Block block = decode(blocks);
                for (int row = 0; row < std::min(4, height - y); ++row)
                    std::memcpy(pixels + (size_t(y + row) * width + x) * sizeof(Pixel), &block[4 * row],
                                std::min(4, width - x) * sizeof(Pixel));
            }
        }
    }
}

uint8_t ExpandChannel(int value, int bits) {
    const int scaled = value * 255 + (1 << (bits - 1));
    return uint8_t((scaled + (scaled >> bits)) >> bits);
}

Pixel ExpandEndpoint(uint16_t color) {
    return {ExpandChannel(color >> 11, 5), ExpandChannel(color >> 5 & 63, 6), ExpandChannel(color & 31, 5), 255};
}

Block DecodeColors(const uint8_t* bytes, bool allowThreeColors, bool hasAlpha = false) {
    const auto first = Load<uint16_t>(bytes), second = Load<uint16_t>(bytes + 2);
    const bool threeColors = allowThreeColors && first <= second;
    Pixel palette[4] = {ExpandEndpoint(first), ExpandEndpoint(second), {0, 0, 0, 255}, {0, 0, 0, 255}};
    for (int channel = 0; channel < ALPHA; ++channel) {
        const int a = palette[0][channel], b = palette[1][channel];
        palette[2][channel] = uint8_t(threeColors ? (a + b) / 2 : (2 * a + b) / 3);
        palette[3][channel] = uint8_t(threeColors ? 0 : (a + 2 * b) / 3);
    }
    if (threeColors && hasAlpha) palette[3][ALPHA] = 0;

    Block block;
    auto indices = Load<uint32_t>(bytes + 4);
    for (Pixel& pixel : block) {
        pixel = palette[indices & 3];
        indices >>= 2;
    }
    return block;
}

/// The eight values that a one-channel block can select. Whole numbers keep the endpoints exact.
Ramp MakeRamp(int first, int second, int range) {
    const int steps = first > second ? 7 : 5;
    const auto blend = [&](int step) {
        return uint8_t(((steps - step) * first + step * second) * 255 / (steps * range));
    };
    Ramp ramp = {blend(0), blend(steps), 0, 0, 0, 0, 0, 255};
    for (int step = 1; step < steps; ++step) ramp[step + 1] = blend(step);
    return ramp;
}

void DecodeChannel(const uint8_t* bytes, bool isSigned, Block& block, int channel) {
    const auto shifted = [](uint8_t byte) { return std::max<int>(int8_t(byte), -127) + 127; };
    const Ramp ramp =
        isSigned ? MakeRamp(shifted(bytes[0]), shifted(bytes[1]), 254) : MakeRamp(bytes[0], bytes[1], 255);
    auto indices = Load<uint64_t>(bytes) >> 16;
    for (Pixel& pixel : block) {
        pixel[channel] = ramp[indices & 7];
        indices >>= 3;
    }
}

Pixel Reorder(Pixel pixel, BC2ChannelOrder order) {
    const auto [r, g, b, a] = pixel;
    switch (order) {
    case BC2_RGBA: return pixel;
    case BC2_ARGB: return {a, r, g, b};
    case BC2_ABGR: return {a, b, g, r};
    default: return {b, g, r, a};
    }
}

template <bool SIGNED>
Block DecodeBC4Block(const uint8_t* bytes) {
    Block block{};
    DecodeChannel(bytes, SIGNED, block, 0);
    for (Pixel& pixel : block) pixel = {pixel[0], pixel[0], pixel[0], 255};
    return block;
}

template <bool SIGNED>
Block DecodeBC5Block(const uint8_t* bytes) {
    Block block;
    block.fill({0, 0, 0, 255});
    DecodeChannel(bytes, SIGNED, block, 0);
    DecodeChannel(bytes + HALF_BLOCK_BYTES, SIGNED, block, 1);
    return block;
}

} // namespace

void SetBC2ChannelOrder(int order) {
    bc2Order = order >= BC2_BGRA && order <= BC2_ABGR ? BC2ChannelOrder(order) : BC2_BGRA;
}

void DecodeBC1(int width, int height, const uint8_t* blocks, uint8_t* pixels, bool hasAlpha) {
    DecodeImages(blocks, 8, pixels, width, height, 1,
                 [=](const uint8_t* bytes) { return DecodeColors(bytes, true, hasAlpha); });
}

void DecodeBC2(int width, int height, const uint8_t* blocks, uint8_t* pixels) {
    DecodeImages(blocks, 16, pixels, width, height, 1, [order = bc2Order](const uint8_t* bytes) {
        Block block = DecodeColors(bytes + HALF_BLOCK_BYTES, false);
        auto alphas = Load<uint64_t>(bytes);
        for (Pixel& pixel : block) {
            pixel[ALPHA] = uint8_t((alphas & 15) * 17);
            pixel = Reorder(pixel, order);
            alphas >>= 4;
        }
        return block;
    });
}

void DecodeBC3(int width, int height, const uint8_t* blocks, uint8_t* pixels) {
    DecodeImages(blocks, 16, pixels, width, height, 1, [](const uint8_t* bytes) {
        Block block = DecodeColors(bytes + HALF_BLOCK_BYTES, false);
        DecodeChannel(bytes, false, block, ALPHA);
        return block;
    });
}

void DecodeBC4(const uint8_t* blocks, uint8_t* pixels, int width, int height, int count) {
    DecodeImages(blocks, 8, pixels, width, height, count, DecodeBC4Block<false>);
}

void DecodeBC4Signed(const uint8_t* blocks, uint8_t* pixels, int width, int height, int count) {
    DecodeImages(blocks, 8, pixels, width, height, count, DecodeBC4Block<true>);
}

void DecodeBC5(const uint8_t* blocks, uint8_t* pixels, int width, int height, int count) {
    DecodeImages(blocks, 16, pixels, width, height, count, DecodeBC5Block<false>);
}

void DecodeBC5Signed(const uint8_t* blocks, uint8_t* pixels, int width, int height, int count) {
    DecodeImages(blocks, 16, pixels, width, height, count, DecodeBC5Block<true>);
}

} // namespace BrelkEngine
