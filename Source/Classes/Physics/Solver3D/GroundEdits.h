#pragma once

#include "Classes/Math/Vector.h"

#include <memory>
#include <vector>

namespace BrelkEngine::Physics {

class Body3D;
class CollisionShape;
class Simulation3D;
struct HeightEdit;

// For bodies whose shape is a height field.

/// Has the edits of the ground kept for this body from now on, until it ignores them.
void WatchEdits(const Body3D& ground);
void IgnoreEdits(const Body3D& ground);

/// Counts a new scale as an edit of the whole ground. Only the solver's shape of it has changed.
void NoteRescaling(const Body3D& ground, const Vec3& formerScale);

/// Those since the last call.
std::vector<std::shared_ptr<const HeightEdit>> TakeEdits(const Body3D& ground);

/// The size of a cell, and the height of the elevation 1.
Vec3 GetFieldScale(const CollisionShape& shape);

/// Raises what stood on the ground, and what lay on that, as far as the ground has risen into it.
void LiftBodies(Simulation3D& simulation, const Body3D& ground, const HeightEdit& edit);

} // namespace BrelkEngine::Physics
