#pragma once

#include "Classes/Core/String.h"

#include <nlohmann/json_fwd.hpp>

namespace BrelkEngine {

/// Only declared here. Sources that read or build values include <nlohmann/json.hpp>.
using Json = nlohmann::json;

/// A string when every character is below 128, otherwise an array of UTF-16 units.
Json WStringToJson(const WString& text);

/// Reads either form. Any other value gives an empty text.
WString JsonToWString(const Json& value);

} // namespace BrelkEngine
