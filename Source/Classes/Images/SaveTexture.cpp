#include "Classes/Images/SaveTexture.h"

#include "Classes/Core/Report.h"
#include "Classes/Files/BufferStream.h"
#include "Classes/Files/Path.h"
#include "Classes/Files/Plugin.h"
#include "Classes/Images/DDSFormat.h"
#include "Classes/Images/MipChain.h"
#include "Classes/Images/Pixmap.h"

#include <algorithm>

namespace BrelkEngine {
namespace {

/// The images of a file in their stored order.
struct Contents {
    MipChain images;
    int levels;
};

bool Refuse(const String& message) {
    Print(message);
    return false;
}

std::span<const uint8_t> GetBytes(const Pixmap& image) {
    return {image.Data(), TextureMemorySize(image.size.x, image.size.y, 1, image.format)};
}

bool CheckArguments(TextureType type, const MipChain& images, int layers, int flags) {
    if (images.empty()) return Refuse("Error: Mipchain must contain at least one pixmap.");
    for (const auto& image : images) {
        if (!image || !image->pixels) return Refuse("Error: Cannot save virtual pixmap");
        if (image->format != images[0]->format)
            return Refuse("Error: All pixmaps in mipchain must use the same pixel format");
    }
    if (flags & SAVE_BUILD_MIPMAPS) {
        for (int extent : {images[0]->size.x, images[0]->size.y, type == TEXTURE_3D ? layers : 1})
            if (extent < 1 || !std::has_single_bit(unsigned(extent)))
                return Refuse("Error: SAVE_GENMIPMAPS requires power-of-two sized images");
    }
    if (type == TEXTURE_2D && layers != 1)
        return Refuse("SaveTexture with type TEXTURE_2D requires layers be set to 1");
    if (type == TEXTURE_CUBE && layers != CUBE_FACE_COUNT)
        return Refuse("SaveTexture with type TEXTURE_CUBE requires layers be set to 6");
    return layers >= 1;
}

bool SaveWithPlugins(Stream& stream, TextureType type, const MipChain& images, int layers, int flags) {
    std::vector<std::span<const uint8_t>> bytes;
    for (const auto& image : images) bytes.push_back(GetBytes(*image));
    const Pixmap& top = *images[0];
    return std::ranges::any_of(GetPlugins(), [&](const auto& plugin) {
        return plugin->SaveTexture(stream, type, top.size.x, top.size.y, top.format, bytes, layers, flags);
    });
}

/// Empty on failure.
MipChain GenerateLevels(TextureType type, const MipChain& images, int layers) {
    if (type == TEXTURE_2D) return BuildMipChain(images[0]);
    if (std::ssize(images) != layers) {
        Print("Error: SaveTexture with SAVE_GENMIPMAPS expects " + String(layers) + " images in mipchain");
        return {};
    }
    if (std::ranges::any_of(images, [&](const auto& image) { return image->size != images[0]->size; })) return {};
    if (type == TEXTURE_3D) return BuildVolumeMipChain(images);

    MipChain faces;
    for (const auto& face : images) {
        const MipChain chain = BuildMipChain(face);
        if (chain.empty()) return {};
        faces.insert(faces.end(), chain.begin(), chain.end());
    }
    return faces;
}

/// A compressed level below one block may come padded to the block, since its bytes are the same.
bool HasSizeOfLevel(const Pixmap& image, const Pixmap& top, int level) {
    const auto fits = [&](int actual, int topExtent) {
        const int expected = MipmapExtent(topExtent, level);
        return actual == expected || actual == Max(expected, top.blocksize);
    };
    return fits(image.size.x, top.size.x) && fits(image.size.y, top.size.y);
}

std::optional<Contents> ArrangeLayers(const MipChain& images, int layers) {
    if (images.size() % layers != 0) return {};
    const int levels = int(images.size() / layers);
    for (size_t i = 0; i < images.size(); ++i)
        if (!HasSizeOfLevel(*images[i], *images[0], int(i % levels))) return {};
    return Contents{images, levels};
}

/// Reads the list as `levels` levels that halve their slice count or, with `allSlices`, keep it. The file always halves
/// it, so it then gets evenly spaced slices.
std::optional<Contents> MatchVolume(const MipChain& images, int depth, int levels, bool allSlices) {
    Contents contents{{}, levels};
    size_t first = 0;
    for (int level = 0; level < levels; ++level) {
        const size_t stored = MipmapExtent(depth, level), given = allSlices ? depth : stored;
        if (first + given > images.size()) return {};
        for (size_t slice = 0; slice < stored; ++slice) {
            contents.images.push_back(images[first + slice * given / stored]);
            if (!HasSizeOfLevel(*contents.images.back(), *images[0], level)) return {};
        }
        first += given;
    }
    if (first != images.size()) return {};
    return contents;
}

/// A volume has one level, or levels down to one block, or levels down to a single pixel.
std::optional<Contents> ArrangeVolume(const MipChain& images, int depth) {
    const Pixmap& top = *images[0];
    const int longest = Max(top.size.x, top.size.y);
    int levelsToBlock = 1;
    while (MipmapExtent(longest, levelsToBlock - 1) > top.blocksize) ++levelsToBlock;
    const int levelsToPixel = std::bit_width(unsigned(Max(longest, depth)));

    for (int levels : {1, levelsToBlock, levelsToPixel})
        if (auto contents = MatchVolume(images, depth, levels, false)) return contents;
    if (auto contents = MatchVolume(images, depth, levelsToBlock, true)) return contents;
    Print("Error: Incorrect numbers of images in mipchain");
    return {};
}

bool WriteDDS(Stream& stream, TextureType type, const Contents& contents, int layers) {
    const Pixmap& top = *contents.images[0];
    const auto format = DDS::FindWriteFormat(top.format);
    if (!format)
        return Refuse("Error: Unsupported pixel format " + String(int(top.format)) + " can't be saved to DDS.");

    const bool isCube = type == TEXTURE_CUBE, isVolume = type == TEXTURE_3D;
    DDS::Header header;
    header.flags = DDS::HEADER_REQUIRED | DDS::HEADER_HAS_MIPMAP_COUNT | (isVolume ? DDS::HEADER_HAS_DEPTH : 0);
    header.height = top.size.y;
    header.width = top.size.x;
    header.pitchOrLinearSize =
        format->pixelFormat.bitCount ? top.size.x * top.bytesperblock : uint32_t(GetBytes(top).size());
    header.depth = layers;
    header.mipmapCount = contents.levels;
    header.pixelFormat = format->pixelFormat;
    header.caps = DDS::CAPS_COMPLEX | DDS::CAPS_TEXTURE | DDS::CAPS_MIPMAP;
    header.caps2 = isCube ? DDS::CAPS2_CUBE | DDS::CAPS2_ALL_FACES : isVolume ? DDS::CAPS2_VOLUME : 0;
    const DDS::ExtendedHeader extension{.formatCode = format->formatCode,
                                        .dimension = isVolume ? DDS::DIMENSION_3D : DDS::DIMENSION_2D,
                                        .miscFlags = isCube ? DDS::MISC_CUBE : 0};

    const auto write = [&](const void* data, uint64_t size) { return stream.Write(data, size) == size; };
    if (!write(&DDS::MAGIC, sizeof DDS::MAGIC) || !write(&header, sizeof header)) return false;
    if (header.pixelFormat.fourCC == DDS::FOURCC_EXTENDED && !write(&extension, sizeof extension)) return false;
    return std::ranges::all_of(contents.images,
                               [&](const auto& image) { return write(image->Data(), GetBytes(*image).size()); });
}

} // namespace

bool SaveTexture(const std::shared_ptr<Stream>& stream, TextureType type, const MipChain& mipchain, int layers,
                 int flags) {
    if (!stream || !CheckArguments(type, mipchain, layers, flags)) return false;
    if (ExtractExt(stream->GetPath()).Lower() != "dds") return SaveWithPlugins(*stream, type, mipchain, layers, flags);

    const bool generate = (flags & SAVE_BUILD_MIPMAPS) && type >= TEXTURE_2D && type <= TEXTURE_CUBE;
    const MipChain images = generate ? GenerateLevels(type, mipchain, layers) : mipchain;
    if (images.empty()) return false;
    const auto contents = type == TEXTURE_3D ? ArrangeVolume(images, layers) : ArrangeLayers(images, layers);
    return contents && WriteDDS(*stream, type, *contents, layers);
}

bool SaveTexture(const WString& path, TextureType type, const MipChain& mipchain, int layers, int flags) {
    const bool quiet = flags & SAVE_QUIET;
    if (!quiet) Print("Saving texture \"" + RelativePath(path) + "\"");
    const auto memory = CreateBufferStream(nullptr, path);
    if (SaveTexture(memory, type, mipchain, layers, flags) && memory->GetBuffer()->Save(path)) return true;
    if (!quiet) Print("Error: Failed to save texture \"" + RelativePath(path) + "\".");
    return false;
}

} // namespace BrelkEngine
