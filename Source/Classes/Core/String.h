#pragma once

#include <concepts>
#include <cstdint>
#include <functional>
#include <iosfwd>
#include <string>
#include <string_view>
#include <type_traits>
#include <vector>

namespace BrelkEngine {

class String;
class WString;

/// Numbers that a string can be made from. Characters and bool are not numbers here.
template <class T>
concept PrintableNumber = std::is_arithmetic_v<T> && !std::same_as<T, bool> && !std::same_as<T, char> &&
                          !std::same_as<T, char16_t> && !std::same_as<T, wchar_t>;

/// The operations that String and WString share. Positions and counts are in code units and are clamped to the text.
template <class Text, class Char>
class BasicString : public std::basic_string<Char> {
public:
    using Base = std::basic_string<Char>;

    BasicString() = default;
    explicit BasicString(Base text) : Base(std::move(text)) {}

    int GetSize() const { return static_cast<int>(this->size()); }
    Text Left(int count) const;
    Text Right(int count) const;

    /// A negative count takes the rest of the text.
    Text Mid(int start, int count = -1) const;

    /// Position of the first occurrence at or after `start`, or -1.
    int Find(const Text& text, int start = 0) const;
    bool Contains(const Text& text) const { return Find(text) >= 0; }
    bool StartsWith(const Text& text) const { return this->starts_with(text); }
    bool EndsWith(const Text& text) const { return this->ends_with(text); }

    /// Replaces every occurrence, left to right, without rescanning what was inserted.
    Text Replace(const Text& find, const Text& replacement) const;
    Text Trim() const;

    /// String maps ASCII letters only; WString maps every letter of the basic plane.
    Text Lower() const;
    Text Upper() const;

    /// Keeps empty parts, except after a trailing separator. An empty separator splits at runs of spaces and tabs.
    std::vector<Text> Split(const Text& separator) const;

    /// True when the whole text fits a pattern in which "*" stands for any run of characters.
    bool Match(const Text& pattern) const;

    /// The leading number, or 0. Independent of the locale; integers saturate.
    int ToInt() const;
    double ToFloat() const;

    /// Every character takes a hexadecimal place; those that are not digits count as 0.
    uint64_t HexToInt() const;
};

/// UTF-8 text. Converting to WString and back loses nothing, even for bytes that are not valid UTF-8.
class String : public BasicString<String, char> {
public:
    String() = default;
    String(const char* text) : BasicString(text ? text : "") {}
    String(const char* text, size_t length) : BasicString(Base(text, length)) {}
    String(size_t count, char character) : BasicString(Base(count, character)) {}
    String(std::string text) : BasicString(std::move(text)) {}
    explicit String(std::string_view text) : BasicString(Base(text)) {}
    String(const WString& text);

    /// Decimal text; fractions get six significant digits.
    template <PrintableNumber Number>
    explicit String(Number number) : BasicString(Format(number)) {}

    using Base::operator+=;
    String& operator+=(const WString& text) { return static_cast<String&>(append(String(text))); }

private:
    static std::string FormatFraction(double number);

    template <class Number>
    static std::string Format(Number number) {
        if constexpr (std::is_floating_point_v<Number>)
            return FormatFraction(static_cast<double>(number));
        else
            return std::to_string(number);
    }
};

/// UTF-16 text, used for paths and for everything that the GUI shows. 8-bit text is read as UTF-8.
class WString : public BasicString<WString, char16_t> {
public:
    WString() = default;
    WString(const char16_t* text) : BasicString(text ? text : u"") {}
    WString(const char16_t* text, size_t length) : BasicString(Base(text, length)) {}
    WString(size_t count, char16_t character) : BasicString(Base(count, character)) {}
    WString(std::u16string text) : BasicString(std::move(text)) {}
    explicit WString(std::u16string_view text) : BasicString(Base(text)) {}
    WString(const char* text) : WString(std::string_view(text ? text : "")) {}
    WString(const std::string& text) : WString(std::string_view(text)) {}
    explicit WString(std::string_view text);

    /// Decimal text; fractions get six significant digits.
    template <PrintableNumber Number>
    explicit WString(Number number) : WString(String(number)) {}

    String ToUtf8() const;
    String ToString() const { return ToUtf8(); }

    WString& operator+=(const WString& text) { return static_cast<WString&>(append(text)); }
    WString& operator+=(char16_t character) { return static_cast<WString&>(append(1, character)); }

    /// Compares with UTF-8 text. A template, so that it never competes with the comparisons of the base class.
    template <std::same_as<WString> Wide, std::convertible_to<std::string_view> Narrow>
    friend bool operator==(const Wide& a, const Narrow& b) {
        return a.compare(WString(std::string_view(b))) == 0;
    }

    friend std::ostream& operator<<(std::ostream& out, const WString& text);
};

template <class T>
concept NarrowText = std::convertible_to<T, std::string_view> || std::same_as<std::remove_cvref_t<T>, char>;
template <class T>
concept WideText = std::convertible_to<T, std::u16string_view> || std::same_as<std::remove_cvref_t<T>, char16_t>;
template <class T>
concept EngineText = std::same_as<std::remove_cvref_t<T>, String> || std::same_as<std::remove_cvref_t<T>, WString>;

template <class A, class B>
concept JoinableTexts =
    (EngineText<A> || EngineText<B>) && (NarrowText<A> || WideText<A>) && (NarrowText<B> || WideText<B>);

/// Joins a String or WString with any text or character. The result is wide when either side is.
template <class A, class B>
    requires JoinableTexts<A, B>
auto operator+(A&& a, B&& b) {
    std::conditional_t<WideText<A> || WideText<B>, WString, String> result;
    if constexpr (std::is_integral_v<std::remove_cvref_t<A>>)
        result += a;
    else
        result = decltype(result)(std::forward<A>(a));
    if constexpr (std::is_integral_v<std::remove_cvref_t<B>> || std::same_as<std::remove_cvref_t<B>, decltype(result)>)
        result += b;
    else
        result += decltype(result)(b);
    return result;
}

extern template class BasicString<String, char>;
extern template class BasicString<WString, char16_t>;

/// The text of one code unit, from the low bits of `code`.
String Chr(int code);
WString ChrW(int code);

/// The first code unit, or 0 for an empty text.
int Asc(const String& text);
int AscW(const WString& text);

/// Applying the same key twice gives the text back. An empty key changes nothing.
WString Xor(const WString& text, const WString& key);

/// Lower-case hexadecimal, without prefix or leading zeros.
String Hex(uint64_t value);

/// "1 byte", "12 kilobytes", "3 megabytes".
String FormatBytes(uint64_t bytes);

/// "1,234,567".
String FormatNumber(int64_t value);

/// "250 milliseconds", "1.5 seconds".
String FormatTime(uint64_t milliseconds);

/// Local time as "March 5, 2024, 3:07 P.M.", or abbreviated "Mar 5, 2024, 3:07 PM".
String FormatDate(int64_t seconds, bool abbreviated = false);

} // namespace BrelkEngine

template <>
struct std::hash<BrelkEngine::String> : std::hash<std::string> {};
template <>
struct std::hash<BrelkEngine::WString> : std::hash<std::u16string> {};
