#pragma once

#include <BulletCollision/CollisionShapes/btConvexPolyhedron.h>

#include <vector>

class btConvexShape;

namespace BrelkEngine::Physics {

/// The convex hull of some points. Its faces go counter-clockwise as seen from outside, and each lies in a plane of its
/// own. It lists no edges if they are too many for comparing all of them with those of another hull.
btConvexPolyhedron FindHull(const std::vector<btVector3>& points);

/// The faces and edges of a shape. A triangle has the one face that it turns to `viewer`, a point in its own space. Of
/// a round shape it lists the flat ends only. The result may change with the next call on this thread that has the same
/// `slot`, 0 or 1.
const btConvexPolyhedron& GetFlatSides(const btConvexShape& shape, const btVector3& viewer, int slot);

} // namespace BrelkEngine::Physics
