#pragma once

#include "Classes/Math/Mat4.h"

#include <memory>
#include <vector>

namespace BrelkEngine::Physics {

class Body3D;
class Simulation3D;
struct HeightEdit;

// For bodies whose shape is a height field.

/// Has the edits of the ground kept for this body from now on, until it ignores them.
void WatchEdits(const Body3D& ground);
void IgnoreEdits(const Body3D& ground);

/// Those since the last call.
std::vector<std::shared_ptr<const HeightEdit>> TakeEdits(const Body3D& ground);

struct GroundPlace {
    Mat4 pose;
    Vec3 scale; ///< The size of a cell, and the height of the elevation 1.
};
GroundPlace GetGroundPlace(const Body3D& ground);

/// Raises what stood on the ground, what hangs on that by joints, and what lay on it, all as far as the ground has
/// risen into it: by an edit, or because it was moved or scaled. A door stays on its hinges.
void LiftBodies(Simulation3D& simulation, const Body3D& ground, const HeightEdit& edit);
void LiftBodies(Simulation3D& simulation, const Body3D& ground, const GroundPlace& former);

} // namespace BrelkEngine::Physics
