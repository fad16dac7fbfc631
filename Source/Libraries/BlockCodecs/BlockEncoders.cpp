#include "Libraries/BlockCodecs/BlockEncoders.h"

#include "Libraries/BlockCodecs/BlockDecoders.h"
#include "Libraries/BlockCodecs/ExtractBlock.h"

#define STB_DXT_IMPLEMENTATION
#include <stb/stb_dxt.h>

namespace BrelkEngine {
namespace {

constexpr int BLOCK_PIXELS = 16;
constexpr int HALF_BLOCK_BYTES = 8;

/// Runs `encode(output, sixteen pixels)` over the image.
template <int PIXEL_BYTES, class Encode>
void EncodeImage(uint8_t* blocks, int blockBytes, const uint8_t* pixels, int width, int height, Encode encode) {
    alignas(uint32_t) uint8_t block[BLOCK_PIXELS * PIXEL_BYTES];
    for (int y = 0; y < height; y += 4) {
        for (int x = 0; x < width; x += 4, blocks += blockBytes) {
            ExtractBlock<PIXEL_BYTES>(pixels, x, y, width, height, block);
            encode(blocks, block);
        }
    }
}

int SquaredDistance(const uint8_t* a, const uint8_t* b) {
    int sum = 0;
    for (int i = 0; i < 3; ++i) sum += (a[i] - b[i]) * (a[i] - b[i]);
    return sum;
}

/// A BC1 block with transparent pixels, or false when there are none. It has three colours, and the fourth index stands
/// for transparent.
bool EncodeCutout(uint8_t* output, const uint8_t* block) {
    const auto isClear = [&](int pixel) { return block[4 * pixel + 3] < 128; };
    int visible = 0, clearCount = 0;
    for (int i = 0; i < BLOCK_PIXELS; ++i) isClear(i) ? ++clearCount : visible = i;
    if (clearCount == 0) return false;

    // What cannot be seen must not sway the choice of the endpoints, whose order marks this kind of block.
    uint8_t opaque[4 * BLOCK_PIXELS];
    for (int i = 0; i < BLOCK_PIXELS; ++i) std::memcpy(opaque + 4 * i, block + 4 * (isClear(i) ? visible : i), 4);
    stb_compress_dxt_block(output, opaque, false, STB_DXT_HIGHQUAL);
    uint16_t endpoints[2];
    std::memcpy(endpoints, output, sizeof endpoints);
    if (endpoints[0] > endpoints[1]) std::swap(endpoints[0], endpoints[1]);

    constexpr uint32_t EACH_COLOR_ONCE = 0b100100;
    uint8_t palette[4 * BLOCK_PIXELS];
    std::memcpy(output, endpoints, sizeof endpoints);
    std::memcpy(output + sizeof endpoints, &EACH_COLOR_ONCE, sizeof EACH_COLOR_ONCE);
    DecodeBC1(4, 4, output, palette);

    uint32_t indices = 0;
    for (int i = 0; i < BLOCK_PIXELS; ++i) {
        uint32_t best = 0;
        for (uint32_t color = 1; color < 3; ++color)
            if (SquaredDistance(block + 4 * i, palette + 4 * color) <
                SquaredDistance(block + 4 * i, palette + 4 * best))
                best = color;
        indices |= (isClear(i) ? 3 : best) << 2 * i;
    }
    std::memcpy(output + sizeof endpoints, &indices, sizeof indices);
    return true;
}

void EncodeChannel(uint8_t* output, const uint8_t* samples, int stride, bool isSigned) {
    // -128 and -127 both mean -1, so as a pair of endpoints they would select the wrong kind of ramp.
    const uint8_t lowest = isSigned ? 1 : 0;
    uint8_t values[BLOCK_PIXELS];
    for (int i = 0; i < BLOCK_PIXELS; ++i) values[i] = std::max(samples[i * stride], lowest);
    stb_compress_bc4_block(output, values);
    if (isSigned) {
        output[0] -= 128;
        output[1] -= 128;
    }
}

} // namespace

void EncodeBC1(uint8_t* blocks, const uint8_t* pixels, int width, int height, bool hasAlpha) {
    EncodeImage<4>(blocks, 8, pixels, width, height, [=](uint8_t* output, uint8_t* block) {
        if (!hasAlpha || !EncodeCutout(output, block)) stb_compress_dxt_block(output, block, false, STB_DXT_HIGHQUAL);
    });
}

void EncodeBC3(uint8_t* blocks, const uint8_t* pixels, int width, int height) {
    EncodeImage<4>(blocks, 16, pixels, width, height, [](uint8_t* output, const uint8_t* block) {
        stb_compress_dxt_block(output, block, true, STB_DXT_HIGHQUAL);
    });
}

void EncodeBC4(uint8_t* blocks, const uint8_t* pixels, int width, int height, bool isSigned) {
    EncodeImage<1>(blocks, 8, pixels, width, height,
                   [=](uint8_t* output, const uint8_t* block) { EncodeChannel(output, block, 1, isSigned); });
}

void EncodeBC5(uint8_t* blocks, const uint8_t* pixels, int width, int height, bool isSigned) {
    EncodeImage<4>(blocks, 16, pixels, width, height, [=](uint8_t* output, const uint8_t* block) {
        EncodeChannel(output, block, 4, isSigned);
        EncodeChannel(output + HALF_BLOCK_BYTES, block + 1, 4, isSigned);
    });
}

} // namespace BrelkEngine
