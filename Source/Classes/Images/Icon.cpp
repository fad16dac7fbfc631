#include "Classes/Images/Icon.h"

#include "Classes/Core/Report.h"
#include "Classes/Files/AssetLoading.h"
#include "Classes/Files/FileSystem.h"
#include "Classes/Files/Stream.h"
#include "Classes/Images/Pixmap.h"

#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <numeric>
#include <span>

// Far-off coordinates overflow the library's fixed-point numbers, which only misplaces pixels: it clips what it writes.
#ifdef __clang__
#pragma clang attribute push(__attribute__((no_sanitize("float-cast-overflow", "signed-integer-overflow", "shift"))),  \
                             apply_to = function)
#endif
#define NANOSVG_IMPLEMENTATION
#define NANOSVGRAST_IMPLEMENTATION
#include <nanosvg/nanosvg.h>
#include <nanosvg/nanosvgrast.h>
#ifdef __clang__
#pragma clang attribute pop
#endif

namespace BrelkEngine {
namespace {

constexpr float DOTS_PER_INCH = 96;

/// A damaged size attribute must not be able to exhaust memory.
constexpr int MAX_RASTER_SIDE = 16384;

/// The rasterizer walks a stroke dash by dash, and never ends when they are too short to advance a coordinate.
bool HasTooManyDashes(const NSVGshape& shape) {
    constexpr float MAX_PATTERNS = 10'000;
    float length = 0; // at least that of the stroke, counted from the origin
    for (const NSVGpath* path = shape.paths; path; path = path->next)
        for (int i = 0; i < 2 * path->npts; ++i) length += std::abs(path->pts[i] - (i < 2 ? 0 : path->pts[i - 2]));
    const float pattern = std::accumulate(shape.strokeDashArray, shape.strokeDashArray + shape.strokeDashCount, 0.0f);
    return !(length / pattern <= MAX_PATTERNS && pattern > 0 && std::isfinite(pattern + shape.strokeDashOffset));
}

/// The rasterizer turns these numbers into indices of a colour table, and lets a NaN through its range check.
void MendGradient(const NSVGpaint& paint) {
    constexpr float LARGEST_FACTOR = 1e15f;
    if (paint.type != NSVG_PAINT_LINEAR_GRADIENT && paint.type != NSVG_PAINT_RADIAL_GRADIENT) return;
    for (float& factor : paint.gradient->xform)
        if (!(std::abs(factor) <= LARGEST_FACTOR)) factor = 0;
    for (NSVGgradientStop& stop : std::span(paint.gradient->stops, paint.gradient->nstops))
        if (std::isnan(stop.offset)) stop.offset = 0;
}

} // namespace

struct Icon::Drawing {
    std::unique_ptr<NSVGimage, decltype(&nsvgDelete)> image{nullptr, nsvgDelete};
    std::unique_ptr<NSVGrasterizer, decltype(&nsvgDeleteRasterizer)> rasterizer{nullptr, nsvgDeleteRasterizer};
};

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
    auto parsed = std::make_unique<Drawing>();
    std::string scratch = svg; // the parser writes into its input
    parsed->image.reset(nsvgParse(scratch.data(), "px", DOTS_PER_INCH));
    if (!parsed->image) return false;
    for (NSVGshape* shape = parsed->image->shapes; shape; shape = shape->next) {
        if (shape->strokeDashCount > 0 && HasTooManyDashes(*shape)) shape->strokeDashCount = 0;
        MendGradient(shape->fill);
        MendGradient(shape->stroke);
    }

    iconsize = {SaturateCast<int>(parsed->image->width), SaturateCast<int>(parsed->image->height)};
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
    if (!pixmap) return nullptr;

    if (!drawing->rasterizer) drawing->rasterizer.reset(nsvgCreateRasterizer());
    nsvgRasterize(drawing->rasterizer.get(), drawing->image.get(), 0, 0, scale, pixmap->Data(), width, height,
                  width * pixmap->bytesperblock);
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
