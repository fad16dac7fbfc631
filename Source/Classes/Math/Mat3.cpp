#include "Classes/Math/Mat3.h"

#include "Classes/Math/Mat4.h"

namespace BrelkEngine {
namespace {

Mat4 ToMat4(const Mat3& m) {
    return {Vec4(m.i, 0), Vec4(m.j, 0), Vec4(m.k, 0), Vec4(0, 0, 0, 1)};
}

} // namespace

void Mat3::AlignToVector(const Vec3& direction, int axis) {
    Mat4 aligned = ToMat4(*this);
    aligned.AlignToVector(direction, axis);
    *this = {aligned.i.xyz(), aligned.j.xyz(), aligned.k.xyz()};
}

Quat Mat3::GetQuaternion() const {
    return ToMat4(*this).GetQuaternion();
}

} // namespace BrelkEngine
