#include "Classes/Images/Pixmap.h"

#include "Classes/Core/Report.h"
#include "Classes/Files/AssetLoading.h"
#include "Classes/Files/Buffer.h"
#include "Classes/Files/FileSystem.h"
#include "Classes/Files/Plugin.h"
#include "Classes/Files/Stream.h"
#include "Classes/Images/DDSTextureLoader.h"
#include "Classes/Images/SaveTexture.h"

namespace BrelkEngine {
namespace {

using StreamPtr = std::shared_ptr<Stream>;
using PixmapPtr = std::shared_ptr<Pixmap>;

PixmapReader legacyReader = nullptr;

bool ReadDDS(const StreamPtr& stream, const PixmapPtr& pixmap, int flags) {
    Core::DDSTextureLoader loader;
    loader.miplevel = pixmap->miplevel;
    loader.face = pixmap->face;
    return loader.Load(stream, pixmap, flags);
}

/// The side of the square that `bytes` bytes fill, ignoring a partial last sample; 0 when they fill none.
int GetSquareSide(uint64_t bytes, TextureFormat format) {
    const uint64_t samples = bytes / GetBytesPerBlock(format);
    const auto side = uint64_t(std::sqrt(double(samples)));
    return side * side == samples ? int(side) : 0;
}

bool ReadHeightMap(Stream& stream, Pixmap& pixmap, TextureFormat format) {
    const int side = GetSquareSide(stream.GetRemaining(), format);
    if (side == 0) return false;
    const auto samples = CreateBuffer(TextureMemorySize(side, side, 1, format));
    stream.Read(samples, 0, samples->GetSize());
    pixmap.SetImage(side, side, format, samples);
    return true;
}

bool HasPowerOfTwoSide(uint64_t bytes) {
    return bytes % 2 == 0 && std::has_single_bit(unsigned(GetSquareSide(bytes, TEXTURE_R16_UNORM)));
}

bool TakePluginImage(const PluginTexture& texture, Pixmap& pixmap) {
    const PluginTextureHeader& header = texture.header;
    const int level = pixmap.miplevel, face = pixmap.face;
    if (level < 0 || level >= header.mipmaps || face < 0 || face >= header.faces) return false;
    if (GetBytesPerBlock(header.format) == 0) return false;

    const int width = MipmapExtent(header.width, level), height = MipmapExtent(header.height, level);
    const uint64_t bytes = TextureMemorySize(width, height, 1, header.format);
    const PluginTexture::Image& image = texture.GetImage(level, face);
    if (!image.pixels || image.size.value_or(bytes) != bytes) return false;

    pixmap.SetImage(width, height, TextureFormat(header.format), CreateBuffer(image.pixels, bytes));
    pixmap.textureextent = {header.width, header.height, Max(header.depth, header.faces)};
    pixmap.texturetype = header.target == PLUGIN_TEXTURE_CUBE ? TEXTURE_CUBE
                         : header.target == PLUGIN_TEXTURE_3D ? TEXTURE_3D
                                                              : TEXTURE_2D;
    return true;
}

bool ReadWithPlugins(Stream& stream, Pixmap& pixmap, const WString& path) {
    if (stream.Eof()) return false;
    const auto file = stream.ReadRemaining();
    for (const auto& plugin : GetPlugins())
        if (const auto texture = plugin->LoadTexture(*file, path); texture && TakePluginImage(*texture, pixmap))
            return true;
    WarnWithoutPlugins(path);
    return false;
}

/// Runs the readers in turn until one accepts, seeking back after each that declines.
template <class... Readers>
bool TryReaders(Stream& stream, Readers... readers) {
    const uint64_t start = stream.GetPosition();
    const auto attempt = [&](auto& reader) {
        if (reader()) return true;
        stream.Seek(start);
        return false;
    };
    return (attempt(readers) || ...);
}

void ReportFailure(const WString& path, int flags) {
    if (!(flags & LOAD_QUIET)) Print("Error: Failed to load pixmap \"" + RelativePath(path) + "\"");
}

PixmapPtr CreateEmptyPixmap(int miplevel, int face) {
    auto pixmap = std::make_shared<Pixmap>();
    pixmap->miplevel = miplevel;
    pixmap->face = face;
    return pixmap;
}

} // namespace

void SetLegacyPixmapReader(PixmapReader reader) {
    legacyReader = reader;
}

bool Pixmap::Reload(int flags) {
    if (!path.empty() && !(flags & LOAD_QUIET)) Print("Loading pixmap \"" + RelativePath(path) + "\"");
    if (const auto stream = OpenSource(flags)) return Load(stream, flags);
    if (!path.empty()) ReportFailure(path, flags);
    return false;
}

bool Pixmap::Load(const StreamPtr& stream, int flags) {
    if (!stream) return false;
    Unload();
    const auto self = Self<Pixmap>();
    const bool isHeightMap = ExtractExt(path).Lower() == "r16" && HasPowerOfTwoSide(stream->GetRemaining());
    const bool loaded = TryReaders(
        *stream, [&] { return ReadDDS(stream, self, flags); },
        [&] { return legacyReader && legacyReader(stream, self, flags); },
        [&] { return isHeightMap && ReadHeightMap(*stream, *this, TEXTURE_R16_UNORM); },
        [&] { return ReadWithPlugins(*stream, *this, path); });
    if (!loaded) ReportFailure(path, flags);
    return loaded;
}

bool Pixmap::Save(const WString& target, int flags) {
    return pixels && SaveTexture(target, TEXTURE_2D, {Self<Pixmap>()}, 1, flags);
}

bool Pixmap::Save(const StreamPtr& stream, int flags) {
    return pixels && SaveTexture(stream, TEXTURE_2D, {Self<Pixmap>()}, 1, flags);
}

PixmapPtr LoadPixmap(const WString& path, int miplevel, int face, int flags) {
    const bool cached = !(flags & LOAD_UNMANAGED) && miplevel == 0 && face == 0;
    if (const auto asset = cached ? FindCachedAsset(path) : nullptr) return CastCachedAsset<Pixmap>(asset, flags);

    auto pixmap = CreateEmptyPixmap(miplevel, face);
    if (!path.empty()) pixmap->SetPath(FindProgramData(path));
    if (!pixmap->Reload(flags)) return nullptr;
    if (cached) pixmap->AddToCache();
    return pixmap;
}

PixmapPtr LoadPixmap(const WString& path, LoadFlags flags) {
    return LoadPixmap(path, 0, 0, flags);
}

PixmapPtr LoadPixmap(const StreamPtr& stream, int miplevel, int face, int flags) {
    if (!stream || stream->Eof()) return nullptr;
    auto pixmap = CreateEmptyPixmap(miplevel, face);
    const WString extension = ExtractExt(stream->GetPath()).Lower();
    const bool loaded = TryReaders(
        *stream, [&] { return ReadDDS(stream, pixmap, flags); },
        [&] { return extension == "r16" && ReadHeightMap(*stream, *pixmap, TEXTURE_R16_UNORM); },
        [&] { return (extension == "r32" || extension == "raw") && ReadHeightMap(*stream, *pixmap, TEXTURE_R32_UINT); },
        [&] { return ReadWithPlugins(*stream, *pixmap, stream->GetPath()); });
    return loaded ? pixmap : nullptr;
}

} // namespace BrelkEngine
