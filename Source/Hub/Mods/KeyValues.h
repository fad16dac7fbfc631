#pragma once

#include "Classes/Core/String.h"

#include <map>
#include <optional>
#include <vector>

namespace BrelkEngine::Hub {

/// An object of one of Steam's key-value files (".vdf", ".acf").
struct KeyValues {
    /// Empty when there is no such key. Letter case counts.
    String Get(const std::string& key) const;

    std::map<std::string, String> attributes;

    /// In the order of the file.
    std::vector<KeyValues> children;
};

/// The outermost object, whatever its name. No value for a text that does not parse.
std::optional<KeyValues> ParseKeyValues(std::string_view text);

} // namespace BrelkEngine::Hub
