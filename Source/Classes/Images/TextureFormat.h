#pragma once

#include <cstdint>

namespace BrelkEngine {

/// Pixel formats. The values are Vulkan's format numbers, so they travel unchanged from a file to the GPU.
enum TextureFormat : int {
    TEXTURE_DEVICE_FLOAT = -1003, ///< stands for the floating-point format of windows, where the GPU has one
    TEXTURE_DEPTH = -1002,        ///< stands for the depth format that the GPU device chose
    TEXTURE_DEVICE_COLOR = -1001, ///< stands for the colour format that the GPU device chose
    TEXTURE_UNDEFINED = 0,

    TEXTURE_RGBA4 = 2,
    TEXTURE_R5G6B5 = 4,
    TEXTURE_A1R5G5B5 = 8,

    TEXTURE_R8 = 9,
    TEXTURE_R8_SNORM = 10,
    TEXTURE_R8_UINT = 13,
    TEXTURE_R8_SINT = 14,
    TEXTURE_R8_SRGB = 15,
    TEXTURE_RG8 = 16,
    TEXTURE_RG8_SNORM = 17,
    TEXTURE_RG8_UINT = 20,
    TEXTURE_RG8_SINT = 21,
    TEXTURE_RG8_SRGB = 22,
    TEXTURE_RGB8 = 23,
    TEXTURE_RGB8_SNORM = 24,
    TEXTURE_RGB8_SRGB = 29,
    TEXTURE_BGR8 = 30,
    TEXTURE_BGR8_SNORM = 31,
    TEXTURE_BGR8_SRGB = 36,
    TEXTURE_RGBA8 = 37,
    TEXTURE_RGBA8_SNORM = 38,
    TEXTURE_RGBA8_UINT = 41,
    TEXTURE_RGBA8_SINT = 42,
    TEXTURE_RGBA8_SRGB = 43,
    TEXTURE_BGRA8 = 44,
    TEXTURE_BGRA8_SNORM = 45,
    TEXTURE_BGRA8_SRGB = 50,

    TEXTURE_A2B10G10R10 = 64,
    TEXTURE_A2B10G10R10_UINT = 68,

    TEXTURE_R16_UNORM = 70,
    TEXTURE_R16_SNORM = 71,
    TEXTURE_R16_UINT = 74,
    TEXTURE_R16_SINT = 75,
    TEXTURE_R16_SFLOAT = 76,
    TEXTURE_RG16_UNORM = 77,
    TEXTURE_RG16_SNORM = 78,
    TEXTURE_RG16_UINT = 81,
    TEXTURE_RG16_SINT = 82,
    TEXTURE_RG16_SFLOAT = 83,
    TEXTURE_RGB16_UNORM = 84,
    TEXTURE_RGB16_SNORM = 85,
    TEXTURE_RGB16_USCALED = 86,
    TEXTURE_RGB16_SSCALED = 87,
    TEXTURE_RGB16_UINT = 88,
    TEXTURE_RGB16_SINT = 89,
    TEXTURE_RGB16_SFLOAT = 90,
    TEXTURE_RGBA16_UNORM = 91,
    TEXTURE_RGBA16_SNORM = 92,
    TEXTURE_RGBA16_USCALED = 93,
    TEXTURE_RGBA16_SSCALED = 94,
    TEXTURE_RGBA16_UINT = 95,
    TEXTURE_RGBA16_SINT = 96,
    TEXTURE_RGBA16_SFLOAT = 97,

    TEXTURE_R32_UINT = 98,
    TEXTURE_R32_SINT = 99,
    TEXTURE_R32_SFLOAT = 100,
    TEXTURE_RG32_UINT = 101,
    TEXTURE_RG32_SINT = 102,
    TEXTURE_RG32_SFLOAT = 103,
    TEXTURE_RGB32_UINT = 104,
    TEXTURE_RGB32_SINT = 105,
    TEXTURE_RGB32_SFLOAT = 106,
    TEXTURE_RGBA32_UINT = 107,
    TEXTURE_RGBA32_SINT = 108,
    TEXTURE_RGBA32_SFLOAT = 109,

    TEXTURE_RGB64_UINT = 116,
    TEXTURE_RGB64_SINT = 117,
    TEXTURE_RGB64_SFLOAT = 118,
    TEXTURE_RGBA64_UINT = 119,
    TEXTURE_RGBA64_SINT = 120,
    TEXTURE_RGBA64_SFLOAT = 121,

    TEXTURE_D16 = 124,
    TEXTURE_D32 = 126,
    TEXTURE_D24_S8 = 129,
    TEXTURE_D32_S8 = 130,

