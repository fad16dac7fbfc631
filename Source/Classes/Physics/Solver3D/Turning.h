#pragma once

#include <LinearMath/btMatrix3x3.h>

// Turns as the angles about each axis, in radians.

namespace BrelkEngine::Physics {

/// Is as exact for small turns. Bullet takes them from the cosine of their half, which tells little about those.
btVector3 AnglesBetween(const btMatrix3x3& from, const btMatrix3x3& to);

btMatrix3x3 Turn(const btMatrix3x3& axes, const btVector3& angles);

/// How far that takes the end of an arm.
btVector3 TurnArm(const btVector3& arm, const btVector3& angles);

} // namespace BrelkEngine::Physics
