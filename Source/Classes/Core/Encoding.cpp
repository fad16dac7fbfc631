#include "Classes/Core/Encoding.h"

#include "Classes/Core/Surrogates.h"

#include <algorithm>

namespace BrelkEngine::Core {
namespace {

constexpr std::string_view UTF8_MARK = "\xEF\xBB\xBF", UTF16_MARK = "\xFF\xFE", SWAPPED_UTF16_MARK = "\xFE\xFF";

WString DecodeUtf16(std::string_view bytes, bool isSwapped) {
    WString text;
    text.reserve(bytes.size() / 2);
    for (size_t i = 0; i + 1 < bytes.size(); i += 2) {
        const auto low = static_cast<uint8_t>(bytes[i + isSwapped]), high = static_cast<uint8_t>(bytes[i + !isSwapped]);
        text.push_back(static_cast<char16_t>(high << 8 | low));
    }
    return text;
}

/// Whether the unit is no half of a pair. Those stand for bytes, as WString has it.
bool IsAlone(const WString& text, size_t i) {
    if (IsHighSurrogate(text[i])) return i + 1 == text.size() || !IsLowSurrogate(text[i + 1]);
    return IsLowSurrogate(text[i]) && (i == 0 || !IsHighSurrogate(text[i - 1]));
}

} // namespace

std::string_view DecodeText(std::span<const uint8_t> bytes, std::string& storage) {
    const std::string_view file(reinterpret_cast<const char*>(bytes.data()), bytes.size());
    if (file.starts_with(UTF8_MARK)) return file.substr(UTF8_MARK.size());

    // Without a mark, the zero beside the first letter tells.
    const bool isMarked = file.starts_with(UTF16_MARK) || file.starts_with(SWAPPED_UTF16_MARK);
    const bool isBare = file.size() >= 2 && (file[0] == 0) != (file[1] == 0);
    if (!isMarked && !isBare) return file;
    const bool isSwapped = isMarked ? file.starts_with(SWAPPED_UTF16_MARK) : file[0] == 0;
    return storage = DecodeUtf16(file.substr(isMarked ? UTF16_MARK.size() : 0), isSwapped).ToUtf8();
}

bool IsUnicode(const WString& text) {
    for (size_t i = 0; i < text.size(); ++i)
        if (IsAlone(text, i)) return false;
    return true;
}

std::string ToValidUtf8(WString text) {
    constexpr char16_t ESCAPE = 0xDC00;
    const WString source = text;
    for (size_t i = 0; i < text.size(); ++i)
        if (IsLowSurrogate(source[i]) && IsAlone(source, i)) text[i] -= ESCAPE;
    return text.ToUtf8();
}

} // namespace BrelkEngine::Core
