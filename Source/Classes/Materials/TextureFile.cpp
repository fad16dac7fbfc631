#include "Classes/Materials/Texture.h"

#include "Classes/Core/Report.h"
#include "Classes/Files/Buffer.h"
#include "Classes/Files/Loader.h"
#include "Classes/Files/Plugin.h"
#include "Classes/Files/Stream.h"
#include "Classes/Images/Pixmap.h"
#include "Classes/Images/TextureMeta.h"
#include "Classes/Materials/ImageDecoder.h"

#include <bit>
#include <nlohmann/json.hpp>

namespace BrelkEngine {

namespace {

/// The side file's older form, which has "clamp" at its top level.
TextureFlags ReadPlainClamp(const Json& meta) {
    TextureFlags flags = TEXTURE_DEFAULT;
    const Json clamp = Member(meta, "clamp");
    constexpr TextureFlags AXES[] = {TEXTURE_CLAMP_U, TEXTURE_CLAMP_V, TEXTURE_CLAMP_W};
    for (size_t axis = 0; clamp.is_array() && axis < std::min(clamp.size(), std::size(AXES)); ++axis)
        if (ValueOr(clamp[axis], false)) flags |= AXES[axis];
    return flags;
}

TextureDescription Describe(const PluginTextureHeader& header, const Json& meta) {
    TextureDescription description;
    description.type = header.target == PLUGIN_TEXTURE_CUBE ? TEXTURE_CUBE
                       : header.target == PLUGIN_TEXTURE_3D ? TEXTURE_3D
                                                            : TEXTURE_2D;
    description.width = header.width;
    description.height = header.height;
    description.layers = header.faces;
    description.format = Core::GetTextureFormat(header);
    description.filter = TextureFilter(header.filter);
    description.flags = ReadPlainClamp(meta);
    ApplyTextureMeta(meta, description);

    if (header.mipmaps == 1 && !header.genmipmaps) return description;
    if (!std::has_single_bit<unsigned>(header.width) || !std::has_single_bit<unsigned>(header.height)) {
        Print("Error: Plugin uses mipmaps but image is not power-of-two sized");
        return description;
    }
    const int fullChain = std::bit_width<unsigned>(std::max(header.width, header.height));
    description.flags |= TEXTURE_MIPMAPS | TEXTURE_GENMIPMAPS;
    description.mipmaps = header.genmipmaps ? 0 : std::min(header.mipmaps, fullChain);
    return description;
}

} // namespace

bool Texture::Load(const std::shared_ptr<Stream>& stream, int loadFlags) {
    if (!stream) return false;
    Unload();
    SetSource(*stream);
    if (RunLoaders(Core::LoaderKind::Texture, stream, loadFlags)) return true;
    Unload(); // a loader may have given up halfway
    return LoadWithPlugins(stream, loadFlags);
}

bool Texture::LoadWithPlugins(const std::shared_ptr<Stream>& stream, int loadFlags) {
    if (stream->Eof()) return false;
    const uint64_t start = stream->GetPosition();
    const auto file = stream->ReadRemaining();
    stream->Seek(start);
    const WString name = path.empty() ? stream->GetPath() : path;
    const Json meta = LoadTextureMeta(stream->GetPath()); // while no plug-in is locked that a package may need
    if (const auto decoded = loadFlags & LOAD_KEEP_PIXMAPS ? nullptr : Core::ImageDecoder::Find(*file, name))
        return ReadPluginRecord(*decoded, meta, loadFlags);
    for (const auto& plugin : GetPlugins()) {
        if (const auto record = plugin->LoadTexture(*file, name)) return ReadPluginRecord(*record, meta, loadFlags);
    }
    WarnWithoutPlugins(name);
    return false;
}

bool Texture::ReadPluginRecord(const PluginTexture& record, const Json& meta, int loadFlags) {
    const TextureDescription description = Describe(record.header, meta);
    if (GetBytesPerBlock(record.header.format) == 0) return false;
    if (description.type == TEXTURE_CUBE && description.layers != CUBE_FACE_COUNT) return false;
    Initialize(description);

    const int supplied = std::min(record.header.mipmaps, mipmapCount);
    std::vector<std::shared_ptr<Pixmap>> chain;
    for (int layer = 0; layer < description.layers; ++layer) {
        for (int level = 0; level < supplied; ++level) {
            chain.push_back(Core::TakeImage(record, level, layer));
            if (!chain.back()) return false;
        }
    }
    if ((loadFlags & LOAD_KEEP_PIXMAPS) || type == TEXTURE_3D)
        SetMipChain(chain);
    else
        for (int i = 0; i < std::ssize(chain); ++i) HandOver(chain[i]->pixels, i % supplied, i / supplied);

    bool complete = type != TEXTURE_3D || supplied == mipmapCount;
    for (int face = 0; complete && face < faces; ++face)
        complete = GenerateLevelsBelow(chain[(face + 1) * supplied - 1], supplied - 1, face);
    if (!complete) BuildMipmaps();
    if (loadFlags & LOAD_KEEP_PIXMAPS) pixmaps = std::move(chain);
    return true;
}

bool Texture::GenerateLevelsBelow(std::shared_ptr<Pixmap> pixmap, int level, int layer) {
    const bool compressed = IsCompressedFormat(format);
    if (compressed && level + 1 < mipmapCount) pixmap = pixmap->Convert(TEXTURE_RGBA);
    while (++level < mipmapCount) {
        if (pixmap) pixmap = pixmap->Resize(GetWidth(level), GetHeight(level));
        const auto image = pixmap && compressed ? pixmap->Convert(format) : pixmap;
        if (!image) return false;
        HandOver(image->pixels, level, layer);
    }
    return true;
}

} // namespace BrelkEngine