    TEXTURE_BC1 = 131,
    TEXTURE_BC1_SRGB = 132,
    TEXTURE_BC1_RGBA = 133,
    TEXTURE_BC1_RGBA_SRGB = 134,
    TEXTURE_BC2 = 135,
    TEXTURE_BC2_SRGB = 136,
    TEXTURE_BC3 = 137,
    TEXTURE_BC3_SRGB = 138,
    TEXTURE_BC4 = 139,
    TEXTURE_BC4_SNORM = 140,
    TEXTURE_BC5 = 141,
    TEXTURE_BC5_SNORM = 142,
    TEXTURE_BC6H_UFLOAT = 143,
    TEXTURE_BC6H_SFLOAT = 144,
    TEXTURE_BC7 = 145,
    TEXTURE_BC7_SRGB = 146,

    TEXTURE_RGB = TEXTURE_RGB8,
    TEXTURE_BGR = TEXTURE_BGR8,
    TEXTURE_RGBA = TEXTURE_RGBA8,
    TEXTURE_BGRA = TEXTURE_BGRA8,
    TEXTURE_R16 = TEXTURE_R16_SFLOAT,
    TEXTURE_RGBA16 = TEXTURE_RGBA16_SFLOAT,
    TEXTURE_DXT1 = TEXTURE_BC1,
    TEXTURE_DXT5 = TEXTURE_BC3,
};

enum TextureType : int {
    TEXTURE_2D = 1,
    TEXTURE_3D = 2,
    TEXTURE_CUBE = 3,
};

/// Sampling filters, numbered as Vulkan numbers them.
enum TextureFilter : int {
    TEXTUREFILTER_DEFAULT = -1, ///< linear for volumes and textures with mipmaps, else nearest
    TEXTUREFILTER_NEAREST = 0,
    TEXTUREFILTER_LINEAR = 1,
    TEXTUREFILTER_CUBIC = 1000015000,
};

enum TextureFlags : int {
    TEXTURE_DEFAULT = 0,
    TEXTURE_BUFFER = 1, ///< may be a colour or depth attachment
    TEXTURE_MIPMAPS = 2,
    TEXTURE_CLAMP_U = 4,
    TEXTURE_CLAMP_V = 8,
    TEXTURE_CLAMP_W = 16,
    TEXTURE_CLAMP_UV = TEXTURE_CLAMP_U | TEXTURE_CLAMP_V,
    TEXTURE_CLAMP_UVW = TEXTURE_CLAMP_UV | TEXTURE_CLAMP_W,
    TEXTURE_SHADOW = 32,      ///< a depth texture that is sampled with comparison
    TEXTURE_STORAGE = 64,     ///< shaders may write to it
    TEXTURE_GENMIPMAPS = 128, ///< the levels below the supplied ones are generated
};

constexpr TextureFlags operator|(TextureFlags a, TextureFlags b) {
    return TextureFlags(int(a) | int(b));
}

constexpr TextureFlags& operator|=(TextureFlags& a, TextureFlags b) {
    return a = a | b;
}

constexpr int CUBE_FACE_COUNT = 6;

/// Edge in pixels of one block of the BC formats.
constexpr int COMPRESSED_BLOCK_SIZE = 4;

constexpr bool IsCompressedFormat(int format) {
    return format >= TEXTURE_BC1 && format <= TEXTURE_BC7_SRGB;
}

/// Edge of a storage block in pixels: 4 for the BC formats, 1 for every other number.
constexpr int GetBlockSize(int format) {
    return IsCompressedFormat(format) ? COMPRESSED_BLOCK_SIZE : 1;
}

/// Bytes of one pixel, or of one block of a BC format; 0 for a number that is no known format.
int GetBytesPerBlock(int format);

/// Bytes of an image, in whole blocks; UINT64_MAX when that overflows. Raises an error for an unknown format.
uint64_t TextureMemorySize(int width, int height, int depth, int format);

/// What a texture has in place of a format of three channels, which GPUs lack; any other format itself.
constexpr TextureFormat WidenFormat(TextureFormat format) {
    switch (format) {
    case TEXTURE_RGB8:
    case TEXTURE_BGR8: return TEXTURE_RGBA8;
    case TEXTURE_RGB16_UNORM: return TEXTURE_RGBA16_UNORM;
    case TEXTURE_RGB16_SFLOAT: return TEXTURE_RGBA16_SFLOAT;
    case TEXTURE_RGB32_SFLOAT: return TEXTURE_RGBA32_SFLOAT;
    default: return format;
    }
}

/// Length of one side of mipmap `level`, given that of level 0.
constexpr int MipmapExtent(int extent, int level) {
    return level < 31 && (extent >> level) > 1 ? extent >> level : 1;
}

} // namespace BrelkEngine
