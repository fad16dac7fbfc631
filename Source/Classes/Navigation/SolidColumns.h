#pragma once

// For the sources of this folder only.

#include "Classes/Math/Vector.h"

#include <span>
#include <vector>

namespace BrelkEngine::Navigation {

/// Columns of space around the middles of square cells, the first of which has its corner at `origin`.
struct ColumnGrid {
    Vec3 origin;
    float cellSize;
    int width, depth;
};

/// A stretch of one column that lies inside a solid.
struct SolidStretch {
    int x, z;
    float bottom, top;
};

/// Finds what a surface encloses, given its triangles, whose fronts are outside. A column in which the surface is open
/// has no inside, so a single sheet encloses nothing.
std::vector<SolidStretch> FindInside(std::span<const Vec3> triangles, const ColumnGrid& grid);

} // namespace BrelkEngine::Navigation
