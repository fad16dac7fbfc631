#include "Classes/Core/Json.h"

#include "Classes/Core/GameEngine.h"
#include "Classes/Core/JsonText.h"

#include <algorithm>
#include <climits>
#include <cmath>
#include <limits>
#include <nlohmann/json.hpp>

namespace BrelkEngine {
namespace {

/// A larger number would read as infinity.
bool IsFloat(const Json& value) {
    return value.is_number() && std::abs(value.get<double>()) <= std::numeric_limits<float>::max();
}

} // namespace

Json WStringToJson(const WString& text) {
    if (std::ranges::all_of(text, [](char16_t c) { return c < 128; })) return std::string(text.ToUtf8());
    return std::vector<int>(text.begin(), text.end());
}

WString JsonToWString(const Json& value) {
    if (value.is_string()) return value.get_ref<const std::string&>();
    WString text;
    if (!value.is_array()) return text;
    for (const Json& unit : value) {
        if (!unit.is_number_integer()) return {};
        text += static_cast<char16_t>(unit.get<int64_t>());
    }
    return text;
}

Json ParseJson(const String& text) {
    const String trimmed = text.Trim();
    if (!trimmed.StartsWith("{") || !trimmed.EndsWith("}")) return {};
    return Core::ReadJson(trimmed.c_str());
}

const Json& Member(const Json& object, std::string_view key) {
    const auto member = object.find(key);
    return member != object.end() ? *member : Core::Global<const Json>();
}

bool ValueOr(const Json& value, bool fallback) {
    return value.is_boolean() ? value.get<bool>() : fallback;
}

int ValueOr(const Json& value, int fallback) {
    return value.is_number() ? static_cast<int>(std::clamp<double>(value.get<double>(), INT_MIN, INT_MAX)) : fallback;
}

float ValueOr(const Json& value, float fallback) {
    return IsFloat(value) ? value.get<float>() : fallback;
}

std::vector<float> JsonToFloats(const Json& value) {
    if (!value.is_array() || !std::all_of(value.begin(), value.end(), IsFloat)) return {};
    return value.get<std::vector<float>>();
}

} // namespace BrelkEngine
