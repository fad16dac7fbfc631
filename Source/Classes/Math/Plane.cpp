#include "Classes/Math/Plane.h"

#include "Classes/Math/Triangle.h"

namespace BrelkEngine {
namespace {

/// A segment that gains less than this along the normal counts as parallel to the plane.
constexpr double PARALLEL_LIMIT = 1e-4;

} // namespace

template <class T>
BasicPlane<T>::BasicPlane(const Vector3& p0, const Vector3& p1, const Vector3& p2)
    : BasicPlane(p1, (p2 - p1).Cross(p0 - p1).Normalize()) {}

template <class T>
BasicPlane<T>::BasicPlane(const BasicTriangle<T>& triangle) : BasicPlane(triangle.a, triangle.b, triangle.c) {}

template <class T>
void BasicPlane<T>::Normalize() {
    const Vector3 normal = GetNormal().Normalize();
    *this = {normal.x, normal.y, normal.z, w};
}

template <class T>
bool BasicPlane<T>::IntersectsLine(const Vector3& p0, const Vector3& p1, Vector3& out, bool twoSided,
                                   bool infinite) const {
    const T start = DistanceToPoint(p0);
    if (!twoSided && (start < 0 || DistanceToPoint(p1) > 0)) return false;
    const T gain = GetNormal().Dot(p1 - p0);
    if (Abs(gain) < PARALLEL_LIMIT) return false;
    const T fraction = -start / gain;
    if (!infinite && !(fraction >= 0 && fraction <= 1)) return false;
    out = p0 + (p1 - p0) * fraction;
    return true;
}

template <class T>
std::string BasicPlane<T>::ToString() const {
    return Vector<T, 4>(x, y, z, w).ToString();
}

template struct BasicPlane<float>;
template struct BasicPlane<double>;

} // namespace BrelkEngine
