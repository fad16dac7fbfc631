#include "Libraries/bc7_gpu/bc7_decompress.h"

#include <array>
#include <bit>
#include <cstdio>
#include <cstring>
#include <utility>

namespace BrelkEngine {
namespace {

constexpr unsigned BLOCK_BYTES = 16;
constexpr unsigned BLOCK_BITS = 128;
constexpr int BLOCK_PIXELS = 16;
constexpr int ALPHA = 3;

enum class ParityBits { None, PerEndpoint, PerSubset };

struct Mode {
    int subsets, partitionBits, rotationBits, selectorBits, colorBits, alphaBits;
    ParityBits parity;
    int indexBits, secondIndexBits;
};

constexpr Mode MODES[] = {
    {3, 4, 0, 0, 4, 0, ParityBits::PerEndpoint, 3, 0}, {2, 6, 0, 0, 6, 0, ParityBits::PerSubset, 3, 0},
    {3, 6, 0, 0, 5, 0, ParityBits::None, 2, 0},        {2, 6, 0, 0, 7, 0, ParityBits::PerEndpoint, 2, 0},
    {1, 0, 2, 1, 5, 6, ParityBits::None, 2, 3},        {1, 0, 2, 0, 7, 8, ParityBits::None, 2, 2},
    {1, 0, 0, 0, 7, 7, ParityBits::PerEndpoint, 4, 0}, {2, 6, 0, 0, 5, 5, ParityBits::PerEndpoint, 2, 0},
};

/// The subset of each pixel, one bit per pixel, first pixel lowest.
constexpr uint16_t TWO_SUBSETS[64] = {
    0xCCCC, 0x8888, 0xEEEE, 0xECC8, 0xC880, 0xFEEC, 0xFEC8, 0xEC80, 0xC800, 0xFFEC, 0xFE80, 0xE800, 0xFFE8,
    0xFF00, 0xFFF0, 0xF000, 0xF710, 0x008E, 0x7100, 0x08CE, 0x008C, 0x7310, 0x3100, 0x8CCE, 0x088C, 0x3110,
    0x6666, 0x366C, 0x17E8, 0x0FF0, 0x718E, 0x399C, 0xAAAA, 0xF0F0, 0x5A5A, 0x33CC, 0x3C3C, 0x55AA, 0x9696,
    0xA55A, 0x73CE, 0x13C8, 0x324C, 0x3BDC, 0x6996, 0xC33C, 0x9966, 0x0660, 0x0272, 0x04E4, 0x4E40, 0x2720,
    0xC936, 0x936C, 0x39C6, 0x639C, 0x9336, 0x9CC6, 0x817E, 0xE718, 0xCCF0, 0x0FCC, 0x7744, 0xEE22,
};

/// The same with two bits per pixel.
constexpr uint32_t THREE_SUBSETS[64] = {
    0xAA685050, 0x6A5A5040, 0x5A5A4200, 0x5450A0A8, 0xA5A50000, 0xA0A05050, 0x5555A0A0, 0x5A5A5050,
    0xAA550000, 0xAA555500, 0xAAAA5500, 0x90909090, 0x94949494, 0xA4A4A4A4, 0xA9A59450, 0x2A0A4250,
    0xA5945040, 0x0A425054, 0xA5A5A500, 0x55A0A0A0, 0xA8A85454, 0x6A6A4040, 0xA4A45000, 0x1A1A0500,
    0x0050A4A4, 0xAAA59090, 0x14696914, 0x69691400, 0xA08585A0, 0xAA821414, 0x50A4A450, 0x6A5A0200,
    0xA9A58000, 0x5090A0A8, 0xA8A09050, 0x24242424, 0x00AA5500, 0x24924924, 0x24499224, 0x50A50A50,
    0x500AA550, 0xAAAA4444, 0x66660000, 0xA5A0A5A0, 0x50A050A0, 0x69286928, 0x44AAAA44, 0x66666600,
    0xAA444444, 0x54A854A8, 0x95809580, 0x96969600, 0xA85454A8, 0x80959580, 0xAA141414, 0x96960000,
    0xAAAA1414, 0xA05050A0, 0xA0A5A5A0, 0x96000000, 0x40804080, 0xA9A8A9A8, 0xAAAAAA44, 0x2A4A5254,
};

// The index of each subset's anchor pixel is stored one bit shorter. The first subset's anchor is pixel 0.
constexpr uint8_t SECOND_OF_TWO_ANCHORS[64] = {
    15, 15, 15, 15, 15, 15, 15, 15, 15, 15, 15, 15, 15, 15, 15, 15, 15, 2,  8, 2,  2, 8,
    8,  15, 2,  8,  2,  2,  8,  8,  2,  2,  15, 15, 6,  8,  2,  8,  15, 15, 2, 8,  2, 2,
    2,  15, 15, 6,  6,  2,  6,  8,  15, 15, 2,  2,  15, 15, 15, 15, 15, 2,  2, 15,
};
constexpr uint8_t SECOND_OF_THREE_ANCHORS[64] = {
    3, 3,  15, 15, 8, 3,  15, 15, 8,  8, 6,  6, 6,  5,  3,  3,  3, 3,  8, 15, 3, 3, 6, 10, 5, 8,  8, 6,  8,  5,  15, 15,
    8, 15, 3,  5,  6, 10, 8,  15, 15, 3, 15, 5, 15, 15, 15, 15, 3, 15, 5, 5,  5, 8, 5, 10, 5, 10, 8, 13, 15, 12, 3,  3,
};
constexpr uint8_t THIRD_OF_THREE_ANCHORS[64] = {
    15, 8, 8, 3,  15, 15, 3,  8,  15, 15, 15, 15, 15, 15, 15, 8,  15, 8,  15, 3,  15, 8,
    15, 8, 3, 15, 6,  10, 15, 15, 10, 8,  15, 3,  15, 10, 10, 8,  9,  10, 6,  15, 8,  15,
    3,  6, 6, 8,  15, 3,  15, 15, 15, 15, 15, 15, 15, 15, 15, 15, 3,  15, 15, 8,
};

/// Takes fields from a block, least significant bit first. Every mode uses exactly the block's 128 bits.
class BitReader {
public:
    explicit BitReader(const uint8_t* block) { std::memcpy(&bits, block, BLOCK_BYTES); }

