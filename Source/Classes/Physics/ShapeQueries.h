#pragma once

#include "Classes/Math/Aabb.h"
#include "Classes/Math/Mat4.h"

#include <array>
#include <functional>
#include <memory>
#include <optional>
#include <vector>

// Geometric questions about shapes, for colliders and players. They need no world and keep no state, and the solvers'
// folders know the answers. 3-D shapes are taken apart into convex pieces, of which a triangle is one, and each pair of
// pieces gives at most one answer.

namespace BrelkEngine::Physics {

class CollisionShape;
class PhysicsShape;

/// Shapes nearer than this touch.
inline constexpr float TOUCH_DISTANCE = 1e-4f;

/// Any thread may use the result. With a skin, which the solver needs, hulls and cones are a little larger.
std::shared_ptr<const CollisionShape> CreateCollisionShape(PhysicsShape& source, const Vec3& scale, bool hasSkin);

/// In the entity's space.
const Aabb& GetBounds(const CollisionShape& shape);

/// The surface of the convex hull of these points, given as floats: three corners for each triangle, clockwise from the
/// front.
std::vector<Vec3> FindHullTriangles(const std::vector<float>& points);

struct MovingShape {
    const CollisionShape& shape;
    Mat4 pose;        ///< Without scale.
    Vec3 travel = {}; ///< How far it moves during a sweep.
    Vec3 turn = {};   ///< How far it turns about its origin meanwhile: the axis times the radians.
};

struct Touch {
    Vec3 point;         ///< On the second shape.
    Vec3 normal;        ///< From the second shape towards the first.
    float distance = 0; ///< Negative in an overlap.
    float fraction = 0; ///< Of a sweep.
    std::array<int, 2> faces{};
    Vec3 facing{}; ///< The upper side of the triangle that was touched, which has another normal at its edges.
};

/// Is faster when there is a gap in the likely way from the second shape to the first.
std::vector<Touch> FindOverlaps(const MovingShape& a, const MovingShape& b, const Vec3& likelyWay = {});

/// Where each pair of pieces first touches; at fraction 0 for those that do so from the start.
std::vector<Touch> ConvexCast(const MovingShape& a, const MovingShape& b);

using TouchFilter = std::function<bool(const Touch&)>;

/// The first of these touches that passes the filter, if it comes no later than at `limit`, a share of the sweep.
std::optional<Touch> FindFirstTouch(const MovingShape& a, const MovingShape& b, float limit, const TouchFilter& filter);

/// Nothing when a shape is empty.
std::optional<Touch> FindNearest(const MovingShape& a, const MovingShape& b);
std::optional<Touch> FindNearest(const CollisionShape& shape, const Vec3& point);

/// The first hit. A piece in which the segment starts is not hit.
std::optional<Touch> CastRay(const CollisionShape& shape, const Vec3& start, const Vec3& end);

// For 2-D shapes.
Aabb GetBounds2D(const PhysicsShape& shape);
bool Contains2D(const PhysicsShape& shape, const Vec2& point);
Vec2 ClosestPoint2D(const PhysicsShape& shape, const Vec2& point);

} // namespace BrelkEngine::Physics
