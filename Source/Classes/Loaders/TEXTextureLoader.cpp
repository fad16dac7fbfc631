#include "Classes/Loaders/TEXTextureLoader.h"

#include "Classes/Core/Report.h"
#include "Classes/Files/BinaryReader.h"
#include "Classes/Images/Pixmap.h"
#include "Classes/Images/TextureTarget.h"
#include "Classes/Loaders/LoaderSupport.h"
#include "Libraries/BlockCodecs/BlockEncoders.h"

#include <bit>
#include <optional>

namespace BrelkEngine::Core {

namespace {

constexpr std::string_view SIGNATURE("TEX\0\1\0\0\0", 8); // with the version

/// BC3 with the normal's x in alpha.
constexpr int FORMAT_CODE_NORMAL_MAP = 20;
constexpr std::pair<int, TextureFormat> FORMAT_CODES[] = {
    {1, TEXTURE_RGBA8},
    {4, TEXTURE_BC1_RGBA},
    {5, TEXTURE_BC2},
    {6, TEXTURE_BC3},
    {7, TEXTURE_RGB8},
    {8, TEXTURE_BC1},
    {FORMAT_CODE_NORMAL_MAP, TEXTURE_BC3},
};
constexpr std::pair<int, TextureType> TARGET_CODES[] = {
    {1, TEXTURE_2D}, {2, TEXTURE_2D}, {3, TEXTURE_3D}, {4, TEXTURE_CUBE}};

struct Dimensions {
    int32_t width, height, depth, unused;
    std::array<int32_t, 3> clamp;
    int32_t alsoUnused, levels;
};

struct Level {
    iVec2 size;
    std::vector<std::span<const uint8_t>> faces;
};

template <class Value, size_t N>
std::optional<Value> Decode(const std::pair<int, Value> (&codes)[N], int code, const char* label) {
    for (const auto& [known, value] : codes)
        if (known == code) return value;
    Print(String("Error: Unknown texture ") + label);
    return std::nullopt;
}

std::shared_ptr<Pixmap> Convert(const Pixmap& image, TextureFormat format) {
    auto converted = image.Convert(format);
    if (!converted) throw FormatError("an image cannot be converted");
    return converted;
}

std::shared_ptr<Pixmap> RepackNormalMap(const Pixmap& stored) {
    const auto image = Convert(stored, TEXTURE_RGBA8);
    const auto bytes = image->pixels->Bytes();
    for (size_t pixel = 0; pixel < bytes.size(); pixel += 4) std::swap(bytes[pixel], bytes[pixel + 3]);

    // Not by Convert(), which makes no images with partial blocks, as the smaller levels may have.
    const auto blocks = CreateBuffer(TextureMemorySize(image->size.x, image->size.y, 1, TEXTURE_BC5));
    EncodeBC5(blocks->Data(), image->Data(), image->size.x, image->size.y);
    image->SetImage(image->size.x, image->size.y, TEXTURE_BC5, blocks);
    return image;
}

class TEXFile {
public:
    /// False, with a message, for a format or target that is not known.
    bool ReadHeader(MemReader& in) {
        in.Skip(SIGNATURE.size());
        const auto formatCode = in.Read<int32_t>();
        const auto knownFormat = Decode(FORMAT_CODES, formatCode, "format");
        const auto knownType = knownFormat ? Decode(TARGET_CODES, in.Read<int32_t>(), "target") : std::nullopt;
        if (!knownType) return false;
        format = *knownFormat;
        type = *knownType;
        isNormalMap = formatCode == FORMAT_CODE_NORMAL_MAP;
        faceCount = type == TEXTURE_CUBE ? CUBE_FACE_COUNT : 1;
        header = in.Read<Dimensions>();
        return true;
    }

    bool Fill(MemReader& in, Pixmap& pixmap, int level, int face) const {
        if (level < 0 || level >= header.levels || face < 0 || face >= faceCount) return false;
        for (int skipped = 0; skipped < level; ++skipped) ReadLevel(in);
        pixmap.TakeImage(*MakeImage(ReadLevel(in), face));
        pixmap.textureextent = {header.width, header.height, faceCount};
        pixmap.texturetype = type;
        return true;
    }

