#pragma once

#include "Classes/Math/Vector.h"

namespace BrelkEngine {

/// An axis-aligned box; a point at the origin by default. Call Update() after changing min or max. Edges count as
/// inside, and a margin widens this box on every side.
template <class T>
struct BasicAabb {
    using Vector3 = Vector<T, 3>;

    Vector3 min, max, center, size;
    T radius = 0;

    constexpr BasicAabb() = default;
    BasicAabb(const Vector3& min, const Vector3& max) : min(min), max(max) { Update(); }

    /// From any two opposite corners.
    BasicAabb(T x0, T y0, T z0, T x1, T y1, T z1)
        : BasicAabb({Min(x0, x1), Min(y0, y1), Min(z0, z1)}, {Max(x0, x1), Max(y0, y1), Max(z0, z1)}) {}

    template <class U>
    explicit BasicAabb(const BasicAabb<U>& box) : BasicAabb(Vector3(box.min), Vector3(box.max)) {}

    /// Derives center, size and radius from min and max.
    void Update();

    /// Grows to hold a box or a point, and updates.
    void Expand(const BasicAabb& other);
    void Expand(const Vector3& point);

    constexpr bool Contains(const BasicAabb& other) const {
        return other.min.x >= min.x && other.min.y >= min.y && other.min.z >= min.z && other.max.x <= max.x &&
               other.max.y <= max.y && other.max.z <= max.z;
    }

    constexpr bool IntersectsAabb(const BasicAabb& other, T margin = 0) const {
        return other.max.x >= min.x - margin && other.max.y >= min.y - margin && other.max.z >= min.z - margin &&
               other.min.x <= max.x + margin && other.min.y <= max.y + margin && other.min.z <= max.z + margin;
    }

    constexpr bool IntersectsPoint(const Vector3& p, T margin = 0) const {
        return p.x >= min.x - margin && p.y >= min.y - margin && p.z >= min.z - margin && p.x <= max.x + margin &&
               p.y <= max.y + margin && p.z <= max.z + margin;
    }

    /// Whether the segment meets the box.
    bool IntersectsLine(const Vector3& p0, const Vector3& p1, T margin = 0) const;

    /// The gap between the box and a sphere; 0 when they touch.
    T DistanceToPoint(const Vector3& point, T sphereRadius = 0) const;

    /// Corner 0 to 7; bits 0, 1 and 2 choose max over min in x, y and z.
    constexpr Vector3 GetCorner(int index) const {
        return {index & 1 ? max.x : min.x, index & 2 ? max.y : min.y, index & 4 ? max.z : min.z};
    }

    constexpr bool operator==(const BasicAabb& other) const { return min == other.min && max == other.max; }

    /// min, then max, joined with ", ".
    std::string ToString() const;
};

} // namespace BrelkEngine
