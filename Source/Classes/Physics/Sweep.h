#pragma once

#include "Classes/Math/Aabb.h"
#include "Classes/Math/Mat4.h"
#include "Classes/Math/Vector.h"

// Tests of a moving sphere against simple shapes. Each returns true when it recorded a touch in `hit`, which it does
// only for one no farther than the touch already there. A radius of 0 makes the sweep a plain segment.

namespace BrelkEngine {

/// The path origin + direction * t, for t from 0 to 1.
struct Sweep {
    Vec3 origin;
    Vec3 direction;

    Vec3 At(float t) const { return origin + direction * t; }
};

struct SweepHit {
    float t = 1;
    Vec3 normal;
    int face = -1;
};

/// Refuses a touch that is farther than `hit`, lies behind the origin, or whose surface the sweep does not approach.
bool RecordHit(SweepHit& hit, const Sweep& sweep, float t, const Vec3& normal);

/// Only the front is solid: the side that (b - a) x (c - a) points to.
bool SweepTriangle(SweepHit& hit, const Sweep& sweep, float radius, const Vec3& a, const Vec3& b, const Vec3& c);
/// Tests the edge from `p` to `q` and the corner `p`. The two normals are unit vectors square to it and to each other.
bool SweepEdge(SweepHit& hit, const Vec3& p, const Vec3& q, const Vec3& faceNormal, const Vec3& edgeNormal,
               const Sweep& sweep, float radius);
/// `placement` brings the box into the space of the sweep.
bool SweepBox(SweepHit& hit, const Sweep& sweep, float radius, const Aabb& box, const Mat4& placement = {});
bool SweepSphere(SweepHit& hit, const Sweep& sweep, float radius, const Vec3& center, float sphereRadius);
/// A touch from t = 0 on that is nearer than `t`, which it then replaces together with the normal.
bool SweepSphere(float& t, Vec3& normal, const Sweep& sweep, float radius, const Vec3& center, float sphereRadius);

} // namespace BrelkEngine
