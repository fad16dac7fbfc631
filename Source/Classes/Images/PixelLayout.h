#pragma once

#include "Classes/Images/TextureFormat.h"

namespace BrelkEngine {

/// How the channels of a format are stored, as far as the per-pixel operations tell them apart.
enum class ChannelType {
    Opaque, ///< packed, compressed, sRGB and the like: bytes that can be copied but not computed with
    Byte,
    SignedByte,
    Short,
    NormalizedShort, ///< signed; can be sampled, as its raw bits, but not written
    Half,
    Unsigned,
    Signed,
    Float,
};

struct PixelLayout {
    int bytes = 0; ///< of a pixel or compressed block; 0 for an unknown format
    ChannelType type = ChannelType::Opaque;
    int channels = 0;

    /// Whether a colour can be both sampled and written as a Vec4.
    bool HoldsColors() const {
        return type != ChannelType::Opaque && type != ChannelType::SignedByte && type != ChannelType::NormalizedShort;
    }
};

PixelLayout GetPixelLayout(int format);

/// Storage blocks along a side of `extent` pixels, a partial one included.
int CountBlocks(int extent, int format);

constexpr bool IsBC6HOrBC7(int format) {
    return format >= TEXTURE_BC6H_UFLOAT && format <= TEXTURE_BC7_SRGB;
}

/// The kinds of BC1 in which a texel may be transparent.
constexpr bool HasCutouts(int format) {
    return format == TEXTURE_BC1_RGBA || format == TEXTURE_BC1_RGBA_SRGB;
}

constexpr bool IsBlueFirst(int format) {
    return format == TEXTURE_BGR || format == TEXTURE_BGRA;
}

/// The format in which a compressed image is filtered.
constexpr TextureFormat GetDecompressedFormat(int format) {
    return format == TEXTURE_BC6H_UFLOAT || format == TEXTURE_BC6H_SFLOAT ? TEXTURE_RGBA16_SFLOAT : TEXTURE_RGBA;
}

} // namespace BrelkEngine
