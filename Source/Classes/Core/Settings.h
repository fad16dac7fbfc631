#pragma once

#include "Classes/Core/Json.h"
#include "Classes/Math/Vector.h"

#include <algorithm>
#include <functional>
#include <optional>
#include <span>
#include <variant>
#include <vector>

// What users can set on an object must survive saving, loading, reloading and copying. Each class therefore lists its
// settings once, in a table that all of these walk. Docs/Architecture.md tells how to add one.

namespace BrelkEngine::Core {

/// Whole numbers and enumerations count as int.
using SettingValue = std::variant<bool, int, float, Vec2, Vec3, Vec4, WString>;

template <class Value>
using StoredSetting =
    std::conditional_t<std::is_enum_v<Value> || (std::is_integral_v<Value> && !std::is_same_v<Value, bool>), int,
                       Value>;

enum SettingRule : int {
    SETTING_ALWAYS_SAVED = 1, ///< Files have it even when it is the default.
    SETTING_COPIED = 2,       ///< Copies of the object have it.
};

void WriteSetting(Json& record, const std::string& key, const SettingValue& value);

/// Nothing when the record lacks the member or it has another type than `like`.
std::optional<SettingValue> ReadSetting(const Json& record, const std::string& key, const SettingValue& like);

/// "depth test" for "depthTest".
String SplitIntoWords(const std::string& key);

/// One setting of a `T`.
template <class T>
struct Setting {
    template <class Get>
    using Value = StoredSetting<std::remove_cvref_t<std::invoke_result_t<Get, const T&>>>;

    /// `get` is a field, a getter or a function of the object; `set` a setter or a function of object and value. Give a
    /// label when the key does not read well.
    template <class Get, class Owner, class Parameter>
    Setting(std::string key, Get get, void (Owner::*set)(Parameter), Value<Get> standard, int rules = 0,
            String label = {})
        : Setting(
              std::move(key), get,
              [set](T& object, const Value<Get>& value) { (object.*set)(static_cast<Parameter>(value)); },
              std::move(standard), rules, std::move(label)) {}

    template <class Get, std::invocable<T&, const Value<Get>&> Set>
    Setting(std::string key, Get get, Set set, Value<Get> standard, int rules = 0, String label = {})
        : key(std::move(key)), label(label.empty() ? SplitIntoWords(this->key) : std::move(label)),
          standard(std::move(standard)), rules(rules),
          get([get](const T& object) { return SettingValue(Value<Get>(std::invoke(get, object))); }),
          set([set](T& object, const SettingValue& value) { set(object, std::get<Value<Get>>(value)); }) {}

    bool IsDefault(const T& object) const { return get(object) == standard; }

    std::string key; ///< Its member in files.
    String label;    ///< What users read when a save would lose it.
    SettingValue standard;
    int rules;
    std::function<SettingValue(const T&)> get;
    std::function<void(T&, const SettingValue&)> set;
};

/// All settings of a class, in the order in which they are applied.
template <class T>
struct SettingTable : std::vector<Setting<T>> {
    using std::vector<Setting<T>>::vector;

    void Write(const T& object, Json& record) const {
        for (const auto& setting : *this)
            if ((setting.rules & SETTING_ALWAYS_SAVED) || !setting.IsDefault(object))
                WriteSetting(record, setting.key, setting.get(object));
    }

    /// Leaves alone what the record lacks or has in another type.
    void Read(T& object, const Json& record) const {
        for (const auto& setting : *this)
            if (const auto value = ReadSetting(record, setting.key, setting.standard)) setting.set(object, *value);
    }

    void Reset(T& object) const {
        for (const auto& setting : *this) setting.set(object, setting.standard);
    }

    /// Only the settings that copies are to have.
    void Copy(const T& source, T& target) const {
        for (const auto& setting : *this)
            if (setting.rules & SETTING_COPIED) setting.set(target, setting.get(source));
    }

    /// The labels of what a file would lose that has only the settings with the given keys.
    std::vector<String> FindLosses(const T& object, std::span<const std::string_view> kept) const {
        std::vector<String> losses;
        for (const auto& setting : *this)
            if (std::ranges::find(kept, setting.key) == kept.end() && !setting.IsDefault(object))
                losses.push_back(setting.label);
        return losses;
    }
};

} // namespace BrelkEngine::Core
