#include "Classes/Navigation/Detour.h"

#include "Classes/Core/Report.h"

namespace BrelkEngine::Navigation {

namespace {

constexpr int MAX_TILE_POLYGONS = 640;
constexpr int MAX_SEARCH_NODES = 2048;
constexpr int MAX_AGENTS = 1000;

/// From coarse to fine.
constexpr struct {
    unsigned char divisions, rings, depth;
} AVOIDANCE_LEVELS[] = {{5, 2, 1}, {5, 2, 2}, {7, 2, 3}, {7, 3, 3}};

} // namespace

Detour::Detour(const BuildSettings& settings, const Vec3& origin, int tileCount) {
    filter.setIncludeFlags(POLYGON_WALKABLE);

    const dtNavMeshParams grid{
        {origin.x, origin.y, origin.z}, settings.GetTileSize(), settings.GetTileSize(), tileCount, MAX_TILE_POLYGONS};
    if (const dtStatus status = mesh.init(&grid); dtStatusFailed(status)) {
        if (dtStatusDetail(status, DT_OUT_OF_MEMORY)) Print("Error: Out of memory.");
        if (dtStatusDetail(status, DT_INVALID_PARAM)) Print("Error: Invalid parameter.");
        RuntimeError("Could not init navmesh.");
    }
    if (dtStatusFailed(query.init(&mesh, MAX_SEARCH_NODES))) RuntimeError("Could not init Detour navmesh query");
    if (!crowd.init(MAX_AGENTS, settings.agentRadius, &mesh)) RuntimeError("Could not allocate navmesh.");

    dtObstacleAvoidanceParams avoidance = *crowd.getObstacleAvoidanceParams(0);
    avoidance.velBias = 0.5f;
    for (int level = 0; const auto& [divisions, rings, depth] : AVOIDANCE_LEVELS) {
        avoidance.adaptiveDivs = divisions;
        avoidance.adaptiveRings = rings;
        avoidance.adaptiveDepth = depth;
        crowd.setObstacleAvoidanceParams(level++, &avoidance);
    }
}

dtPolyRef Detour::FindPolygon(const Vec3& point, const Vec3& halfExtents, Vec3* nearest) const {
    // The search walks every tile coordinate in the box, also those beyond the grid.
    const float limit = mesh.getParams()->tileWidth * mesh.getMaxTiles();
    const Vec3 reach(std::min(halfExtents.x, limit), halfExtents.y, std::min(halfExtents.z, limit));
    dtPolyRef polygon = 0;
    const dtStatus status =
        query.findNearestPoly(&point.x, &reach.x, &filter, &polygon, nearest ? &nearest->x : nullptr);
    return dtStatusSucceed(status) ? polygon : 0;
}

} // namespace BrelkEngine::Navigation
