#include "Classes/GUI/Widgets/Label.h"

#include "Classes/Core/Surrogates.h"

#include <algorithm>

namespace BrelkEngine {

void Label::Draw(int, int, int, int) {
    const int inset = style & LABEL_BORDER ? 1 : 0;
    const WString shown = style & LABEL_ELLIPSIS ? ShortenedText() : text;

    blocks.resize(1 + inset);
    blocks[0].ShowText(shown, iVec2(inset), size - 2 * inset, colors[COLOR_FOREGROUND], style);
    blocks[0].hidden = shown.empty();
    if (style & LABEL_BORDER) blocks[1].ShowOutline({}, size, colors[COLOR_FOREGROUND]);
}

/// Empty when not even the first character fits.
WString Label::ShortenedText() const {
    // Measuring takes time, and a text may be millions of characters long.
    constexpr int FIRST_ATTEMPT = 256;
    int tooLong = FIRST_ATTEMPT;
    while (tooLong < text.GetSize() && MeasureText(text.Left(tooLong)) <= size.x) tooLong *= 2;
    if (tooLong >= text.GetSize() && MeasureText(text) <= size.x) return text;

    const auto candidate = [&](int length) {
        if (IsHighSurrogate(text[length - 1])) --length;
        return text.Left(length) + "...";
    };
    int fits = 0;
    tooLong = std::min(tooLong, text.GetSize());
    while (tooLong - fits > 1) {
        const int middle = (fits + tooLong) / 2;
        (MeasureText(candidate(middle)) <= size.x ? fits : tooLong) = middle;
    }
    return fits > 0 ? candidate(fits) : WString();
}

std::shared_ptr<Label> CreateLabel(const WString& text, int x, int y, int width, int height,
                                   std::shared_ptr<Widget> parent, int style) {
    return CreateWidget<Label>(text, x, y, width, height, std::move(parent), style);
}

} // namespace BrelkEngine
