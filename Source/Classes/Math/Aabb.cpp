#include "Classes/Math/Aabb.h"

namespace BrelkEngine {

template <class T>
void BasicAabb<T>::Update() {
    size = max - min;
    center = min + size / 2;
    radius = size.Length() / 2;
}

template <class T>
void BasicAabb<T>::Expand(const BasicAabb& other) {
    *this = {Min(min, other.min), Max(max, other.max)};
}

template <class T>
void BasicAabb<T>::Expand(const Vector3& point) {
    *this = {Min(min, point), Max(max, point)};
}

template <class T>
bool BasicAabb<T>::IntersectsLine(const Vector3& p0, const Vector3& p1, T margin) const {
    T enter = 0, leave = 1;
    for (int axis = 0; axis < 3; ++axis) {
        const T low = min[axis] - margin - p0[axis], high = max[axis] + margin - p0[axis];
        const T step = p1[axis] - p0[axis];
        if (step == 0) {
            if (low > 0 || high < 0) return false;
            continue;
        }
        enter = Max(enter, (step > 0 ? low : high) / step);
        leave = Min(leave, (step > 0 ? high : low) / step);
    }
    return enter <= leave;
}

template <class T>
T BasicAabb<T>::DistanceToPoint(const Vector3& point, T sphereRadius) const {
    const Vector3 nearest = Min(Max(point, min), max);
    return Max(nearest.DistanceToPoint(point) - sphereRadius, T(0));
}

template <class T>
std::string BasicAabb<T>::ToString() const {
    return min.ToString() + ", " + max.ToString();
}

template struct BasicAabb<float>;
template struct BasicAabb<double>;

} // namespace BrelkEngine
