#pragma once

#include "Classes/Core/Json.h"

#include <string>
#include <string_view>

namespace BrelkEngine::Core {

/// The value of a whole UTF-8 text; null when that is broken or nested too deeply.
Json ReadJson(std::string_view text);

/// The text of a file, indented with tabs. Throws Json::exception when a string is not UTF-8.
std::string WriteJson(const Json& value);

} // namespace BrelkEngine::Core
