#pragma once

#include <cstdint>

namespace BrelkEngine {

template <class T, int N>
struct Vector;
template <class T>
struct Quaternion;
template <class T>
struct Matrix4;
template <class T>
struct BasicPlane;
template <class T>
struct BasicAabb;
template <class T>
struct BasicTriangle;
struct Mat3;

using Vec2 = Vector<float, 2>;
using Vec3 = Vector<float, 3>;
using Vec4 = Vector<float, 4>;
using dVec2 = Vector<double, 2>;
using dVec3 = Vector<double, 3>;
using dVec4 = Vector<double, 4>;
using iVec2 = Vector<int32_t, 2>;
using iVec3 = Vector<int32_t, 3>;
using iVec4 = Vector<int32_t, 4>;
using uVec3 = Vector<uint32_t, 3>;
using Quat = Quaternion<float>;
using dQuat = Quaternion<double>;
using Mat4 = Matrix4<float>;
using dMat4 = Matrix4<double>;
using Plane = BasicPlane<float>;
using dPlane = BasicPlane<double>;
using Aabb = BasicAabb<float>;
using dAabb = BasicAabb<double>;
using Triangle = BasicTriangle<float>;
using dTriangle = BasicTriangle<double>;

} // namespace BrelkEngine
