#pragma once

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

/// Raises what stood on the ground, and what lay on that, as far as the ground has risen into it.
void LiftBodies(Simulation3D& simulation, const Body3D& ground, const HeightEdit& edit);

} // namespace BrelkEngine::Physics
