#pragma once

#include "Classes/Core/Settings.h"

#include <gtest/gtest.h>

// For tests that give every setting of a class another value, and look for it after a save. A new setting is covered by
// its line in the table.

namespace BrelkEngine::Testing {

/// Values near the standard one, of which a setter may refuse some.
template <class T>
std::vector<Core::SettingValue> Neighbours(const T& value) {
    if constexpr (std::is_same_v<T, bool>) {
        return {!value};
    } else if constexpr (std::is_same_v<T, int>) {
        return {value + 2, value + 1, value - 1, value / 2};
    } else if constexpr (std::is_same_v<T, float>) {
        return {value + 0.25f};
    } else if constexpr (std::is_same_v<T, WString>) {
        return {value + "x"};
    } else if constexpr (std::is_same_v<T, std::set<WString>> || std::is_same_v<T, std::vector<WString>>) {
        return {T{"x"}};
    } else {
        T changed = value;
        for (int i = 0; i < int(sizeof(T) / sizeof changed[0]); ++i)
            changed[i] += decltype(changed[0] + 0)(i + 1) / 4 + 1;
        return {changed};
    }
}

/// All but the one that the object refuses to change.
template <class T>
void ChangeAll(const Core::SettingTable<T>& settings, T& object, const char* fixed = "") {
    for (const auto& setting : settings) {
        if (setting.key == fixed) continue;
        for (const Core::SettingValue& value :
             std::visit([](const auto& held) { return Neighbours(held); }, setting.standard))
            if (setting.IsDefault(object)) setting.set(object, value);
        EXPECT_FALSE(setting.IsDefault(object)) << setting.key;
    }
}

template <class T>
void ExpectSameSettings(const Core::SettingTable<T>& settings, const T& loaded, const T& original,
                        const String& where) {
    for (const auto& setting : settings)
        EXPECT_TRUE(setting.get(loaded) == setting.get(original)) << setting.key << " from " << where;
}

} // namespace BrelkEngine::Testing
