#include "Platform/Desktop/Painter.h"

#include "Platform/Desktop/Handle.h"

#include <cmath>
#include <map>
#include <numbers>
#include <pango/pangocairo.h>
#include <unordered_map>
#include <vector>

namespace BrelkEngine::Desktop {
namespace {

constexpr float SYSTEM_FONT_PIXELS = 12;
constexpr int LARGEST_FONT_PIXELS = 4096;
constexpr size_t MOST_CACHED_WIDTHS = 20000;
constexpr int LARGEST_SIDE = 32767;
constexpr int LARGEST_SPARE_AREA = 1 << 25;

/// In bytes. Longer lines are laid out piece by piece, since Pango's measures overflow at some 100,000 characters.
constexpr size_t LONGEST_PIECE = 4096;

using Surface = Handle<cairo_surface_t, cairo_surface_destroy>;

std::string& SystemFont() {
    static std::string family = "Liberation Sans,sans-serif";
    return family;
}

struct Face {
    Handle<PangoFontDescription, pango_font_description_free> description;
    int height = 0, lineHeight = 0;
    std::unordered_map<std::string, int> widths;
};

/// Rounds as the picture stores it, so that a colour reads back exactly.
double Channel(float value) {
    return std::round(std::clamp(value, 0.0f, 1.0f) * 255) / 255.0;
}

void AddRoundedRect(cairo_t* cairo, const Rect& rect, int radius, double inset) {
    const double left = rect.x + inset, top = rect.y + inset, right = rect.Right() - inset,
                 bottom = rect.Bottom() - inset;
    const double r = std::min({radius, rect.width / 2, rect.height / 2}) - inset;
    if (r <= 0) return cairo_rectangle(cairo, left, top, right - left, bottom - top);

    constexpr double QUARTER = std::numbers::pi / 2;
    cairo_new_sub_path(cairo);
    cairo_arc(cairo, right - r, top + r, r, -QUARTER, 0);
    cairo_arc(cairo, right - r, bottom - r, r, 0, QUARTER);
    cairo_arc(cairo, left + r, bottom - r, r, QUARTER, 2 * QUARTER);
    cairo_arc(cairo, left + r, top + r, r, 2 * QUARTER, 3 * QUARTER);
    cairo_close_path(cairo);
}

bool IsLongLine(const std::string& text) {
    return text.size() > LONGEST_PIECE && text.find('\n') == text.npos;
}

/// No piece is a long line itself. Characters stay whole, unless the text is no UTF-8 at all.
std::vector<std::string> SplitLine(const std::string& text) {
    constexpr size_t LONGEST_CHARACTER = 4;
    const auto startsCharacter = [&](size_t i) { return i == text.size() || (text[i] & 0xC0) != 0x80; };
    std::vector<std::string> pieces;
    for (size_t start = 0, end; start < text.size(); start = end) {
        const size_t last = end = std::min(start + LONGEST_PIECE, text.size());
        while (!startsCharacter(end) && last - end < LONGEST_CHARACTER) --end;
        if (!startsCharacter(end)) end = last;
        pieces.push_back(text.substr(start, end - start));
    }
    return pieces;
}

std::vector<uint32_t> Tinted(const ImageView& image, const Color& tint) {
    const auto factor = [](float value) { return uint32_t(std::lround(Channel(value) * 255)); };
    const uint32_t r = factor(tint.r), g = factor(tint.g), b = factor(tint.b);
    std::vector<uint32_t> pixels(image.pixels, image.pixels + size_t(image.size.width) * image.size.height);
    for (uint32_t& p : pixels)
        p = (p & 0xFF000000) | (p >> 16 & 255) * r / 255 << 16 | (p >> 8 & 255) * g / 255 << 8 | (p & 255) * b / 255;
    return pixels;
}

} // namespace

struct Painter::State {
    Surface surface;
    Handle<cairo_t, cairo_destroy> cairo;
    Size size;
    Rect clip;
    Color color, secondColor;

    std::string family = SystemFont();
    Handle<PangoLayout, g_object_unref> layout;

    /// By pixel size and weight.
    std::map<std::pair<int, bool>, Face> faces;
    std::pair<int, bool> font{int(SYSTEM_FONT_PIXELS), false};

    cairo_t* UseColor(bool withAlpha = false) {
        cairo_set_source_rgba(cairo.get(), Channel(color.r), Channel(color.g), Channel(color.b),
                              withAlpha ? Channel(color.a) : 1);
        return cairo.get();
    }

    void CreateLayout() {
        const Handle<PangoContext, g_object_unref> context(
            pango_font_map_create_context(pango_cairo_font_map_get_default()));
        const Handle<cairo_font_options_t, cairo_font_options_destroy> options(cairo_font_options_create());
        cairo_font_options_set_antialias(options.get(), CAIRO_ANTIALIAS_GRAY);
        cairo_font_options_set_hint_style(options.get(), CAIRO_HINT_STYLE_SLIGHT);
        cairo_font_options_set_hint_metrics(options.get(), CAIRO_HINT_METRICS_ON);
        pango_cairo_context_set_font_options(context.get(), options.get());
        layout.reset(pango_layout_new(context.get()));
        pango_layout_set_auto_dir(layout.get(), false);
        pango_layout_set_wrap(layout.get(), PANGO_WRAP_WORD_CHAR);
    }

