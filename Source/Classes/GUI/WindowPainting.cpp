#include "Classes/GUI/Window.h"

#include "Classes/Core/Event.h"
#include "Classes/Core/Report.h"
#include "Classes/Core/ScopedFlag.h"
#include "Classes/GUI/Interface.h"
#include "Classes/GUI/Rectangles.h"
#include "Classes/Images/Bitmap.h"
#include "Classes/Images/Font.h"
#include "Classes/Images/Pixmap.h"
#include "Platform/Desktop/MessageLoop.h"
#include "Platform/Desktop/Painter.h"

#include <algorithm>

namespace BrelkEngine {

using Desktop::Painter;
using Desktop::Rect;

namespace {

/// How far smoothed edges reach beyond their pixels.
constexpr Desktop::Margins SMOOTHING{1, 1, 1, 1};

Desktop::TextLayout ToTextLayout(int flags) {
    using Layout = Desktop::TextLayout;
    return {.alignment = flags & TEXT_CENTER  ? Layout::Center
                         : flags & TEXT_RIGHT ? Layout::Right
                                              : Layout::Left,
            .middle = (flags & TEXT_MIDDLE) != 0,
            .wrap = (flags & TEXT_WORDWRAP) != 0};
}

bool HasVisibleWidgets(const std::shared_ptr<Interface>& ui) {
    return !ui->GetHidden() &&
           !std::ranges::all_of(ui->GetRoot()->GetKids(), [](const auto& widget) { return widget->GetHidden(); });
}

} // namespace

void Window::Redraw() {
    for (const auto& ui : std::vector(interfaces))
        if (!ui->GetHidden()) ui->UpdateLayout();
}

void Window::OnExpose(const Rect& area) {
    Invalidate(area.x, area.y, area.width, area.height);
}

void Window::Invalidate(int x, int y, int width, int height) {
    const Rect area = Rect{x, y, width, height}.Intersection(ToRect({}, ClientSize()));
    if (hidden || area.Empty()) return;
    invalidArea = invalidArea.Union(area);
    if (pendingPaint) return;

    pendingPaint = std::make_unique<Desktop::Ticker>(0, [this] {
        pendingPaint.reset();
        const Rect due = std::exchange(invalidArea, {});
        if (sizeMove) sizeMove->painted = true;
        Paint(due.x, due.y, due.width, due.height);
    });
}

void Window::Paint(int x, int y, int width, int height) {
    const Rect client = ToRect({}, ClientSize());
    const Rect area = Rect{x, y, width, height}.Intersection(client);
    if (painting || area.Empty()) return;

    const auto self = Self();
    const ScopedFlag guard(painting);
    // A program that renders only on demand must hear that its picture was covered.
    if (GetFramebuffer()) {
        if (std::ranges::any_of(interfaces, HasVisibleWidgets))
            Warn("Warning: Widgets do not show on a window that has a framebuffer. Give them an interface in a world.");
        return EmitEvent(EVENT_WINDOWPAINT, self, 0, area.x, area.y, area.width, area.height);
    }
    painter->Reserve(client.Extent());
    painter->SetClipRect(area);
    SendEvent(EVENT_WINDOWPAINT, 0, area.x, area.y, area.width, area.height);
    native->Present(*painter, area);
}

void Window::PaintWidget(const std::shared_ptr<Widget>& widget, int x, int y, int width, int height) {
    const auto ui = widget->GetInterface();
    const Rect bounds = GlobalRect(*widget);
    const Rect visible = bounds.Intersection({x, y, width, height});
    if (!ui || visible.Empty()) return;

    painter->SetClipRect(visible);
    painter->SetFont(ui->GetScale() * widget->GetFontScale(), widget->GetFontBold());
    const iVec2 origin(bounds.x, bounds.y);
    for (WidgetBlock& block : widget->GetBlocks()) {
        if (block.hidden || block.color.a <= 0) continue;
        if (block.icon) block.SetIcon(ui->GetScale(), block.icon, block.iconscale, block.color);
        if (!ToRect(origin + block.position, block.size).Intersection(visible).Empty())
            PaintBlock(block, widget->GetShownColor(block), origin);
    }

    const Rect inner = GlobalClientRect(*widget).Intersection(visible);
    if (inner.Empty() || widget->GetCollapsed()) return;
    for (const auto& kid : widget->GetKids())
        if (!kid->GetHidden()) PaintWidget(kid, inner.x, inner.y, inner.width, inner.height);
}

void Window::PaintBlock(const WidgetBlock& block, const Vec4& color, const iVec2& origin) {
    const Rect rect = ToRect(origin + block.position, block.size);

    if (block.pixmap) {
        const auto bitmap = block.pixmap->GetBitmap();
        if (!bitmap) return;
        painter->SetColor({color.r, color.g, color.b, color.a});
        painter->DrawImage({bitmap->pixels.data(), {bitmap->width, bitmap->height}}, rect,
                           block.filter != TEXTUREFILTER_NEAREST, block.radius);
        return;
    }

    painter->SetColor({color.r, color.g, color.b, color.a * block.gradient});
    if (block.istext) {
        painter->DrawText(block.text.ToUtf8(), rect, ToTextLayout(block.textflags));
    } else if (!block.icon) {
        const Vec4 lower = color * block.gradient;
        painter->SetSecondColor({lower.r, lower.g, lower.b});
        using Fill = Painter::Fill;
        painter->DrawRect(rect,
                          block.outline        ? Fill::Outline
                          : block.gradient < 1 ? Fill::Gradient
                                               : Fill::Solid,
                          block.radius);
    }
}

template <class Draw>
void Window::DrawDirectly(const Rect& bounds, Draw draw) {
    if (GetFramebuffer()) return;
    const Rect client = ToRect({}, ClientSize()), outerClip = painter->GetClipRect();
    if (!painting) painter->Reserve(client.Extent());
    const Rect clip =
        clipping ? ToRect({clipRect.x, clipRect.y}, {clipRect.z, clipRect.w}) : (painting ? outerClip : client);
    const Rect area = bounds.Intersection(clip).Intersection(client);
    if (area.Empty()) return;

    const auto use = [&](int slot) {
        const Vec3 color = Vec3(drawingColors[slot]) / UINT8_MAX;
        return Desktop::Color{color.r, color.g, color.b};
    };
    painter->SetClipRect(area);
    painter->SetColor(use(0));
    painter->SetSecondColor(use(1));
    painter->SetFont(drawingFontScale, drawingFontBold);
    draw();
    painter->SetClipRect(outerClip);
    if (!painting || !doubleBuffer) native->Present(*painter, area);
}

void Window::SetColor(int r, int g, int b, int slot) {
    if (slot == 0 || slot == 1) drawingColors[slot] = iVec3(r, g, b);
}

void Window::SetFont(float scale, bool bold) {
    drawingFontScale = scale;
    drawingFontBold = bold;
}

void Window::Clear() {
    DrawDirectly(ToRect({}, ClientSize()), [&] { painter->Clear(); });
}

void Window::DrawLine(int x1, int y1, int x2, int y2) {
    const Rect ends = Rect{x1, y1, 1, 1}.Union({x2, y2, 1, 1});
    DrawDirectly(SMOOTHING.Around(ends), [&] { painter->DrawLine(x1, y1, x2, y2); });
}

void Window::DrawPolygon(const std::vector<Vec2>& points, bool outline) {
    Rect corners;
    std::vector<Painter::Vertex> vertices;
    for (const Vec2& point : points) {
        corners = corners.Union({Floor(point.x), Floor(point.y), 1, 1});
        vertices.push_back({point.x, point.y});
    }
    DrawDirectly(SMOOTHING.Around(corners), [&] { painter->DrawPolygon(vertices, outline); });
}

void Window::DrawRect(int x, int y, int width, int height, int kind, int radius) {
    using Fill = Painter::Fill;
    const Rect rect{x, y, width, height};
    const Fill fill = kind == 1 ? Fill::Outline : kind == 2 || (gradient && radius > 0) ? Fill::Gradient : Fill::Solid;
    DrawDirectly(rect, [&] { painter->DrawRect(rect, fill, radius); });
}

void Window::DrawText(const WString& words, int x, int y, int width, int height, int flags) {
    const Rect rect{x, y, width, height};
    DrawDirectly(rect, [&] { painter->DrawText(words.ToUtf8(), rect, ToTextLayout(flags)); });
}

int Window::GetFontHeight(const std::shared_ptr<Font>& font, float size, bool bold) {
    if (font) return int(font->GetHeight(int(size)));
    painter->SetFont(size, bold);
    return painter->GetFontHeight();
}

int Window::GetLineHeight(const std::shared_ptr<Font>& font, float size, bool bold) {
    if (font) return GetFontHeight(font, size, bold);
    painter->SetFont(size, bold);
    return painter->GetLineHeight();
}

int Window::GetTextWidth(const std::shared_ptr<Font>& font, float size, const WString& sample, bool bold) {
    if (font) return font->GetTextWidth(sample, int(size));
    painter->SetFont(size, bold);
    return painter->GetTextWidth(sample.ToUtf8());
}

} // namespace BrelkEngine
