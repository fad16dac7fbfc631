#include "Classes/Images/Icon.h"

#include "Classes/Core/Report.h"
#include "Classes/Files/AssetLoading.h"
#include "Classes/Files/FileSystem.h"
#include "Classes/Files/Stream.h"
#include "Classes/Images/Pixmap.h"
#include "Classes/Images/SvgDrawing.h"

namespace BrelkEngine {
namespace {

/// A damaged size attribute must not be able to exhaust memory.
constexpr int MAX_RASTER_SIDE = 16384;

} // namespace

Icon::Icon() = default;
Icon::~Icon() = default;

void Icon::Unload() {
    text.clear();
    drawing.reset();
}

bool Icon::Reload(int) {
    return false;
}

bool Icon::Parse(std::string svg) {
    auto parsed = SvgDrawing::Parse(svg);
    if (!parsed) return false;
    iconsize = {SaturateCast<int>(parsed->GetSize().x), SaturateCast<int>(parsed->GetSize().y)};
    text = std::move(svg);
    drawing = std::move(parsed);
    pixmaps.clear();
    return true;
}

bool Icon::Load(const std::shared_ptr<Stream>& stream, int) {
    constexpr std::string_view DECLARATION = "<?xml";
    if (!stream || stream->GetRemaining() < DECLARATION.size()) return false;
    const uint64_t start = stream->GetPosition();
    const auto peek = [&](uint64_t count) {
        std::string bytes(count, '\0');
        stream->Read(bytes.data(), count);
        stream->Seek(start);
        return bytes;
    };
    const std::string marker = peek(DECLARATION.size());
    return (marker == DECLARATION || marker.starts_with("<svg")) && Parse(peek(stream->GetRemaining()));
}

std::shared_ptr<Asset> Icon::Copy() {
    auto copy = std::make_shared<Icon>();
    copy->iconsize = iconsize;
    copy->path = path;
    if (drawing) copy->Parse(text);
    return copy;
}

bool Icon::Save(const WString& target, int flags) {
    if (ExtractExt(target).Lower() != "svg") return false;
    if (!(flags & SAVE_QUIET)) Print("Saving icon \"" + target + "\".");
    return !text.empty() && SaveFile(target, text);
}

std::shared_ptr<Pixmap> Icon::Rasterize(float scale, bool cache) {
    if (!(scale > 0) || !drawing) return nullptr;
    if (auto known = cache ? pixmaps[scale].lock() : nullptr) return known;

    const int width = Round(size.x * scale), height = Round(size.y * scale);
    auto pixmap = Max(width, height) <= MAX_RASTER_SIDE ? CreatePixmap(width, height, TEXTURE_RGBA) : nullptr;
    if (!pixmap || !drawing->Paint(scale, *pixmap)) return nullptr;
    if (cache) pixmaps[scale] = pixmap;
    return pixmap;
}

std::shared_ptr<Icon> LoadIcon(const std::shared_ptr<Stream>& stream, int flags) {
    auto icon = std::make_shared<Icon>();
    return icon->Load(stream, flags) ? icon : nullptr;
}

std::shared_ptr<Icon> LoadIcon(const WString& path, int flags) {
    const bool cached = !(flags & LOAD_UNMANAGED), quiet = flags & LOAD_QUIET;
    if (const auto asset = cached ? FindCachedAsset(path) : nullptr) return CastCachedAsset<Icon>(asset, flags);

    const WString shown = WithoutAppDir(path);
    if (!quiet) Print("Loading icon \"" + shown + "\"");
    const auto stream = ReadFile(path);
    if (!stream) return nullptr;

    auto icon = LoadIcon(stream, flags);
    if (icon && cached) icon->AddToCache(path);
    if (!icon && !quiet) Print("Failed to load icon \"" + shown + "\"");
    return icon;
}

} // namespace BrelkEngine
