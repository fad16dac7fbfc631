#pragma once

#include "Classes/Math/Aabb.h"
#include "Classes/Math/Mat4.h"
#include "Classes/Math/Plane.h"

namespace BrelkEngine {

// Each function takes a value from the space of one matrix into the space of another. The identity is world space.

Vec3 TransformPoint(const Vec3& point, const Mat4& from, const Mat4& to);
Vec3 TransformPoint(float x, float y, float z, const Mat4& from, const Mat4& to);
dVec3 TransformPoint(const dVec3& point, const dMat4& from, const dMat4& to);

/// Ignores the translations.
Vec3 TransformVector(const Vec3& vector, const Mat4& from, const Mat4& to);
Vec3 TransformVector(float x, float y, float z, const Mat4& from, const Mat4& to);
dVec3 TransformVector(const dVec3& vector, const dMat4& from, const dMat4& to);

/// The transformed vector with length 1.
Vec3 TransformNormal(const Vec3& normal, const Mat4& from, const Mat4& to);
Vec3 TransformNormal(float x, float y, float z, const Mat4& from, const Mat4& to);

Quat TransformRotation(const Quat& rotation, const Mat4& from, const Mat4& to);
Vec3 TransformRotation(const Vec3& euler, const Mat4& from, const Mat4& to);

/// Takes a plane with a unit normal and returns one.
Plane TransformPlane(const Plane& plane, const Mat4& from, const Mat4& to);

/// The box around the eight transformed corners.
Aabb TransformAABB(const Aabb& box, const Mat4& from, const Mat4& to);

/// The same into world space, which spares the inversion.
Aabb TransformAABB(const Aabb& box, const Mat4& from);

} // namespace BrelkEngine
