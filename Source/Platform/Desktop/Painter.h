#pragma once

#include "Platform/Desktop/Geometry.h"

#include <cstdint>
#include <memory>
#include <span>
#include <string>

namespace BrelkEngine::Desktop {

/// Channels from 0 to 1; values beyond are clamped.
struct Color {
    float r = 1, g = 1, b = 1, a = 1;
};

/// Rows of premultiplied 0xAARRGGBB words without padding.
struct ImageView {
    const uint32_t* pixels = nullptr;
    Size size;
};

struct TextLayout {
    enum Alignment { Left, Center, Right } alignment = Left;
    bool middle = false, wrap = false;
};

/// An opaque picture in memory, with the drawing operations of the GUI. Needs no desktop. Texts are UTF-8.
class Painter {
public:
    enum class Fill { Solid, Outline, Gradient };

    struct Vertex {
        float x, y;
    };

    Painter();
    ~Painter();

    /// Sets the family of the system font for painters made from now on.
    static void SetSystemFont(const std::string& family);

    /// Makes the picture at least this large, keeping what is on that part of it.
    void Reserve(Size size);
    ImageView GetImage() const;

    /// Nothing is drawn outside this rectangle.
    void SetClipRect(const Rect& rect);
    Rect GetClipRect() const;

    /// Alpha applies to square solid rectangles and to images; everything else is opaque.
    void SetColor(const Color& color);

    /// The lower colour of gradients.
    void SetSecondColor(const Color& color);

    void Clear();
    void DrawLine(int x1, int y1, int x2, int y2);
    void DrawPolygon(std::span<const Vertex> points, bool outline);

    /// An outline lies just inside the rectangle. The radius is limited to half the smaller side.
    void DrawRect(const Rect& rect, Fill fill = Fill::Solid, int radius = 0);

    /// Stretches an image over a rectangle, tinted with the colour.
    void DrawImage(const ImageView& image, const Rect& rect, bool smooth, int radius = 0);

    /// Chooses the system font at a multiple of its normal 12 pixels.
    void SetFont(float scale, bool bold);

    /// Only the clip rectangle cuts off text that is larger than `rect`.
    void DrawText(const std::string& text, const Rect& rect, const TextLayout& layout = {});
    int GetFontHeight();
    int GetLineHeight();
    int GetTextWidth(const std::string& text);

private:
    void DrawLongLine(const std::string& text, Rect rect, const TextLayout& layout);

    struct State;
    std::unique_ptr<State> state;
};

} // namespace BrelkEngine::Desktop
