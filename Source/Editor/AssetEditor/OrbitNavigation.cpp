#include "Editor/AssetEditor/OrbitNavigation.h"

#include "Classes/Math/Mat4.h"
#include "Classes/Math/Quat.h"
#include "Classes/Math/Scalar.h"

namespace BrelkEngine::Editor {
namespace {

/// The share of the previous step that each step keeps.
constexpr float SMOOTHING = 0.7f, EASING = 0.5f;

/// Below these, in pixels and metres, a movement has ended.
constexpr float RESTING_MOTION = 0.001f, RESTING_DISTANCE = 0.01f;

/// Metres per pixel and metre of distance.
constexpr float PAN_SPEED = 0.0025f;
constexpr float MIN_PAN_DISTANCE = 0.5f;

} // namespace

bool OrbitNavigation::Step(const iVec2& pixels, float retreat, Drag drag) {
    motion = Mix(Vec2(float(pixels.x), float(pixels.y)), motion, SMOOTHING);
    if (motion.Length() < RESTING_MOTION) motion = Vec2();

    targetDistance = std::max(targetDistance + retreat, 0.0f);
    const bool easing = IsEasing();
    if (easing) {
        // Far out, a float cannot get closer in half steps.
        const float next = Mix(orbit.distance, targetDistance, EASING);
        orbit.distance = next == orbit.distance ? targetDistance : next;
    }

    if (drag == Drag::Pan) {
        const Vec3 shift = Mat4(Vec3(), Quat(orbit.rotation), Vec3(1)).TransformVector(Vec3(-motion.x, motion.y, 0));
        orbit.center += shift * (PAN_SPEED * std::max(orbit.distance, MIN_PAN_DISTANCE));
    } else if (drag == Drag::Turn) {
        orbit.rotation += Vec3(motion.y, motion.x, 0);
    }
    return easing || motion != Vec2();
}

bool OrbitNavigation::IsEasing() const {
    return std::abs(orbit.distance - targetDistance) > RESTING_DISTANCE;
}

} // namespace BrelkEngine::Editor
