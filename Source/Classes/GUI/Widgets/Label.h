#pragma once

#include "Classes/GUI/Widget.h"

namespace BrelkEngine {

enum LabelStyle {
    LABEL_DEFAULT = 0,
    LABEL_LEFT = TEXT_LEFT,
    LABEL_TOP = TEXT_TOP,
    LABEL_CENTER = TEXT_CENTER,
    LABEL_RIGHT = TEXT_RIGHT,
    LABEL_MIDDLE = TEXT_MIDDLE,
    LABEL_WORDWRAP = TEXT_WORDWRAP,
    LABEL_BOTTOM = TEXT_BOTTOM,
    LABEL_BORDER = 128,
    LABEL_ELLIPSIS = 256, ///< shortens a text that is too wide, ending it with "..."
};

/// Shows a text.
class Label : public Widget {
public:
    explicit Label(const char* className = "Label") : Widget(className) {}

protected:
    void Draw(int x, int y, int width, int height) override;
};

/// Null without a parent.
std::shared_ptr<Label> CreateLabel(const WString& text, int x, int y, int width, int height,
                                   std::shared_ptr<Widget> parent, int style = LABEL_DEFAULT);

} // namespace BrelkEngine
