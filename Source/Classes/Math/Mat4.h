#pragma once

#include "Classes/Math/Quat.h"

namespace BrelkEngine {

/// Four rows: the X, Y and Z axes, then the translation. The identity by default. In memory it is what GLSL takes for
/// a mat4. Angles are degrees.
template <class T>
struct Matrix4 {
    using Vector3 = Vector<T, 3>;
    using Row = Vector<T, 4>;

    Row i{1, 0, 0, 0}, j{0, 1, 0, 0}, k{0, 0, 1, 0}, t{0, 0, 0, 1};

    constexpr Matrix4() = default;
    constexpr Matrix4(const Row& i, const Row& j, const Row& k, const Row& t) : i(i), j(j), k(k), t(t) {}
    constexpr Matrix4(T ix, T iy, T iz, T iw, T jx, T jy, T jz, T jw, T kx, T ky, T kz, T kw, T tx, T ty, T tz, T tw)
        : i(ix, iy, iz, iw), j(jx, jy, jz, jw), k(kx, ky, kz, kw), t(tx, ty, tz, tw) {}

    /// The first three elements of the diagonal; all others, the corner included, are 0.
    constexpr explicit Matrix4(T diagonal) : i(diagonal, 0, 0, 0), j(0, diagonal, 0, 0), k(0, 0, diagonal, 0), t() {}

    Matrix4(const Vector3& position, const Quaternion<T>& rotation, const Vector3& scale = Vector3(1)) {
        SetTransform(position, rotation, scale);
    }

    template <class U>
    constexpr explicit Matrix4(const Matrix4<U>& m) : i(m.i), j(m.j), k(m.k), t(m.t) {}

    /// The same turns as a pitch, a yaw and a roll.
    [[nodiscard]] static Matrix4 MakeRotationX(T degrees);
    [[nodiscard]] static Matrix4 MakeRotationY(T degrees);
    [[nodiscard]] static Matrix4 MakeRotationZ(T degrees);
    [[nodiscard]] static Matrix4 MakeScale(const Vector3& scale);

    /// A perspective projection that looks along -Z and maps depth to -1..1.
    [[nodiscard]] static Matrix4 Frustum(T left, T right, T bottom, T top, T near, T far);

    /// A parallel projection that looks along +Z, maps `bottom` to +1, `top` to -1 and depth to -1..1.
    [[nodiscard]] static Matrix4 Ortho(T left, T right, T bottom, T top, T near, T far);

    constexpr Row& operator[](int row) { return row == 0 ? i : row == 1 ? j : row == 2 ? k : t; }
    constexpr const Row& operator[](int row) const { return row == 0 ? i : row == 1 ? j : row == 2 ? k : t; }
    constexpr bool operator==(const Matrix4&) const = default;

    /// `a * b` applies b first, so global = parentGlobal * local.
    Matrix4 operator*(const Matrix4& other) const;
    Matrix4& operator*=(const Matrix4& other) { return *this = *this * other; }

    constexpr Row operator*(const Row& v) const { return i * v.x + j * v.y + k * v.z + t * v.w; }

    /// Transforms a point, without a perspective division.
    constexpr Vector3 operator*(const Vector3& p) const {
        return {i.x * p.x + j.x * p.y + k.x * p.z + t.x, i.y * p.x + j.y * p.y + k.y * p.z + t.y,
                i.z * p.x + j.z * p.y + k.z * p.z + t.z};
    }

    /// Transforms a direction: rotation and scale, no translation.
    constexpr Vector3 TransformVector(const Vector3& v) const {
        return {i.x * v.x + j.x * v.y + k.x * v.z, i.y * v.x + j.y * v.y + k.y * v.z,
                i.z * v.x + j.z * v.y + k.z * v.z};
    }

    /// Sets the whole matrix: scale applies first, then rotation, then translation.
    void SetTransform(const Vector3& position, const Quaternion<T>& rotation, const Vector3& scale);

    /// The same from values that are relative to `space`: the product of that matrix and the one above.
    void SetTransform(const Matrix4& space, const Vector3& position, const Quaternion<T>& rotation,
                      const Vector3& scale);

    /// Sets the whole matrix, so the translation becomes zero.
    void SetRotation(const Quaternion<T>& rotation);

    /// Sets the three axes and keeps the translation.
    void SetRotation(T pitch, T yaw, T roll);
    void SetRotation(const Vector3& euler) { SetRotation(euler.x, euler.y, euler.z); }

    /// Sets the three axes to a rotation whose axis (0 = X, 1 = Y, 2 = Z) points along the direction, and keeps the
    /// translation. A zero direction changes nothing.
    void AlignToVector(const Vector3& direction, int axis = 2);

    constexpr void SetPosition(const Vector3& position) { t = Row(position, t.w); }
    constexpr Vector3 GetPosition() const { return t.xyz(); }

    /// The lengths of the three axes.
    Vector3 GetScale() const;

    /// The same, with x negative when the matrix mirrors. With the position and the quaternion it gives the matrix
    /// again.
    Vector3 GetSignedScale() const;

    /// Of a matrix that mirrors, the rotation that is left once its X axis points the other way. Of one whose axes lean
    /// against each other, the rotation that comes nearest to them.
    Quaternion<T> GetQuaternion() const;

    /// (pitch, yaw, roll).
    Vector3 GetRotation() const { return GetQuaternion().ToEuler(); }

    /// Of the three axes; negative when the matrix mirrors.
    T GetDeterminant() const;

    /// The inverse of an affine matrix (not of a perspective one). Axes that span no volume give zero axes.
    [[nodiscard]] Matrix4 Inverse() const;

    /// A copy with axes of length 1 and the same translation.
    [[nodiscard]] Matrix4 Normalize() const;

    /// The sixteen elements, row by row, joined with ", ".
    std::string ToString() const;
};

template <class T>
std::ostream& operator<<(std::ostream& out, const Matrix4<T>& m) {
    return out << m.ToString();
}

} // namespace BrelkEngine
