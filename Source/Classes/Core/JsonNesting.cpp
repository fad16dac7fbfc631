#include "Classes/Core/JsonNesting.h"

#include <algorithm>
#include <nlohmann/json.hpp>

namespace BrelkEngine::Core {
namespace {

bool IsDeeperThan(int levels, const nlohmann::json& value) {
    if (!value.is_structured()) return false;
    return levels == 0 ||
           std::ranges::any_of(value, [&](const auto& inner) { return IsDeeperThan(levels - 1, inner); });
}

} // namespace

bool IsNestedTooDeeply(std::string_view json) {
    int depth = 0;
    bool inString = false;
    for (size_t i = 0; i < json.size(); ++i) {
        const char c = json[i];
        if (c == '\\') ++i;
        if (c == '"') inString = !inString;
        if (inString) continue;
        depth += (c == '[' || c == '{') - (c == ']' || c == '}');
        if (depth > MAX_JSON_NESTING) return true;
    }
    return false;
}

bool IsNestedTooDeeply(const nlohmann::json& value) {
    return IsDeeperThan(MAX_JSON_NESTING, value);
}

} // namespace BrelkEngine::Core
