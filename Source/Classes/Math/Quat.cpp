#include "Classes/Math/Quat.h"

namespace BrelkEngine {
namespace {

/// Below this cosine of the pitch, yaw and roll turn about the same axis and cannot be told apart.
constexpr double GIMBAL_LOCK_COSINE = 1e-5;

/// Above this cosine two rotations are so close that a straight blend is exact enough, and the sine too small to divide
/// by.
constexpr double LINEAR_BLEND_COSINE = 0.9999;

} // namespace

template <class T>
Quaternion<T>::Quaternion(const Vector3& euler) {
    const dVec3 half = dVec3(euler) / 2;
    const dQuat pitch(-Sin(half.x), 0, 0, Cos(half.x));
    const dQuat yaw(0, -Sin(half.y), 0, Cos(half.y));
    const dQuat roll(0, 0, -Sin(half.z), Cos(half.z));
    *this = Quaternion(roll * pitch * yaw);
}

template <class T>
Quaternion<T> Quaternion<T>::FromAxisAngle(const Vector3& axis, T degrees) {
    const Vector3 v = axis.Normalize() * -Sin(degrees / 2);
    return Quaternion(v.x, v.y, v.z, Cos(degrees / 2)).Normalize();
}

template <class T>
Quaternion<T> Quaternion<T>::FromAxes(const Vector3& i, const Vector3& j, const Vector3& k) {
    // Each case is the quaternion times its largest component, which keeps the precision.
    const T trace = i.x + j.y + k.z;
    Quaternion scaled;
    if (trace >= 0)
        scaled = {k.y - j.z, i.z - k.x, j.x - i.y, 1 + trace};
    else if (i.x >= j.y && i.x >= k.z)
        scaled = {1 + i.x - j.y - k.z, i.y + j.x, i.z + k.x, k.y - j.z};
    else if (j.y >= k.z)
        scaled = {i.y + j.x, 1 + j.y - i.x - k.z, j.z + k.y, i.z - k.x};
    else
        scaled = {i.z + k.x, j.z + k.y, 1 + k.z - i.x - j.y, j.x - i.y};
    return (scaled.w < 0 ? -scaled : scaled).Normalize();
}

template <class T>
Vector<T, 3> Quaternion<T>::ToEuler() const {
    const dQuat q = dQuat(*this).Normalize();
    const dVec3 right = q * dVec3(1, 0, 0), up = q * dVec3(0, 1, 0), forward = q * dVec3(0, 0, 1);
    const double pitchCosine = forward.xz().Length();
    const dVec3 angles = pitchCosine < GIMBAL_LOCK_COSINE
                             ? dVec3(-90 * Sign(forward.y), ATan(-right.z, right.x), 0)
                             : dVec3(ATan(-forward.y, pitchCosine), ATan(forward.x, forward.z), ATan(right.y, up.y));
    return Vector3(angles + 0.0); // the sum turns -0 into 0
}

template <class T>
Quaternion<T> Quaternion<T>::Normalize() const {
    const T length = std::sqrt(Dot(*this));
    if (length == 0) return {};
    return {x / length, y / length, z / length, w / length};
}

template <class T>
Quaternion<T> Quaternion<T>::Slerp(const Quaternion& target, T t) const {
    if (t == 0) return *this;
    if (t == 1) return target;
    const T cosine = Dot(target);
    T from = 1 - t, to = t;
    if (Abs(cosine) < LINEAR_BLEND_COSINE) {
        const T angle = std::acos(Abs(cosine));
        from = std::sin(from * angle);
        to = std::sin(to * angle);
    }
    to *= Sign(cosine);
    return Quaternion(x * from + target.x * to, y * from + target.y * to, z * from + target.z * to,
                      w * from + target.w * to)
        .Normalize();
}

template <class T>
std::string Quaternion<T>::ToString() const {
    return Vector<T, 4>(x, y, z, w).ToString();
}

template struct Quaternion<float>;
template struct Quaternion<double>;

} // namespace BrelkEngine