    unsigned CountLeadingZeroes() const {
        const auto low = uint64_t(bits);
        return low ? std::countr_zero(low) : 64 + std::countr_zero(uint64_t(bits >> 64));
    }

    int Take(int count) {
        const int value = int(bits) & ((1 << count) - 1);
        bits >>= count;
        return value;
    }

private:
    __uint128_t bits;
};

struct Partition {
    int subsets, shape;

    int SubsetOf(int pixel) const {
        if (subsets == 2) return TWO_SUBSETS[shape] >> pixel & 1;
        return subsets == 3 ? THREE_SUBSETS[shape] >> 2 * pixel & 3 : 0;
    }

    bool IsAnchor(int pixel) const {
        if (pixel == 0) return true;
        if (subsets == 2) return pixel == SECOND_OF_TWO_ANCHORS[shape];
        return subsets == 3 && (pixel == SECOND_OF_THREE_ANCHORS[shape] || pixel == THIRD_OF_THREE_ANCHORS[shape]);
    }
};

/// Two RGBA endpoints for each of up to three subsets.
using Endpoints = std::array<std::array<int, 4>, 6>;
using Weights = std::array<int, BLOCK_PIXELS>;

Endpoints ReadEndpoints(BitReader& in, const Mode& mode) {
    const int count = 2 * mode.subsets;
    const int precision[] = {mode.colorBits, mode.colorBits, mode.colorBits, mode.alphaBits};
    Endpoints endpoints{};
    for (int channel = 0; channel < 4; ++channel)
        for (int i = 0; i < count; ++i) endpoints[i][channel] = in.Take(precision[channel]);

    const int parityBits = mode.parity != ParityBits::None;
    int parity = 0;
    for (int i = 0; i < count; ++i) {
        if (mode.parity != ParityBits::PerSubset || i % 2 == 0) parity = in.Take(parityBits);
        for (int channel = 0; channel < 4; ++channel) {
            const int bits = precision[channel] + parityBits;
            const int value = (endpoints[i][channel] << parityBits | parity) << (8 - bits);
            endpoints[i][channel] = precision[channel] ? value | value >> bits : 255;
        }
    }
    return endpoints;
}

/// The weight of the second endpoint for each pixel, 0 to 64. The format's tables are this rounded ramp.
Weights ReadWeights(BitReader& in, const Partition& partition, int indexBits) {
    const int lastIndex = (1 << indexBits) - 1;
    Weights weights;
    for (int pixel = 0; pixel < BLOCK_PIXELS; ++pixel)
        weights[pixel] = (in.Take(indexBits - partition.IsAnchor(pixel)) * 64 + lastIndex / 2) / lastIndex;
    return weights;
}

} // namespace

bool DecodeBC7Block(const uint8_t* block, uint8_t* pixels) {
    BitReader in(block);
    const unsigned modeNumber = in.CountLeadingZeroes();
    if (modeNumber == BLOCK_BITS) {
        std::printf(
            "bc7_get_bits: Requesting too many bits (bit index: %u, num bits: %u), buffer size is '%u' bytes!\n",
            BLOCK_BITS, 1u, BLOCK_BYTES);
        return false;
    }
    if (modeNumber >= std::size(MODES)) {
        std::printf("Invalid mode '%u'! Must be 0 - %u.\n", modeNumber, unsigned(std::size(MODES) - 1));
        return false;
    }
    in.Take(modeNumber + 1);

    const Mode& mode = MODES[modeNumber];
    const Partition partition{mode.subsets, in.Take(mode.partitionBits)};
    const int rotation = in.Take(mode.rotationBits);
    const bool swapIndexSets = in.Take(mode.selectorBits);
    const Endpoints endpoints = ReadEndpoints(in, mode);
    Weights colorWeights = ReadWeights(in, partition, mode.indexBits);
    Weights alphaWeights = mode.secondIndexBits ? ReadWeights(in, partition, mode.secondIndexBits) : colorWeights;
    if (swapIndexSets) std::swap(colorWeights, alphaWeights);

    for (int i = 0; i < BLOCK_PIXELS; ++i, pixels += 4) {
        const auto* pair = &endpoints[2 * partition.SubsetOf(i)];
        for (int channel = 0; channel < 4; ++channel) {
            const int weight = channel == ALPHA ? alphaWeights[i] : colorWeights[i];
            pixels[channel] = uint8_t(((64 - weight) * pair[0][channel] + weight * pair[1][channel] + 32) >> 6);
        }
        if (rotation) std::swap(pixels[ALPHA], pixels[rotation - 1]);
    }
    return true;
}

bool DecodeBC7(uint8_t* pixels, const uint8_t* blocks, int width, int height) {
    if (width % 4 || height % 4) {
        std::printf("The %s of the image must be a multiple of 4!\n", width % 4 ? "width" : "height");
        return false;
    }
    for (int y = 0; y < height; y += 4) {
        for (int x = 0; x < width; x += 4, blocks += BLOCK_BYTES) {
            uint8_t rows[4][16];
            if (!DecodeBC7Block(blocks, reinterpret_cast<uint8_t*>(rows))) return false;
            for (int row = 0; row < 4; ++row)
                std::memcpy(pixels + (size_t(y + row) * width + x) * 4, rows[row], sizeof rows[row]);
        }
    }
    return true;
}

} // namespace BrelkEngine
