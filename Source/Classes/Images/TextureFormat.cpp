#include "Classes/Images/TextureFormat.h"

#include "Classes/Core/Report.h"
#include "Classes/Images/PixelLayout.h"

#include <algorithm>
#include <array>

namespace BrelkEngine {
namespace {

using LayoutTable = std::array<PixelLayout, TEXTURE_BC7_SRGB + 1>;

constexpr LayoutTable MakeLayoutTable() {
    LayoutTable table{};
    const auto add = [&](int bytes, ChannelType type, int channels, std::initializer_list<TextureFormat> formats) {
        for (TextureFormat format : formats) table[format] = {bytes, type, channels};
    };
    // Each list holds the formats of one, two, three and four channels.
    const auto addFamily = [&](int channelBytes, ChannelType type, std::initializer_list<TextureFormat> formats) {
        int channels = 0;
        for (TextureFormat format : formats) {
            ++channels;
            if (format != TEXTURE_UNDEFINED) add(channels * channelBytes, type, channels, {format});
        }
    };
    constexpr TextureFormat NONE = TEXTURE_UNDEFINED;
    using enum ChannelType;

    addFamily(1, Byte, {TEXTURE_R8, TEXTURE_RG8, TEXTURE_RGB8, TEXTURE_RGBA8});
    addFamily(1, Byte, {NONE, NONE, TEXTURE_BGR8, TEXTURE_BGRA8});
    addFamily(1, Byte, {TEXTURE_R8_UINT, TEXTURE_RG8_UINT, NONE, TEXTURE_RGBA8_UINT});
    addFamily(1, SignedByte, {TEXTURE_R8_SNORM, TEXTURE_RG8_SNORM, TEXTURE_RGB8_SNORM, TEXTURE_RGBA8_SNORM});
    addFamily(1, SignedByte, {NONE, NONE, TEXTURE_BGR8_SNORM, TEXTURE_BGRA8_SNORM});
    addFamily(1, SignedByte, {TEXTURE_R8_SINT, TEXTURE_RG8_SINT, NONE, TEXTURE_RGBA8_SINT});
    addFamily(1, Opaque, {TEXTURE_R8_SRGB, TEXTURE_RG8_SRGB, TEXTURE_RGB8_SRGB, TEXTURE_RGBA8_SRGB});
    addFamily(1, Opaque, {NONE, NONE, TEXTURE_BGR8_SRGB, TEXTURE_BGRA8_SRGB});

    addFamily(2, Short, {TEXTURE_R16_UNORM, TEXTURE_RG16_UNORM, TEXTURE_RGB16_UNORM, TEXTURE_RGBA16_UNORM});
    addFamily(2, Short, {TEXTURE_R16_UINT, TEXTURE_RG16_UINT, TEXTURE_RGB16_UINT, TEXTURE_RGBA16_UINT});
    addFamily(2, NormalizedShort, {TEXTURE_R16_SNORM, TEXTURE_RG16_SNORM, TEXTURE_RGB16_SNORM, TEXTURE_RGBA16_SNORM});
    addFamily(2, Half, {TEXTURE_R16_SFLOAT, TEXTURE_RG16_SFLOAT, TEXTURE_RGB16_SFLOAT, TEXTURE_RGBA16_SFLOAT});
    addFamily(2, Opaque, {TEXTURE_R16_SINT, TEXTURE_RG16_SINT, TEXTURE_RGB16_SINT, TEXTURE_RGBA16_SINT});
    addFamily(2, Opaque, {NONE, NONE, TEXTURE_RGB16_USCALED, TEXTURE_RGBA16_USCALED});
    addFamily(2, Opaque, {NONE, NONE, TEXTURE_RGB16_SSCALED, TEXTURE_RGBA16_SSCALED});

    addFamily(4, Unsigned, {TEXTURE_R32_UINT, TEXTURE_RG32_UINT, TEXTURE_RGB32_UINT, TEXTURE_RGBA32_UINT});
    addFamily(4, Signed, {TEXTURE_R32_SINT, TEXTURE_RG32_SINT, TEXTURE_RGB32_SINT, TEXTURE_RGBA32_SINT});
    addFamily(4, Float, {TEXTURE_R32_SFLOAT, TEXTURE_RG32_SFLOAT, TEXTURE_RGB32_SFLOAT, TEXTURE_RGBA32_SFLOAT});

    add(24, Opaque, 0, {TEXTURE_RGB64_UINT, TEXTURE_RGB64_SINT, TEXTURE_RGB64_SFLOAT});
    add(32, Opaque, 0, {TEXTURE_RGBA64_UINT, TEXTURE_RGBA64_SINT, TEXTURE_RGBA64_SFLOAT});
    add(2, Opaque, 0, {TEXTURE_RGBA4, TEXTURE_R5G6B5, TEXTURE_A1R5G5B5, TEXTURE_D16});
    add(4, Opaque, 0, {TEXTURE_A2B10G10R10, TEXTURE_A2B10G10R10_UINT, TEXTURE_D32, TEXTURE_D24_S8});
    add(5, Opaque, 0, {TEXTURE_D32_S8});
    add(8, Opaque, 0,
        {TEXTURE_BC1, TEXTURE_BC1_SRGB, TEXTURE_BC1_RGBA, TEXTURE_BC1_RGBA_SRGB, TEXTURE_BC4, TEXTURE_BC4_SNORM});
    add(16, Opaque, 0,
        {TEXTURE_BC2, TEXTURE_BC2_SRGB, TEXTURE_BC3, TEXTURE_BC3_SRGB, TEXTURE_BC5, TEXTURE_BC5_SNORM,
         TEXTURE_BC6H_UFLOAT, TEXTURE_BC6H_SFLOAT, TEXTURE_BC7, TEXTURE_BC7_SRGB});
    return table;
}

constexpr LayoutTable LAYOUTS = MakeLayoutTable();

} // namespace

PixelLayout GetPixelLayout(int format) {
    if (format == TEXTURE_DEPTH || format == TEXTURE_DEVICE_COLOR) return {.bytes = 4};
    return size_t(format) < LAYOUTS.size() ? LAYOUTS[format] : PixelLayout();
}

int GetBytesPerBlock(int format) {
    return GetPixelLayout(format).bytes;
}

uint64_t TextureMemorySize(int width, int height, int depth, int format) {
    const int bytes = GetBytesPerBlock(format);
    if (bytes == 0) RuntimeError("Unknown texture format");
    const __uint128_t size =
        __uint128_t(CountBlocks(width, format)) * CountBlocks(height, format) * std::max(depth, 0) * bytes;
    return size > UINT64_MAX ? UINT64_MAX : uint64_t(size);
}

int CountBlocks(int extent, int format) {
    return IsCompressedFormat(format) ? (std::max(extent, 1) - 1) / COMPRESSED_BLOCK_SIZE + 1 : std::max(extent, 0);
}

} // namespace BrelkEngine
