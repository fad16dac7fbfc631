#pragma once

#include <nlohmann/json_fwd.hpp>
#include <string_view>

namespace BrelkEngine::Core {

/// Copying and saving a document recurse, so one nested deeply enough would overflow the stack.
constexpr int MAX_JSON_NESTING = 1024;

/// Ask before parsing.
bool IsNestedTooDeeply(std::string_view json);

/// Ask before writing.
bool IsNestedTooDeeply(const nlohmann::json& value);

} // namespace BrelkEngine::Core
