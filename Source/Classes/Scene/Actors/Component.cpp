#include "Classes/Scene/Actors/Component.h"

#include <nlohmann/json.hpp>

namespace BrelkEngine {
namespace {

bool Read(const Json& json, bool& value) {
    if (json.is_boolean()) value = json.get<bool>();
    return true;
}

bool Read(const Json& json, int& value) {
    if (json.is_number()) value = SaturateCast<int>(json.get<double>());
    return true;
}

bool Read(const Json& json, float& value) {
    if (json.is_number()) value = json.get<float>();
    return true;
}

template <int N>
bool Read(const Json& json, Vector<float, N>& value) {
    if (!json.is_array() || json.size() != N) return true;
    if (!std::ranges::all_of(json, &Json::is_number)) return false;
    for (int i = 0; i < N; ++i) value[i] = json[i].get<float>();
    return true;
}

template <Arithmetic T>
Json Write(T value) {
    return value;
}

template <int N>
Json Write(const Vector<float, N>& value) {
    Json json = Json::array();
    for (int i = 0; i < N; ++i) json.push_back(value[i]);
    return json;
}

} // namespace

bool Component::Load(const Json& json) {
    for (const auto& field : GetSavedFields()) {
        const auto member = json.find(field.key);
        if (member == json.end()) continue;
        if (!std::visit([&](auto* value) { return Read(*member, *value); }, field.value)) return false;
    }
    return true;
}

bool Component::Save(Json& json) {
    for (const auto& field : GetSavedFields())
        json[field.key] = std::visit([](const auto* value) { return Write(*value); }, field.value);
    return true;
}

} // namespace BrelkEngine
