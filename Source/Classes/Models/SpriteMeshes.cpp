#include "Classes/Models/SpriteMeshes.h"

#include "Classes/Core/Report.h"
#include "Classes/Images/Font.h"
#include "Classes/Images/Pixmap.h"
#include "Classes/Models/Mesh.h"

namespace BrelkEngine {

namespace {

constexpr int MIN_CORNER_RADIUS = 2;
constexpr int MAX_CORNER_SEGMENTS = 256;

/// Bold glyphs are drawn twice, one pixel apart for each so many pixels of text size.
constexpr int SIZE_PER_BOLD_PIXEL = 14;

uint32_t AddCorner(Mesh& mesh, const Vec2& point, const Vec2& texcoords) {
    return mesh.AddVertex(Vec3(point.x, point.y, 0), Vec3(0, 0, -1), texcoords);
}

void AddQuad(Mesh& mesh, const Vec2& low, const Vec2& high, const Vec2& lowTexcoords, const Vec2& highTexcoords) {
    const uint32_t first = AddCorner(mesh, low, lowTexcoords);
    AddCorner(mesh, {high.x, low.y}, {highTexcoords.x, lowTexcoords.y});
    AddCorner(mesh, high, highTexcoords);
    AddCorner(mesh, {low.x, high.y}, {lowTexcoords.x, highTexcoords.y});
    mesh.AddPrimitive(first + 2, first + 1, first, 0);
    mesh.AddPrimitive(first, first + 3, first + 2, 0);
}

/// Anticlockwise from the bottom edge: for each side its two ends, then the arc that follows it.
std::vector<Vec2> RoundedOutline(const Vec2& low, const Vec2& high, float radius) {
    const int segments = std::min(static_cast<int>(radius), MAX_CORNER_SEGMENTS);
    const Vec2 centers[] = {{high.x - radius, low.y + radius},
                            {high.x - radius, high.y - radius},
                            {low.x + radius, high.y - radius},
                            {low.x + radius, low.y + radius}};
    std::vector<Vec2> outline;
    for (int corner = 0; corner < 4; ++corner) {
        const auto offset = [&](int step) {
            const float angle = 90 * (corner - 1 + static_cast<float>(step) / segments);
            return Vec2(Cos(angle), Sin(angle)) * radius;
        };
        outline.push_back(centers[(corner + 3) % 4] + offset(0));
        outline.push_back(centers[corner] + offset(0));
        for (int step = 0; step < segments; ++step) outline.push_back(centers[corner] + offset(step));
    }
    return outline;
}

/// The height of the first line's baseline.
float FirstBaseline(const WString& text, const Sprite::TextStyle& style, int lines, float lineAdvance) {
    Font& font = *style.font;
    Vec2 letters(font.GetHeight(style.size), 0); // above and below the baseline
    if (style.boxHeight > 0) {
        // Room for all letters of the text or, where there is none, for those that most texts have.
        letters = {font.GetAscent(style.size), font.GetDescent(style.size)};
        for (const Vec2& reach : {font.GetReach(style.size), font.GetReach(style.size, text)})
            if (reach.x + reach.y <= style.boxHeight) letters = reach;
    }
    const float above = letters.x, below = (lines - 1) * lineAdvance + letters.y;
    if (style.alignment & TEXT_BOTTOM) return below;
    if (style.alignment & TEXT_MIDDLE) return (below - above) / 2;
    return -above;
}

const Font::Glyph* FindGlyph(const Font::GlyphMap& glyphs, char16_t character) {
    for (const uint32_t code : {uint32_t{character}, uint32_t{' '}})
        if (const auto found = glyphs.find(code); found != glyphs.end()) return &found->second;
    Print("Error: Font is missing character " + String(int{character}) + ".");
    return nullptr;
}

/// Breaks lines that are wider than the style allows, between words where it can.
std::vector<WString> BreakLines(const WString& text, const Sprite::TextStyle& style) {
    if (style.wrapWidth <= 0) return text.Split("\n");
    const Font::GlyphMap& glyphs = style.font->GetGlyphs(style.size);
    std::vector<WString> lines;
    for (const WString& whole : text.Split("\n")) {
        int start = 0, wordStart = 0, width = 0;
        for (int i = 0; i < whole.GetSize(); ++i) {
            if (const auto glyph = glyphs.find(whole[i]); glyph != glyphs.end()) width += glyph->second.advance;
            if (whole[i] == ' ') wordStart = i + 1;
            if (whole[i] == ' ' || width <= style.wrapWidth || i == start) continue;

            const bool betweenWords = wordStart > start;
            const int next = betweenWords ? wordStart : i;
            lines.push_back(whole.Mid(start, next - start - betweenWords));
            start = next;
            width = style.font->GetTextWidth(whole.Mid(start, i + 1 - start), style.size);
        }
        lines.push_back(whole.Mid(start));
    }
    return lines;
}

} // namespace

std::shared_ptr<Mesh> BuildRectangleMesh(const Vec2& size, bool wireframe, float radius) {
    const auto mesh = CreateMesh(wireframe ? MESH_LINES : MESH_TRIANGLES);
    const auto add = [&](const Vec2& point) {
        return AddCorner(*mesh, point, {point.x / std::max(size.x, 1.0f), 1 - point.y / std::max(size.y, 1.0f)});
    };
    radius = std::floor(std::min({radius, size.x / 2, size.y / 2}));
    const bool rounded = radius >= MIN_CORNER_RADIUS;

    if (wireframe) {
        // Through the centres of the outermost pixels, where lines are drawn the same on every GPU.
        const Vec2 low(0.5f, 0.5f), high = size - low;
        const std::vector<Vec2> box = {low, {high.x, low.y}, high, {low.x, high.y}};
        for (const Vec2& point : rounded ? RoundedOutline(low, high, radius) : box) add(point);
        for (uint32_t i = 0; i < mesh->CountVertices(); ++i) mesh->AddPrimitive(i, (i + 1) % mesh->CountVertices(), 0);
    } else if (rounded) {
        const uint32_t center = add(size / 2.0f);
        for (const Vec2& point : RoundedOutline({0, 0}, size, radius)) add(point);
        const uint32_t last = mesh->CountVertices() - 1;
        for (uint32_t i = 1; i <= last; ++i) mesh->AddPrimitive(i % last + 1, i, center, 0);
    } else {
        AddQuad(*mesh, {0, 0}, size, {0, 1}, {1, 0});
        mesh->UpdateTangents();
    }
    mesh->UpdateBounds();
    return mesh;
}

std::shared_ptr<Mesh> BuildTextMesh(const WString& text, const Sprite::TextStyle& style) {
    Font& font = *style.font;
    const Vec2 texel = Vec2(1, 1) / float(font.GetAtlasSide(style.size));
    const float lineAdvance = font.GetHeight(style.size) * style.lineSpacing;
    const std::vector<WString> lines = BreakLines(text, style);
    float baseline = FirstBaseline(text, style, std::ssize(lines), lineAdvance);

    std::vector<int> shifts{0};
    if (style.bold) shifts.push_back(std::max(style.size / SIZE_PER_BOLD_PIXEL, 1));

    const auto mesh = CreateMesh(MESH_TRIANGLES);
    for (const WString& line : lines) {
        const int width = font.GetTextWidth(line, style.size);
        int pen = style.alignment & TEXT_RIGHT ? -width : style.alignment & TEXT_CENTER ? -width / 2 : 0;
        for (const char16_t character : line) {
            const Font::Glyph* glyph = FindGlyph(font.GetGlyphs(style.size), character);
            if (!glyph) continue;

            // Whole pixels, with a margin of one texel on every side, keep the glyph sharp and its edges smooth.
            const Vec2 topLeft(pen + glyph->bearingx - 1, std::round(baseline) + glyph->bearingy + 1);
            const Vec2 extent(glyph->width + 2, glyph->height + 2);
            const auto& [left, top, right, bottom] = glyph->texcoords;
            for (const int shift : shifts)
                AddQuad(*mesh, {topLeft.x + shift, topLeft.y - extent.y}, {topLeft.x + shift + extent.x, topLeft.y},
                        {left - texel.x, bottom + texel.y}, {right + texel.x, top - texel.y});
            pen += glyph->advance;
        }
        baseline -= lineAdvance;
    }
    mesh->UpdateBounds();
    return mesh;
}

} // namespace BrelkEngine
