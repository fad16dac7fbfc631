#include "Classes/Core/Settings.h"

#include <algorithm>
#include <cctype>
#include <cmath>
#include <nlohmann/json.hpp>

namespace BrelkEngine::Core {
namespace {

template <class T>
Json ToJson(const T& value) {
    return value;
}

template <int N>
Json ToJson(const Vector<float, N>& value) {
    Json list = Json::array();
    for (int i = 0; i < N; ++i) list.push_back(value[i]);
    return list;
}

Json ToJson(const WString& value) {
    return WStringToJson(value);
}

std::optional<SettingValue> FromJson(const Json& json, bool) {
    return json.is_boolean() ? std::optional<SettingValue>(json.get<bool>()) : std::nullopt;
}

std::optional<SettingValue> FromJson(const Json& json, int standard) {
    return json.is_number() ? std::optional<SettingValue>(ValueOr(json, standard)) : std::nullopt;
}

std::optional<SettingValue> FromJson(const Json& json, float) {
    const float number = ValueOr(json, NAN);
    return std::isnan(number) ? std::nullopt : std::optional<SettingValue>(number);
}

template <int N>
std::optional<SettingValue> FromJson(const Json& json, Vector<float, N> value) {
    const auto numbers = JsonToFloats(json);
    if (numbers.size() != N) return std::nullopt;
    for (int i = 0; i < N; ++i) value[i] = numbers[i];
    return value;
}

std::optional<SettingValue> FromJson(const Json& json, const WString&) {
    return json.is_string() || json.is_array() ? std::optional<SettingValue>(JsonToWString(json)) : std::nullopt;
}

} // namespace

void WriteSetting(Json& record, const std::string& key, const SettingValue& value) {
    record[key] = std::visit([](const auto& held) { return ToJson(held); }, value);
}

std::optional<SettingValue> ReadSetting(const Json& record, const std::string& key, const SettingValue& like) {
    const Json& json = Member(record, key);
    return std::visit([&](const auto& held) { return FromJson(json, held); }, like);
}

String SplitIntoWords(const std::string& key) {
    std::string words;
    for (const unsigned char c : key) {
        const unsigned char last = words.empty() ? c : words.back();
        if (std::isupper(c) || (std::isdigit(c) != 0) != (std::isdigit(last) != 0)) words += ' ';
        words += static_cast<char>(std::tolower(c));
    }
    return words;
}

} // namespace BrelkEngine::Core
