#pragma once

#include "Classes/Math/Vector.h"

namespace BrelkEngine::Editor {

/// Places a camera that circles a point.
struct Orbit {
    bool operator==(const Orbit&) const = default;

    Vec3 center;

    /// Pitch, yaw and roll in degrees.
    Vec3 rotation;

    /// From the camera to the centre, in metres; never negative.
    float distance = 0;
};

/// Moves an orbit with the smoothed input of one mouse drag.
class OrbitNavigation {
public:
    enum class Drag { Turn, Pan, Hold };

    /// `orbit` must outlive the navigation.
    explicit OrbitNavigation(Orbit& orbit) : orbit(orbit), targetDistance(orbit.distance) {}

    /// Takes the pixels that the pointer moved since the last step, and the metres to back away by, which the steps
    /// that follow ease into. False when the orbit stood still.
    bool Step(const iVec2& pixels, float retreat, Drag drag);

    /// Whether the distance is still on its way.
    bool IsEasing() const;

private:
    Orbit& orbit;
    Vec2 motion;
    float targetDistance;
};

} // namespace BrelkEngine::Editor
