// Writes the split-sum lookup table of the GGX specular lobe as a DDS file, and its meta data beside it.
// Across: the cosine between normal and view. Down: perceptual roughness. Specular reflectance = F0 * red + green.

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>
#include <cstdio>
#include <fstream>
#include <numbers>
#include <string>
#include <vector>

namespace {

constexpr uint32_t SIZE = 512;
constexpr uint32_t SAMPLES = 256;

/// The normal is +Z and the view lies in the XZ plane, so Y never matters.
struct HalfVector {
    float x, z;
};

float RadicalInverse(uint32_t index) {
    float value = 0;
    for (float place = 0.5f; index != 0; index >>= 1, place /= 2) value += place * (index & 1);
    return value;
}

std::vector<HalfVector> SampleDistribution(float alpha) {
    std::vector<HalfVector> samples;
    for (uint32_t i = 0; i < SAMPLES; ++i) {
        const float azimuth = std::numbers::pi_v<float> * (RadicalInverse(i) + 0.5f / SAMPLES);
        const float share = (i + 0.5f) / SAMPLES;
        const float cosSquared = (1 - share) / (1 - share + alpha * alpha * share);
        samples.push_back({std::sqrt(1 - cosSquared) * std::cos(azimuth), std::sqrt(cosSquared)});
    }
    return samples;
}

/// Height-correlated Smith masking, divided by 4 (N.V) (N.L).
float Visibility(float nDotV, float nDotL, float alpha) {
    const auto term = [&](float cosine) { return std::sqrt(cosine * cosine * (1 - alpha * alpha) + alpha * alpha); };
    return 0.5f / (nDotL * term(nDotV) + nDotV * term(nDotL));
}

uint32_t ToByte(float value) {
    return static_cast<uint32_t>(std::lround(std::clamp(value, 0.0f, 1.0f) * 255));
}

uint32_t Integrate(float nDotV, float alpha, const std::vector<HalfVector>& samples) {
    const float viewX = std::sqrt(1 - nDotV * nDotV);
    float scale = 0, bias = 0;
    for (const HalfVector& half : samples) {
        const float vDotH = viewX * half.x + nDotV * half.z;
        const float nDotL = 2 * vDotH * half.z - nDotV;
        if (nDotL <= 0) continue;
        const float weight = 4 * Visibility(nDotV, nDotL, alpha) * nDotL * vDotH / half.z / SAMPLES;
        const float grazing = 1 - vDotH;
        const float fresnel = grazing * grazing * grazing * grazing * grazing;
        scale += weight * (1 - fresnel);
        bias += weight * fresnel;
    }
    return 0xFF000000 | ToByte(scale) << 16 | ToByte(bias) << 8;
}

struct DdsHeader {
    char magic[4] = {'D', 'D', 'S', ' '};
    uint32_t size = 124;
    uint32_t flags = 0x100F; // capabilities, height, width, pitch and pixel format are set
    uint32_t height = SIZE, width = SIZE, pitch = SIZE * 4, depth = 0, mipmaps = 1;
    std::array<uint32_t, 11> reserved{};
    uint32_t formatSize = 32;
    uint32_t formatFlags = 0x40; // uncompressed RGB
    uint32_t fourCC = 0, bitsPerPixel = 32;
    uint32_t redMask = 0xFF0000, greenMask = 0xFF00, blueMask = 0xFF, alphaMask = 0;
    std::array<uint32_t, 5> capabilities{0x1000}; // a texture
};
static_assert(sizeof(DdsHeader) == 128);

} // namespace

int main(int argc, char** argv) {
    if (argc != 2) {
        std::fputs("Usage: BrdfTable OUTPUT.dds\n", stderr);
        return 1;
    }

    std::vector<uint32_t> pixels;
    for (uint32_t y = 0; y < SIZE; ++y) {
        const float roughness = (y + 0.5f) / SIZE;
        const float alpha = roughness * roughness;
        const auto samples = SampleDistribution(alpha);
        for (uint32_t x = 0; x < SIZE; ++x) pixels.push_back(Integrate((x + 0.5f) / SIZE, alpha, samples));
    }

    const DdsHeader header;
    std::ofstream image(argv[1], std::ios::binary);
    image.write(reinterpret_cast<const char*>(&header), sizeof header);
    image.write(reinterpret_cast<const char*>(pixels.data()), pixels.size() * sizeof(uint32_t));
    std::ofstream meta(std::string(argv[1]) + ".meta", std::ios::binary);
    meta << "{\r\n    \"clamp\": [true, true],\r\n    \"filter\": 1\r\n}";
    if (image.flush() && meta.flush()) return 0;
    std::fprintf(stderr, "Error: Failed to write file \"%s\".\n", argv[1]);
    return 1;
}
