#include "Classes/Images/MipChain.h"

#include "Classes/Core/Report.h"
#include "Classes/Files/Buffer.h"
#include "Classes/Images/PixelLayout.h"
#include "Classes/Images/Pixmap.h"

namespace BrelkEngine {
namespace {

using PixmapPtr = std::shared_ptr<Pixmap>;

MipChain Fail(const char* message) {
    Print(message);
    return {};
}

/// Undoes the darkening that averages with black, transparent pixels bring.
PixmapPtr DivideByAlpha(const Pixmap& image) {
    const auto result = image.Clone();
    uint8_t* const end = result->pixels->Data() + result->pixels->GetSize();
    for (uint8_t* pixel = result->pixels->Data(); pixel < end; pixel += 4)
        for (int channel = 0; channel < 3 && pixel[3] != 0; ++channel)
            pixel[channel] = uint8_t(Min(pixel[channel] * 255 / pixel[3], 255));
    return result;
}

PixmapPtr InFormat(const PixmapPtr& image, TextureFormat format) {
    if (image->format == format) return image;
    return (HasCutouts(format) ? DivideByAlpha(*image) : image)->Convert(format);
}

PixmapPtr Decompress(const PixmapPtr& image) {
    return image->blocksize == 1 ? image : image->Convert(GetDecompressedFormat(image->format));
}

PixmapPtr Halve(const Pixmap& image) {
    return image.Resize(MipmapExtent(image.size.x, 1), MipmapExtent(image.size.y, 1));
}

void AverageInto(Pixmap& target, const Pixmap& other) {
    if (GetPixelLayout(target.format).type == ChannelType::Byte) {
        uint8_t* bytes = target.Data();
        const uint8_t* otherBytes = other.Data();
        const uint64_t count = TextureMemorySize(target.size.x, target.size.y, 1, target.format);
        for (uint64_t i = 0; i < count; ++i) bytes[i] = uint8_t((bytes[i] + otherBytes[i]) / 2);
        return;
    }
    for (int y = 0; y < target.size.y; ++y)
        for (int x = 0; x < target.size.x; ++x)
            target.WritePixel(x, y, (target.Sample(iVec2(x, y)) + other.Sample(iVec2(x, y))) / 2);
}

/// Empty when the format cannot be filtered.
MipChain HalveVolume(const MipChain& slices) {
    MipChain halved(Max(slices.size() / 2, 1u));
    for (size_t i = 0; i < halved.size(); ++i) {
        halved[i] = Halve(*slices[2 * i]);
        if (!halved[i]) return {};
        if (slices.size() > 1) AverageInto(*halved[i], *Halve(*slices[2 * i + 1]));
    }
    return halved;
}

} // namespace

MipChain BuildMipChain(const PixmapPtr& top) {
    PixmapPtr working = Decompress(top);
    if (!working) return Fail("Error: Failed to convert compressed image for mipmap generation");

    MipChain chain = {top};
    while (working->size.x > 1 && working->size.y > 1) {
        working = Halve(*working);
        if (!working) return Fail("Error: Failed tp resize image");
        chain.push_back(InFormat(working, top->format));
        if (!chain.back()) return Fail("Error: Failed to compress image for mipmap generation");
    }
    return chain;
}

MipChain BuildVolumeMipChain(MipChain slices) {
    const TextureFormat format = slices.front()->format;
    MipChain chain = slices;
    for (PixmapPtr& slice : slices) {
        slice = Decompress(slice);
        if (!slice) return Fail("Error: Failed to convert compressed image for mipmap generation.");
    }

    while (slices.size() > 1 || slices.front()->size != iVec2(1)) {
        slices = HalveVolume(slices);
        if (slices.empty()) return Fail("Error: Failed tp resize image");
        for (const PixmapPtr& slice : slices) {
            chain.push_back(InFormat(slice, format));
            if (!chain.back()) return Fail("Error: Failed to convert mipmap image");
        }
    }
    return chain;
}

} // namespace BrelkEngine
