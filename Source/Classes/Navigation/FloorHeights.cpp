#include "Classes/Navigation/FloorHeights.h"

#include <algorithm>
#include <vector>

namespace BrelkEngine::Navigation {

namespace {

/// Points on the edge of a triangle may lie this far outside, in metres.
constexpr float EDGE_TOLERANCE = 1e-3f;

struct Support {
    Vec3* point;
    float rise;     ///< To the nearest floor so far.
    float distance; ///< Its amount, or the reach at first.
};

/// How far a point is to the outer side of an edge, seen from above, times the edge's length.
float DistanceOutside(const Vec3& a, const Vec3& b, const Vec3& point) {
    return (b.x - a.x) * (point.z - a.z) - (b.z - a.z) * (point.x - a.x);
}

bool IsAbove(const Vec3& point, const Vec3& a, const Vec3& b, const Vec3& c) {
    const auto isInside = [&](const Vec3& from, const Vec3& to) {
        return DistanceOutside(from, to, point) <= EDGE_TOLERANCE * (Abs(to.x - from.x) + Abs(to.z - from.z));
    };
    return isInside(a, b) && isInside(b, c) && isInside(c, a);
}

} // namespace

void SnapToFloor(std::span<Vec3> points, std::span<const Vec3> triangles, float reach) {
    std::vector<Support> supports;
    for (Vec3& point : points) supports.push_back({&point, 0, reach});
    const auto getX = [](const Support& support) { return support.point->x; };
    std::ranges::sort(supports, {}, getX);

    for (size_t i = 0; i + 2 < triangles.size(); i += 3) {
        const Vec3 &a = triangles[i], &b = triangles[i + 1], &c = triangles[i + 2];
        const Vec3 normal = (b - a).Cross(c - a);
        if (normal.y <= 0) continue;
        const float right = Max(Max(a.x, b.x), c.x) + EDGE_TOLERANCE;
        auto support = std::ranges::lower_bound(supports, Min(Min(a.x, b.x), c.x) - EDGE_TOLERANCE, {}, getX);
        for (; support != supports.end() && getX(*support) <= right; ++support) {
            const Vec3& point = *support->point;
            if (!IsAbove(point, a, b, c)) continue;
            const float rise = a.y - (normal.x * (point.x - a.x) + normal.z * (point.z - a.z)) / normal.y - point.y;
            if (Abs(rise) >= support->distance) continue;
            support->rise = rise;
            support->distance = Abs(rise);
        }
    }
    for (const Support& support : supports) support.point->y += support.rise;
}

} // namespace BrelkEngine::Navigation
