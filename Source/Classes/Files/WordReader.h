#pragma once

#include "Classes/Core/Encoding.h"
#include "Classes/Files/Buffer.h"
#include "Classes/Math/Vector.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace BrelkEngine {

/// Reads a text format whose lines are a keyword and its arguments, with blanks between them. It copies no words, and
/// the file must outlive it.
class WordReader {
public:
    /// A "#" always opens a comment at the start of a line; with `trailingComments`, anywhere but after the keywords in
    /// `naming`, which are in lower case. Only the caller can tell a comment there from a name such as "Material #1".
    WordReader(const Buffer& file, bool trailingComments, std::span<const std::string_view> naming = {})
        : text(Core::DecodeText(file.Bytes(), converted)), next(text.data()), end(next + text.size()),
          trailingComments(trailingComments), naming(naming) {}
    WordReader(const WordReader&) = delete;

    /// Moves to the next line that has words. False at the end.
    bool Next() {
        words.clear();
        const char* at = next;
        while (at != end) {
            if (IsLineEnd(*at) && !words.empty()) break;
            if (IsSpace(*at)) {
                ++at;
            } else if (*at == '#' && (words.empty() || (trailingComments && !IsNaming()))) {
                at = std::find_if(at, end, IsLineEnd);
            } else {
                const char* start = at;
                while (at != end && !IsSpace(*at) && (*at != '#' || !trailingComments || IsNaming())) ++at;
                words.emplace_back(start, at);
            }
        }
        next = at;
        return !words.empty();
    }

    /// Whether the keyword is this one, which is in lower case, whatever its own case.
    bool StartsWith(std::string_view keyword) const {
        constexpr char CASE_BIT = 0x20;
        return std::ranges::equal(words[0], keyword, [](char a, char b) { return (a | CASE_BIT) == b; });
    }

    /// The number that a word starts with, or 0.
    float GetFloat(size_t index) const {
        const std::string_view word = words[index];
        float value = 0;
        std::from_chars(word.data() + word.starts_with('+'), word.data() + word.size(), value);
        return std::isfinite(value) ? value : 0;
    }

    /// The first three arguments.
    Vec3 GetVec3() const { return {GetFloat(1), GetFloat(2), GetFloat(3)}; }

    /// All arguments as one name, which may hold blanks.
    std::string_view GetName() const { return {words[1].data(), words.back().data() + words.back().size()}; }

    /// Those of the present line, the keyword first.
    std::vector<std::string_view> words;

private:
    bool IsNaming() const {
        return !words.empty() && std::ranges::any_of(naming, [this](auto keyword) { return StartsWith(keyword); });
    }

    static bool IsLineEnd(char c) { return c == '\n' || c == '\r' || c == '\0'; }
    static bool IsSpace(char c) { return static_cast<unsigned char>(c) <= ' '; }

    std::string converted;
    const std::string_view text;
    const char* next;
    const char* const end;
    const bool trailingComments;
    const std::span<const std::string_view> naming;
};

} // namespace BrelkEngine
