#pragma once

#include "Classes/Math/Vector.h"

namespace BrelkEngine {

/// A rotation, stored as the conjugate of the textbook quaternion: a yaw of 90 degrees, which turns +Z to +X, is
/// (0, -0.7071, 0, 0.7071). Convert explicitly at the border to other libraries and file formats.
template <class T>
struct Quaternion {
    using Vector3 = Vector<T, 3>;

    T x = 0, y = 0, z = 0, w = 1;

    constexpr Quaternion() = default;
    constexpr Quaternion(T x, T y, T z, T w) : x(x), y(y), z(z), w(w) {}
    template <class U>
    constexpr explicit Quaternion(const Quaternion<U>& q) : x(T(q.x)), y(T(q.y)), z(T(q.z)), w(T(q.w)) {}

    /// From (pitch, yaw, roll) in degrees. Roll applies first, then pitch, then yaw.
    explicit Quaternion(const Vector3& euler);

    /// A turn about an axis, in the sense of the Euler angle about that axis.
    static Quaternion FromAxisAngle(const Vector3& axis, T degrees);

    /// The rotation that takes +X, +Y and +Z to three perpendicular unit vectors.
    static Quaternion FromAxes(const Vector3& i, const Vector3& j, const Vector3& k);

    /// (pitch, yaw, roll) in degrees, with pitch from -90 to 90.
    Vector3 ToEuler() const;

    constexpr T Dot(const Quaternion& q) const { return x * q.x + y * q.y + z * q.z + w * q.w; }

    /// A copy of length 1; zero gives the identity.
    [[nodiscard]] Quaternion Normalize() const;
    [[nodiscard]] constexpr Quaternion Inverse() const { return {-x, -y, -z, w}; }

    /// Turns along the shorter arc: this rotation at t = 0, the target at t = 1.
    [[nodiscard]] Quaternion Slerp(const Quaternion& target, T t) const;

    /// The Hamilton product. `a * b` applies a first, so global = local * parentGlobal.
    constexpr Quaternion operator*(const Quaternion& q) const {
        return {w * q.x + x * q.w + y * q.z - z * q.y, w * q.y + y * q.w + z * q.x - x * q.z,
                w * q.z + z * q.w + x * q.y - y * q.x, w * q.w - x * q.x - y * q.y - z * q.z};
    }
    constexpr Quaternion& operator*=(const Quaternion& q) { return *this = *this * q; }

    /// Rotates a vector.
    constexpr Vector3 operator*(const Vector3& v) const {
        const Vector3 axis(x, y, z), twice = v.Cross(axis) * 2;
        return v + twice * w + twice.Cross(axis);
    }

    constexpr Quaternion operator-() const { return {-x, -y, -z, -w}; }
    constexpr bool operator==(const Quaternion&) const = default;

    constexpr T& operator[](int index) { return index == 0 ? x : index == 1 ? y : index == 2 ? z : w; }
    constexpr const T& operator[](int index) const { return index == 0 ? x : index == 1 ? y : index == 2 ? z : w; }

    std::string ToString() const;
};

template <class T>
std::ostream& operator<<(std::ostream& out, const Quaternion<T>& q) {
    return out << q.ToString();
}

} // namespace BrelkEngine
