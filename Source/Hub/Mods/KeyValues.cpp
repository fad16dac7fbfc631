#include "Hub/Mods/KeyValues.h"

namespace BrelkEngine::Hub {

namespace {

constexpr int MAX_DEPTH = 64;
constexpr std::string_view SPACES = " \t\r\n", WORD_ENDS = " \t\r\n{}\"", BYTE_ORDER_MARK = "\xEF\xBB\xBF";

class Parser {
public:
    explicit Parser(std::string_view text) : rest(text) { Take(BYTE_ORDER_MARK); }

    std::optional<KeyValues> ReadRoot() { return ReadText() && Take("{") ? ReadObject(0) : std::nullopt; }

private:
    std::string_view TakeUntil(size_t end) {
        const std::string_view taken = rest.substr(0, end);
        rest.remove_prefix(taken.size());
        return taken;
    }

    /// Passes over white space, comments and conditions such as [$LINUX].
    void Skip() {
        while (TakeUntil(rest.find_first_not_of(SPACES)), rest.starts_with("//") || rest.starts_with('['))
            TakeUntil(rest.find_first_of(rest.starts_with('[') ? WORD_ENDS : "\n"));
    }

    bool Take(std::string_view token) {
        Skip();
        if (!rest.starts_with(token)) return false;
        rest.remove_prefix(token.size());
        return true;
    }

    std::optional<String> ReadText() {
        if (!Take("\"")) {
            const std::string_view word = TakeUntil(rest.find_first_of(WORD_ENDS));
            return word.empty() ? std::nullopt : std::optional(String(word));
        }
        for (String text; !rest.empty();) {
            const bool escaped = rest.starts_with("\\\\") || rest.starts_with("\\\"");
            const char character = TakeUntil(escaped ? 2 : 1).back();
            if (character == '"' && !escaped) return text;
            text += character;
        }
        return std::nullopt;
    }

    /// Starts after the opening brace.
    std::optional<KeyValues> ReadObject(int depth) {
        KeyValues object;
        while (!Take("}")) {
            const auto key = ReadText();
            if (!key || depth > MAX_DEPTH) return std::nullopt;
            if (Take("{")) {
                auto child = ReadObject(depth + 1);
                if (!child) return std::nullopt;
                object.children.push_back(std::move(*child));
            } else {
                const auto value = ReadText();
                if (!value) return std::nullopt;
                object.attributes.emplace(*key, *value);
            }
        }
        return object;
    }

    std::string_view rest;
};

} // namespace

String KeyValues::Get(const std::string& key) const {
    const auto found = attributes.find(key);
    return found == attributes.end() ? String() : found->second;
}

std::optional<KeyValues> ParseKeyValues(std::string_view text) {
    return Parser(text).ReadRoot();
}

} // namespace BrelkEngine::Hub
