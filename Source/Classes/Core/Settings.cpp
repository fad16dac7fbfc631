#include "Classes/Core/Settings.h"

#include <nlohmann/json.hpp>

#include <cctype>
#include <cmath>

namespace BrelkEngine::Core {
namespace {

template <class T>
Json ToJson(const T& value) {
    return value;
}

/// For all that is a list of numbers.
template <class List>
    requires requires(List list) { list[0] *= 2; }
Json ToJson(const List& value) {
    constexpr size_t SIZE = sizeof(List) / sizeof value[0];
    Json::array_t list;
    list.reserve(SIZE);
    for (size_t i = 0; i < SIZE; ++i) list.emplace_back(value[i]);
    return list;
}

Json ToJson(const WString& value) {
    return WStringToJson(value);
}

template <class Texts>
    requires std::same_as<typename Texts::value_type, WString>
Json ToJson(const Texts& value) {
    Json list = Json::array();
    for (const WString& text : value) list.push_back(WStringToJson(text));
    return list;
}

std::optional<SettingValue> FromJson(const Json& json, bool) {
    return json.is_boolean() ? std::optional<SettingValue>(json.get<bool>()) : std::nullopt;
}

std::optional<SettingValue> FromJson(const Json& json, int) {
    return json.is_number() ? std::optional<SettingValue>(ValueOr(json, 0)) : std::nullopt;
}

std::optional<SettingValue> FromJson(const Json& json, float) {
    const float value = ValueOr(json, NAN);
    return std::isnan(value) ? std::nullopt : std::optional<SettingValue>(value);
}

/// For all that is a list of numbers.
template <class List>
    requires requires(List list) { list[0] *= 2; }
std::optional<SettingValue> FromJson(const Json& json, List list) {
    using Number = std::remove_cvref_t<decltype(list[0])>;
    constexpr size_t SIZE = sizeof(List) / sizeof(Number);
    if (!json.is_array() || json.size() != SIZE) return std::nullopt;
    for (size_t i = 0; i < SIZE; ++i) {
        const auto element = FromJson(json[i], Number());
        if (!element) return std::nullopt;
        list[i] = std::get<Number>(*element);
    }
    return list;
}

std::optional<SettingValue> FromJson(const Json& json, const WString&) {
    return json.is_string() || json.is_array() ? std::optional<SettingValue>(JsonToWString(json)) : std::nullopt;
}

template <class Texts>
    requires std::same_as<typename Texts::value_type, WString>
std::optional<SettingValue> FromJson(const Json& json, Texts texts) {
    if (!json.is_array()) return std::nullopt;
    texts.clear();
    for (const Json& text : json) texts.insert(texts.end(), JsonToWString(text));
    return texts;
}

} // namespace

void WriteSettings(Json& record, const NamedSettings& values) {
    if (!record.is_object()) record = Json::object();
    auto& members = record.get_ref<Json::object_t&>();
    auto member = members.begin(); // both are in the order of their keys
    for (const auto& [key, value] : values) {
        while (member != members.end() && member->first < *key) ++member;
        if (member == members.end() || member->first != *key) member = members.emplace_hint(member, *key, nullptr);
        std::visit([&](const auto& held) { member->second = ToJson(held); }, value);
    }
}

std::optional<SettingValue> ReadSetting(const Json& value, const SettingValue& like) {
    return std::visit([&](const auto& held) { return FromJson(value, held); }, like);
}

std::vector<const Json*> FindSettings(const Json& record, const SettingPlaces& places) {
    std::vector<const Json*> found(places.size());
    if (!record.is_object()) return found;
    const auto& members = record.get_ref<const Json::object_t&>();
    auto member = members.begin(); // both are in the order of their keys
    for (const auto& [key, place] : places) {
        while (member != members.end() && member->first < key) ++member;
        if (member == members.end()) break;
        if (member->first == key) found[place] = &member->second;
    }
    return found;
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
