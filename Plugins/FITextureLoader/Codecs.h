#pragma once

#include "Classes/Images/TextureFormat.h"
#include "PluginSDK/MemReader.h"
#include "PluginSDK/MemWriter.h"
#include "PluginSDK/PluginInterface.h"

#include <cstdlib>
#include <memory>
#include <span>

/// Decoders throw FormatError for a damaged file, and for one that is too small for what it would expand to. From the
/// header they take only the size.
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

/// Of the decoded image. A blank one of a usual size may come from next to nothing, a huge one may not.
inline void CheckDecodedSize(uint64_t bytes, Bytes file) {
    constexpr uint64_t USUAL_BYTES = 256 << 20, MAX_EXPANSION = 200;
    if (bytes > USUAL_BYTES) CheckPlausibleSize(bytes, file, MAX_EXPANSION);
}

enum class Extent { Header, WholeImage };

bool IsPng(Bytes file);
Image DecodePng(Bytes file, Extent extent);
void EncodePng(const PluginTextureSource& source, MemWriter& file);

bool IsJpeg(Bytes file);
Image DecodeJpeg(Bytes file, Extent extent);
void EncodeJpeg(const PluginTextureSource& source, MemWriter& file);

/// BMP, GIF (its first frame), Radiance HDR and, since nothing marks such a file, TGA only when `mayBeTga`.
Image DecodeWithStb(Bytes file, bool mayBeTga, Extent extent);

/// From RGBA pixels to rows of 16-byte blocks.
void EncodeBC7(uint8_t* blocks, const uint8_t* pixels, int width, int height);

} // namespace BrelkEngine::FITextureLoader
