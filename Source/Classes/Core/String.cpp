#include "Classes/Core/String.h"

#include "Classes/Core/Surrogates.h"

#include <algorithm>
#include <charconv>
#include <climits>
#include <clocale>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <ctime>
#include <cwctype>
#include <ostream>

namespace BrelkEngine {

namespace {

constexpr char32_t HIGH_SURROGATE = 0xD800;
constexpr char32_t LOW_SURROGATE = 0xDC00;
constexpr char32_t SUPPLEMENTARY = 0x10000;
constexpr char32_t LAST_CODE_POINT = 0x10FFFF;

// A byte that is not part of valid UTF-8 travels as the lone low surrogate U+DC80 to U+DCFF, so that file names in
// other encodings survive the round trip. So does a backslash in a file name, as U+DC5C: see FromDiskPath().
bool IsEscapedByte(char32_t unit) {
    return (unit >= LOW_SURROGATE + 0x80 && unit <= LOW_SURROGATE + 0xFF) || unit == LOW_SURROGATE + '\\';
}

/// Decodes the multi-byte sequence at the front of `text` and returns its length, or 0 when it is not valid.
size_t DecodeSequence(std::string_view text, char32_t& code) {
    constexpr char32_t SMALLEST[] = {0, 0, 0x80, 0x800, SUPPLEMENTARY};
    const auto lead = static_cast<unsigned char>(text[0]);
    const size_t length = lead >= 0xF8 ? 0 : lead >= 0xF0 ? 4 : lead >= 0xE0 ? 3 : lead >= 0xC0 ? 2 : 0;
    if (length == 0 || length > text.size()) return 0;
    code = lead & (0xFF >> (length + 1));
    for (size_t i = 1; i < length; ++i) {
        if ((text[i] & 0xC0) != 0x80) return 0;
        code = code << 6 | (text[i] & 0x3F);
    }
    const bool valid =
        code >= SMALLEST[length] && code <= LAST_CODE_POINT && !IsHighSurrogate(code) && !IsLowSurrogate(code);
    return valid ? length : 0;
}

void AppendUtf8(std::string& out, char32_t code) {
    const int trailing = code < 0x80 ? 0 : code < 0x800 ? 1 : code < SUPPLEMENTARY ? 2 : 3;
    constexpr unsigned char LEAD[] = {0, 0xC0, 0xE0, 0xF0};
    out += static_cast<char>(LEAD[trailing] | code >> (6 * trailing));
    for (int i = trailing - 1; i >= 0; --i) out += static_cast<char>(0x80 | (code >> (6 * i) & 0x3F));
}

/// Letter case and number syntax must not follow the user's locale.
locale_t FixedLocale() {
    static const locale_t locale = [] {
        const locale_t unicode = newlocale(LC_ALL_MASK, "C.UTF-8", nullptr);
        return unicode ? unicode : newlocale(LC_ALL_MASK, "C", nullptr);
    }();
    return locale;
}

bool IsSpace(char c) {
    return c == ' ' || (c >= '\t' && c <= '\r');
}
bool IsSpace(char16_t c) {
    return c < 0x80 ? IsSpace(static_cast<char>(c)) : iswspace_l(c, FixedLocale());
}
char ToLower(char c) {
    return c >= 'A' && c <= 'Z' ? c - 'A' + 'a' : c;
}
char ToUpper(char c) {
    return c >= 'a' && c <= 'z' ? c - 'a' + 'A' : c;
}
char16_t ToLower(char16_t c) {
    return c < 0x80 ? ToLower(static_cast<char>(c)) : towlower_l(c, FixedLocale());
}
char16_t ToUpper(char16_t c) {
    return c < 0x80 ? ToUpper(static_cast<char>(c)) : towupper_l(c, FixedLocale());
}

const std::string& Narrow(const std::string& text) {
    return text;
}
std::string Narrow(const std::u16string& text) {
    return WString(text).ToUtf8();
}

size_t ClampCount(int count, size_t size) {
    return std::min(static_cast<size_t>(std::max(count, 0)), size);
}

} // namespace

template <class Text, class Char>
Text BasicString<Text, Char>::Left(int count) const {
    return this->substr(0, ClampCount(count, this->size()));
}

template <class Text, class Char>
Text BasicString<Text, Char>::Right(int count) const {
    return this->substr(this->size() - ClampCount(count, this->size()));
}

template <class Text, class Char>
Text BasicString<Text, Char>::Mid(int start, int count) const {
    return this->substr(ClampCount(start, this->size()), count < 0 ? Base::npos : count);
}

template <class Text, class Char>
int BasicString<Text, Char>::Find(const Text& text, int start) const {
    const size_t position = this->find(text, std::max(start, 0));
    return position == Base::npos ? -1 : static_cast<int>(position);
}

template <class Text, class Char>
Text BasicString<Text, Char>::Replace(const Text& find, const Text& replacement) const {
    if (find.empty()) return Base(*this);
    Base result;
    size_t start = 0;
    for (size_t found; (found = this->find(find, start)) != Base::npos; start = found + find.size())
        result.append(*this, start, found - start).append(replacement);
    return std::move(result.append(*this, start));
}

template <class Text, class Char>
Text BasicString<Text, Char>::Trim() const {
    size_t first = 0, end = this->size();
    while (first < end && IsSpace((*this)[first])) ++first;
    while (end > first && IsSpace((*this)[end - 1])) --end;
    return this->substr(first, end - first);
}

template <class Text, class Char>
Text BasicString<Text, Char>::Lower() const {
    Base result = *this;
    for (Char& c : result) c = ToLower(c);
    return result;
}

template <class Text, class Char>
Text BasicString<Text, Char>::Upper() const {
    Base result = *this;
    for (Char& c : result) c = ToUpper(c);
    return result;
}

template <class Text, class Char>
std::vector<Text> BasicString<Text, Char>::Split(const Text& separator) const {
    const Char blanks[] = {' ', '\t', 0};
    std::vector<Text> parts;
    for (size_t start = 0; start < this->size();) {
        const size_t end = separator.empty() ? this->find_first_of(blanks, start) : this->find(separator, start);
        parts.emplace_back(this->substr(start, end - start));
        if (end == Base::npos) break;
        start = separator.empty() ? this->find_first_not_of(blanks, end) : end + separator.size();
    }
    return parts;
}

template <class Text, class Char>
bool BasicString<Text, Char>::Match(const Text& pattern) const {
    size_t at = 0, patternAt = 0, lastStar = Base::npos, afterStar = 0;
    while (at < this->size()) {
        if (patternAt < pattern.size() && pattern[patternAt] == '*') {
            lastStar = patternAt++;
            afterStar = at;
        } else if (patternAt < pattern.size() && pattern[patternAt] == (*this)[at]) {
            ++patternAt;
            ++at;
        } else if (lastStar != Base::npos) {
            patternAt = lastStar + 1;
            at = ++afterStar;
        } else {
            return false;
        }
    }
    return pattern.find_first_not_of('*', patternAt) == Base::npos;
}

template <class Text, class Char>
int BasicString<Text, Char>::ToInt() const {
    return static_cast<int>(std::clamp<long long>(std::strtoll(Narrow(*this).c_str(), nullptr, 10), INT_MIN, INT_MAX));
}

template <class Text, class Char>
double BasicString<Text, Char>::ToFloat() const {
    return strtod_l(Narrow(*this).c_str(), nullptr, FixedLocale());
}

template <class Text, class Char>
uint64_t BasicString<Text, Char>::HexToInt() const {
    uint64_t value = 0;
    for (Char c : Lower())
        value = value << 4 | (c >= '0' && c <= '9' ? c - '0' : c >= 'a' && c <= 'f' ? c - 'a' + 10 : 0);
    return value;
}

template class BasicString<String, char>;
template class BasicString<WString, char16_t>;

String::String(const WString& text) : String(text.ToUtf8()) {}

std::string String::FormatFraction(double number) {
    char text[32];
    return {text, std::to_chars(text, std::end(text), number, std::chars_format::general, 6).ptr};
}

WString::WString(std::string_view text) {
    reserve(text.size());
    while (!text.empty()) {
        const auto byte = static_cast<unsigned char>(text[0]);
        char32_t code = byte;
        size_t length = byte < 0x80 ? 1 : DecodeSequence(text, code);
        if (length == 0) {
            code = LOW_SURROGATE + byte;
            length = 1;
        }
        if (code >= SUPPLEMENTARY) {
            push_back(HIGH_SURROGATE + ((code - SUPPLEMENTARY) >> 10));
            code = LOW_SURROGATE + (code & 0x3FF);
        }
        push_back(code);
        text.remove_prefix(length);
    }
}

String WString::ToUtf8() const {
    constexpr char32_t REPLACEMENT_CHARACTER = 0xFFFD;
    std::string out;
    out.reserve(size());
    for (size_t i = 0; i < size(); ++i) {
        const char32_t unit = (*this)[i];
        if (IsHighSurrogate(unit) && i + 1 < size() && IsLowSurrogate((*this)[i + 1]))
            AppendUtf8(out, SUPPLEMENTARY + ((unit - HIGH_SURROGATE) << 10) + ((*this)[++i] - LOW_SURROGATE));
        else if (IsEscapedByte(unit))
            out += static_cast<char>(unit - LOW_SURROGATE);
        else
            AppendUtf8(out, IsHighSurrogate(unit) || IsLowSurrogate(unit) ? REPLACEMENT_CHARACTER : unit);
    }
    return out;
}

std::ostream& operator<<(std::ostream& out, const WString& text) {
    return out << std::string_view(text.ToUtf8());
}

String Chr(int code) {
    return String(1, static_cast<char>(code));
}
WString ChrW(int code) {
    return WString(1, static_cast<char16_t>(code));
}
int Asc(const String& text) {
    return text.empty() ? 0 : static_cast<unsigned char>(text[0]);
}
int AscW(const WString& text) {
    return text.empty() ? 0 : text[0];
}

WString Xor(const WString& text, const WString& key) {
    WString result = text;
    for (size_t i = 0; !key.empty() && i < result.size(); ++i) result[i] ^= key[i % key.size()];
    return result;
}

String Hex(uint64_t value) {
    char text[16];
    return String(text, std::to_chars(text, std::end(text), value, 16).ptr - text);
}

String FormatBytes(uint64_t bytes) {
    constexpr double KILOBYTE = 1024, MEGABYTE = KILOBYTE * KILOBYTE;
    const auto [size, unit] = bytes >= MEGABYTE   ? std::pair(MEGABYTE, " megabyte")
                              : bytes >= KILOBYTE ? std::pair(KILOBYTE, " kilobyte")
                                                  : std::pair(1.0, " byte");
    const auto count = std::llround(bytes / size);
    return String(count) + unit + (count == 1 ? "" : "s");
}

String FormatNumber(int64_t value) {
    String text(value);
    for (int at = text.GetSize() - 3; at > (value < 0 ? 1 : 0); at -= 3) text.insert(at, 1, ',');
    return text;
}

String FormatTime(uint64_t milliseconds) {
    if (milliseconds < 1000) return String(milliseconds) + " milliseconds";
    const uint64_t tenths = (milliseconds + 50) / 100;
    return String(tenths / 10) + "." + String(tenths % 10) + " seconds";
}

String FormatDate(int64_t seconds, bool abbreviated) {
    const std::time_t time = seconds;
    std::tm local{};
    if (!localtime_r(&time, &local)) return {};
    char text[64];
    strftime_l(text, sizeof text, abbreviated ? "%b %-d, %Y, %-I:%M %p" : "%B %-d, %Y, %-I:%M ", &local, FixedLocale());
    return String(text) + (abbreviated ? "" : local.tm_hour < 12 ? "A.M." : "P.M.");
}

} // namespace BrelkEngine
