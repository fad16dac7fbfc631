#include "Classes/Physics/Sweep.h"

#include <optional>
#include <span>

namespace BrelkEngine {

namespace {

/// How deep a sweep may start inside a surface and still touch it.
constexpr float PENETRATION_TOLERANCE = 0.001f;

/// The first t at which offset + velocity * t has length `radius`. Doubles, since long sweeps cancel badly.
std::optional<float> FirstApproach(const Vec3& offset, const Vec3& velocity, float radius) {
    const dVec3 from(offset), step(velocity);
    const double a = step.LengthSquared(), halfB = from.Dot(step), c = from.LengthSquared() - double(radius) * radius;
    const double discriminant = halfB * halfB - a * c;
    if (a == 0 || !(discriminant >= 0)) return std::nullopt;
    return static_cast<float>((-halfB - std::sqrt(discriminant)) / a);
}

/// Whether a line passes through the front of a convex polygon. Two polygons compute exactly opposite values for the
/// edge that they share, so no line slips between them.
bool PassesThrough(const Vec3& origin, const Vec3& direction, std::span<const Vec3> corners) {
    const dVec3 from(origin), along(direction);
    dVec3 previous = dVec3(corners.back()) - from;
    for (const Vec3& corner : corners) {
        const dVec3 current = dVec3(corner) - from;
        if (!(along.Dot(previous.Cross(current)) <= 0)) return false;
        previous = current;
    }
    return true;
}

bool SweepPolygon(SweepHit& hit, const Sweep& sweep, float radius, std::span<const Vec3> corners) {
    const Vec3 normal = (corners[1] - corners[0]).Cross(corners[2] - corners[0]).Normalize();
    const float approach = normal.Dot(sweep.direction);
    if (!(approach < 0)) return false;

    const float t = (radius - normal.Dot(sweep.origin - corners[0])) / approach;
    if (t > hit.t) return false;
    if (PassesThrough(sweep.origin - normal * radius, sweep.direction, corners))
        return RecordHit(hit, sweep, t, normal);
    if (radius <= 0) return false;

    bool touched = false;
    Vec3 from = corners.back();
    for (const Vec3& to : corners) {
        touched |= SweepEdge(hit, from, to, normal, normal.Cross(to - from).Normalize(), sweep, radius);
        from = to;
    }
    return touched;
}

} // namespace

bool RecordHit(SweepHit& hit, const Sweep& sweep, float t, const Vec3& normal) {
    const float approach = normal.Dot(sweep.direction);
    if (!(t <= hit.t && approach < 0 && -t * approach >= -PENETRATION_TOLERANCE)) return false;
    hit.t = t;
    hit.normal = normal;
    return true;
}

bool SweepTriangle(SweepHit& hit, const Sweep& sweep, float radius, const Vec3& a, const Vec3& b, const Vec3& c) {
    const Vec3 corners[] = {a, b, c};
    return SweepPolygon(hit, sweep, radius, corners);
}

bool SweepEdge(SweepHit& hit, const Vec3& p, const Vec3& q, const Vec3& faceNormal, const Vec3& edgeNormal,
               const Sweep& sweep, float radius) {
    const auto across = [&](const Vec3& v) { return Vec3(v.Dot(edgeNormal), v.Dot(faceNormal), 0); };
    const auto t = FirstApproach(across(sweep.origin - p), across(sweep.direction), radius);
    if (!t || *t > hit.t) return false;

    const Vec3 axis = (q - p).Normalize();
    const Vec3 center = sweep.At(*t);
    const float along = axis.Dot(center - p);
    if (along > p.DistanceToPoint(q)) return false;
    if (along < 0) return SweepSphere(hit, sweep, radius, p, 0);
    return RecordHit(hit, sweep, *t, (center - p - axis * along).Normalize());
}

bool SweepBox(SweepHit& hit, const Sweep& sweep, float radius, const Aabb& box, const Mat4& placement) {
    static constexpr int FACES[6][4] = {{2, 3, 1, 0}, {3, 7, 5, 1}, {7, 6, 4, 5},
                                        {6, 2, 0, 4}, {6, 7, 3, 2}, {0, 1, 5, 4}};
    const bool mirrored = placement.GetDeterminant() < 0;
    bool touched = false;
    for (const auto& face : FACES) {
        Vec3 corners[4];
        std::ranges::transform(face, corners, [&](int corner) { return placement * box.GetCorner(corner); });
        if (mirrored) std::ranges::reverse(corners);
        touched |= SweepPolygon(hit, sweep, radius, corners);
    }
    return touched;
}

bool SweepSphere(SweepHit& hit, const Sweep& sweep, float radius, const Vec3& center, float sphereRadius) {
    const auto t = FirstApproach(sweep.origin - center, sweep.direction, radius + sphereRadius);
    return t && RecordHit(hit, sweep, *t, (sweep.At(*t) - center).Normalize());
}

bool SweepSphere(float& t, Vec3& normal, const Sweep& sweep, float radius, const Vec3& center, float sphereRadius) {
    const auto touch = FirstApproach(sweep.origin - center, sweep.direction, radius + sphereRadius);
    if (!touch || *touch < 0 || *touch >= t) return false;
    t = *touch;
    normal = (sweep.At(t) - center).Normalize();
    return true;
}

} // namespace BrelkEngine
