#include "Plugins/FITextureLoader/Codecs.h"

#include "Libraries/BlockCodecs/ExtractBlock.h"

#include <array>
#include <climits>
#include <cmath>

// Every block is written in mode 6: one line through RGBA space, with 8-bit endpoints and sixteen steps between them.

namespace BrelkEngine::FITextureLoader {
namespace {

constexpr int MODE = 6;
constexpr int PIXELS = 16;
constexpr int CHANNELS = 4;
constexpr int ALPHA = 3;
constexpr int LAST_INDEX = 15;
constexpr int AXIS_ITERATIONS = 6;
constexpr int REFINEMENTS = 2;

using Block = uint8_t[PIXELS][CHANNELS];
using Color = std::array<float, CHANNELS>;
using Line = std::array<Color, 2>;

/// The channels of an endpoint share their lowest bit.
using Endpoint = std::array<int, CHANNELS>;

struct Fit {
    std::array<Endpoint, 2> endpoints{};
    std::array<int, PIXELS> indices{};
    int error = INT_MAX;
};

/// Of the second endpoint, in sixty-fourths.
constexpr int Weight(int index) {
    return (index * 64 + LAST_INDEX / 2) / LAST_INDEX;
}

float Dot(const Color& a, const Color& b) {
    return a[0] * b[0] + a[1] * b[1] + a[2] * b[2] + a[3] * b[3];
}

/// The stretch of the pixels' principal axis that covers them.
Line FindPrincipalLine(const Block& block) {
    Color mean{};
    for (const auto& pixel : block)
        for (int c = 0; c < CHANNELS; ++c) mean[c] += pixel[c] / float(PIXELS);
    Color offsets[PIXELS];
    for (int i = 0; i < PIXELS; ++i)
        for (int c = 0; c < CHANNELS; ++c) offsets[i][c] = block[i][c] - mean[c];

    Color axis = *std::ranges::max_element(offsets, {}, [](const Color& offset) { return Dot(offset, offset); });
    if (Dot(axis, axis) == 0) return {mean, mean};
    for (int iteration = 0; iteration < AXIS_ITERATIONS; ++iteration) {
        Color next{};
        for (const Color& offset : offsets) {
            const float along = Dot(offset, axis);
            for (int c = 0; c < CHANNELS; ++c) next[c] += offset[c] * along;
        }
        const float length = std::sqrt(Dot(next, next));
        for (int c = 0; c < CHANNELS; ++c) axis[c] = next[c] / length;
    }

    float low = 0, high = 0;
    for (const Color& offset : offsets) {
        low = std::min(low, Dot(offset, axis));
        high = std::max(high, Dot(offset, axis));
    }
    Line line;
    for (int c = 0; c < CHANNELS; ++c) {
        line[0][c] = mean[c] + axis[c] * low;
        line[1][c] = mean[c] + axis[c] * high;
    }
    return line;
}

Endpoint Quantize(const Color& color, int parity) {
    Endpoint endpoint;
    for (int c = 0; c < CHANNELS; ++c)
        endpoint[c] = int(std::clamp((color[c] - parity) / 2, 0.0f, 127.0f) + 0.5f) * 2 + parity;
    return endpoint;
}

/// Fully opaque and fully transparent stay so, whatever that costs the colour.
Endpoint Quantize(const Color& color) {
    const Endpoint even = Quantize(color, 0), odd = Quantize(color, 1);
    if (color[ALPHA] > 254.5f) return odd;
    if (color[ALPHA] < 0.5f) return even;
    float advantageOfEven = 0;
    for (int c = 0; c < CHANNELS; ++c) advantageOfEven += std::abs(odd[c] - color[c]) - std::abs(even[c] - color[c]);
    return advantageOfEven > 0 ? even : odd;
}

Fit ChooseIndices(const Block& block, const Line& line) {
    Fit fit{.endpoints = {Quantize(line[0]), Quantize(line[1])}, .error = 0};
    const auto& [first, second] = fit.endpoints;
    int lengthSquared = 0;
    for (int c = 0; c < CHANNELS; ++c) lengthSquared += (second[c] - first[c]) * (second[c] - first[c]);
    const float stepsPerUnit = lengthSquared ? float(LAST_INDEX) / lengthSquared : 0;

    for (int i = 0; i < PIXELS; ++i) {
        int along = 0;
        for (int c = 0; c < CHANNELS; ++c) along += (block[i][c] - first[c]) * (second[c] - first[c]);
        fit.indices[i] = std::clamp(int(along * stepsPerUnit + 0.5f), 0, LAST_INDEX);
        const int weight = Weight(fit.indices[i]);
        for (int c = 0; c < CHANNELS; ++c) {
            const int difference = (((64 - weight) * first[c] + weight * second[c] + 32) >> 6) - block[i][c];
            fit.error += difference * difference;
        }
    }
    return fit;
}

/// The least-squares endpoints for the indices of a fit; false when all pixels share one index.
bool SolveLine(const Block& block, const Fit& fit, Line& line) {
    float aa = 0, ab = 0, bb = 0;
    Color towardsFirst{}, towardsSecond{};
    for (int i = 0; i < PIXELS; ++i) {
        const float b = Weight(fit.indices[i]) / 64.0f, a = 1 - b;
        aa += a * a;
        ab += a * b;
        bb += b * b;
        for (int c = 0; c < CHANNELS; ++c) {
            towardsFirst[c] += a * block[i][c];
            towardsSecond[c] += b * block[i][c];
        }
    }
    const float determinant = aa * bb - ab * ab;
    if (determinant < 0.01f) return false;
    for (int c = 0; c < CHANNELS; ++c) {
        line[0][c] = (bb * towardsFirst[c] - ab * towardsSecond[c]) / determinant;
        line[1][c] = (aa * towardsSecond[c] - ab * towardsFirst[c]) / determinant;
    }
    return true;
}

Fit FitBlock(const Block& block) {
    Line line = FindPrincipalLine(block);
    Fit best = ChooseIndices(block, line);
    for (int round = 0; round < REFINEMENTS && best.error > 0 && SolveLine(block, best, line); ++round) {
        const Fit refined = ChooseIndices(block, line);
        if (refined.error >= best.error) break;
        best = refined;
    }
    return best;
}

__uint128_t Pack(Fit fit) {
    // The first index is stored without its top bit, so that must be clear.
    if (fit.indices[0] > LAST_INDEX / 2) {
        std::swap(fit.endpoints[0], fit.endpoints[1]);
        for (int& index : fit.indices) index = LAST_INDEX - index;
    }

    __uint128_t bits = 0;
    int position = 0;
    const auto put = [&](int value, int count) {
        bits |= __uint128_t(value) << position;
        position += count;
    };
    put(1 << MODE, MODE + 1);
    for (int c = 0; c < CHANNELS; ++c)
        for (const Endpoint& endpoint : fit.endpoints) put(endpoint[c] >> 1, 7);
    for (const Endpoint& endpoint : fit.endpoints) put(endpoint[0] & 1, 1);
    for (int i = 0; i < PIXELS; ++i) put(fit.indices[i], i == 0 ? 3 : 4);
    return bits;
}

} // namespace

void EncodeBC7(uint8_t* blocks, const uint8_t* pixels, int width, int height) {
    for (int y = 0; y < height; y += COMPRESSED_BLOCK_SIZE) {
        for (int x = 0; x < width; x += COMPRESSED_BLOCK_SIZE) {
            Block block;
            ExtractBlock<CHANNELS>(pixels, x, y, width, height, reinterpret_cast<uint8_t*>(block));
            const __uint128_t bits = Pack(FitBlock(block));
            std::memcpy(blocks, &bits, sizeof bits);
            blocks += sizeof bits;
        }
    }
}

} // namespace BrelkEngine::FITextureLoader
