#pragma once

#include "Classes/Images/TextureFormat.h"

#include <array>
#include <optional>

/// The records of a DDS file, and what its two ways of naming a pixel format mean.
namespace BrelkEngine::DDS {

constexpr uint32_t FourCC(const char (&text)[5]) {
    return text[0] | text[1] << 8 | text[2] << 16 | text[3] << 24;
}

constexpr uint32_t MAGIC = FourCC("DDS ");
constexpr uint32_t FOURCC_EXTENDED = FourCC("DX10");

constexpr uint32_t HEADER_REQUIRED = 0x1007; ///< caps, height, width and pixel format, which strict readers demand
constexpr uint32_t HEADER_HAS_MIPMAP_COUNT = 0x20000;
constexpr uint32_t HEADER_HAS_DEPTH = 0x800000;

constexpr uint32_t PIXELS_HAVE_ALPHA = 0x1;
constexpr uint32_t PIXELS_ALPHA_ONLY = 0x2;
constexpr uint32_t PIXELS_FOURCC = 0x4;
constexpr uint32_t PIXELS_RGB = 0x40;
constexpr uint32_t PIXELS_LUMINANCE = 0x20000;

constexpr uint32_t CAPS_COMPLEX = 0x8;
constexpr uint32_t CAPS_TEXTURE = 0x1000;
constexpr uint32_t CAPS_MIPMAP = 0x400000;
constexpr uint32_t CAPS2_CUBE = 0x200;
constexpr uint32_t CAPS2_ALL_FACES = 0xFC00;
constexpr uint32_t CAPS2_VOLUME = 0x200000;

constexpr uint32_t DIMENSION_1D = 2;
constexpr uint32_t DIMENSION_2D = 3;
constexpr uint32_t DIMENSION_3D = 4;
constexpr uint32_t MISC_CUBE = 0x4;

/// Red, green, blue and alpha.
using Masks = std::array<uint32_t, 4>;

struct PixelFormat {
    uint32_t size = sizeof(PixelFormat);
    uint32_t flags = 0;
    uint32_t fourCC = 0;
    uint32_t bitCount = 0;
    Masks masks{};
};

struct Header {
    uint32_t size = sizeof(Header);
    uint32_t flags = 0;
    uint32_t height = 0;
    uint32_t width = 0;
    uint32_t pitchOrLinearSize = 0;
    uint32_t depth = 0;
    uint32_t mipmapCount = 0;
    uint32_t reserved[11] = {};
    PixelFormat pixelFormat;
    uint32_t caps = 0;
    uint32_t caps2 = 0;
    uint32_t unused[3] = {};
};
static_assert(sizeof(Header) == 124);

/// Follows the header when its FourCC is FOURCC_EXTENDED.
struct ExtendedHeader {
    int32_t formatCode = 0; ///< a DXGI format
    uint32_t dimension = 0;
    uint32_t miscFlags = 0;
    uint32_t arraySize = 1;
    uint32_t miscFlags2 = 0;
};

/// The DXGI code for a header without extension; 0 when there is none. Some layouts that lack one get a negative code
/// of our own.
int DDSFormatCode(const PixelFormat& pixelFormat);

struct ReadFormat {
    TextureFormat stored;  ///< as the file holds the pixels
    TextureFormat texture; ///< the same, widened to four channels where GPUs lack it
    TextureFilter filter;
    bool opaque; ///< the fourth byte of a pixel means nothing
};

std::optional<ReadFormat> FindReadFormat(int formatCode);

struct WriteFormat {
    PixelFormat pixelFormat;
    int formatCode = 0; ///< for the extended header, if the pixel format asks for one
};

std::optional<WriteFormat> FindWriteFormat(TextureFormat format);

} // namespace BrelkEngine::DDS
