#pragma once

#include "Classes/Physics/Solver3D/CollisionShape.h"

#include <array>
#include <functional>
#include <optional>

// Geometric questions about shapes, for collider queries and the player. They need no world and keep no state. Shapes
// are taken apart into convex pieces, of which a triangle is one, and each pair of pieces gives at most one answer.

namespace BrelkEngine::Physics {

/// Shapes nearer than this touch.
inline constexpr float TOUCH_DISTANCE = 1e-4f;

struct PlacedShape {
    const CollisionShape& shape;
    btTransform pose;
    Vec3 travel = {}; ///< How far it moves during a sweep.
    Vec3 turn = {};   ///< How far it turns about its origin meanwhile: the axis times the radians.
    float core = 1;   ///< The share of each convex piece that counts, around the middle of that piece.
};

struct Touch {
    Vec3 point;         ///< On the second shape.
    Vec3 normal;        ///< From the second shape towards the first.
    float distance = 0; ///< Negative in an overlap.
    float fraction = 0; ///< Of a sweep.
    std::array<int, 2> faces{};
};

/// Is faster when there is a gap in the likely way from the second shape to the first.
std::vector<Touch> FindOverlaps(const PlacedShape& a, const PlacedShape& b, const Vec3& likelyWay = {});

/// Where each pair of pieces first touches; at fraction 0 for those that do so from the start.
std::vector<Touch> ConvexCast(const PlacedShape& a, const PlacedShape& b);

using TouchFilter = std::function<bool(const Touch&)>;

/// The first of these touches that passes the filter, if it comes no later than at `limit`, a share of the sweep.
std::optional<Touch> FindFirstTouch(const PlacedShape& a, const PlacedShape& b, float limit, const TouchFilter& filter);

struct Hold {
    float fraction = 1; ///< Of the travel.
    Vec3 normal;        ///< Towards the body that is held.
};

/// How far a body gets before the core of one of its pieces meets the obstacle. Cores are a little smaller than their
/// pieces, so that a body can rest on things and slide along them. Those of surfaces are empty, and one that is inside
/// the obstacle already is not held.
Hold CastCores(PlacedShape body, const PlacedShape& obstacle);

/// Nothing when a shape is empty.
std::optional<Touch> FindNearest(const PlacedShape& a, const PlacedShape& b);
std::optional<Touch> FindNearest(const CollisionShape& shape, const Vec3& point);

/// The first hit. A piece in which the segment starts is not hit.
std::optional<Touch> CastRay(const CollisionShape& shape, const Vec3& start, const Vec3& end);

} // namespace BrelkEngine::Physics
