#pragma once

#include <LinearMath/btVector3.h>

#include <array>
#include <span>
#include <vector>

class btConvexShape;

namespace BrelkEngine::Physics {

/// The faces of a convex shape, in its own space. Of a round one it has the flat ends only.
struct FlatSides {
    struct Face {
        btVector3 normal;
        float height; ///< Along the normal.
        int first, count;
    };

    /// As corners that go counter-clockwise as seen from outside.
    std::span<const int> GetOutline(const Face& face) const { return {&outlines[face.first], size_t(face.count)}; }

    std::vector<btVector3> corners;
    std::vector<Face> faces; ///< No two of them lie in one plane.
    std::vector<int> outlines;
};

/// Of the convex hull of some points.
FlatSides FindHull(const std::vector<btVector3>& points);

/// Of a box, a cylinder or a cone. Others have none.
FlatSides FindFlatSides(const btConvexShape& shape);

/// A triangle has the one face that it turns to `viewer`, a point in its own space. It may change with the next call on
/// this thread that has the same `slot`, 0 or 1. Other shapes point to their own.
const FlatSides& GetFlatSides(const btConvexShape& shape, const btVector3& viewer, int slot);

} // namespace BrelkEngine::Physics
