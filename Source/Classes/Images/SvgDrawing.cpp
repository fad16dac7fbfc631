#include "Classes/Images/SvgDrawing.h"

#include "Classes/Images/Pixmap.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <numeric>
#include <span>
#include <vector>

// Far-off coordinates overflow the library's fixed-point numbers, which only misplaces pixels: it clips what it writes.
#ifdef __clang__
#pragma clang attribute push(__attribute__((no_sanitize("float-cast-overflow", "signed-integer-overflow", "shift"))),  \
                             apply_to = function)
#endif
#define NANOSVG_ALL_COLOR_KEYWORDS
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

/// The library walks a stroke dash by dash, and never ends when they are too short to advance a coordinate.
bool HasTooManyDashes(const NSVGshape& shape) {
    constexpr float MAX_PATTERNS = 10'000;
    float length = 0; // at least that of the stroke, counted from the origin
    for (const NSVGpath* path = shape.paths; path; path = path->next)
        for (int i = 0; i < 2 * path->npts; ++i) length += std::abs(path->pts[i] - (i < 2 ? 0 : path->pts[i - 2]));
    const float pattern = std::accumulate(shape.strokeDashArray, shape.strokeDashArray + shape.strokeDashCount, 0.0f);
    return !(length / pattern <= MAX_PATTERNS && pattern > 0 && std::isfinite(pattern + shape.strokeDashOffset));
}

/// The library turns these numbers into indices of a colour table, and lets a NaN through its range check.
void MendGradient(const NSVGpaint& paint) {
    constexpr float LARGEST_FACTOR = 1e15f;
    if (paint.type != NSVG_PAINT_LINEAR_GRADIENT && paint.type != NSVG_PAINT_RADIAL_GRADIENT) return;
    for (float& factor : paint.gradient->xform)
        if (!(std::abs(factor) <= LARGEST_FACTOR)) factor = 0;
    for (NSVGgradientStop& stop : std::span(paint.gradient->stops, paint.gradient->nstops))
        if (std::isnan(stop.offset)) stop.offset = 0;
}

/// Paints shapes as nsvgRasterize() does, whose time grows with the square of the edges that cross a line.
class Painter {
public:
    Painter(float scale, Pixmap& target, bool dashes)
        : scale(scale), target(target), dashes(dashes), coverage(target.size.x),
          steps(BASE_STEPS + STEPS_PER_LINE * target.size.y * NSVG__SUBSAMPLES) {}

    /// False as soon as the work exceeds its limit.
    bool Paint(const NSVGimage& image) {
        std::memset(target.Data(), 0, size_t(target.size.y) * Stride());
        for (const NSVGshape* shape = image.shapes; shape; shape = shape->next)
            if ((shape->flags & NSVG_FLAGS_VISIBLE) && !(Fill(*shape) && Stroke(*shape))) return false;
        nsvg__unpremultiplyAlpha(target.Data(), target.size.x, target.size.y, Stride());
        return true;
    }

private:
    using Flatten = void(NSVGrasterizer*, NSVGshape*, float, float);

    /// A step is one edge that is made, or that crosses one sampled line.
    static constexpr int64_t BASE_STEPS = 20'000'000, STEPS_PER_LINE = 10'000;
    static constexpr int MAX_EDGES = 4'000'000; // of one shape

    int Stride() const { return target.size.x * target.bytesperblock; }

    bool Fill(const NSVGshape& shape) {
        return shape.fill.type == NSVG_PAINT_NONE ||
               (CollectEdges(shape, nsvg__flattenShape) && PaintEdges(shape.fill, shape.opacity, shape.fillRule));
    }

    bool Stroke(const NSVGshape& shape) {
        constexpr float THINNEST = 0.01f;
        return shape.stroke.type == NSVG_PAINT_NONE || !(shape.strokeWidth * scale > THINNEST) ||
               (CollectEdges(shape, nsvg__flattenShapeStroke) &&
                PaintEdges(shape.stroke, shape.opacity, NSVG_FILLRULE_NONZERO));
    }

