#pragma once

#include "Classes/Math/Aabb.h"
#include "Classes/Math/Mat4.h"
#include "Classes/Math/Plane.h"

#include <array>
#include <span>

namespace BrelkEngine::Culling {

/// What a camera sees or a light reaches, as outward planes and corners. It allocates nothing, so one is made for
/// every view of every pass. Its tests may report a near miss as a hit, never the reverse.
class ConvexVolume {
public:
    /// Looks along +Z. `slope` is the half width and half height at a depth of 1.
    static ConvexVolume MakeFrustum(const Vec2& slope, const Vec2& range);
    static ConvexVolume MakeBox(const Aabb& box);

    /// An eight-sided pyramid around the cone that opens along +Z from the origin.
    static ConvexVolume MakeCone(float slope, float length);

    /// `matrix` is affine, and may mirror.
    [[nodiscard]] ConvexVolume Transform(const Mat4& matrix) const;

    bool IntersectsSphere(const Vec3& center, float radius) const;
    bool IntersectsAabb(const Aabb& box) const;
    bool ContainsAabb(const Aabb& box) const;
    bool Intersects(const ConvexVolume& other) const;

    const Aabb& GetBounds() const { return bounds; }

private:
    static constexpr int CONE_SIDES = 8;

    void AddPlane(const Vec3& normal, float offset);
    void AddCorner(const Vec3& corner);
    std::span<const Plane> GetPlanes() const { return {planes.data(), planeCount}; }
    std::span<const Vec3> GetCorners() const { return {corners.data(), cornerCount}; }

    /// Whether all of `other` lies in front of one of the planes.
    bool Excludes(const ConvexVolume& other) const;

    std::array<Plane, CONE_SIDES + 1> planes;
    std::array<Vec3, CONE_SIDES + 1> corners;
    size_t planeCount = 0, cornerCount = 0;
    Aabb bounds;
};

} // namespace BrelkEngine::Culling
