#include "Classes/Images/DDSTextureLoader.h"

#include "Classes/Core/Report.h"
#include "Classes/Files/Buffer.h"
#include "Classes/Files/Stream.h"
#include "Classes/Images/DDSFormat.h"
#include "Classes/Images/Pixmap.h"
#include "Classes/Images/TextureMeta.h"
#include "Classes/Images/TextureTarget.h"

#include <climits>

namespace BrelkEngine::Core {
namespace {

constexpr int MAX_LEVELS = 32;
constexpr int PREVIEW_LEVEL = 4;

/// Wide enough for the product of any numbers that a header can hold.
using ByteCount = __uint128_t;

/// The images of a file and where they lie. A volume stores level after level, anything else layer after layer.
struct Layout {
    TextureType type = TEXTURE_2D;
    int width = 0;
    int height = 0;
    int layers = 1; ///< the depth of a volume
    int levels = 1;
    bool hasFourCC = false;
    DDS::ReadFormat format{};

    iVec2 GetSize(int level) const { return {MipmapExtent(width, level), MipmapExtent(height, level)}; }
    int CountImages(int level) const { return type == TEXTURE_3D ? MipmapExtent(layers, level) : layers; }

    uint64_t GetImageBytes(int level) const {
        return TextureMemorySize(GetSize(level).x, GetSize(level).y, 1, format.stored);
    }

    /// From the end of the headers.
    ByteCount GetOffset(int level, int layer) const {
        if (type == TEXTURE_3D) return SumLevels(level) + ByteCount(GetImageBytes(level)) * layer;
        return SumLevels(levels) * layer + SumLevels(level);
    }

    ByteCount GetTotalBytes() const { return SumLevels(levels) * (type == TEXTURE_3D ? 1 : layers); }

    /// The first levels of one layer, or of a whole volume.
    ByteCount SumLevels(int count) const {
        ByteCount sum = 0;
        for (int level = 0; level < count; ++level)
            sum += ByteCount(GetImageBytes(level)) * (type == TEXTURE_3D ? CountImages(level) : 1);
        return sum;
    }

    /// A texture takes no more than a full chain and, from a FourCC file, no further level below one block.
    int CountTextureLevels() const {
        const int longest = Max(Max(width, height), type == TEXTURE_3D ? layers : 1);
        const int halvable = hasFourCC ? Min(width, height) / COMPRESSED_BLOCK_SIZE : longest;
        return Clamp(int(std::bit_width(unsigned(halvable))), 1, levels);
    }
};

template <class Record>
bool ReadRecord(Stream& stream, Record& record) {
    return stream.GetRemaining() >= sizeof record && stream.Read(&record, sizeof record) == sizeof record;
}

std::optional<Layout> ReadLayout(Stream& stream, bool withArrayLayers) {
    uint32_t magic = 0;
    DDS::Header header;
    if (!ReadRecord(stream, magic) || magic != DDS::MAGIC) return {};
    if (!ReadRecord(stream, header) || header.size != sizeof header) return {};

    const uint32_t caps2 = header.caps & DDS::CAPS_COMPLEX ? header.caps2 : 0;
    const uint32_t levels = header.flags & DDS::HEADER_HAS_MIPMAP_COUNT ? Max(header.mipmapCount, 1u) : 1;
    uint32_t layers = caps2 & DDS::CAPS2_CUBE ? CUBE_FACE_COUNT : Max(header.depth, 1u);
    TextureType type = caps2 & DDS::CAPS2_VOLUME ? TEXTURE_3D : caps2 & DDS::CAPS2_CUBE ? TEXTURE_CUBE : TEXTURE_2D;
    int formatCode = DDS::DDSFormatCode(header.pixelFormat);

    if (header.pixelFormat.fourCC == DDS::FOURCC_EXTENDED) {
        DDS::ExtendedHeader extension;
        if (!ReadRecord(stream, extension) || extension.dimension == DDS::DIMENSION_1D) return {};
        if (withArrayLayers && type != TEXTURE_3D) layers = Max(layers, extension.arraySize);
        if (type == TEXTURE_CUBE && layers != CUBE_FACE_COUNT) type = TEXTURE_2D;
        if (extension.dimension == DDS::DIMENSION_2D && layers == 1) type = TEXTURE_2D;
        if (extension.dimension == DDS::DIMENSION_3D) type = TEXTURE_3D;
        formatCode = extension.formatCode;
    }

    const auto format = DDS::FindReadFormat(formatCode);
    if (!format) {
        Print("Unknown texture format " + String(formatCode));
        return {};
    }
    for (uint32_t extent : {header.width, header.height, layers})
        if (extent < 1 || extent > INT_MAX) return {};
    if (levels > MAX_LEVELS) return {};

    const bool hasFourCC = header.pixelFormat.flags & DDS::PIXELS_FOURCC;
    return Layout{type, int(header.width), int(header.height), int(layers), int(levels), hasFourCC, *format};
}

/// Reads single images from a stream that stands at the end of the headers.
class ImageReader {
public:
    ImageReader(Stream& stream, const Layout& layout)
        : stream(stream), layout(layout), start(stream.GetPosition()), available(stream.GetRemaining()) {}

