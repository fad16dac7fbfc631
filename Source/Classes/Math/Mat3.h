#pragma once

#include "Classes/Math/Quat.h"

namespace BrelkEngine {

/// An orientation as three rows: the X, Y and Z axes. The identity by default.
struct Mat3 {
    Vec3 i{1, 0, 0}, j{0, 1, 0}, k{0, 0, 1};

    constexpr Mat3() = default;
    constexpr Mat3(const Vec3& i, const Vec3& j, const Vec3& k) : i(i), j(j), k(k) {}

    constexpr Vec3& operator[](int row) { return row == 0 ? i : row == 1 ? j : k; }
    constexpr const Vec3& operator[](int row) const { return row == 0 ? i : row == 1 ? j : k; }
    constexpr bool operator==(const Mat3&) const = default;

    constexpr Vec3 operator*(const Vec3& v) const { return i * v.x + j * v.y + k * v.z; }

    /// Becomes a rotation whose axis (0 = X, 1 = Y, 2 = Z) points along the direction.
    void AlignToVector(const Vec3& direction, int axis = 2);

    Quat GetQuaternion() const;
};

} // namespace BrelkEngine
