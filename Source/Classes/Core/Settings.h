#pragma once

#include "Classes/Core/Json.h"
#include "Classes/Math/Vector.h"

#include <algorithm>
#include <array>
#include <concepts>
#include <functional>
#include <map>
#include <optional>
#include <set>
#include <span>
#include <variant>
#include <vector>

// What users can set on an object must survive saving, loading, reloading and copying. Each class therefore lists its
// settings once, in a table that all of these walk. Docs/Architecture.md tells how to add one.

namespace BrelkEngine::Core {

/// Whole numbers and enumerations count as int.
using SettingValue = std::variant<bool, int, float, Vec2, Vec3, Vec4, iVec4, std::array<float, 6>, WString,
                                  std::set<WString>, std::vector<WString>>;

template <class Value>
using StoredSetting =
    std::conditional_t<std::is_enum_v<Value> || (std::is_integral_v<Value> && !std::is_same_v<Value, bool>), int,
                       Value>;

enum SettingRule : int {
    SETTING_ALWAYS_SAVED = 1,    ///< The class's own files have it even when it is the default.
    SETTING_COPIED = 2,          ///< Copies of the object have it.
    SETTING_ALWAYS_EXPORTED = 4, ///< Model files have it even when it is the default.
};

/// Values by key, in ascending order.
using NamedSettings = std::vector<std::pair<const std::string*, SettingValue>>;

void WriteSettings(Json& record, const NamedSettings& values);

/// Nothing when it has another type than `like`.
std::optional<SettingValue> ReadSetting(const Json& value, const SettingValue& like);

/// The places of the settings in their table, by key.
using SettingPlaces = std::map<std::string, size_t>;

/// The members of a record by the places of the settings that they are for; null for what it lacks.
std::vector<const Json*> FindSettings(const Json& record, const SettingPlaces& places);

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
    Setting(std::string key, Get get, void (Owner::*set)(Parameter), int rules = 0, String label = {})
        : Setting(
              std::move(key), get,
              [set](T& object, const Value<Get>& value) {
                  (object.*set)(static_cast<std::remove_cvref_t<Parameter>>(value));
              },
              rules, std::move(label)) {}

    template <class Get, std::invocable<T&, const Value<Get>&> Set>
    Setting(std::string key, Get get, Set set, int rules = 0, String label = {})
        : key(std::move(key)), label(label.empty() ? SplitIntoWords(this->key) : std::move(label)),
          standard(Value<Get>()), rules(rules),
          get([get](const T& object) { return SettingValue(static_cast<Value<Get>>(std::invoke(get, object))); }),
          set([set](T& object, const SettingValue& value) { set(object, std::get<Value<Get>>(value)); }),
          copy([get, set](const T& source, T& target) {
              const auto& value = std::invoke(get, source);
              if (value != std::invoke(get, target)) set(target, static_cast<Value<Get>>(value));
          }) {}

    /// A setting of a subclass. Only objects of that class have it.
    template <class Subclass>
        requires(std::derived_from<Subclass, T> && !std::same_as<Subclass, T>)
    Setting(const Setting<Subclass>& other)
        : key(other.key), label(other.label), standard(other.standard), rules(other.rules),
          get([get = other.get](const T& object) { return get(static_cast<const Subclass&>(object)); }),
          set([set = other.set](T& object, const SettingValue& value) { set(static_cast<Subclass&>(object), value); }),
          copy([copy = other.copy](const T& source, T& target) {
              copy(static_cast<const Subclass&>(source), static_cast<Subclass&>(target));
          }) {}

    bool IsDefault(const T& object) const { return get(object) == standard; }

    std::string key;       ///< Its member in files.
    String label;          ///< What users read when a save would lose it.
    SettingValue standard; ///< That of a new object.
    int rules;             ///< SettingRule bits.
    std::function<SettingValue(const T&)> get;
    std::function<void(T&, const SettingValue&)> set;
    std::function<void(const T& source, T& target)> copy;
};

/// The settings of a class, in the order in which they are applied.
template <class T>
class SettingTable : public std::vector<Setting<T>> {
public:
    SettingTable() = default;

    /// `fresh` is a new object, whose values become the standard ones.
    SettingTable(std::vector<Setting<T>> settings, const T& fresh) : std::vector<Setting<T>>(std::move(settings)) {
        for (auto& setting : *this) {
            setting.standard = setting.get(fresh);
            places.emplace(setting.key, places.size());
        }
    }

    /// Leaves out what is standard, unless files always have it.
    void Write(const T& object, Json& record, SettingRule always = SETTING_ALWAYS_SAVED) const {
        NamedSettings values;
        values.reserve(this->size());
        for (const auto& [key, place] : places) {
            const auto& setting = (*this)[place];
            if (auto value = setting.get(object); (setting.rules & always) || value != setting.standard)
                values.emplace_back(&key, std::move(value));
        }
        WriteSettings(record, values);
    }

    /// Leaves alone what the record lacks or has in another type. With `resets`, a lack stands for the standard value,
    /// except where files always have the member.
    void Read(T& object, const Json& record, bool resets = false) const {
        const auto found = FindSettings(record, places);
        for (size_t i = 0; i < this->size(); ++i) {
            const auto& setting = (*this)[i];
            if (const auto value = found[i] ? ReadSetting(*found[i], setting.standard) : std::nullopt)
                setting.set(object, *value);
            else if (resets && !(setting.rules & SETTING_ALWAYS_SAVED))
                setting.set(object, setting.standard);
        }
    }

    void Reset(T& object) const {
        for (const auto& setting : *this) setting.set(object, setting.standard);
    }

    /// Gives a copy the settings that copies are to have, or else the others.
    void Copy(const T& source, T& target, bool others = false) const {
        for (const auto& setting : *this)
            if (!(setting.rules & SETTING_COPIED) == others) setting.copy(source, target);
    }

    /// The labels of what a file would lose that has only the settings with the given keys.
    std::vector<String> FindLosses(const T& object, std::span<const std::string_view> kept = {}) const {
        std::vector<String> losses;
        for (const auto& setting : *this)
            if (std::ranges::find(kept, setting.key) == kept.end() && !setting.IsDefault(object))
                losses.push_back(setting.label);
        return losses;
    }

private:
    SettingPlaces places;
};

} // namespace BrelkEngine::Core
