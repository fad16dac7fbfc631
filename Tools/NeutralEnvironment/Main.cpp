// Writes the specular and the diffuse cube map of a colourless photo studio as DDS files of linear half floats.
// The levels of the specular map run evenly from roughness 0 to 1.

#include "Classes/Images/DDSFormat.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstdio>
#include <fstream>
#include <numbers>
#include <string>

namespace {

using namespace BrelkEngine;

constexpr uint32_t SPECULAR_SIZE = 128;
constexpr uint32_t DIFFUSE_SIZE = 16;
constexpr int SAMPLES = 1024;
constexpr int DXGI_RGBA16_FLOAT = 10;

struct Direction {
    float x, y, z;

    Direction operator+(Direction o) const { return {x + o.x, y + o.y, z + o.z}; }
    Direction operator*(float s) const { return {x * s, y * s, z * s}; }
    float Dot(Direction o) const { return x * o.x + y * o.y + z * o.z; }
    Direction Cross(Direction o) const { return {y * o.z - z * o.y, z * o.x - x * o.z, x * o.y - y * o.x}; }
    Direction Normalized() const { return *this * (1 / std::sqrt(Dot(*this))); }
};

float SmoothStep(float from, float to, float value) {
    const float t = std::clamp((value - from) / (to - from), 0.0f, 1.0f);
    return t * t * (3 - 2 * t);
}

/// A dark floor, walls that brighten upwards, and three round lamps: key, fill and rim.
float Radiance(Direction direction) {
    static const struct {
        Direction centre;
        float edgeCosine, brightness;
    } lamps[] = {
        {Direction{-0.6f, 0.65f, -0.5f}.Normalized(), 0.94f, 4.0f},
        {Direction{0.85f, 0.3f, -0.4f}.Normalized(), 0.93f, 1.6f},
        {Direction{0.2f, 0.55f, 0.8f}.Normalized(), 0.95f, 3.0f},
    };
    float radiance = std::lerp(0.15f, 0.35f + 0.2f * direction.y, SmoothStep(-0.1f, 0.1f, direction.y));
    for (const auto& [centre, edgeCosine, brightness] : lamps)
        radiance += brightness * SmoothStep(edgeCosine, edgeCosine + 0.015f, direction.Dot(centre));
    return radiance;
}

/// Averages over the GGX lobe as seen head-on. At roughness 1 that is the cosine lobe of diffuse light.
float Convolve(Direction normal, float roughness) {
    if (roughness == 0) return Radiance(normal);
    const Direction tangent =
        normal.Cross(std::abs(normal.y) < 0.999f ? Direction{0, 1, 0} : Direction{1, 0, 0}).Normalized();
    const Direction bitangent = normal.Cross(tangent);
    const float alphaSquared = std::pow(roughness, 4.0f);
    constexpr float GOLDEN_ANGLE = 2 * std::numbers::pi_v<float> * (2 - std::numbers::phi_v<float>);

    float sum = 0, total = 0;
    for (int i = 0; i < SAMPLES; ++i) {
        const float share = (i + 0.5f) / SAMPLES;
        const float cosine =
            2 * (1 - share) / (1 - share + alphaSquared * share) - 1; // of twice the half vector's tilt
        if (cosine <= 0) break;
        const Direction around = tangent * std::cos(i * GOLDEN_ANGLE) + bitangent * std::sin(i * GOLDEN_ANGLE);
        sum += cosine * Radiance(normal * cosine + around * std::sqrt(1 - cosine * cosine));
        total += cosine;
    }
    return sum / total;
}

/// `u` and `v` run from -1 at the top left to 1.
Direction FaceDirection(int face, float u, float v) {
    const Direction faces[] = {{1, -v, -u}, {-1, -v, u}, {u, 1, v}, {u, -1, -v}, {u, -v, 1}, {-u, -v, -1}};
    return faces[face].Normalized();
}

/// A map of one level is the diffuse one.
bool WriteCube(const std::string& path, uint32_t size, uint32_t levels) {
    DDS::Header header;
    header.flags = 0x1007 | DDS::HEADER_HAS_MIPMAP_COUNT; // capabilities, height, width and pixel format are set
    header.width = header.height = size;
    header.mipmapCount = levels;
    header.pixelFormat.flags = DDS::PIXELS_FOURCC;
    header.pixelFormat.fourCC = DDS::FOURCC_EXTENDED;
    header.caps = DDS::CAPS_TEXTURE | DDS::CAPS_COMPLEX | (levels > 1 ? DDS::CAPS_MIPMAP : 0);
    header.caps2 = DDS::CAPS2_CUBE | DDS::CAPS2_ALL_FACES;

    std::ofstream file(path, std::ios::binary);
    const auto write = [&](const auto& value) { file.write(reinterpret_cast<const char*>(&value), sizeof value); };
    write(DDS::MAGIC);
    write(header);
    write(DDS::ExtendedHeader{DXGI_RGBA16_FLOAT, DDS::DIMENSION_2D, DDS::MISC_CUBE});
    for (int face = 0; face < CUBE_FACE_COUNT; ++face) {
        for (uint32_t level = 0, edge = size; level < levels; ++level, edge /= 2) {
            const float roughness = levels > 1 ? float(level) / (levels - 1) : 1;
            const auto centre = [&](uint32_t texel) { return (2 * texel + 1.0f) / edge - 1; };
            for (uint32_t i = 0; i < edge * edge; ++i) {
                const auto grey =
                    _Float16(Convolve(FaceDirection(face, centre(i % edge), centre(i / edge)), roughness));
                write(std::array{grey, grey, grey, _Float16(1)});
            }
        }
    }
    file.close();
    return file.good();
}

} // namespace

int main(int argc, char** argv) {
    if (argc != 2) {
        std::fputs("Usage: NeutralEnvironment FOLDER\n", stderr);
        return 1;
    }
    const std::string folder = argv[1];
    if (WriteCube(folder + "/specular.dds", SPECULAR_SIZE, std::bit_width(SPECULAR_SIZE)) &&
        WriteCube(folder + "/diffuse.dds", DIFFUSE_SIZE, 1))
        return 0;
    std::fprintf(stderr, "Error: Failed to write to \"%s\".\n", argv[1]);
    return 1;
}
