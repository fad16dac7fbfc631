#include "Classes/Math/Transform.h"

namespace BrelkEngine {
namespace {

/// A rotation as it looks from the other side of a matrix that mirrors. Others leave it as it is.
Quat Reflect(const Quat& rotation, const Mat4& matrix) {
    return matrix.GetDeterminant() < 0 ? Quat(rotation.x, -rotation.y, -rotation.z, rotation.w) : rotation;
}

} // namespace

Vec3 TransformPoint(const Vec3& point, const Mat4& from, const Mat4& to) {
    return to.Inverse() * (from * point);
}

Vec3 TransformPoint(float x, float y, float z, const Mat4& from, const Mat4& to) {
    return TransformPoint(Vec3(x, y, z), from, to);
}

dVec3 TransformPoint(const dVec3& point, const dMat4& from, const dMat4& to) {
    return to.Inverse() * (from * point);
}

Vec3 TransformVector(const Vec3& vector, const Mat4& from, const Mat4& to) {
    return to.Inverse().TransformVector(from.TransformVector(vector));
}

Vec3 TransformVector(float x, float y, float z, const Mat4& from, const Mat4& to) {
    return TransformVector(Vec3(x, y, z), from, to);
}

dVec3 TransformVector(const dVec3& vector, const dMat4& from, const dMat4& to) {
    return to.Inverse().TransformVector(from.TransformVector(vector));
}

Vec3 TransformNormal(const Vec3& normal, const Mat4& from, const Mat4& to) {
    return TransformVector(normal, from, to).Normalize();
}

Vec3 TransformNormal(float x, float y, float z, const Mat4& from, const Mat4& to) {
    return TransformNormal(Vec3(x, y, z), from, to);
}

Quat TransformRotation(const Quat& rotation, const Mat4& from, const Mat4& to) {
    const Quat global = Reflect(rotation, from) * from.GetQuaternion();
    return Reflect(global * to.GetQuaternion().Inverse(), to);
}

Vec3 TransformRotation(const Vec3& euler, const Mat4& from, const Mat4& to) {
    return TransformRotation(Quat(euler), from, to).ToEuler();
}

Plane TransformPlane(const Plane& plane, const Mat4& from, const Mat4& to) {
    // The transposed inverse keeps the normal perpendicular to the plane under uneven scale.
    const Mat4 back = from.Inverse() * to;
    const Vec3 normal = plane.GetNormal();
    const Vec3 turned(back.i.xyz().Dot(normal), back.j.xyz().Dot(normal), back.k.xyz().Dot(normal));
    return {TransformPoint(normal * -plane.w, from, to), turned.Normalize()};
}

Aabb TransformAABB(const Aabb& box, const Mat4& from, const Mat4& to) {
    return TransformAABB(box, to.Inverse() * from);
}

Aabb TransformAABB(const Aabb& box, const Mat4& from) {
    Vec3 min = from.GetPosition(), max = min;
    for (int axis = 0; axis < 3; ++axis) {
        const Vec3 low = from[axis].xyz() * box.min[axis], high = from[axis].xyz() * box.max[axis];
        min += Min(low, high);
        max += Max(low, high);
    }
    return {min, max};
}

} // namespace BrelkEngine
