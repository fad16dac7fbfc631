#include "Classes/GUI/WidgetBlock.h"

#include "Classes/Images/Icon.h"
#include "Classes/Images/Pixmap.h"

namespace BrelkEngine {

void WidgetBlock::SetPixmap(std::shared_ptr<Pixmap> value, const Vec4& tint) {
    color = tint;
    if (value == pixmap) return;
    pixmap = std::move(value);
    texture.reset();
}

void WidgetBlock::SetText(const WString& value) {
    istext = true;
    text = value;
}

void WidgetBlock::SetShape(const iVec2& newPosition, const iVec2& newSize) {
    position = newPosition;
    size = newSize;
}

void WidgetBlock::SetIcon(float interfaceScale, std::shared_ptr<Icon> value, float scale, const Vec4& tint) {
    color = tint;
    const float wantedScale = value ? scale * interfaceScale : 0;
    if (value == icon && scale == iconscale && wantedScale == rasterscale) return;

    icon = std::move(value);
    iconscale = scale;
    rasterscale = wantedScale;
    filter = TEXTUREFILTER_NEAREST;
    SetPixmap(icon ? icon->Rasterize(rasterscale) : nullptr, color);
    if (pixmap) size = pixmap->size;
}

void WidgetBlock::ShowRect(const iVec2& at, const iVec2& extent, const Vec4& fill, int cornerRadius, float shade) {
    SetShape(at, extent);
    SetPixmap(nullptr, fill);
    icon.reset();
    radius = cornerRadius;
    gradient = shade;
    hidden = outline = istext = false;
}

void WidgetBlock::ShowOutline(const iVec2& at, const iVec2& extent, const Vec4& ink, int cornerRadius) {
    ShowRect(at, extent, ink, cornerRadius);
    outline = true;
}

void WidgetBlock::ShowText(const WString& value, const iVec2& at, const iVec2& extent, const Vec4& ink, int flags) {
    ShowRect(at, extent, ink);
    SetText(value);
    textflags = flags;
}

void WidgetBlock::ShowIcon(float interfaceScale, std::shared_ptr<Icon> value, float scale, const Vec4& tint,
                           const iVec2& at, const iVec2& extent) {
    SetIcon(interfaceScale, std::move(value), scale, tint);
    hidden = !pixmap;
    if (hidden) return;
    SetShape(at + (extent - pixmap->size) / 2, pixmap->size);
    radius = 0;
    outline = istext = false;
}

} // namespace BrelkEngine
