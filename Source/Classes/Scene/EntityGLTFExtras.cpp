#include "Classes/Models/Model.h"
#include "Classes/Scene/EntitySettings.h"

#include <nlohmann/json.hpp>

namespace BrelkEngine {
namespace {

using namespace Core;

/// Settings that model files call something else. A second name is for the second number of a pair.
constexpr struct {
    const char* key;
    const char* name;
    const char* second = nullptr;
} NODE_NAMES[] = {{"castShadows", "shadows"},
                  {"gravityMode", "gravity"},
                  {"navigationMode", "navigationObstacle"},
                  {"damping", "linearDamping", "angularDamping"},
                  {"friction", "staticFriction", "kineticFriction"}};

/// Every node becomes a model when the file is loaded.
const EntitySettings& GetModelSettings() {
    static const EntitySettings& settings = CreateModel()->GetSettings();
    return settings;
}

/// Whole numbers for fractions, and negative modes, are skipped.
bool HasTypeOf(const Json& value, const Setting<Entity>& setting) {
    if (std::holds_alternative<float>(setting.standard)) return value.is_number_float();
    const bool isMode = std::holds_alternative<int>(setting.standard) && (setting.rules & SETTING_ALWAYS_EXPORTED);
    return !isMode || value.is_number_unsigned();
}

} // namespace

void Entity::SaveGLTFExtras(Json& settings) const {
    const EntitySettings& models = GetModelSettings();
    settings = Json::object();
    models.common.Write(*this, settings, SETTING_ALWAYS_EXPORTED);
    if (&GetSettings() == &models) models.own.Write(*this, settings, SETTING_ALWAYS_EXPORTED);

    for (const auto& [key, name, second] : NODE_NAMES) {
        const auto found = settings.find(key);
        if (found == settings.end()) continue;
        const Json value = *found;
        settings.erase(found);
        settings[name] = second ? value[0] : value;
        if (second) settings[second] = value[1];
    }
}

void Entity::LoadGLTFExtras(const Json& settings) {
    if (!settings.is_object()) return;
    Json record = settings;
    for (const auto& [key, name, second] : NODE_NAMES) {
        if (!second) {
            record[key] = Member(settings, name);
            continue;
        }
        const Vec2 current = std::string_view(key) == "damping" ? GetDamping() : GetFriction();
        record[key] = {ValueOr(Member(settings, name), current.x), ValueOr(Member(settings, second), current.y)};
    }
    for (const auto& setting : GetSettings().common)
        if (!HasTypeOf(Member(record, setting.key), setting)) record.erase(setting.key);
    GetSettings().common.Read(*this, record);
    GetSettings().own.Read(*this, record);
}

} // namespace BrelkEngine