    /// In the order in which the lines meet them.
    bool CollectEdges(const NSVGshape& shape, Flatten* flatten) {
        constexpr float FINEST_TOLERANCE = 0.25f, PARTS_OF_EXTENT = 16384;
        float extent = shape.strokeWidth;
        for (const float bound : shape.bounds) extent = std::max(extent, std::abs(bound));
        rasterizer->tessTol = std::max(FINEST_TOLERANCE, extent * scale / PARTS_OF_EXTENT);

        NSVGshape part = shape;
        if (!dashes) part.strokeDashCount = 0;
        rasterizer->nedges = 0;
        for (const NSVGpath* path = shape.paths; path; path = path->next) {
            NSVGpath single = *path;
            single.next = nullptr;
            part.paths = &single;
            flatten(rasterizer.get(), &part, scale, scale);
            if (rasterizer->nedges > MAX_EDGES) return false;
        }

        const std::span edges(rasterizer->edges, rasterizer->nedges);
        for (NSVGedge& edge : edges) {
            edge.y0 *= NSVG__SUBSAMPLES;
            edge.y1 *= NSVG__SUBSAMPLES;
        }
        std::ranges::sort(edges, [](const NSVGedge& a, const NSVGedge& b) { return nsvg__cmpEdge(&a, &b) < 0; });
        return Spend(edges.size());
    }

    bool PaintEdges(NSVGpaint paint, float opacity, char fillRule) {
        NSVGcachedPaint colors;
        nsvg__initPaint(&colors, &paint, opacity);
        next = 0;
        active.clear();
        for (int y = 0; y < target.size.y && (next < rasterizer->nedges || !active.empty()); ++y) {
            std::ranges::fill(coverage, 0);
            int first = target.size.x, last = 0;
            for (int sample = 0; sample < NSVG__SUBSAMPLES; ++sample) {
                MoveTo(float(y * NSVG__SUBSAMPLES + sample) + 0.5f);
                if (!Spend(active.size())) return false;
                if (!active.empty())
                    nsvg__fillActiveEdges(coverage.data(), target.size.x, active.data(), 255 / NSVG__SUBSAMPLES, &first,
                                          &last, fillRule);
            }
            first = std::max(first, 0);
            last = std::min(last, target.size.x - 1);
            if (first <= last)
                nsvg__scanlineSolid(target.Data() + size_t(y) * Stride() + first * target.bytesperblock,
                                    last - first + 1, &coverage[first], first, y, 0, 0, scale, scale, &colors);
        }
        return true;
    }

    /// Has `active` hold the edges that cross a line, from left to right.
    void MoveTo(float line) {
        std::erase_if(active, [&](const NSVGactiveEdge& edge) { return edge.ey <= line; });
        for (NSVGactiveEdge& edge : active) edge.x = int(unsigned(edge.x) + unsigned(edge.dx));
        for (; next < rasterizer->nedges && rasterizer->edges[next].y0 <= line; ++next) {
            if (!(rasterizer->edges[next].y1 > line)) continue;
            NSVGactiveEdge* const added = nsvg__addActive(rasterizer.get(), &rasterizer->edges[next], line);
            active.push_back(*added);
            nsvg__freeActive(rasterizer.get(), added);
        }
        if (!std::ranges::is_sorted(active, {}, &NSVGactiveEdge::x)) std::ranges::sort(active, {}, &NSVGactiveEdge::x);
        for (size_t i = 0; i < active.size(); ++i) active[i].next = i + 1 < active.size() ? &active[i + 1] : nullptr;
    }

    bool Spend(size_t count) { return (steps -= int64_t(count)) >= 0; }

    const float scale;
    Pixmap& target;
    const bool dashes;
    std::vector<uint8_t> coverage; // of one row of pixels
    int64_t steps;                 // that are left

    std::unique_ptr<NSVGrasterizer, decltype(&nsvgDeleteRasterizer)> rasterizer{nsvgCreateRasterizer(),
                                                                                nsvgDeleteRasterizer};
    std::vector<NSVGactiveEdge> active;
    int next = 0; // the first edge below the line
};

} // namespace

void SvgDrawing::Deleter::operator()(NSVGimage* image) const {
    nsvgDelete(image);
}

std::unique_ptr<SvgDrawing> SvgDrawing::Parse(std::string text) {
    auto drawing = std::make_unique<SvgDrawing>();
    drawing->image.reset(nsvgParse(text.data(), "px", DOTS_PER_INCH));
    if (!drawing->image) return nullptr;
    for (NSVGshape* shape = drawing->image->shapes; shape; shape = shape->next) {
        if (shape->strokeDashCount > 0 && HasTooManyDashes(*shape)) shape->strokeDashCount = 0;
        MendGradient(shape->fill);
        MendGradient(shape->stroke);
    }
    return drawing;
}

Vec2 SvgDrawing::GetSize() const {
    return Vec2(image->width, image->height);
}

bool SvgDrawing::Paint(float scale, Pixmap& target) const {
    return Painter(scale, target, true).Paint(*image) || Painter(scale, target, false).Paint(*image);
}

} // namespace BrelkEngine
