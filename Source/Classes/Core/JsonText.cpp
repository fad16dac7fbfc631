#include "Classes/Core/JsonText.h"

#include "Classes/Core/JsonNesting.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <iterator>
#include <nlohmann/json.hpp>
#include <optional>
#include <utility>

namespace BrelkEngine::Core {
namespace {

/// Reads what files commonly hold, several times as fast as the library. It gives up on anything else, faults included,
/// which the library then judges.
class PlainReader {
public:
    explicit PlainReader(std::string_view text) : at(text.data()), end(at + text.size()) {}

    std::optional<Json> Read() {
        Json value;
        if (!ReadValue(value)) return std::nullopt;
        SkipSpace();
        return at == end ? std::optional(std::move(value)) : std::nullopt;
    }

private:
    static bool IsDigit(char c) { return c >= '0' && c <= '9'; }

    char Peek() const { return at < end ? *at : '\0'; }

    void SkipSpace() {
        while (at < end && (*at == ' ' || *at == '\t' || *at == '\n' || *at == '\r')) ++at;
    }

    bool Take(std::string_view token) {
        if (!std::string_view(at, end).starts_with(token)) return false;
        at += token.size();
        return true;
    }

    /// Also takes the space around it.
    bool TakeMark(char mark) {
        SkipSpace();
        if (Peek() != mark) return false;
        ++at;
        SkipSpace();
        return true;
    }

    /// `value` must be null.
    bool ReadValue(Json& value) {
        SkipSpace();
        switch (Peek()) {
        case '{': return Enter([&] { return ReadObject(value); });
        case '[': return Enter([&] { return ReadArray(value); });
        case '"': {
            std::string text;
            if (!ReadString(text)) return false;
            value = std::move(text);
            return true;
        }
        case 't': value = true; return Take("true");
        case 'f': value = false; return Take("false");
        case 'n': return Take("null");
        default: return ReadNumber(value);
        }
    }

    template <class Read>
    bool Enter(Read read) {
        ++at;
        if (++depth > MAX_JSON_NESTING || !read()) return false;
        --depth;
        return true;
    }

    bool ReadObject(Json& value) {
        value = Json::object();
        auto& members = value.get_ref<Json::object_t&>();
        if (TakeMark('}')) return true;
        do {
            std::string key;
            if (Peek() != '"' || !ReadString(key) || !TakeMark(':')) return false;
            Json& member = members.emplace_hint(members.end(), std::move(key), nullptr)->second;
            member = nullptr; // the last one of a name counts
            if (!ReadValue(member)) return false;
        } while (TakeMark(','));
        return TakeMark('}');
    }

    bool ReadArray(Json& value) {
        value = Json::array();
        if (TakeMark(']')) return true;
        const size_t first = elements.size();
        do {
            Json element;
            if (!ReadValue(element)) return false;
            elements.push_back(std::move(element));
        } while (TakeMark(','));
        const auto start = elements.begin() + static_cast<std::ptrdiff_t>(first);
        value.get_ref<Json::array_t&>().assign(std::move_iterator(start), std::move_iterator(elements.end()));
        elements.erase(start, elements.end());
        return TakeMark(']');
    }

    bool ReadString(std::string& text) {
        const char* const start = at++;
        while (at < end && *at >= ' ' && *at != '"' && *at != '\\')
            ++at; // `char` is signed: letters beyond ASCII end it
        if (Peek() == '"') {
            text.assign(start + 1, at++);
            return true;
        }
        for (; at < end && *at != '"'; ++at)
            if (*at == '\\' && ++at == end) return false;
        if (at == end) return false;
        const Json value = Json::parse(start, ++at, nullptr, false);
        if (value.is_string()) text = value.get_ref<const std::string&>();
        return value.is_string();
    }

    bool SkipDigits() {
        const char* const start = at;
        while (IsDigit(Peek())) ++at;
        return at > start;
    }

    bool ReadNumber(Json& value) {
        const char* const start = at;
        const bool isNegative = Take("-");
        if (!Take("0") && !SkipDigits()) return false;
        const char* const whole = at;
        if (Take(".") && !SkipDigits()) return false;
        if (Take("e") || Take("E")) {
            if (!Take("-")) Take("+");
            if (!SkipDigits()) return false;
        }
        if (at == whole) return isNegative ? Convert<int64_t>(start, value) : Convert<uint64_t>(start, value);
        return Convert<double>(start, value);
    }

    template <class Number>
    bool Convert(const char* start, Json& value) {
        Number number;
        if (std::from_chars(start, at, number).ec != std::errc()) return false;
        value = number;
        return true;
    }

    const char* at;
    const char* end;
    int depth = 0;
    Json::array_t elements; ///< Of the arrays that are still open.
};

/// Gives the same text as the library, several times as fast. What is rare is left to that.
class Writer {
public:
    explicit Writer(std::string& text) : text(text) {}

    void Write(const Json& value, int depth) {
        switch (value.type()) {
        case Json::value_t::object:
            return WriteList('{', value.get_ref<const Json::object_t&>(), '}', depth, [&](const auto& member) {
                WriteString(member.first);
                text += ": ";
                Write(member.second, depth + 1);
            });
        case Json::value_t::array:
            return WriteList('[', value.get_ref<const Json::array_t&>(), ']', depth,
                             [&](const Json& element) { Write(element, depth + 1); });
        case Json::value_t::string: return WriteString(value.get_ref<const std::string&>());
        case Json::value_t::boolean: text += value.get<bool>() ? "true" : "false"; return;
        case Json::value_t::number_integer: return WriteInteger(value.get<int64_t>());
        case Json::value_t::number_unsigned: return WriteInteger(value.get<uint64_t>());
        case Json::value_t::number_float: return WriteFloat(value);
        default: text += value.dump();
        }
    }

private:
    template <class List, class WriteItem>
    void WriteList(char open, const List& list, char close, int depth, WriteItem writeItem) {
        text += open;
        for (bool isFirst = true; const auto& item : list) {
            text += std::exchange(isFirst, false) ? "\n" : ",\n";
            text.append(depth + 1, '\t');
            writeItem(item);
        }
        if (!list.empty()) text.append(1, '\n').append(depth, '\t');
        text += close;
    }

    void WriteString(const std::string& string) {
        const auto isPlain = [](char c) { return c >= ' ' && c != '"' && c != '\\'; }; // `char` is signed
        if (std::ranges::all_of(string, isPlain))
            text.append(1, '"').append(string).append(1, '"');
        else
            text += Json(string).dump();
    }

    template <class Number>
    void WriteInteger(Number number) {
        char digits[24];
        text.append(digits, std::to_chars(digits, std::end(digits), number).ptr);
    }

    void WriteFloat(const Json& value) {
        constexpr double MANY = 1e9;
        const double number = value.get<double>();
        if (std::abs(number) < MANY && number == std::trunc(number) && !(number == 0 && std::signbit(number))) {
            WriteInteger(static_cast<int64_t>(number));
            text += ".0";
        } else {
            text += value.dump();
        }
    }

    std::string& text;
};

} // namespace

Json ReadJson(std::string_view text) {
    if (auto value = PlainReader(text).Read()) return std::move(*value);
    if (IsNestedTooDeeply(text)) return nullptr;
    Json value = Json::parse(text, nullptr, false);
    if (value.is_discarded()) return nullptr;
    return value;
}

std::string WriteJson(const Json& value) {
    std::string text;
    Writer(text).Write(value, 0);
    return text;
}

} // namespace BrelkEngine::Core
