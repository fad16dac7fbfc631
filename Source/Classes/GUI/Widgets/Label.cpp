#include "Classes/GUI/Widgets/Label.h"

#include "Classes/GUI/Widgets/ShortText.h"

namespace BrelkEngine {

void Label::Draw(int, int, int, int) {
    const int inset = style & LABEL_BORDER ? 1 : 0;
    WString shown = Translated(text);
    if (style & LABEL_ELLIPSIS)
        shown = ShortenText(shown, size.x, [this](const WString& sample) { return MeasureText(sample); });

    blocks.resize(1 + inset);
    blocks[0].ShowText(shown, iVec2(inset), size - 2 * inset, colors[COLOR_FOREGROUND], style | TEXT_VERBATIM);
    blocks[0].hidden = shown.empty();
    if (style & LABEL_BORDER) blocks[1].ShowOutline({}, size, colors[COLOR_FOREGROUND]);
}

std::shared_ptr<Label> CreateLabel(const WString& text, int x, int y, int width, int height,
                                   std::shared_ptr<Widget> parent, int style) {
    return CreateWidget<Label>(text, x, y, width, height, std::move(parent), style);
}

} // namespace BrelkEngine
