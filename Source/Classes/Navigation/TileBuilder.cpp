#include "Classes/Navigation/TileBuilder.h"

#include "Classes/Core/Report.h"
#include "Classes/Math/Transform.h"
#include "Classes/Navigation/FloorHeights.h"
#include "Classes/Navigation/NavMeshDebugger.h"
#include "Classes/Navigation/SolidColumns.h"

#include <recastnavigation/DetourAlloc.h>
#include <recastnavigation/DetourCommon.h>
#include <recastnavigation/DetourNavMesh.h>
#include <recastnavigation/DetourNavMeshBuilder.h>
#include <recastnavigation/Recast.h>
#include <recastnavigation/RecastDebugDraw.h>

namespace BrelkEngine::Navigation {

namespace {

constexpr float MAX_SLOPE = 45;

// Cells are at most half as high as they are wide, or large tiles would have no use for steps and slopes.
constexpr int LAYERS_PER_TILE_WIDTH = 128;
constexpr float MAX_CELL_HEIGHT = 0.5f;
constexpr int MAX_LAYERS = RC_SPAN_MAX_HEIGHT - 1;

/// Beyond any obstacle.
constexpr float FAR_UP = 1e5f;

template <class T>
using Owned = std::unique_ptr<T, void (*)(T*)>;

rcConfig MakeConfig(const TileInput& input) {
    const BuildSettings& settings = input.settings;
    rcConfig config{};
    config.tileSize = settings.tileCells;
    config.cs = settings.cellSize;
    config.ch = std::max(std::min(config.tileSize / float{LAYERS_PER_TILE_WIDTH}, MAX_CELL_HEIGHT) * config.cs,
                         input.bounds.size.y / MAX_LAYERS);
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

    const Vec3 border = Vec3(1, 0, 1) * (config.borderSize * config.cs);
    const Vec3 low = input.bounds.min - border, high = input.bounds.max + border;
    rcVcopy(config.bmin, &low.x);
    rcVcopy(config.bmax, &high.x);
    return config;
}

/// One polygon of a mesh, whose arrays it shares. Its unit is a cell, and its origin the mesh's.
struct PolygonView : rcPolyMesh {
    PolygonView(const rcPolyMesh& mesh, int index) : rcPolyMesh(mesh) {
        polys += index * 2 * nvp;
        regs += index;
        flags += index;
        areas += index;
        npolys = 1;
        ch /= std::exchange(cs, 1.0f);
        std::ranges::fill(bmin, 0.0f);
    }
    ~PolygonView() { // leaves nothing for the base to free
        verts = polys = regs = flags = nullptr;
        areas = nullptr;
    }

    /// At its narrowest, in cells. 0 when it stands on edge or lies upside down.
    float GetWidth() const {
        std::vector<Vec2> corners;
        for (int i = 0; i < nvp && polys[i] != RC_MESH_NULL_IDX; ++i)
            corners.emplace_back(verts[3 * polys[i]], verts[3 * polys[i] + 2]);
        float width = INFINITY;
        for (size_t i = 0; i < corners.size(); ++i) {
            const Vec2 start = corners[i], way = corners[(i + 1) % corners.size()] - start;
            float depth = 0; // times the length of the side
            for (const Vec2& corner : corners)
                depth = Max(depth, way.y * (corner.x - start.x) - way.x * (corner.y - start.y));
            if (depth == 0) return 0;
            width = Min(width, depth / way.Length());
        }
        return width;
    }
};

/// Triangles in the mesh's space, each with what Recast calls its area.
struct PlacedSurface {
    std::vector<Vec3> corners;
    std::vector<unsigned char> areas;
};

/// Takes away what lies below a coordinate on one axis, or with a sign of -1 above it. Two triangles that share an edge
/// get the same new corner on it.
void CutOff(std::vector<dVec3>& polygon, int axis, double limit, int sign) {
    const auto getDepth = [&](const dVec3& corner) { return (limit - corner[axis]) * sign; };
    const auto isOutside = [&](const dVec3& corner) { return getDepth(corner) > 0; };
    if (std::ranges::none_of(polygon, isOutside)) return;

    std::vector<dVec3> rest;
    for (size_t i = 0; i < polygon.size(); ++i) {
        const dVec3 &corner = polygon[i], &next = polygon[(i + 1) % polygon.size()];
        if (!isOutside(corner)) rest.push_back(corner);
        if (isOutside(corner) == isOutside(next)) continue;
        const auto& [outside, inside] = isOutside(corner) ? std::tie(corner, next) : std::tie(next, corner);
        rest.push_back(inside + (outside - inside) * (getDepth(inside) / (getDepth(inside) - getDepth(outside))));
    }
    polygon = std::move(rest);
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
        std::vector<SolidStretch> inside;
        for (const Obstacle& obstacle : input.obstacles) {
            const auto [surface, areas] = Place(obstacle);
            if (surface.empty()) continue;
            rcRasterizeTriangles(&context, &surface.data()->x, areas.data(), std::ssize(areas), *solid, 1);
            if (CanHideAgent(surface)) std::ranges::copy(FindInside(surface, GetColumns()), std::back_inserter(inside));
            triangles.insert(triangles.end(), surface.begin(), surface.end());
        }
        // After every surface, since a span takes the area of what it is merged into.
        for (const SolidStretch& stretch : inside) Fill(stretch);
        rcFilterLowHangingWalkableObstacles(&context, config.walkableClimb, *solid);
        rcFilterLedgeSpans(&context, config.walkableHeight, config.walkableClimb, *solid);
        rcFilterWalkableLowHeightSpans(&context, config.walkableHeight, *solid);
        return true;
    }

