#pragma once

#include "Classes/Math/Mat4.h"
#include "Classes/Navigation/Surface.h"

#include <vector>

namespace BrelkEngine::Navigation {

/// The flag of every polygon that agents may walk on.
inline constexpr unsigned short POLYGON_WALKABLE = 1;

/// Lengths are in world units unless they are named as cells.
struct BuildSettings {
    float cellSize = 0;
    int tileCells = 0;
    float agentRadius = 0;
    float agentHeight = 0;
    float maxClimb = 0;
    int maxEdgeCells = 12;

    float GetTileSize() const { return tileCells * cellSize; }
    int GetRadiusCells() const { return static_cast<int>(std::ceil(agentRadius / cellSize)); }
    int GetBorderCells() const { return GetRadiusCells() + 3; }

    /// Widens a box along X and Z by the distance at which geometry still matters to it.
    Aabb Widen(const Aabb& box) const;
};

struct Obstacle {
    Surface surface;
    Mat4 matrix; ///< From the surface's space into the mesh's.
};

/// Everything that a build reads. Nothing of it changes, so the build shares no lock with the game thread.
struct TileInput {
    BuildSettings settings;
    iVec2 index;
    Aabb bounds;
    std::vector<Obstacle> obstacles;
};

struct TileOutput {
    std::vector<unsigned char> data; ///< A Detour tile; empty when nothing is walkable.
    std::vector<Vec3> debugLines;
    std::vector<Vec3> debugTriangles;
};

/// Runs Recast over one tile. Any thread.
TileOutput BuildTile(const TileInput& input);

} // namespace BrelkEngine::Navigation
