#pragma once

#include <algorithm>
#include <map>

namespace BrelkEngine {

/// The collision types that the default response table knows. Games may use any other number.
enum CollisionType : int {
    COLLISION_NONE = 0,
    COLLISION_PROP = 1,
    COLLISION_SCENE = 2,
    COLLISION_PLAYER = 3,
    COLLISION_TRIGGER = 4,
    COLLISION_DEBRIS = 5,
    COLLISION_PROJECTILE = 6,
    COLLISION_LINEOFSIGHT = 7,
};

enum CollisionResponse : int {
    RESPONSE_NONE = 0,
    RESPONSE_COLLIDE = 1,
    RESPONSE_SENSOR = 2,  ///< A player passes through and reports it; 3-D rigid bodies collide all the same.
    RESPONSE_OVERLAP = 4, ///< 3-D bodies pass through, and report in every step that their bounds overlap.
};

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
