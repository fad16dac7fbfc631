#include "Classes/GUI/Widgets/Tabber.h"

#include "Classes/Core/Event.h"
#include "Classes/GUI/Widgets/ArrowKeys.h"

#include <algorithm>

namespace BrelkEngine {
namespace {

constexpr float TAB_HEIGHT = 32;
constexpr float CAPTION_MARGINS = 28;
constexpr float CORNER_RADIUS = 4;
constexpr float SELECTED_LIFT = 2;
constexpr float UNSELECTED_DARKENING = 0.05f;
constexpr float UNSELECTED_FADE = 0.4f;
constexpr int UNDERLINE_HEIGHT = 4;

Vec4 Opaque(const Vec4& color, float darkening = 0) {
    const auto channel = [&](float level) { return std::max(level - darkening, 0.0f); };
    return Vec4(channel(color.r), channel(color.g), channel(color.b), 1);
}

} // namespace

void Tabber::UpdatePadding() {
    const int border = style & TABBER_FLAT ? 0 : 1;
    SetPadding(border, border, Scaled(TAB_HEIGHT) + border, border);
}

void Tabber::RefreshIcons() {
    UpdatePadding();
    Widget::RefreshIcons();
}

bool Tabber::Load(const Json& json) {
    // After a change of scale the pages must be fitted into the new client area.
    UpdatePadding();
    return Widget::Load(json);
}

void Tabber::Draw(int, int, int, int) {
    blocks.clear();
    tabRects.clear();
    if (style & TABBER_FLAT)
        DrawFlatTabs();
    else
        DrawShapedTabs();
}

void Tabber::DrawShapedTabs() {
    const int strip = Scaled(TAB_HEIGHT), radius = int(CORNER_RADIUS * GetScale()), lift = Scaled(SELECTED_LIFT);
    const iVec2 pageCorner(0, strip), page(size.x, size.y - strip);
    AddBlock(pageCorner, page, colors[COLOR_BACKGROUND]);
    AddBlock(pageCorner, page, colors[COLOR_BORDER], true);

    int next = 0;
    for (int index = 0; index < CountItems(); ++index) {
        const int width = int(CAPTION_MARGINS * GetScale()) + MeasureCaption(items[index].text);
        tabRects.push_back({next, 0, width, strip});

        // The selected tab is larger, and its body reaches over the page's frame.
        const bool selected = index == selectedItem;
        const int growth = selected ? lift : 0, wide = width + growth;
        const iVec2 corner(selected && index > 0 ? next - 1 : next, lift - growth);
        const Vec4 fill = Opaque(colors[COLOR_BACKGROUND], selected ? 0 : UNSELECTED_DARKENING);
        const int bodyTop = corner.y + radius;
        AddBlock(corner, iVec2(wide, 2 * radius + growth), fill, false, float(radius));
        AddBlock(iVec2(corner.x, bodyTop), iVec2(wide, strip - bodyTop + (selected ? 1 : 0)), fill);
        AddBlock(corner, iVec2(wide, strip + 2 * radius + growth), Opaque(colors[COLOR_BORDER]), true, float(radius));
        AddBlock(items[index].text, corner + iVec2(1, 0), iVec2(width - 2, strip + radius - 2),
                 Opaque(colors[COLOR_FOREGROUND]), TEXT_CENTER | TEXT_MIDDLE);
        next = corner.x + wide - 1;
    }

    // Covers the lower ends of the tabs' outlines.
    AddBlock(pageCorner + 1, page - 2, colors[COLOR_BACKGROUND]);
}

void Tabber::DrawFlatTabs() {
    const int strip = Scaled(TAB_HEIGHT);
    const Vec4 faded = colors[COLOR_FOREGROUND] * (1 - UNSELECTED_FADE) + colors[COLOR_BACKGROUND] * UNSELECTED_FADE;
    AddBlock(iVec2(), size, colors[COLOR_BACKGROUND]);

    int next = 0;
    for (int index = 0; index < CountItems(); ++index) {
        const int width = int(CAPTION_MARGINS * GetScale()) + MeasureCaption(items[index].text);
        const bool selected = index == selectedItem;
        if (selected)
            AddBlock(iVec2(next, strip - UNDERLINE_HEIGHT), iVec2(width, UNDERLINE_HEIGHT), colors[COLOR_SELECTION]);
        AddBlock(items[index].text, iVec2(next, 1), iVec2(width, strip), selected ? colors[COLOR_FOREGROUND] : faded,
                 TEXT_CENTER | TEXT_MIDDLE);
        tabRects.push_back({next, 1, width, strip});
        next += width;
    }
}

void Tabber::MouseDown(int button, int x, int y) {
    if (x <= 0 || x >= size.x || y <= 0 || y >= Scaled(TAB_HEIGHT)) return;
    Draw(0, 0, size.x, size.y);
    const auto tab = std::ranges::find_if(tabRects, [&](const Desktop::Rect& rect) { return rect.Contains(x, y); });
    if (tab == tabRects.end()) return;

    const int index = int(tab - tabRects.begin());
    if (button == MOUSE_LEFT) {
        SelectItem(index);
        Emit(EVENT_WIDGETSELECT, index);
    } else if (button == MOUSE_RIGHT) {
        Emit(EVENT_WIDGETMENU, index);
    }
}

void Tabber::KeyDown(int key) {
    const int direction = key == KEY_TAB ? 1 : ArrowKeyDirection(key);
    const int index = std::min(std::max(selectedItem + direction, 0), CountItems() - 1);
    if (direction != 0 && index != selectedItem) {
        SelectItem(index);
        Emit(EVENT_WIDGETSELECT, index);
    }
    Widget::KeyDown(key);
}

std::shared_ptr<Tabber> CreateTabber(int x, int y, int width, int height, std::shared_ptr<Widget> parent, int style) {
    return CreateWidget<Tabber>("", x, y, width, height, std::move(parent), style);
}

} // namespace BrelkEngine
