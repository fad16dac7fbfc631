#include "Classes/Core/Json.h"

#include <algorithm>
#include <nlohmann/json.hpp>

namespace BrelkEngine {

Json WStringToJson(const WString& text) {
    if (std::ranges::all_of(text, [](char16_t c) { return c < 128; })) return std::string(text.ToUtf8());
    return std::vector<int>(text.begin(), text.end());
}

WString JsonToWString(const Json& value) {
    if (value.is_string()) return value.get_ref<const std::string&>();
    WString text;
    if (!value.is_array()) return text;
    for (const Json& unit : value)
        if (unit.is_number_integer()) text += static_cast<char16_t>(unit.get<int64_t>());
    return text;
}

} // namespace BrelkEngine
