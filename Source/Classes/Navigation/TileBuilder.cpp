#include "Classes/Navigation/TileBuilder.h"

#include "Classes/Core/Report.h"
#include "Classes/Navigation/NavMeshDebugger.h"

#include <recastnavigation/DetourAlloc.h>
#include <recastnavigation/DetourNavMeshBuilder.h>
#include <recastnavigation/Recast.h>
#include <recastnavigation/RecastDebugDraw.h>

namespace BrelkEngine::Navigation {

namespace {

constexpr float MAX_SLOPE = 45;
constexpr int LAYERS_PER_TILE_WIDTH = 128;

template <class T>
using Owned = std::unique_ptr<T, void (*)(T*)>;

rcConfig MakeConfig(const TileInput& input) {
    const BuildSettings& settings = input.settings;
    rcConfig config{};
    config.tileSize = settings.tileCells;
    config.cs = settings.cellSize;
    config.ch = settings.GetTileSize() / LAYERS_PER_TILE_WIDTH;
    config.walkableHeight = Ceil(settings.agentHeight / config.ch);
    config.walkableClimb = Floor(settings.maxClimb / config.ch);
    config.walkableRadius = settings.GetRadiusCells();
    config.maxEdgeLen = settings.maxEdgeCells;
    config.maxSimplificationError = 1.3f;
    config.minRegionArea = 64;
    config.mergeRegionArea = 400;
    config.maxVertsPerPoly = 6;
    config.borderSize = settings.GetBorderCells();
    config.width = config.height = config.tileSize + 2 * config.borderSize;
    config.detailSampleDist = config.cs * 6;
    config.detailSampleMaxError = config.ch;

    const Vec3 border = Vec3(1, 0, 1) * (config.borderSize * config.cs);
    const Vec3 low = input.bounds.min - border, high = input.bounds.max + border;
    rcVcopy(config.bmin, &low.x);
    rcVcopy(config.bmax, &high.x);
    return config;
}

/// The stages of one build and what they hand on.
class Builder {
public:
    explicit Builder(const TileInput& input) : input(input), config(MakeConfig(input)) {}

    TileOutput Run() {
        if (!Rasterize() || !FindRegions() || !MakePolygons()) return {};
        NavMeshDebugger debugger;
        duDebugDrawPolyMesh(&debugger, *polygons);
        return {MakeDetourData(), std::move(debugger.lines), std::move(debugger.triangles)};
    }

private:
    bool Rasterize() {
        if (!rcCreateHeightfield(&context, *solid, config.width, config.height, config.bmin, config.bmax, config.cs,
                                 config.ch)) {
            Print("Error: Failed to create heightfield.");
            return false;
        }
        const float flattest = Cos(MAX_SLOPE);
        for (size_t first = 0; first < input.triangles.size(); first += 3) {
            const Vec3 &a = input.triangles[first], &b = input.triangles[first + 1], &c = input.triangles[first + 2];
            const bool walkable = (b - a).Cross(c - a).Normalize().y > flattest;
            rcRasterizeTriangle(&context, &a.x, &c.x, &b.x, walkable ? RC_WALKABLE_AREA : RC_NULL_AREA, *solid, 1);
        }
        rcFilterLowHangingWalkableObstacles(&context, config.walkableClimb, *solid);
        rcFilterLedgeSpans(&context, config.walkableHeight, config.walkableClimb, *solid);
        rcFilterWalkableLowHeightSpans(&context, config.walkableHeight, *solid);
        return true;
    }

    bool FindRegions() {
        return rcBuildCompactHeightfield(&context, config.walkableHeight, config.walkableClimb, *solid, *open) &&
               rcErodeWalkableArea(&context, config.walkableRadius, *open) && rcBuildDistanceField(&context, *open) &&
               rcBuildRegions(&context, *open, config.borderSize, config.minRegionArea, config.mergeRegionArea);
    }

    bool MakePolygons() {
        if (!rcBuildContours(&context, *open, config.maxSimplificationError, config.maxEdgeLen, *contours) ||
            contours->nconts == 0 || !rcBuildPolyMesh(&context, *contours, config.maxVertsPerPoly, *polygons))
            return false;
        for (int i = 0; i < polygons->npolys; ++i)
            polygons->flags[i] = polygons->areas[i] == RC_WALKABLE_AREA ? POLYGON_WALKABLE : 0;
        return rcBuildPolyMeshDetail(&context, *polygons, *open, config.detailSampleDist, config.detailSampleMaxError,
                                     *detail);
    }

    void FillCreateParams(dtNavMeshCreateParams& parameters) const {
        parameters.verts = polygons->verts;
        parameters.vertCount = polygons->nverts;
        parameters.polys = polygons->polys;
        parameters.polyFlags = polygons->flags;
        parameters.polyAreas = polygons->areas;
        parameters.polyCount = polygons->npolys;
        parameters.nvp = polygons->nvp;
        parameters.detailMeshes = detail->meshes;
        parameters.detailVerts = detail->verts;
        parameters.detailVertsCount = detail->nverts;
        parameters.detailTris = detail->tris;
        parameters.detailTriCount = detail->ntris;
        parameters.walkableHeight = input.settings.agentHeight;
        parameters.walkableRadius = input.settings.agentRadius;
        parameters.walkableClimb = input.settings.maxClimb;
        parameters.tileX = input.index.x;
        parameters.tileY = input.index.y;
        rcVcopy(parameters.bmin, &input.bounds.min.x);
        rcVcopy(parameters.bmax, &input.bounds.max.x);
        parameters.cs = config.cs;
        parameters.ch = config.ch;
        parameters.buildBvTree = true;
    }

    std::vector<unsigned char> MakeDetourData() const {
        dtNavMeshCreateParams parameters{};
        FillCreateParams(parameters);
        unsigned char* data = nullptr;
        int size = 0;
        if (!dtCreateNavMeshData(&parameters, &data, &size)) return {};
        const Owned<void> owner(data, dtFree);
        return {data, data + size};
    }

    const TileInput& input;
    const rcConfig config;
    rcContext context{false};
    Owned<rcHeightfield> solid{rcAllocHeightfield(), rcFreeHeightField};
    Owned<rcCompactHeightfield> open{rcAllocCompactHeightfield(), rcFreeCompactHeightfield};
    Owned<rcContourSet> contours{rcAllocContourSet(), rcFreeContourSet};
    Owned<rcPolyMesh> polygons{rcAllocPolyMesh(), rcFreePolyMesh};
    Owned<rcPolyMeshDetail> detail{rcAllocPolyMeshDetail(), rcFreePolyMeshDetail};
};

} // namespace

Aabb BuildSettings::Widen(const Aabb& box) const {
    const Vec3 margin = Vec3(1, 0, 1) * std::max(2 * agentRadius, GetBorderCells() * cellSize);
    return {box.min - margin, box.max + margin};
}

TileOutput BuildTile(const TileInput& input) {
    return Builder(input).Run();
}

} // namespace BrelkEngine::Navigation
