#pragma once

// For the sources of this folder only.

#include "Classes/Navigation/TileBuilder.h"

#include <recastnavigation/DetourCrowd.h>
#include <recastnavigation/DetourNavMesh.h>
#include <recastnavigation/DetourNavMeshQuery.h>

namespace BrelkEngine::Navigation {

/// The library's side of a navigation mesh. Everything here is in the mesh's space.
struct Detour {
    /// Raises an error when the library refuses, as it does beyond 4096 tiles.
    Detour(const BuildSettings& settings, const Vec3& origin, int tileCount);

    /// 0 when no polygon lies within the half extents.
    dtPolyRef FindPolygon(const Vec3& point, const Vec3& halfExtents, Vec3* nearest = nullptr) const;

    /// Moves the agents on, and keeps them from walking through each other, which the crowd does not.
    void UpdateCrowd(float seconds);

    /// How far from a point an agent of that size looks for the mesh.
    static Vec3 GetReach(float radius, float height) { return Vec3(radius, height, radius) * 2.01f; }

    dtQueryFilter filter;
    dtNavMesh mesh;
    dtNavMeshQuery query;
    dtCrowd crowd;
    float unchangedFor = 0; ///< Seconds since a tile was built.
};

} // namespace BrelkEngine::Navigation
