#pragma once

// For the sources of this folder only.

#include "Classes/Math/Vector.h"

#include <span>

namespace BrelkEngine::Navigation {

/// Moves each point up or down to the nearest triangle that faces up and lies within `reach` of it. Three corners make
/// a triangle, clockwise from the front.
void SnapToFloor(std::span<Vec3> points, std::span<const Vec3> triangles, float reach);

} // namespace BrelkEngine::Navigation
