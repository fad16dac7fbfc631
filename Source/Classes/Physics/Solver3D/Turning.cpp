#include "Classes/Physics/Solver3D/Turning.h"

#include <cmath>

namespace BrelkEngine::Physics {

btVector3 AnglesBetween(const btMatrix3x3& from, const btMatrix3x3& to) {
    const btMatrix3x3 change = (to - from) * from.transpose();
    const btVector3 doubleSine(change[2][1] - change[1][2], change[0][2] - change[2][0], change[1][0] - change[0][1]);
    const float length = doubleSine.length(), doubleCosine = 2 + change[0][0] + change[1][1] + change[2][2];
    return length > 0 ? doubleSine * (std::atan2(length, doubleCosine) / length) : doubleSine;
}

btMatrix3x3 Turn(const btMatrix3x3& axes, const btVector3& angles) {
    const float angle = angles.length();
    return angle > 0 ? btMatrix3x3(btQuaternion(angles, angle)) * axes : axes;
}

btVector3 TurnArm(const btVector3& arm, const btVector3& angles) {
    const float angle = angles.length(), halfSine = std::sin(angle / 2);
    if (angle == 0) return {0, 0, 0};
    const btVector3 axis = angles / angle, side = axis.cross(arm);
    return side * std::sin(angle) + axis.cross(side) * (2 * halfSine * halfSine);
}

} // namespace BrelkEngine::Physics
