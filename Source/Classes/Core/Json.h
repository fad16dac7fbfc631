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

/// The object in a text such as a web reply. Null for anything else, arrays included.
Json ParseJson(const String& text);

// Reading files that anybody may have written. None of these throws.

/// The member of an object; null when there is no such member or `object` is something else.
const Json& Member(const Json& object, std::string_view key);

/// The value when it has the JSON type that suits the fallback, else the fallback. Integers truncate and saturate.
bool ValueOr(const Json& value, bool fallback);
int ValueOr(const Json& value, int fallback);
float ValueOr(const Json& value, float fallback);

/// The elements of an array of numbers; empty for anything else.
std::vector<float> JsonToFloats(const Json& value);

} // namespace BrelkEngine
