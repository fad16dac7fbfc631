#include "Classes/GUI/Widgets/Panel.h"

#include "Classes/Images/Pixmap.h"

#include <algorithm>

namespace BrelkEngine {
namespace {

enum Block { BACKGROUND, PICTURE, FRAME, CAPTION_BACKGROUND, CAPTION, BLOCK_COUNT };

constexpr float GROUP_PADDING = 20;
constexpr float GROUP_FRAME_INSET = 8;
constexpr float CAPTION_X = 16;
constexpr float CAPTION_GAP = 2;
constexpr Vec4 GROUP_BORDER_COLOR(0.9f, 0.9f, 0.9f, 1);

} // namespace

bool Panel::Initialize(const WString& caption, int x, int y, int width, int height, std::shared_ptr<Widget> container,
                       int newStyle) {
    if (!Widget::Initialize(caption, x, y, width, height, std::move(container), newStyle)) return false;
    if (style & PANEL_GROUP) {
        PadGroup();
        colors[COLOR_BORDER] = GROUP_BORDER_COLOR;
    } else if (style & PANEL_BORDER) {
        SetPadding(1, 1, 1, 1);
    }
    return true;
}

void Panel::PadGroup() {
    const int margin = Scaled(GROUP_PADDING);
    SetPadding(margin, margin, margin, margin);
}

bool Panel::Load(const Json& json) {
    // After a change of scale the kids must be fitted into the new client area.
    if (style & PANEL_GROUP) PadGroup();
    return Widget::Load(json);
}

void Panel::Draw(int, int, int, int) {
    blocks.resize(BLOCK_COUNT);
    for (WidgetBlock& block : blocks) block.hidden = true;

    const int radius = Scaled(float(cornerRadius));
    blocks[BACKGROUND].ShowRect({}, size, colors[COLOR_BACKGROUND], radius);
    DrawPixmap(blocks[PICTURE]);
    blocks[PICTURE].radius = radius;

    if (style & PANEL_BORDER) {
        blocks[FRAME].ShowOutline({}, size, colors[COLOR_BORDER], radius);
    } else if (style & PANEL_GROUP) {
        const int inset = Scaled(GROUP_FRAME_INSET);
        blocks[FRAME].ShowOutline(iVec2(inset), size - 2 * inset, colors[COLOR_FOREGROUND], radius);
        DrawGroupCaption();
    }
    if (!(style & PANEL_GROUP) && !text.empty())
        blocks[CAPTION].ShowText(text, {}, size, colors[COLOR_FOREGROUND], TEXT_CENTER | TEXT_MIDDLE);
}

void Panel::DrawPixmap(WidgetBlock& block) const {
    block.SetPixmap(pixmap, icon ? colors[COLOR_FOREGROUND] : Vec4(1));
    if (!pixmap || pixmap->size.x < 1 || pixmap->size.y < 1 || size.x < 1) return;

    const iVec2 own = pixmap->size;
    const float slope = float(own.y) / float(own.x), panelSlope = float(size.y) / float(size.x);
    const iVec2 fullWidth(size.x, int(float(size.x) * slope)), fullHeight(int(float(size.y) / slope), size.y);
    const iVec2 corner(padding.left, padding.top), inset = size - ClientSize();
    const auto centre = [&](iVec2 extent, iVec2 shift = {}) {
        const Vec2 at = Vec2(size - extent - shift) * 0.5f;
        block.SetShape(iVec2(Round(at.x), Round(at.y)), extent);
    };

    switch (alignment) {
    case PIXMAP_CENTER: centre(own); break;
    case PIXMAP_FIT: {
        const int width = std::min(size.x, own.x) - inset.x, height = std::min(size.y, own.y) - inset.y;
        centre(panelSlope > slope ? iVec2(width, Round(float(width) * slope))
                                  : iVec2(Round(float(height) / slope), height),
               corner);
        break;
    }
    case PIXMAP_COVER: centre(panelSlope >= slope ? fullHeight : fullWidth); break;
    case PIXMAP_STRETCH: centre(size); break;
    case PIXMAP_CONTAIN: centre(panelSlope > slope ? fullWidth : fullHeight); break;
    default: block.SetShape(corner, own - inset);
    }
    block.filter = pixmapFilter;
    block.hidden = false;
}

void Panel::DrawGroupCaption() {
    const iVec2 extent(MeasureCaption(text), MeasureFontHeight());

    // A large caption may stick out of the panel, but only with the blank above its letters.
    const int blank = extent.y / 7;
    const iVec2 at(Scaled(CAPTION_X), std::max(Scaled(GROUP_FRAME_INSET) - extent.y / 2, -blank));
    const iVec2 gap(Scaled(CAPTION_GAP), 0);
    blocks[CAPTION_BACKGROUND].ShowRect(at - gap, extent + 2 * gap, colors[COLOR_BACKGROUND]);
    blocks[CAPTION].ShowText(text, at, extent, colors[COLOR_FOREGROUND]);
}

std::shared_ptr<Panel> CreatePanel(int x, int y, int width, int height, std::shared_ptr<Widget> parent, int style) {
    return CreateWidget<Panel>("", x, y, width, height, std::move(parent), style);
}

} // namespace BrelkEngine
