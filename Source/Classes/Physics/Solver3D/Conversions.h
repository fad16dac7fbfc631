#pragma once

#include "Classes/Math/Mat4.h"

#include <LinearMath/btTransform.h>

// Rotations cross as matrices, which mean the same on both sides. Quaternions do not.

namespace BrelkEngine::Physics {

inline btVector3 ToBullet(const Vec3& v) {
    return {v.x, v.y, v.z};
}

inline Vec3 FromBullet(const btVector3& v) {
    return {v.x(), v.y(), v.z()};
}

/// The matrix must have no scale.
inline btTransform ToBullet(const Mat4& m) {
    return btTransform(btMatrix3x3(m.i.x, m.j.x, m.k.x, m.i.y, m.j.y, m.k.y, m.i.z, m.j.z, m.k.z), ToBullet(m.t.xyz()));
}

inline Mat4 FromBullet(const btTransform& transform) {
    const auto axis = [&](int index) { return Vec4(FromBullet(transform.getBasis().getColumn(index)), 0); };
    return {axis(0), axis(1), axis(2), Vec4(FromBullet(transform.getOrigin()), 1)};
}

inline btTransform Translation(const Vec3& offset) {
    return btTransform(btMatrix3x3::getIdentity(), ToBullet(offset));
}

} // namespace BrelkEngine::Physics
