#pragma once

#include "Classes/Math/Vector.h"

namespace BrelkEngine {

/// The points p with (x, y, z) . p + w = 0. The normal points to the front.
template <class T>
struct BasicPlane {
    using Vector3 = Vector<T, 3>;

    T x = 0, y = 0, z = 0, w = 0;

    constexpr BasicPlane() = default;
    constexpr BasicPlane(T x, T y, T z, T w) : x(x), y(y), z(z), w(w) {}

    /// The normal is stored as given.
    constexpr BasicPlane(const Vector3& point, const Vector3& normal)
        : x(normal.x), y(normal.y), z(normal.z), w(-point.Dot(normal)) {}

    /// Through three points, with the unit normal of (p2 - p1) x (p0 - p1); zero when they lie on a line.
    BasicPlane(const Vector3& p0, const Vector3& p1, const Vector3& p2);
    explicit BasicPlane(const BasicTriangle<T>& triangle);

    template <class U>
    constexpr explicit BasicPlane(const BasicPlane<U>& p) : x(T(p.x)), y(T(p.y)), z(T(p.z)), w(T(p.w)) {}

    constexpr Vector3 GetNormal() const { return {x, y, z}; }

    /// Positive in front, in units of the normal's length.
    constexpr T DistanceToPoint(T px, T py, T pz) const { return x * px + y * py + z * pz + w; }
    constexpr T DistanceToPoint(const Vector3& p) const { return DistanceToPoint(p.x, p.y, p.z); }

    /// Swaps front and back, in place.
    constexpr void Inverse() { *this = -*this; }

    /// Gives the normal length 1, in place. w is left as it is.
    void Normalize();

    /// Where the segment (or with `infinite` its line) crosses the plane. Unless `twoSided`, it must run from the front
    /// to the back. `out` is untouched on false.
    bool IntersectsLine(const Vector3& p0, const Vector3& p1, Vector3& out, bool twoSided = false,
                        bool infinite = false) const;

    constexpr BasicPlane operator-() const { return {-x, -y, -z, -w}; }
    constexpr bool operator==(const BasicPlane&) const = default;

    constexpr T& operator[](int index) { return index == 0 ? x : index == 1 ? y : index == 2 ? z : w; }
    constexpr const T& operator[](int index) const { return index == 0 ? x : index == 1 ? y : index == 2 ? z : w; }

    std::string ToString() const;
};

} // namespace BrelkEngine
