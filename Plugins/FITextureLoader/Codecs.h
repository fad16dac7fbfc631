#pragma once

#include "Classes/Images/TextureFormat.h"
#include "PluginSDK/MemReader.h"
#include "PluginSDK/MemWriter.h"
#include "PluginSDK/PluginInterface.h"

#include <cstdlib>
#include <memory>
#include <span>

/// Decoders throw FormatError for a damaged file. None allocates more than the file's bytes could describe.
namespace BrelkEngine::FITextureLoader {

using Bytes = std::span<const uint8_t>;

struct Image {
    int width = 0;
    int height = 0;
    TextureFormat format = TEXTURE_UNDEFINED;
    uint64_t size = 0; ///< in bytes
    std::unique_ptr<uint8_t, decltype(&std::free)> pixels{nullptr, std::free};

    /// Leaves the pixels uninitialised.
    void Allocate(uint64_t rowBytes) {
        size = rowBytes * height;
        pixels.reset(static_cast<uint8_t*>(std::malloc(size)));
        if (!pixels) throw std::bad_alloc();
    }
};

/// `density` is the most that one byte of the format can expand to, in the unit of `claimed`.
inline void CheckPlausibleSize(uint64_t claimed, Bytes file, uint64_t density) {
    if (claimed / density > file.size()) throw FormatError("the file is too short for its image");
}

bool IsPng(Bytes file);
Image DecodePng(Bytes file);
void EncodePng(const PluginTextureSource& source, MemWriter& file);

bool IsJpeg(Bytes file);
Image DecodeJpeg(Bytes file);
void EncodeJpeg(const PluginTextureSource& source, MemWriter& file);

/// BMP, GIF (its first frame), Radiance HDR and, since nothing marks such a file, TGA only when `mayBeTga`.
Image DecodeWithStb(Bytes file, bool mayBeTga);

/// From RGBA pixels to rows of 16-byte blocks.
void EncodeBC7(uint8_t* blocks, const uint8_t* pixels, int width, int height);

} // namespace BrelkEngine::FITextureLoader
