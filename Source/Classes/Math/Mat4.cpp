#include "Classes/Math/Mat4.h"

#include <cstring>

namespace BrelkEngine {
namespace {

/// An auxiliary axis that is more nearly parallel to a direction than this makes a poor cross product with it.
template <class T>
constexpr T MAX_AUXILIARY_DOT = std::is_same_v<T, float> ? 0.5 : 0.7;

/// The sum of the cosines between three axes that counts as square.
constexpr float MAX_SQUARE_DOT = 1e-5f;

/// Turns a rotation towards three unit axes until they pull at its own from all sides alike. So the result does not
/// depend on the space in which the axes are given.
template <class T>
Quaternion<T> FitRotation(Quaternion<T> rotation, const Vector<T, 3>& x, const Vector<T, 3>& y, const Vector<T, 3>& z) {
    using Vector3 = Vector<T, 3>;
    constexpr int MAX_ROUNDS = 50;
    constexpr T ENOUGH = 1e-6;
    for (int round = 0; round < MAX_ROUNDS; ++round) {
        const Vector3 right = rotation * Vector3(1, 0, 0), up = rotation * Vector3(0, 1, 0),
                      forward = rotation * Vector3(0, 0, 1);
        const T hold = Abs(right.Dot(x) + up.Dot(y) + forward.Dot(z));
        const Vector3 turn = (right.Cross(x) + up.Cross(y) + forward.Cross(z)) / Max(hold, ENOUGH);
        if (turn.Length() < ENOUGH) break;
        rotation = (rotation * Quaternion<T>::FromAxisAngle(turn, Degrees(turn.Length()))).Normalize();
    }
    return rotation;
}

/// A whole row in a register. With the row type, the compiler works on half rows and reloads across them.
template <class T>
using Lanes __attribute__((vector_size(4 * sizeof(T)))) = T;

} // namespace

template <class T>
Matrix4<T> Matrix4<T>::MakeRotationX(T degrees) {
    const T c = Cos(degrees), s = Sin(degrees);
    return {{1, 0, 0, 0}, {0, c, s, 0}, {0, -s, c, 0}, {0, 0, 0, 1}};
}

template <class T>
Matrix4<T> Matrix4<T>::MakeRotationY(T degrees) {
    const T c = Cos(degrees), s = Sin(degrees);
    return {{c, 0, -s, 0}, {0, 1, 0, 0}, {s, 0, c, 0}, {0, 0, 0, 1}};
}

template <class T>
Matrix4<T> Matrix4<T>::MakeRotationZ(T degrees) {
    const T c = Cos(degrees), s = Sin(degrees);
    return {{c, s, 0, 0}, {-s, c, 0, 0}, {0, 0, 1, 0}, {0, 0, 0, 1}};
}

template <class T>
Matrix4<T> Matrix4<T>::MakeScale(const Vector3& scale) {
    return {{scale.x, 0, 0, 0}, {0, scale.y, 0, 0}, {0, 0, scale.z, 0}, {0, 0, 0, 1}};
}

template <class T>
Matrix4<T> Matrix4<T>::Frustum(T left, T right, T bottom, T top, T near, T far) {
    const T width = right - left, height = top - bottom, depth = far - near;
    return {{2 * near / width, 0, 0, 0},
            {0, 2 * near / height, 0, 0},
            {(left + right) / width, (bottom + top) / height, -(near + far) / depth, -1},
            {0, 0, -2 * far * near / depth, 0}};
}

template <class T>
Matrix4<T> Matrix4<T>::Ortho(T left, T right, T bottom, T top, T near, T far) {
    const Vector3 size(right - left, bottom - top, far - near);
    Matrix4 result = MakeScale(2 / size);
    result.SetPosition(-Vector3(left + right, bottom + top, near + far) / size);
    return result;
}

template <class T>
Matrix4<T> Matrix4<T>::operator*(const Matrix4& other) const {
    Lanes<T> rows[4], factors[4], products[4];
    std::memcpy(rows, this, sizeof rows);
    std::memcpy(factors, &other, sizeof factors);
    for (int row = 0; row < 4; ++row) {
        const Lanes<T>& f = factors[row];
        products[row] =
            rows[0] * __builtin_shufflevector(f, f, 0, 0, 0, 0) + rows[1] * __builtin_shufflevector(f, f, 1, 1, 1, 1) +
            rows[2] * __builtin_shufflevector(f, f, 2, 2, 2, 2) + rows[3] * __builtin_shufflevector(f, f, 3, 3, 3, 3);
    }
    Matrix4 result;
    std::memcpy(&result, products, sizeof result);
    return result;
}

template <class T>
void Matrix4<T>::SetTransform(const Vector3& position, const Quaternion<T>& rotation, const Vector3& scale) {
    const auto [x, y, z, w] = rotation;
    const T sx = scale.x, sy = scale.y, sz = scale.z;
    i = {(1 - 2 * (y * y + z * z)) * sx, 2 * (x * y - z * w) * sx, 2 * (x * z + y * w) * sx, 0};
    j = {2 * (x * y + z * w) * sy, (1 - 2 * (x * x + z * z)) * sy, 2 * (y * z - x * w) * sy, 0};
    k = {2 * (x * z - y * w) * sz, 2 * (y * z + x * w) * sz, (1 - 2 * (x * x + y * y)) * sz, 0};
    t = {position, 1};
}

template <class T>
void Matrix4<T>::SetTransform(const Matrix4& space, const Vector3& position, const Quaternion<T>& rotation,
                              const Vector3& scale) {
    Lanes<T> rows[4];
    std::memcpy(rows, &space, sizeof rows);
    const auto [x, y, z, w] = rotation;
    const Lanes<T> products[4] = {
        (rows[0] * (1 - 2 * (y * y + z * z)) + rows[1] * (2 * (x * y - z * w)) + rows[2] * (2 * (x * z + y * w))) *
            scale.x,
        (rows[0] * (2 * (x * y + z * w)) + rows[1] * (1 - 2 * (x * x + z * z)) + rows[2] * (2 * (y * z - x * w))) *
            scale.y,
        (rows[0] * (2 * (x * z - y * w)) + rows[1] * (2 * (y * z + x * w)) + rows[2] * (1 - 2 * (x * x + y * y))) *
            scale.z,
        rows[0] * position.x + rows[1] * position.y + rows[2] * position.z + rows[3]};
    std::memcpy(this, products, sizeof products);
}

template <class T>
void Matrix4<T>::SetRotation(const Quaternion<T>& rotation) {
    SetTransform({}, rotation, Vector3(1));
}

template <class T>
void Matrix4<T>::SetRotation(T pitch, T yaw, T roll) {
    const Row translation = t;
    SetRotation(Quaternion<T>(Vector3(pitch, yaw, roll)));
    t = translation;
}

template <class T>
void Matrix4<T>::AlignToVector(const Vector3& direction, int axis) {
    if (axis < 0 || axis > 2) Detail::IndexOutOfRange();
    const Vector3 along = direction.Normalize();
    if (along == Vector3()) return;

    // Starting from the axis that follows makes a direction along the axis itself give the identity.
    const int second = (axis + 1) % 3, third = (axis + 2) % 3;
    Vector3 auxiliary;
    auxiliary[second] = 1;
    if (Abs(along[second]) > MAX_AUXILIARY_DOT<T>) {
        auxiliary = {};
        auxiliary[Abs(along[third]) < Abs(along[second]) ? third : axis] = 1;
    }
    const Vector3 across = along.Cross(auxiliary).Normalize();
    (*this)[axis] = {along, 0};
    (*this)[second] = {across.Cross(along), 0};
    (*this)[third] = {across, 0};
}

template <class T>
Vector<T, 3> Matrix4<T>::GetScale() const {
    return {i.xyz().Length(), j.xyz().Length(), k.xyz().Length()};
}

template <class T>
Vector<T, 3> Matrix4<T>::GetSignedScale() const {
    const Vector3 scale = GetScale();
    return GetDeterminant() < 0 ? Vector3(-scale.x, scale.y, scale.z) : scale;
}

template <class T>
Quaternion<T> Matrix4<T>::GetQuaternion() const {
    Vector3 x = i.xyz().Normalize(), y = j.xyz().Normalize(), z = k.xyz().Normalize();
    if (const T determinant = GetDeterminant(); determinant < 0) {
        x = -x;
    } else if (determinant == 0) { // a flat matrix lacks an axis
        if (x == Vector3()) x = y.Cross(z).Normalize();
        if (y == Vector3()) y = z.Cross(x).Normalize();
        if (z == Vector3()) z = x.Cross(y).Normalize();
    }
    const auto rotation = Quaternion<T>::FromAxes(x, y, z);
    const bool leans = Abs(x.Dot(y)) + Abs(y.Dot(z)) + Abs(z.Dot(x)) > MAX_SQUARE_DOT;
    return leans ? FitRotation(rotation, x, y, z) : rotation;
}

template <class T>
T Matrix4<T>::GetDeterminant() const {
    return i.xyz().Dot(j.xyz().Cross(k.xyz()));
}

template <class T>
Matrix4<T> Matrix4<T>::Inverse() const {
    const T determinant = GetDeterminant();
    const T factor = determinant == 0 ? 0 : 1 / determinant;
    const Vector3 x = j.xyz().Cross(k.xyz()) * factor;
    const Vector3 y = k.xyz().Cross(i.xyz()) * factor;
    const Vector3 z = i.xyz().Cross(j.xyz()) * factor;
    Matrix4 inverse({x.x, y.x, z.x, 0}, {x.y, y.y, z.y, 0}, {x.z, y.z, z.z, 0}, {0, 0, 0, 1});
    inverse.SetPosition(-inverse.TransformVector(GetPosition()));
    return inverse;
}

template <class T>
Matrix4<T> Matrix4<T>::Normalize() const {
    return {{i.xyz().Normalize(), i.w}, {j.xyz().Normalize(), j.w}, {k.xyz().Normalize(), k.w}, t};
}

template <class T>
std::string Matrix4<T>::ToString() const {
    return i.ToString() + ", " + j.ToString() + ", " + k.ToString() + ", " + t.ToString();
}

template struct Matrix4<float>;
template struct Matrix4<double>;

} // namespace BrelkEngine
