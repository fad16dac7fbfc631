#include "Classes/GUI/Widgets/ShortText.h"

#include "Classes/Core/Surrogates.h"

#include <algorithm>

namespace BrelkEngine {

WString ShortenText(const WString& text, int width, const std::function<int(const WString&)>& measure) {
    // Measuring takes time, and a text may be millions of characters long.
    constexpr int FIRST_ATTEMPT = 256;
    int tooLong = FIRST_ATTEMPT;
    while (tooLong < text.GetSize() && measure(text.Left(tooLong)) <= width) tooLong *= 2;
    if (tooLong >= text.GetSize() && measure(text) <= width) return text;

    const auto candidate = [&](int length) {
        if (IsHighSurrogate(text[length - 1])) --length;
        return text.Left(length) + "...";
    };
    int fits = 0;
    tooLong = std::min(tooLong, text.GetSize());
    while (tooLong - fits > 1) {
        const int middle = (fits + tooLong) / 2;
        (measure(candidate(middle)) <= width ? fits : tooLong) = middle;
    }
    return fits > 0 ? candidate(fits) : WString();
}

} // namespace BrelkEngine
