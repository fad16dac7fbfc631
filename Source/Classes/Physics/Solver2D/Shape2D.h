#pragma once

#include "Classes/Physics/ShapeQueries.h"

#include <box2d/b2_shape.h>

#include <memory>
#include <vector>

namespace BrelkEngine::Physics {

/// Box2D's units in one of ours, for lengths, speeds and forces.
inline constexpr float UNITS_2D = 0.1f;

inline b2Vec2 ToBox2D(const Vec2& v) {
    return {v.x * UNITS_2D, v.y * UNITS_2D};
}

inline Vec2 FromBox2D(const b2Vec2& v) {
    return Vec2(v.x, v.y) / UNITS_2D;
}

/// New shapes on every call, which together cover the given one. None for a 3-D kind, and for a shape without area.
std::vector<std::unique_ptr<b2Shape>> GetShapes2D(const PhysicsShape& shape);

} // namespace BrelkEngine::Physics
