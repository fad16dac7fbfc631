#include "Classes/Images/Pixmap.h"

#include "Classes/Core/Report.h"
#include "Classes/Files/Buffer.h"
#include "Classes/Images/Bitmap.h"
#include "Classes/Images/PixelLayout.h"
#include "Classes/Images/TextureTarget.h"

namespace BrelkEngine {
namespace {

bool FillsWholeBlocks(int extent, TextureFormat format) {
    return extent < GetBlockSize(format) || extent % GetBlockSize(format) == 0;
}

/// `makeBuffer` gets the size of the image in bytes.
template <class MakeBuffer>
std::shared_ptr<Pixmap> MakePixmap(int width, int height, TextureFormat format, MakeBuffer makeBuffer) {
    const uint64_t bytes = width < 1 || height < 1 ? 0 : TextureMemorySize(width, height, 1, format);
    if (bytes == 0 || !FillsWholeBlocks(width, format) || !FillsWholeBlocks(height, format)) {
        Print("Error: A pixmap of this format cannot have " + String(width) + " x " + String(height) + " pixels.");
        return nullptr;
    }

    auto pixmap = std::make_shared<Pixmap>();
    pixmap->SetImage(width, height, format, makeBuffer(bytes));
    return pixmap;
}

} // namespace

std::shared_ptr<Pixmap> CreatePixmap(int width, int height, TextureFormat format, std::shared_ptr<Buffer> buffer) {
    return MakePixmap(width, height, format,
                      [&](uint64_t bytes) { return buffer ? std::move(buffer) : CreateBuffer(bytes); });
}

std::shared_ptr<Pixmap> CreatePixmap(const iVec2& size, TextureFormat format, std::shared_ptr<Buffer> buffer) {
    return CreatePixmap(size.x, size.y, format, std::move(buffer));
}

std::shared_ptr<Pixmap> CreateUnfilledPixmap(const iVec2& size, TextureFormat format) {
    return MakePixmap(size.x, size.y, format, CreateUnfilledBuffer);
}

std::shared_ptr<Pixmap> CreateVirtualPixmap(const std::shared_ptr<Texture>& texture, int width, int height,
                                            TextureFormat format) {
    auto pixmap = std::make_shared<Pixmap>();
    pixmap->Describe(width, height, format);
    for (int filter : {TEXTUREFILTER_NEAREST, TEXTUREFILTER_LINEAR, TEXTUREFILTER_CUBIC})
        pixmap->textures[filter] = texture;
    return pixmap;
}

void Pixmap::Describe(int width, int height, TextureFormat newFormat) {
    image.format = newFormat;
    image.size = {width, height};
    image.blocks = {CountBlocks(width, newFormat), CountBlocks(height, newFormat)};
    image.blocksize = GetBlockSize(newFormat);
    image.bytesperblock = GetBytesPerBlock(newFormat);
}

void Pixmap::SetImage(int width, int height, TextureFormat newFormat, std::shared_ptr<Buffer> buffer) {
    Assert(buffer && buffer->GetSize() == TextureMemorySize(width, height, 1, newFormat), "Incorrect buffer size.");
    Unload();
    Describe(width, height, newFormat);
    image.pixels = std::move(buffer);
}

void Pixmap::TakeImage(const Pixmap& source) {
    SetImage(source.size.x, source.size.y, source.format, source.pixels);
}

uint8_t* Pixmap::Data() const {
    if (!pixels) return nullptr;
    Assert(pixels->GetSize() >= uint64_t(blocks.x) * blocks.y * bytesperblock, "Illegal buffer offset.");
    return pixels->Data();
}

std::shared_ptr<Pixmap> Pixmap::Clone() const {
    if (!pixels) return nullptr;
    auto copy = std::make_shared<Pixmap>();
    copy->SetImage(size.x, size.y, format, CreateBuffer(Data(), TextureMemorySize(size.x, size.y, 1, format)));
    return copy;
}

std::shared_ptr<Asset> Pixmap::Copy() {
    return Clone();
}

void Pixmap::Unload() {
    InvalidateBitmap();
    textures.clear();
}

void Pixmap::InvalidateBitmap() {
    bitmap.reset();
}

std::shared_ptr<Bitmap> Pixmap::GetBitmap() {
    if (bitmap || !pixels) return bitmap;
    auto source = Self<Pixmap>();
    if (format == TEXTURE_R8) source = source->Convert(TEXTURE_R16_UNORM); // which is grey and not red, as on the GPU
    if (source->format != TEXTURE_BGRA) source = source->Convert(TEXTURE_BGRA);
    if (!source) return nullptr;

    auto result = std::make_shared<Bitmap>(Bitmap{size.x, size.y, std::vector<uint32_t>(size_t(size.x) * size.y)});
    const uint8_t* bytes = source->Data();
    for (uint32_t& word : result->pixels) {
        const int alpha = bytes[3];
        const auto premultiply = [alpha](int channel) { return (channel * alpha + 127) / 255; };
        word = Rgba(premultiply(bytes[0]), premultiply(bytes[1]), premultiply(bytes[2]), alpha);
        bytes += 4;
    }
    return bitmap = result;
}

std::shared_ptr<Texture> Pixmap::GetTexture(int filter) {
    auto texture = textures[filter].lock();
    if (!texture && pixels) {
        texture = CreateTextureFromPixmap(Self<Pixmap>(), TEXTURE_CLAMP_UV, TextureFilter(filter));
        textures[filter] = texture;
    }
    return texture;
}

} // namespace BrelkEngine
