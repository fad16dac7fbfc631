#pragma once

#include "Classes/Scene/EntityTypes.h"

#include <algorithm>
#include <map>

namespace BrelkEngine {

/// The CollisionResponse of each pair of collision types, in either order; RESPONSE_NONE unless set.
class CollisionResponses {
public:
    void Set(int typeA, int typeB, int response) { table[std::minmax(typeA, typeB)] = response; }
    void Clear() { table.clear(); }

    int Get(int typeA, int typeB) const {
        const auto entry = table.find(std::minmax(typeA, typeB));
        return entry != table.end() ? entry->second : RESPONSE_NONE;
    }

    /// Whether any pair has that response.
    bool Uses(int response) const {
        return std::ranges::any_of(table, [&](const auto& entry) { return entry.second == response; });
    }

private:
    std::map<std::pair<int, int>, int> table; ///< By (lower, higher) type.
};

} // namespace BrelkEngine
