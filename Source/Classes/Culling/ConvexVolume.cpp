#include "Classes/Culling/ConvexVolume.h"

#include <algorithm>

namespace BrelkEngine::Culling {

namespace {

constexpr int BOX_CORNERS = 8;

// How far the box reaches from its centre along the plane's normal.
float Reach(const Aabb& box, const Plane& plane) {
    return Abs(plane.GetNormal()).Dot(box.size) / 2;
}

} // namespace

ConvexVolume ConvexVolume::MakeFrustum(const Vec2& slope, const Vec2& range) {
    ConvexVolume volume;
    for (const float side : {-1.0f, 1.0f}) {
        volume.AddPlane({side, 0, -slope.x}, 0);
        volume.AddPlane({0, side, -slope.y}, 0);
    }
    volume.AddPlane({0, 0, -1}, range.x);
    volume.AddPlane({0, 0, 1}, -range.y);
    for (int i = 0; i < BOX_CORNERS; ++i)
        volume.AddCorner(Vec3(i & 1 ? slope.x : -slope.x, i & 2 ? slope.y : -slope.y, 1) * (i & 4 ? range.y : range.x));
    return volume;
}

ConvexVolume ConvexVolume::MakeBox(const Aabb& box) {
    ConvexVolume volume;
    for (int axis = 0; axis < 3; ++axis) {
        Vec3 normal;
        normal[axis] = 1;
        volume.AddPlane(normal, -box.max[axis]);
        volume.AddPlane(-normal, box.min[axis]);
    }
    for (int i = 0; i < BOX_CORNERS; ++i) volume.AddCorner(box.GetCorner(i));
    return volume;
}

ConvexVolume ConvexVolume::MakeCone(float slope, float length) {
    constexpr float STEP = 360.0f / CONE_SIDES;
    const float cornerRadius = length * slope / Cos(STEP / 2);
    ConvexVolume volume;
    for (int i = 0; i < CONE_SIDES; ++i) {
        const float angle = STEP * float(i);
        volume.AddPlane({Cos(angle + STEP / 2), Sin(angle + STEP / 2), -slope}, 0);
        volume.AddCorner({cornerRadius * Cos(angle), cornerRadius * Sin(angle), length});
    }
    volume.AddPlane({0, 0, 1}, -length);
    volume.AddCorner({});
    return volume;
}

ConvexVolume ConvexVolume::Transform(const Mat4& matrix) const {
    const Mat4 inverse = matrix.Inverse();
    ConvexVolume result;
    for (const Plane& plane : GetPlanes()) {
        const Vec4 row(plane.GetNormal(), plane.w);
        result.AddPlane({inverse.i.Dot(row), inverse.j.Dot(row), inverse.k.Dot(row)}, inverse.t.Dot(row));
    }
    for (const Vec3& corner : GetCorners()) result.AddCorner(matrix * corner);
    return result;
}

bool ConvexVolume::IntersectsSphere(const Vec3& center, float radius) const {
    for (const Plane& plane : GetPlanes())
        if (plane.DistanceToPoint(center) > radius) return false;
    return true;
}

bool ConvexVolume::IntersectsAabb(const Aabb& box) const {
    if (!bounds.IntersectsAabb(box)) return false;
    for (const Plane& plane : GetPlanes())
        if (plane.DistanceToPoint(box.center) > Reach(box, plane)) return false;
    return true;
}

bool ConvexVolume::ContainsAabb(const Aabb& box) const {
    for (const Plane& plane : GetPlanes())
        if (plane.DistanceToPoint(box.center) > -Reach(box, plane)) return false;
    return true;
}

bool ConvexVolume::Intersects(const ConvexVolume& other) const {
    return bounds.IntersectsAabb(other.bounds) && !Excludes(other) && !other.Excludes(*this);
}

bool ConvexVolume::Excludes(const ConvexVolume& other) const {
    return std::ranges::any_of(GetPlanes(), [&](const Plane& plane) {
        return std::ranges::all_of(other.GetCorners(), [&](const Vec3& p) { return plane.DistanceToPoint(p) > 0; });
    });
}

void ConvexVolume::AddPlane(const Vec3& normal, float offset) {
    const float length = normal.Length();
    if (length > 0) planes[planeCount++] = {normal.x / length, normal.y / length, normal.z / length, offset / length};
}

void ConvexVolume::AddCorner(const Vec3& corner) {
    if (cornerCount == 0)
        bounds = Aabb(corner, corner);
    else
        bounds.Expand(corner);
    corners[cornerCount++] = corner;
}

} // namespace BrelkEngine::Culling