    void Fill(MemReader& in, TextureTarget& texture, bool keepPixmaps) const {
        const TextureDescription description = Describe();
        std::vector<Level> levels;
        for (int i = 0; i < description.mipmaps; ++i) {
            levels.push_back(ReadLevel(in));
            if (levels[i].size != iVec2(MipmapExtent(header.width, i), MipmapExtent(header.height, i)))
                throw FormatError("a mipmap has the wrong dimensions");
        }

        // Every image is checked before the texture is described, and with that allocated.
        std::vector<std::shared_ptr<Pixmap>> images;
        for (int face = 0; face < faceCount; ++face) {
            for (const Level& level : levels) {
                const auto image = MakeImage(level, face);
                images.push_back(image->format == description.format ? image : Convert(*image, description.format));
            }
        }
        texture.BeginImage(description);
        for (int i = 0; i < std::ssize(images); ++i) {
            texture.ReceivePixels(images[i]->pixels, i % description.mipmaps, i / description.mipmaps);
            if (keepPixmaps) texture.KeepPixmap(images[i]);
        }
    }

private:
    TextureDescription Describe() const {
        const int block = GetBlockSize(format), shortSide = Min(header.width, header.height);
        if (shortSide < block || header.levels < 1 || (type == TEXTURE_CUBE && header.width != header.height))
            throw FormatError("impossible dimensions");

        // Compressed levels that are smaller than a block are dropped.
        const unsigned lastSide = block > 1 ? shortSide / block : Max(header.width, header.height);
        TextureDescription description{type, header.width, header.height, faceCount};
        description.mipmaps = Min<int>(header.levels, std::bit_width(lastSide));
        description.format = isNormalMap ? TEXTURE_BC5 : format == TEXTURE_RGB8 ? TEXTURE_RGBA8 : format;
        if (header.clamp[0]) description.flags |= TEXTURE_CLAMP_U;
        if (header.clamp[1]) description.flags |= TEXTURE_CLAMP_V;
        if (header.clamp[2]) description.flags |= TEXTURE_CLAMP_W;
        return description;
    }

    Level ReadLevel(MemReader& in) const {
        Level level{in.Read<iVec2>(), {}};
        const auto bytes = in.Read<int32_t>();
        for (int face = 0; face < faceCount; ++face) level.faces.push_back(in.Bytes(bytes));
        return level;
    }

    std::shared_ptr<Pixmap> MakeImage(const Level& level, int face) const {
        const int width = level.size.x, height = level.size.y;
        const auto bytes = level.faces[face];
        if (width < 1 || height < 1 || bytes.size() != TextureMemorySize(width, height, 1, format))
            throw FormatError("an image has the wrong size");
        auto image = std::make_shared<Pixmap>();
        image->SetImage(width, height, format, CreateBuffer(bytes.data(), bytes.size()));
        return isNormalMap ? RepackNormalMap(*image) : image;
    }

    Dimensions header{};
    TextureFormat format = {}; // as stored
    TextureType type = {};
    int faceCount = 1;
    bool isNormalMap = false;
};

} // namespace

bool TEXTextureLoader::Load(const std::shared_ptr<Stream>& stream, const std::shared_ptr<Asset>& asset, int flags) {
    const auto pixmap = asset->As<Pixmap>();
    auto* texture = dynamic_cast<TextureTarget*>(asset.get());
    if ((!pixmap && !texture) || !HasSignature(*stream, SIGNATURE)) return false;
    return ReadOrReport(*stream, flags, [&] {
        BinaryReader in(*stream);
        TEXFile file;
        if (!file.ReadHeader(in)) return false;
        if (pixmap) return file.Fill(in, *pixmap, level, face);
        file.Fill(in, *texture, flags & LOAD_KEEP_PIXMAPS);
        return true;
    });
}

} // namespace BrelkEngine::Core
