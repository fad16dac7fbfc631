#pragma once

#include "Classes/Physics/ShapeQueries.h"
#include "Classes/Physics/Solver3D/CollisionShape.h"

namespace BrelkEngine::Physics {

/// A MovingShape as Bullet needs it.
struct PlacedShape {
    const CollisionShape& shape;
    btTransform pose;
    Vec3 travel = {};
    Vec3 turn = {};
    float core = 1; ///< The share of each convex piece that counts, around the middle of that piece.
};

struct Hold {
    float fraction = 1; ///< Of the travel.
    Vec3 normal;        ///< Towards the body that is held.
};

/// How far a body gets before the core of one of its pieces meets the obstacle. Cores are a little smaller than their
/// pieces, so that a body can rest on things and slide along them. Those of surfaces are empty, and one that is inside
/// the obstacle already is not held.
Hold CastCores(PlacedShape body, const PlacedShape& obstacle);

} // namespace BrelkEngine::Physics
