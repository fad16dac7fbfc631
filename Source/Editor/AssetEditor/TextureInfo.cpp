#include "Editor/AssetEditor/TextureInfo.h"

#include "Classes/Core/Report.h"
#include "Classes/Files/BufferStream.h"
#include "Classes/Images/PixelLayout.h"
#include "Classes/Images/Pixmap.h"
#include "Classes/Images/SaveTexture.h"
#include "Classes/Images/TextureFormatName.h"
#include "Classes/Materials/Texture.h"

#include <bit>

namespace BrelkEngine::Editor {
namespace {

using Image = std::shared_ptr<Pixmap>;

bool Fail(const WString& message) {
    Print("Error: " + message);
    return false;
}

bool FailToConvert(TextureFormat from, TextureFormat to) {
    return Fail("Failed to convert pixmap from " + TextureFormatName(from) + " to " + TextureFormatName(to) + ".");
}

MipChain ReadImages(const Texture& texture) {
    if (!texture.GetPixmaps().empty() || texture.GetPath().empty()) return texture.GetPixmaps();
    const auto again = LoadTexture(texture.GetPath(), LOAD_KEEP_PIXMAPS | LOAD_UNMANAGED);
    return again ? again->GetPixmaps() : MipChain();
}

bool HasByteChannels(TextureFormat format) {
    return GetPixelLayout(IsCompressedFormat(format) ? GetDecompressedFormat(format) : format).type ==
           ChannelType::Byte;
}

Image InFormat(const Image& image, TextureFormat format) {
    if (image->format == format) return image;
    if (Image direct = image->Convert(format)) return direct;

    // Most conversions begin or end with RGBA, which loses nothing when one side has no more than that anyway.
    const Image rgba =
        HasByteChannels(image->format) || HasByteChannels(format) ? image->Convert(TEXTURE_RGBA) : nullptr;
    return rgba ? rgba->Convert(format) : nullptr;
}

/// Uncompressed, and null when the format cannot be decoded or filtered.
Image Resized(const Image& image, const iVec2& size) {
    const Image plain = image->blocksize == 1 ? image : image->Convert(GetDecompressedFormat(image->format));
    return plain ? plain->Resize(size.x, size.y) : nullptr;
}

/// Two slices of a volume as one of that size.
Image Merged(const Image& first, const Image& second, const iVec2& size) {
    const Image a = Resized(first, size), b = Resized(second, size);
    if (!a || !b || !GetPixelLayout(a->format).HoldsColors()) return nullptr;
    for (int y = 0; y < size.y; ++y)
        for (int x = 0; x < size.x; ++x) a->WritePixel(x, y, (a->Sample(iVec2(x, y)) + b->Sample(iVec2(x, y))) / 2);
    return a;
}

} // namespace

TextureInfo::TextureInfo(TextureType type, MipChain images, int layers) : type(type) {
    if (layers < 1 || std::ranges::count(images, nullptr) > 0) return;
    if (type == TEXTURE_3D) {
        auto next = images.begin();
        for (int depth = layers; images.end() - next >= depth; depth = MipmapExtent(depth, 1)) {
            levels.emplace_back(next, next + depth);
            next += depth;
        }
    } else {
        levels.resize(images.size() / layers);
        for (size_t i = 0; i < levels.size() * layers; ++i) levels[i % levels.size()].push_back(images[i]);
    }
}

TextureInfo::TextureInfo(const Texture& texture)
    : TextureInfo(texture.GetType(), ReadImages(texture),
                  texture.GetType() == TEXTURE_3D ? texture.GetDepth() : texture.CountFaces()) {}

int TextureInfo::CountLayers(int level) const {
    return level >= 0 && level < CountMipmaps() ? int(levels[level].size()) : 0;
}

std::shared_ptr<Pixmap> TextureInfo::GetTexturePixmap(int level, int layer) const {
    return layer >= 0 && layer < CountLayers(level) ? levels[level][layer] : nullptr;
}

MipChain TextureInfo::GetPixmaps() const {
    MipChain images;
    if (type == TEXTURE_3D) {
        for (const MipChain& slices : levels) images.insert(images.end(), slices.begin(), slices.end());
    } else {
        for (int layer = 0; layer < CountLayers(); ++layer)
            for (const MipChain& level : levels) images.push_back(level[layer]);
    }
    return images;
}

uint64_t TextureInfo::CountBytes() const {
    uint64_t bytes = 0;
    for (const Image& image : GetPixmaps()) bytes += TextureMemorySize(image->size.x, image->size.y, 1, image->format);
    return bytes;
}

bool TextureInfo::HasImages() const {
    return !levels.empty() || Fail("The texture has no images to work on.");
}

iVec2 TextureInfo::GetLevelSize(int level, int blockSize) const {
    const iVec2 top = GetTexturePixmap()->size;
    return iVec2(std::max(MipmapExtent(top.x, level), blockSize), std::max(MipmapExtent(top.y, level), blockSize));
}

bool TextureInfo::Replace(std::vector<MipChain> changed) {
    edited |= changed != levels;
    levels = std::move(changed);
    return true;
}

bool TextureInfo::ClearMipmaps() {
    return HasImages() && Replace({levels[0]});
}

bool TextureInfo::BuildMipmaps() {
    if (!HasImages()) return false;
    const Pixmap& top = *GetTexturePixmap();
    if (!std::has_single_bit(unsigned(top.size.x)) || !std::has_single_bit(unsigned(top.size.y)))
        return Fail("Mipmaps require power-of-two sized images.");

    std::vector<MipChain> built = {levels[0]};
    MipChain working = levels[0]; // uncompressed after the first pass, so that the losses do not add up
    for (int level = 1; GetLevelSize(level - 1, top.blocksize) != iVec2(top.blocksize); ++level) {
        const iVec2 size = GetLevelSize(level, top.blocksize);
        const bool merge = type == TEXTURE_3D && working.size() > 1;
        MipChain smaller(merge ? working.size() / 2 : working.size());
        MipChain& stored = built.emplace_back();
        for (size_t i = 0; i < smaller.size(); ++i) {
            smaller[i] = merge ? Merged(working[2 * i], working[2 * i + 1], size) : Resized(working[i], size);
            if (!smaller[i]) return Fail("Failed to resize pixmap.");
            stored.push_back(InFormat(smaller[i], top.format));
            if (!stored.back()) return FailToConvert(smaller[i]->format, top.format);
        }
        working = std::move(smaller);
    }
    return Replace(std::move(built));
}

bool TextureInfo::Convert(TextureFormat format) {
    if (!HasImages()) return false;
    const int blockSize = GetBlockSize(format);
    std::vector<MipChain> converted;
    for (int level = 0; level < CountMipmaps(); ++level) {
        const iVec2 exact = GetLevelSize(level, 1), size = GetLevelSize(level, blockSize);
        if (level > 0 && exact.x < blockSize && exact.y < blockSize) break;
        MipChain& layers = converted.emplace_back();
        for (const Image& image : levels[level]) {
            const Image fitted = image->size == size ? image : Resized(image, size);
            if (!fitted) return Fail("Failed to resize pixmap.");
            layers.push_back(InFormat(fitted, format));
            if (!layers.back()) return FailToConvert(image->format, format);
        }
    }
    return Replace(std::move(converted));
}

bool TextureInfo::FitToBlocks() {
    if (!HasImages()) return false;
    const iVec2 size = GetTexturePixmap()->size;
    const iVec2 fitted =
        iVec2(CountBlocks(size.x, TEXTURE_BC1), CountBlocks(size.y, TEXTURE_BC1)) * COMPRESSED_BLOCK_SIZE;
    if (fitted == size) return true;
    MipChain layers;
    for (const Image& image : levels[0]) {
        layers.push_back(Resized(image, fitted));
        if (!layers.back()) return Fail("Failed to resize pixmap.");
    }
    return Replace({layers});
}

bool TextureInfo::Save(const WString& path, int flags) const {
    return HasImages() && SaveTexture(path, type, GetPixmaps(), CountLayers(), flags);
}

std::shared_ptr<Buffer> TextureInfo::Encode(const WString& path, int flags) const {
    const auto memory = CreateBufferStream(nullptr, path);
    return HasImages() && SaveTexture(memory, type, GetPixmaps(), CountLayers(), flags) ? memory->GetBuffer() : nullptr;
}

} // namespace BrelkEngine::Editor
