#include "Editor/Thumbnails/ThumbnailImages.h"

#include "Classes/Files/Buffer.h"
#include "Classes/Files/Path.h"
#include "Classes/Files/Plugin.h"
#include "Classes/Files/Stream.h"
#include "Classes/Images/DDSTextureLoader.h"
#include "Classes/Images/Icon.h"
#include "Classes/Images/Pixmap.h"
#include "Editor/Browser/FilePath.h"
#include "Platform/Desktop/FileIcons.h"

#include <algorithm>

namespace BrelkEngine::Editor {
namespace {

/// Beyond this, a picture for a tile would cost gigabytes of memory and many seconds.
constexpr uint64_t MAX_PIXELS = 8192 * 8192;

/// Of a picture that only plug-ins can read; 0 when they cannot tell.
uint64_t CountPixels(Stream& stream) {
    const uint64_t start = stream.GetPosition();
    const auto file = stream.ReadRemaining();
    stream.Seek(start);
    return CountPixels(*file, stream.GetPath());
}

/// Asked first, since trying to decode a film would read all of it.
bool IsImageExtension(const WString& extension) {
    const auto reads = [&](const auto& plugin) { return plugin->ListsExtension("loadTextureExtensions", extension); };
    return extension == "dds" || extension == "tex" || extension == "r16" || std::ranges::any_of(GetPlugins(), reads);
}

std::shared_ptr<Pixmap> RasterizeSvg(const std::shared_ptr<Stream>& stream, int size) {
    const auto icon = stream ? LoadIcon(stream, THUMBNAIL_LOAD_FLAGS) : nullptr;
    if (!icon || icon->size.x < 1 || icon->size.y < 1) return nullptr;
    auto image = FitImage(icon->Rasterize(float(size) / Max(icon->size.x, icon->size.y), false), size);
    if (image) image->textureextent = iVec3(icon->size, 1);
    return image;
}

} // namespace

std::shared_ptr<Pixmap> FitImage(std::shared_ptr<Pixmap> image, int size) {
    if (!image || size < 1) return nullptr;
    const iVec3 extent = image->textureextent;
    const TextureType type = image->texturetype;
    const float scale = Min(1.0f, float(size) / Max(image->size.x, image->size.y));
    const iVec2 fitted = Max(iVec2(1), iVec2(Round(image->size.x * scale), Round(image->size.y * scale)));

    if (image->format == TEXTURE_R8) image = image->Convert(TEXTURE_R16_UNORM); // which is grey and not red
    if (image->format != TEXTURE_RGBA) image = image->Convert(TEXTURE_RGBA);
    // Resizing blends only neighbours, so a step beyond half the size would skip pixels.
    while (image && image->size != fitted) {
        const iVec2 step = Max(fitted, image->size / 2);
        image = image->Resize(step.x, step.y);
    }
    if (!image) return nullptr;
    image->textureextent = extent;
    image->texturetype = type;
    return image;
}

std::shared_ptr<Pixmap> LoadStreamPixmap(const std::shared_ptr<Stream>& stream, int minimumSize, int flags) {
    if (!stream || stream->Eof()) return nullptr;
    const uint64_t start = stream->GetPosition();
    Core::DDSTextureLoader loader;
    loader.minimumSize = minimumSize;
    auto pixmap = std::make_shared<Pixmap>();
    if (loader.Load(stream, pixmap, flags)) return pixmap;
    stream->Seek(start);
    return nullptr;
}

std::shared_ptr<Pixmap> LoadFittedImage(const std::shared_ptr<Stream>& stream, int size) {
    if (!stream) return nullptr;
    if (auto level = LoadStreamPixmap(stream, size, THUMBNAIL_LOAD_FLAGS))
        return uint64_t(level->size.x) * level->size.y <= MAX_PIXELS ? FitImage(std::move(level), size) : nullptr;
    if (CountPixels(*stream) > MAX_PIXELS) return nullptr;
    auto pixmap = std::make_shared<Pixmap>();
    pixmap->SetPath(stream->GetPath());
    const bool loaded = pixmap->Load(stream, THUMBNAIL_LOAD_FLAGS);
    pixmap->SetPath({});
    return loaded ? FitImage(std::move(pixmap), size) : nullptr;
}

std::shared_ptr<Pixmap> GetImageThumbnail(const FilePath& file, int size) {
    const WString extension = ExtractExt(file.path).Lower();
    if (extension == "svg") return RasterizeSvg(file.Open(), size);
    return IsImageExtension(extension) ? LoadFittedImage(file.Open(), size) : nullptr;
}

std::shared_ptr<Pixmap> GetShellThumbnail(const WString& path, int size) {
    const Desktop::FileIcon icon = Desktop::LoadFileIcon(String(path), size);
    if (icon.rgba.empty()) return nullptr;
    const auto pixels = CreateBuffer(icon.rgba.data(), icon.rgba.size());
    return FitImage(CreatePixmap(icon.width, icon.height, TEXTURE_RGBA, pixels), size);
}

} // namespace BrelkEngine::Editor
