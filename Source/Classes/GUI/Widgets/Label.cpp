#include "Classes/GUI/Widgets/Label.h"

#include "Classes/GUI/Widgets/ShortText.h"

namespace BrelkEngine {

void Label::Draw(int, int, int, int) {
    const int inset = style & LABEL_BORDER ? 1 : 0;
    const WString shown = style & LABEL_ELLIPSIS ? ShortenedText() : text;

    blocks.resize(1 + inset);
    blocks[0].ShowText(shown, iVec2(inset), size - 2 * inset, colors[COLOR_FOREGROUND], style);
    blocks[0].hidden = shown.empty();
    if (style & LABEL_BORDER) blocks[1].ShowOutline({}, size, colors[COLOR_FOREGROUND]);
}

WString Label::ShortenedText() const {
    return ShortenText(text, size.x, [this](const WString& sample) { return MeasureText(sample); });
}

std::shared_ptr<Label> CreateLabel(const WString& text, int x, int y, int width, int height,
                                   std::shared_ptr<Widget> parent, int style) {
    return CreateWidget<Label>(text, x, y, width, height, std::move(parent), style);
}

} // namespace BrelkEngine