    /// What lies above, in and below the tile and its border. The rest is cut off, since Recast overruns its buffers
    /// with triangles that reach out very far.
    PlacedSurface Place(const Obstacle& obstacle) const {
        Aabb area = input.settings.Widen(input.bounds);
        area.min.y = -FAR_UP;
        area.max.y = FAR_UP;
        const Mat4& matrix = obstacle.matrix;
        const auto found = obstacle.surface.findTriangles(TransformAABB(area, matrix.Inverse()));
        const bool mirrored = matrix.GetDeterminant() < 0;
        const double flattest = Cos(MAX_SLOPE);

        PlacedSurface placed;
        std::vector<dVec3> polygon;
        for (size_t i = 0; i + 2 < found.size(); i += 3) {
            polygon.clear();
            for (const int corner : {0, mirrored ? 2 : 1, mirrored ? 1 : 2})
                polygon.emplace_back(matrix * found[i + corner]);
            const dVec3 normal = (polygon[1] - polygon[0]).Cross(polygon[2] - polygon[0]).Normalize();
            for (const int axis : {0, 2}) {
                CutOff(polygon, axis, area.min[axis], 1);
                CutOff(polygon, axis, area.max[axis], -1);
            }
            for (size_t last = 2; last < polygon.size(); ++last) {
                for (const size_t corner : {size_t(0), last - 1, last}) placed.corners.emplace_back(polygon[corner]);
                placed.areas.push_back(normal.y > flattest ? RC_WALKABLE_AREA : RC_NULL_AREA);
            }
        }
        return placed;
    }

    bool CanHideAgent(std::span<const Vec3> surface) const {
        const auto [low, high] = std::ranges::minmax(surface, {}, &Vec3::y);
        return high.y - low.y >= input.settings.agentHeight;
    }

    ColumnGrid GetColumns() const {
        return {Vec3(config.bmin[0], config.bmin[1], config.bmin[2]), config.cs, config.width, config.height};
    }

    void Fill(const SolidStretch& stretch) {
        const int bottom = Clamp(Floor((stretch.bottom - config.bmin[1]) / config.ch), 0, RC_SPAN_MAX_HEIGHT);
        const int top = Clamp(Floor((stretch.top - config.bmin[1]) / config.ch), 0, RC_SPAN_MAX_HEIGHT);
        if (top > bottom) rcAddSpan(&context, *solid, stretch.x, stretch.z, bottom, top, RC_NULL_AREA, 1);
    }

    bool FindRegions() {
        return rcBuildCompactHeightfield(&context, config.walkableHeight, config.walkableClimb, *solid, *open) &&
               rcErodeWalkableArea(&context, config.walkableRadius, *open) && rcBuildDistanceField(&context, *open) &&
               rcBuildRegions(&context, *open, config.borderSize, config.minRegionArea, config.mergeRegionArea) &&
               (!IsAnyRegionAboveItself() || DivideIntoLayers());
    }