    bool HasAllImages() const { return layout.GetTotalBytes() <= available; }

    /// In the stored format; null when the file has no such image or ends before it does.
    std::shared_ptr<Pixmap> Read(int level, int layer) const {
        if (level < 0 || level >= layout.levels || layer < 0 || layer >= layout.CountImages(level)) return nullptr;
        const ByteCount offset = layout.GetOffset(level, layer);
        const uint64_t bytes = layout.GetImageBytes(level);
        if (offset + bytes > available) return nullptr;

        const auto pixels = CreateBuffer(bytes);
        stream.Seek(start + uint64_t(offset));
        stream.Read(pixels, 0, bytes);
        for (uint64_t alpha = 3; layout.format.opaque && alpha < bytes; alpha += 4) pixels->Data()[alpha] = 255;
        auto image = std::make_shared<Pixmap>();
        image->SetImage(layout.GetSize(level).x, layout.GetSize(level).y, layout.format.stored, pixels);
        return image;
    }

    std::shared_ptr<Pixmap> ReadForTexture(int level, int layer) const {
        const auto image = Read(level, layer);
        return image->format == layout.format.texture ? image : image->Convert(layout.format.texture);
    }

private:
    Stream& stream;
    const Layout& layout;
    uint64_t start, available;
};

int FindSmallestLevel(const Layout& layout, int minimumSize) {
    int level = 0;
    while (level + 1 < layout.levels && Min(layout.GetSize(level).x, layout.GetSize(level).y) / 2 >= minimumSize)
        ++level;
    return level;
}

void UploadVolume(const ImageReader& reader, const Layout& layout, TextureTarget& texture, bool keepPixmaps) {
    for (int level = 0; level < layout.CountTextureLevels(); ++level) {
        const iVec2 size = layout.GetSize(level);
        const uint64_t sliceBytes = TextureMemorySize(size.x, size.y, 1, layout.format.texture);
        const auto slices = CreateBuffer(sliceBytes * layout.CountImages(level));
        for (int slice = 0; slice < layout.CountImages(level); ++slice) {
            const auto image = reader.ReadForTexture(level, slice);
            slices->PokeMemory(slice * sliceBytes, image->Data(), sliceBytes);
            if (keepPixmaps) texture.KeepPixmap(image);
        }
        texture.ReceivePixels(slices, level, 0);
    }
}

void UploadLayers(const ImageReader& reader, const Layout& layout, TextureTarget& texture, bool keepPixmaps) {
    const int levels = layout.CountTextureLevels();
    for (int layer = 0; layer < layout.layers; ++layer) {
        for (int level = 0; level < levels; ++level) {
            const auto image = reader.ReadForTexture(level, layer);
            texture.ReceivePixels(image->pixels, level, layer);
            if (keepPixmaps) texture.KeepPixmap(image);
            if (layout.type == TEXTURE_2D && layer == 0 && level == Min(PREVIEW_LEVEL, levels - 1))
                texture.SetPreview(keepPixmaps ? image->Clone() : image);
        }
    }
}

void FillTexture(const ImageReader& reader, const Layout& layout, const WString& path, TextureTarget& texture,
                 int flags) {
    TextureDescription description{.type = layout.type,
                                   .width = layout.width,
                                   .height = layout.height,
                                   .layers = layout.layers,
                                   .mipmaps = layout.CountTextureLevels(),
                                   .format = layout.format.texture,
                                   .flags = layout.levels > 1 ? TEXTURE_MIPMAPS : TEXTURE_DEFAULT,
                                   .filter = layout.format.filter};
    ApplyTextureMeta(LoadTextureMeta(path), description);
    texture.BeginImage(description);
    const auto upload = layout.type == TEXTURE_3D ? UploadVolume : UploadLayers;
    upload(reader, layout, texture, flags & LOAD_KEEP_PIXMAPS);
}

} // namespace

bool DDSTextureLoader::Load(const std::shared_ptr<Stream>& stream, const std::shared_ptr<Asset>& asset, int flags) {
    auto* texture = dynamic_cast<TextureTarget*>(asset.get());
    const auto layout = ReadLayout(*stream, texture != nullptr);
    if (!layout) return false;
    const ImageReader reader(*stream, *layout);

    if (const auto pixmap = Cast<Pixmap>(asset)) {
        const auto image = reader.Read(minimumSize > 0 ? FindSmallestLevel(*layout, minimumSize) : miplevel, face);
        if (!image) return false;
        pixmap->TakeImage(*image);
        pixmap->textureextent = {layout->width, layout->height, layout->layers};
        pixmap->texturetype = layout->type;
        return true;
    }

    if (!reader.HasAllImages()) return false;
    if (texture) FillTexture(reader, *layout, stream->GetPath(), *texture, flags);
    return true;
}

} // namespace BrelkEngine::Core
