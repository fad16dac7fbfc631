#include "Classes/Navigation/NavMesh.h"

#include "Classes/Core/Report.h"
#include "Classes/Core/Thread.h"
#include "Classes/Materials/Material.h"
#include "Classes/Materials/ShaderFamily.h"
#include "Classes/Math/Quat.h"
#include "Classes/Math/Transform.h"
#include "Classes/Navigation/Detour.h"
#include "Classes/Navigation/NavAgent.h"
#include "Classes/Navigation/NavTile.h"
#include "Classes/Scene/World.h"

namespace BrelkEngine {

using namespace Navigation;

namespace {

constexpr int MAX_PATH_POLYGONS = 256;
constexpr float ON_MESH_TOLERANCE = 0.01f;
constexpr int MAX_TILE_CELLS = 4096;
constexpr int MAX_RADIUS_CELLS = 127; // Recast measures distances in half cells, in a byte
constexpr int MAX_TILES = 4096;

std::shared_ptr<Material> MakeDebugMaterial(const Vec4& color) {
    auto material = std::make_shared<Material>();
    material->SetShaderFamily(LoadShaderFamily("Shaders/Unlit.json"));
    material->SetColor(color);
    material->SetTransparent(color.w < 1);
    return material;
}

/// What is wrong with the numbers for a navigation mesh; null when nothing is.
const char* FindFault(const Vec3& size, int tilesX, int tilesZ, float cellSize, float agentRadius, float agentHeight,
                      float maxClimb) {
    const auto within = [](float value, float least, float most) { return value >= least && value <= most; };
    const auto isLength = [](float value) { return value > 0 && std::isfinite(value); };
    const float tileSize = size.x / tilesX;
    if (!isLength(size.x) || !isLength(size.y) || !isLength(size.z))
        return "The width, the height and the depth must be above 0.";
    if (!within(tilesX, 1, MAX_TILES) || !within(tilesZ, 1, MAX_TILES) || tilesX * tilesZ > MAX_TILES)
        return "There must be at least one tile each way, and at most 4096 in all.";
    if (Round(size.z / tilesZ) != Round(tileSize))
        return "The tiles must be square: width / tiles along X and depth / tiles along Z differ.";
    if (!isLength(cellSize) || !within(tileSize / cellSize, 1, MAX_TILE_CELLS))
        return "The cell size must divide a tile into 1 to 4096 cells each way.";
    if (!isLength(agentRadius) || agentRadius / cellSize > MAX_RADIUS_CELLS)
        return "The agent radius must be above 0 and at most 127 cells.";
    if (!isLength(agentHeight)) return "The agent height must be above 0.";
    if (!(maxClimb >= 0) || !std::isfinite(maxClimb)) return "The step to climb must be 0 or more.";
    return nullptr;
}

float RandomFraction() {
    return std::min(Random(), std::nextafter(1.0f, 0.0f));
}

} // namespace

NavMesh::NavMesh() = default;
NavMesh::~NavMesh() = default;

void NavMesh::StartBuilds() {
    static const size_t maxBuilds = 2 * CountCores();
    for (size_t left = waiting.size(); left > 0 && building.size() < maxBuilds; --left) {
        NavTile* const tile = waiting.front();
        waiting.pop_front();
        if (tile->IsBuilding()) {
            waiting.push_back(tile); // until its last build is in
        } else {
            tile->StartBuild(world.get(), settings, matrix);
            building.push_back(tile);
        }
    }
}

void NavMesh::AddTile(NavTile& tile) {
    if (tile.AddTile(*detour)) empty = false;
    detour->unchangedFor = 0;
    UpdateDebugModel(tile);
}

void NavMesh::Build(float maxEdgeLength) {
    settings.maxEdgeCells = Floor(maxEdgeLength);
    Clear();
    if (world) world->InvalidateNavigation(); // what has moved so far is about to be built anyway
    for (const auto& tile : tiles) tile->Invalidate();
    for (size_t left = tiles.size(); left > 0; --left) {
        StartBuilds();
        NavTile* const tile = building.front();
        building.pop_front();
        AddTile(*tile);
    }
}

void NavMesh::Clear() {
    building.clear();
    for (const auto& tile : tiles) tile->Clear(*detour);
}

void NavMesh::Invalidate(const Aabb& area) {
    if (tiles.empty()) return;
    const Aabb reach = settings.Widen(TransformAABB(area, matrix.Inverse()));
    const Vec3 origin = tiles.front()->GetBounds().min;
    const Vec3 first = (reach.min - origin) / settings.GetTileSize(),
               last = (reach.max - origin) / settings.GetTileSize();
    for (int x = Max(Floor(first.x), 0); x <= Min(Floor(last.x), tileCount.x - 1); ++x) {
        for (int z = Max(Floor(first.z), 0); z <= Min(Floor(last.z), tileCount.y - 1); ++z) {
            NavTile& tile = *tiles[x * tileCount.y + z];
            if (tile.GetBounds().IntersectsAabb(reach)) tile.Invalidate();
        }
    }
}

void NavMesh::Update(int frequency) {
    StartBuilds();
    for (size_t left = building.size(); left > 0; --left) {
        NavTile* const tile = building.front();
        building.pop_front();
        if (tile->IsBuildDone())
            AddTile(*tile);
        else
            building.push_back(tile);
    }
    if (!empty && frequency > 0) UpdateAgents(1.0f / frequency);
}

void NavMesh::UpdateAgents(float seconds) {
    if (!detour) return;
    detour->UpdateCrowd(seconds);
    for (const auto& agent : agents.Lock()) agent->Update(seconds);
}

std::vector<Vec3> NavMesh::PlotPath(const Vec3& start, const Vec3& end) {
    if (!detour) return {};
    const Vec3 from = matrix.Inverse() * start, to = matrix.Inverse() * end;
    const Vec3 reach = Detour::GetReach(settings.agentRadius, settings.agentHeight);
    const dtPolyRef first = detour->FindPolygon(from, reach), last = detour->FindPolygon(to, reach);
    if (!first || !last) return {};

    dtPolyRef polygons[MAX_PATH_POLYGONS];
    int polygonCount = 0, pointCount = 0;
    detour->query.findPath(first, last, &from.x, &to.x, &detour->filter, polygons, &polygonCount, MAX_PATH_POLYGONS);
    if (polygonCount == 0 || polygons[polygonCount - 1] != last) return {};

    float points[MAX_PATH_POLYGONS][3];
    detour->query.findStraightPath(&from.x, &to.x, polygons, polygonCount, points[0], nullptr, nullptr, &pointCount,
                                   MAX_PATH_POLYGONS);
    std::vector<Vec3> path;
    for (const auto& [x, y, z] : std::span(points, pointCount)) path.push_back(matrix * Vec3(x, y, z));
    return path;
}

Vec3 NavMesh::RandomPoint() {
    dtPolyRef polygon = 0;
    Vec3 point;
    const bool found =
        detour && dtStatusSucceed(detour->query.findRandomPoint(&detour->filter, RandomFraction, &polygon, &point.x));
    return found ? matrix * point : Vec3();
}

bool NavMesh::IntersectsPoint(const Vec3& point, float radius, float height) {
    const Vec3 local = matrix.Inverse() * point;
    Vec3 nearest;
    return detour && detour->FindPolygon(local, {radius, height, radius}, &nearest) &&
           local.DistanceToPoint(nearest) <= ON_MESH_TOLERANCE;
}

void NavMesh::SetPosition(const Vec3& position) {
    SetMatrix(Mat4(position, matrix.GetQuaternion()));
}
void NavMesh::SetRotation(const Quat& rotation) {
    SetMatrix(Mat4(matrix.GetPosition(), rotation));
}
void NavMesh::SetRotation(const Vec3& angles) {
    SetRotation(Quat(angles));
}

void NavMesh::SetMatrix(const Mat4& value) {
    matrix = value;
    for (const auto& tile : tiles) UpdateDebugModel(*tile);
}

void NavMesh::SetDebugging(bool on) {
    debugging = on;
    if (on && !faceMaterial) {
        faceMaterial = MakeDebugMaterial({0, 1, 1, 0.5f});
        edgeMaterial = MakeDebugMaterial({0, 0, 0, 1});
    }
    for (const auto& tile : tiles) UpdateDebugModel(*tile);
}

void NavMesh::UpdateDebugModel(NavTile& tile) {
    tile.BuildDebugModel(debugging ? world : nullptr, matrix, edgeMaterial, faceMaterial);
}

std::shared_ptr<NavMesh> CreateNavMesh(const std::shared_ptr<World>& world, float width, float height, float depth,
                                       int tilesX, int tilesZ, float cellSize, float agentRadius, float agentHeight,
                                       float maxClimb, float) {
    if (const char* fault =
            FindFault({width, height, depth}, tilesX, tilesZ, cellSize, agentRadius, agentHeight, maxClimb)) {
        Print(String("Error: Invalid creation parameters: ") + fault);
        return nullptr;
    }

    // Tiles only connect when each holds a whole number of cells, so the cell size gives way a little.
    const float tileSize = width / tilesX;
    const int tileCells = Round(tileSize / cellSize);
    const Vec3 origin = Vec3(width, height, depth) * -0.5f;
    auto mesh = std::make_shared<NavMesh>();
    mesh->world = world;
    mesh->boxHeight = height;
    mesh->settings = {tileSize / tileCells, tileCells, agentRadius, agentHeight, maxClimb};
    mesh->detour = std::make_unique<Detour>(mesh->settings, origin, tilesX * tilesZ);
    mesh->tileCount = {tilesX, tilesZ};
    for (int x = 0; x < tilesX; ++x) {
        for (int z = 0; z < tilesZ; ++z) {
            const Vec3 low = origin + Vec3(x, 0, z) * tileSize;
            const Aabb bounds(low, low + Vec3(tileSize, height, tileSize));
            mesh->tiles.push_back(std::make_shared<NavTile>(mesh->waiting, iVec2(x, z), bounds));
        }
    }
    if (world) world->navMeshes.Add(mesh);
    return mesh;
}

} // namespace BrelkEngine