    Face& GetFace() {
        Face& face = faces[font];
        if (face.description) return face;
        if (!layout) CreateLayout();

        face.description.reset(pango_font_description_new());
        pango_font_description_set_family(face.description.get(), family.c_str());
        pango_font_description_set_absolute_size(face.description.get(), font.first * PANGO_SCALE);
        pango_font_description_set_weight(face.description.get(),
                                          font.second ? PANGO_WEIGHT_BOLD : PANGO_WEIGHT_NORMAL);
        const Handle<PangoFontMetrics, pango_font_metrics_unref> metrics(
            pango_context_get_metrics(pango_layout_get_context(layout.get()), face.description.get(), nullptr));
        face.height =
            PANGO_PIXELS(pango_font_metrics_get_ascent(metrics.get()) + pango_font_metrics_get_descent(metrics.get()));
        face.lineHeight = std::max(face.height, PANGO_PIXELS(pango_font_metrics_get_height(metrics.get())));
        return face;
    }

    /// Puts a text into the layout and gives its size. A negative width never wraps.
    Size LayOut(const std::string& text, int width, PangoAlignment alignment) {
        const Face& face = GetFace();
        const Handle<char, g_free> valid(g_utf8_make_valid(text.data(), gssize(text.size())));
        pango_layout_set_font_description(layout.get(), face.description.get());
        pango_layout_set_width(layout.get(), width < 0 ? -1 : std::min(width, LARGEST_SIDE) * PANGO_SCALE);
        pango_layout_set_alignment(layout.get(), alignment);
        pango_layout_set_text(layout.get(), valid.get(), -1);
        Size extent;
        pango_layout_get_pixel_size(layout.get(), &extent.width, &extent.height);
        return extent;
    }
};

Painter::Painter() : state(std::make_unique<State>()) {
    Reserve({1, 1});
}

Painter::~Painter() = default;

void Painter::SetSystemFont(const std::string& family) {
    SystemFont() = family;
}

void Painter::Reserve(Size size) {
    size = {std::min(size.width, LARGEST_SIDE), std::min(size.height, LARGEST_SIDE)};
    const Size both{std::max(size.width, state->size.width), std::max(size.height, state->size.height)};
    if (both == state->size) return;

    // A window that was very wide and is now very tall would need gigabytes for both shapes.
    if (both.width * both.height <= LARGEST_SPARE_AREA) size = both;

    Surface grown(cairo_image_surface_create(CAIRO_FORMAT_RGB24, size.width, size.height));
    if (cairo_surface_status(grown.get()) != CAIRO_STATUS_SUCCESS) return;
    state->cairo.reset(cairo_create(grown.get()));
    cairo_set_line_width(state->cairo.get(), 1);
    if (state->surface) {
        cairo_set_source_surface(state->cairo.get(), state->surface.get(), 0, 0);
        cairo_paint(state->cairo.get());
    }
    state->surface = std::move(grown);
    state->size = size;
    SetClipRect({0, 0, size.width, size.height});
}

ImageView Painter::GetImage() const {
    cairo_surface_flush(state->surface.get());
    return {reinterpret_cast<const uint32_t*>(cairo_image_surface_get_data(state->surface.get())), state->size};
}

void Painter::SetClipRect(const Rect& rect) {
    state->clip = rect;
    cairo_t* cairo = state->cairo.get();
    cairo_reset_clip(cairo);
    cairo_rectangle(cairo, rect.x, rect.y, std::max(rect.width, 0), std::max(rect.height, 0));
    cairo_clip(cairo);
}

Rect Painter::GetClipRect() const {
    return state->clip;
}

void Painter::SetColor(const Color& color) {
    state->color = color;
}

void Painter::SetSecondColor(const Color& color) {
    state->secondColor = color;
}

void Painter::Clear() {
    cairo_paint(state->UseColor());
}

void Painter::DrawLine(int x1, int y1, int x2, int y2) {
    cairo_t* cairo = state->UseColor();
    cairo_set_line_cap(cairo, CAIRO_LINE_CAP_SQUARE);
    cairo_move_to(cairo, x1 + 0.5, y1 + 0.5);
    cairo_line_to(cairo, x2 + 0.5, y2 + 0.5);
    cairo_stroke(cairo);
}

void Painter::DrawPolygon(std::span<const Vertex> points, bool outline) {
    cairo_t* cairo = state->UseColor();
    for (const Vertex& point : points) cairo_line_to(cairo, point.x, point.y);
    cairo_close_path(cairo);
    outline ? cairo_stroke(cairo) : cairo_fill(cairo);
}

void Painter::DrawRect(const Rect& rect, Fill fill, int radius) {
    if (rect.Empty()) return;
    const bool square = std::min({radius, rect.width / 2, rect.height / 2}) <= 0;
    cairo_t* cairo = state->UseColor(fill == Fill::Solid && square);

    if (fill == Fill::Outline && rect.width > 2 && rect.height > 2) {
        AddRoundedRect(cairo, rect, radius, 0.5);
        return cairo_stroke(cairo);
    }
    if (fill == Fill::Gradient) {
        const Handle<cairo_pattern_t, cairo_pattern_destroy> shade(
            cairo_pattern_create_linear(0, rect.y, 0, rect.Bottom()));
        double offset = 0;
        for (const Color& stop : {state->color, state->secondColor})
            cairo_pattern_add_color_stop_rgb(shade.get(), offset++, Channel(stop.r), Channel(stop.g), Channel(stop.b));
        cairo_set_source(cairo, shade.get());
    }
    AddRoundedRect(cairo, rect, radius, 0);
    cairo_fill(cairo);
}

void Painter::DrawImage(const ImageView& image, const Rect& rect, bool smooth, int radius) {
    const auto [width, height] = image.size;
    if (rect.Empty() || width < 1 || height < 1 || width > LARGEST_SIDE || height > LARGEST_SIDE) return;

    const Color& tint = state->color;
    const bool white = tint.r >= 1 && tint.g >= 1 && tint.b >= 1;
    const auto tinted = white ? std::vector<uint32_t>() : Tinted(image, tint);
    auto* pixels = reinterpret_cast<unsigned char*>(const_cast<uint32_t*>(white ? image.pixels : tinted.data()));
    const Surface source(cairo_image_surface_create_for_data(pixels, CAIRO_FORMAT_ARGB32, width, height, width * 4));

    // On a context of its own, because an extreme scale puts a context out of order for good.
    const Handle<cairo_t, cairo_destroy> context(cairo_create(state->surface.get()));
    cairo_t* cairo = context.get();
    AddRoundedRect(cairo, state->clip.Intersection(rect), 0, 0);
    cairo_clip(cairo);
    AddRoundedRect(cairo, rect, radius, 0);
    cairo_clip(cairo);
    cairo_translate(cairo, rect.x, rect.y);
    cairo_scale(cairo, double(rect.width) / width, double(rect.height) / height);
    cairo_set_source_surface(cairo, source.get(), 0, 0);
    cairo_pattern_set_extend(cairo_get_source(cairo), CAIRO_EXTEND_PAD);
    cairo_pattern_set_filter(cairo_get_source(cairo), smooth ? CAIRO_FILTER_GOOD : CAIRO_FILTER_NEAREST);
    cairo_paint_with_alpha(cairo, Channel(tint.a));
}

void Painter::SetFont(float scale, bool bold) {
    state->font = {std::clamp(int(std::lround(scale * SYSTEM_FONT_PIXELS)), 1, LARGEST_FONT_PIXELS), bold};
}

void Painter::DrawText(const std::string& text, const Rect& rect, const TextLayout& layout) {
    if (rect.Empty() || text.empty()) return;
    if (!layout.wrap && layout.alignment == TextLayout::Left && IsLongLine(text))
        return DrawLongLine(text, rect, layout);

    constexpr PangoAlignment ALIGNMENTS[] = {PANGO_ALIGN_LEFT, PANGO_ALIGN_CENTER, PANGO_ALIGN_RIGHT};
    const Size extent = state->LayOut(text, layout.wrap ? rect.width : -1, ALIGNMENTS[layout.alignment]);

    const int spare = layout.wrap ? 0 : rect.width - extent.width;
    const int x = layout.alignment == TextLayout::Center  ? spare / 2
                  : layout.alignment == TextLayout::Right ? spare
                                                          : 0;
    const int y = layout.middle ? (rect.height - extent.height) / 2 : 0;
    cairo_t* cairo = state->UseColor();
    cairo_move_to(cairo, rect.x + x, rect.y + y);
    pango_cairo_show_layout(cairo, state->layout.get());
    cairo_new_path(cairo);
}

void Painter::DrawLongLine(const std::string& text, Rect rect, const TextLayout& layout) {
    for (const std::string& piece : SplitLine(text)) {
        const int width = GetTextWidth(piece);
        if (rect.x >= state->clip.Right()) return;
        if (rect.x + width > state->clip.x) DrawText(piece, rect, layout);
        rect.x += width;
    }
}

int Painter::GetFontHeight() {
    return state->GetFace().height;
}

int Painter::GetLineHeight() {
    return state->GetFace().lineHeight;
}

int Painter::GetTextWidth(const std::string& text) {
    if (IsLongLine(text)) {
        int width = 0;
        for (const std::string& piece : SplitLine(text)) width += GetTextWidth(piece);
        return width;
    }
    auto& widths = state->GetFace().widths;
    if (const auto known = widths.find(text); known != widths.end()) return known->second;
    if (widths.size() >= MOST_CACHED_WIDTHS) widths.clear();
    return widths[text] = state->LayOut(text, -1, PANGO_ALIGN_LEFT).width;
}

} // namespace BrelkEngine::Desktop