    /// What was too small for a region stays out. A layer may be as small, and still lead on.
    bool DivideIntoLayers() {
        for (int i = 0; i < open->spanCount; ++i)
            if (!open->spans[i].reg) open->areas[i] = RC_NULL_AREA;
        return rcBuildLayerRegions(&context, *open, config.borderSize, 0);
    }

    /// As where the ground leads up a ramp and on below it. The outline of such a region crosses itself.
    bool IsAnyRegionAboveItself() const {
        for (const rcCompactCell& cell : std::span(open->cells, size_t(open->width) * open->height)) {
            const std::span spans(open->spans + cell.index, cell.count);
            for (auto span = spans.begin(); span != spans.end(); ++span)
                if (span->reg && !(span->reg & RC_BORDER_REG) &&
                    std::any_of(spans.begin(), span,
                                [&](const rcCompactSpan& below) { return below.reg == span->reg; }))
                    return true;
        }
        return false;
    }

    bool MakePolygons() {
        if (!rcBuildContours(&context, *open, config.maxSimplificationError, config.maxEdgeLen, *contours) ||
            contours->nconts == 0 || !rcBuildPolyMesh(&context, *contours, config.maxVertsPerPoly, *polygons))
            return false;
        std::fill_n(polygons->flags, polygons->npolys, POLYGON_WALKABLE);
        if (!SampleHeights()) return false;
        SnapToFloor({reinterpret_cast<Vec3*>(detail->verts), size_t(detail->nverts)});
        return true;
    }

    /// Recast takes no heights within a polygon that is narrower than two sample distances, and its time for a wide one
    /// grows with the square of the samples. So each polygon has a distance that suits its width.
    bool SampleHeights() {
        constexpr float SAMPLES_ACROSS = 4, SHORTEST = 0.25f, LONGEST = 6; // in cells

        // From the rim of a polygon's region, Recast can get to the floor above, as on stairs. Without a region it
        // follows the floor from the polygon's middle, and takes the nearest height where that ends.
        std::fill_n(polygons->regs, polygons->npolys, RC_MULTIPLE_REGS);
        polygons->maxEdgeError = config.width;

        // It leaves out samples near the edges, but takes the square of their distance for the distance. With metres
        // for the unit, none would be left on a narrow ramp.
        open->ch /= std::exchange(open->cs, 1.0f);

        std::vector<Owned<rcPolyMeshDetail>> parts;
        std::vector<rcPolyMeshDetail*> list;
        for (int i = 0; i < polygons->npolys; ++i) {
            const PolygonView polygon(*polygons, i);
            const float width = polygon.GetWidth();
            const float distance =
                width > 0 ? Clamp(width / SAMPLES_ACROSS, SHORTEST, LONGEST) : INFINITY; // only its corners
            list.push_back(parts.emplace_back(rcAllocPolyMeshDetail(), rcFreePolyMeshDetail).get());
            if (!rcBuildPolyMeshDetail(&context, polygon, *open, distance, open->ch, *list.back())) return false;
        }
        if (!rcMergePolyMeshDetails(&context, list.data(), std::ssize(list), *detail)) return false;
        for (int i = 0; i < 3 * detail->nverts; ++i)
            detail->verts[i] = detail->verts[i] * config.cs + polygons->bmin[i % 3];
        return true;
    }

    /// Recast gives heights in whole cells, rounded up. This puts points onto the surface itself, so that agents walk
    /// on the floor.
    void SnapToFloor(std::span<Vec3> points) const {
        Navigation::SnapToFloor(points, triangles, input.settings.maxClimb + 2 * config.ch + config.cs);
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
        auto& header = *reinterpret_cast<dtMeshHeader*>(data);
        --header.bvNodeCount; // The last one is blank, and would put the first polygon at a corner of the tile.
        SnapToFloor({reinterpret_cast<Vec3*>(data + dtAlign4(sizeof(header))), size_t(header.vertCount)});
        return {data, data + size};
    }

    const TileInput& input;
    const rcConfig config;
    std::vector<Vec3> triangles; ///< Of all obstacles.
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
