#include "Classes/Core/JsonNesting.h"

namespace BrelkEngine::Core {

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

} // namespace BrelkEngine::Core
