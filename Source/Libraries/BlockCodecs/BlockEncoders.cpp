#include "Libraries/BlockCodecs/BlockEncoders.h"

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

void EncodeBC1(uint8_t* blocks, const uint8_t* pixels, int width, int height) {
    EncodeImage<4>(blocks, 8, pixels, width, height, [](uint8_t* output, const uint8_t* block) {
        stb_compress_dxt_block(output, block, false, STB_DXT_HIGHQUAL);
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
