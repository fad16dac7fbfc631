#pragma once

#include "Classes/Core/String.h"
#include "Classes/Images/TextureFormat.h"
#include "Classes/Math/Vector.h"

#include <memory>

namespace BrelkEngine {

class Icon;
class Pixmap;
class Texture;

enum TextAlignment {
    TEXT_LEFT = 0,
    TEXT_TOP = 0,
    TEXT_CENTER = 1,
    TEXT_RIGHT = 2,
    TEXT_MIDDLE = 4,
    TEXT_WORDWRAP = 16,
    TEXT_BOTTOM = 64,    ///< world interfaces only
    TEXT_VERBATIM = 512, ///< never translated, for what the user types
};

/// One thing that a widget draws: an image when it has a pixmap, else a text when `istext` is set, else a rectangle.
struct WidgetBlock {
    /// Stores the colour and the pixmap, but not its size.
    void SetPixmap(std::shared_ptr<Pixmap> value, const Vec4& tint);
    void SetText(const WString& value);
    void SetShape(const iVec2& newPosition, const iVec2& newSize);

    /// Only stored: a widget places its blocks itself.
    void SetLayout(int left, int right, int top, int bottom) { layout = iVec4(left, right, top, bottom); }

    /// Shows an icon, or none, at `scale` times the interface's scale, and takes its size. Rasterises only on change.
    void SetIcon(float interfaceScale, std::shared_ptr<Icon> value, float scale, const Vec4& tint);

    /// Each sets everything that its kind of block needs, and makes the block visible.
    void ShowRect(const iVec2& at, const iVec2& extent, const Vec4& fill, int cornerRadius = 0, float shade = 1);
    void ShowOutline(const iVec2& at, const iVec2& extent, const Vec4& ink, int cornerRadius = 0);
    void ShowText(const WString& value, const iVec2& at, const iVec2& extent, const Vec4& ink, int flags = TEXT_LEFT);

    /// Shows an icon like SetIcon(), in the middle of a rectangle.
    void ShowIcon(float interfaceScale, std::shared_ptr<Icon> value, float scale, const Vec4& tint, const iVec2& at,
                  const iVec2& extent);

    bool hidden = true;

    /// In pixels from the widget's top-left corner.
    iVec2 position, size;
    iVec4 layout = iVec4(1, 0, 1, 0);

    /// Tints an image. Nothing is drawn with an alpha of 0.
    Vec4 color = Vec4(1, 1, 1, 1);

    /// Below 1, a rectangle fades from `color` at the top to `color` times this at the bottom.
    float gradient = 1;
    int radius = 0;
    bool outline = false;

    bool istext = false;
    WString text;
    int textflags = TEXT_LEFT;

    std::shared_ptr<Pixmap> pixmap;
    TextureFilter filter = TEXTUREFILTER_LINEAR;

    /// Made from `pixmap` by world interfaces.
    std::shared_ptr<Texture> texture;

    /// The source of `pixmap`, the scale that the widget asked for, and the scale it was last rasterised at.
    std::shared_ptr<Icon> icon;
    float iconscale = 1, rasterscale = 0;
};

} // namespace BrelkEngine
