#include "Classes/Navigation/NavMesh.h"

#include "Classes/Core/Thread.h"
#include "Classes/Models/Primitives.h"
#include "Classes/Physics/Collider.h"
#include "Classes/Scene/World.h"
#include "Tests/Support/CompareSpeeds.h"

#include <recastnavigation/DetourAlloc.h>
#include <recastnavigation/DetourNavMeshBuilder.h>
#include <recastnavigation/Recast.h>

#include <atomic>
#include <ctime>
#include <thread>

namespace BrelkEngine {
namespace {

constexpr float SIZE = 200, HEIGHT = 32;

// The same for both sides.
constexpr int TILES = 8, TILE_CELLS = 100, BORDER_CELLS = 5;
constexpr float CELL_SIZE = SIZE / TILES / TILE_CELLS, CELL_HEIGHT = CELL_SIZE / 2;

/// Rolling ground in one mesh, with a top and no bottom.
std::shared_ptr<Mesh> MakeGround(int cells) {
    std::vector<Vertex> vertices;
    std::vector<uint32_t> indices;
    for (int z = 0; z <= cells; ++z) {
        for (int x = 0; x <= cells; ++x) {
            const float u = x * SIZE / cells - SIZE / 2, v = z * SIZE / cells - SIZE / 2;
            vertices.emplace_back(Vec3(u, 2 * std::sin(u / 9) * std::cos(v / 7), v), Vec3(), Vec2());
            const uint32_t a = x + z * (cells + 1), b = a + cells + 1;
            if (x < cells && z < cells) indices.insert(indices.end(), {a, b, a + 1, a + 1, b, b + 1});
        }
    }
    return CreateMesh(MESH_TRIANGLES, std::move(vertices), std::move(indices));
}

std::shared_ptr<Model> PlaceGround(const std::shared_ptr<World>& world, const std::shared_ptr<Mesh>& mesh) {
    const auto ground = CreateModel(world);
    ground->AddMesh(mesh);
    ground->UpdateBounds();
    ground->SetCollider(CreateMeshCollider(mesh));
    return ground;
}

template <class T>
using Owned = std::unique_ptr<T, void (*)(T*)>;

void BuildRecastTile(const std::vector<float>& vertices, const std::vector<int>& triangles, int column, int row) {
    rcContext context(false);
    const Owned<rcHeightfield> solid(rcAllocHeightfield(), rcFreeHeightField);
    const Owned<rcCompactHeightfield> open(rcAllocCompactHeightfield(), rcFreeCompactHeightfield);
    const Owned<rcContourSet> contours(rcAllocContourSet(), rcFreeContourSet);
    const Owned<rcPolyMesh> polygons(rcAllocPolyMesh(), rcFreePolyMesh);
    const Owned<rcPolyMeshDetail> detail(rcAllocPolyMeshDetail(), rcFreePolyMeshDetail);

    constexpr float TILE = SIZE / TILES, BORDER = BORDER_CELLS * CELL_SIZE;
    constexpr int WIDTH = TILE_CELLS + 2 * BORDER_CELLS, WALKABLE_HEIGHT = int(1.8f / CELL_HEIGHT) + 1, CLIMB = 4;
    const float left = column * TILE - SIZE / 2, near = row * TILE - SIZE / 2;
    const float low[] = {left - BORDER, -HEIGHT / 2, near - BORDER};
    const float high[] = {left + TILE + BORDER, HEIGHT / 2, near + TILE + BORDER};
    const int count = triangles.size() / 3;
    std::vector<unsigned char> areas(count);
    rcMarkWalkableTriangles(&context, 45, vertices.data(), vertices.size() / 3, triangles.data(), count, areas.data());
    rcCreateHeightfield(&context, *solid, WIDTH, WIDTH, low, high, CELL_SIZE, CELL_HEIGHT);
    rcRasterizeTriangles(&context, vertices.data(), vertices.size() / 3, triangles.data(), areas.data(), count, *solid);
    rcFilterLowHangingWalkableObstacles(&context, CLIMB, *solid);
    rcFilterLedgeSpans(&context, WALKABLE_HEIGHT, CLIMB, *solid);
    rcFilterWalkableLowHeightSpans(&context, WALKABLE_HEIGHT, *solid);
    rcBuildCompactHeightfield(&context, WALKABLE_HEIGHT, CLIMB, *solid, *open);
    rcErodeWalkableArea(&context, 2, *open);
    rcBuildDistanceField(&context, *open);
    rcBuildRegions(&context, *open, BORDER_CELLS, 64, 400);
    rcBuildContours(&context, *open, 1.3f, 12, *contours);
    rcBuildPolyMesh(&context, *contours, 6, *polygons);
    rcBuildPolyMeshDetail(&context, *polygons, *open, CELL_SIZE * 6, CELL_HEIGHT, *detail);
    benchmark::DoNotOptimize(detail->ntris);
}

/// `ratio` compares building 64 tiles over a mesh of 80,000 triangles to Recast alone, which gets as many threads and,
/// for each tile, the triangles that reach into it. It should stay below 2.
void BuildTiles(benchmark::State& state) {
    const auto world = CreateWorld();
    const auto mesh = MakeGround(200);
    const auto ground = PlaceGround(world, mesh);
    const auto navMesh = CreateNavMesh(world, SIZE, HEIGHT, SIZE, TILES, TILES, CELL_SIZE);

    std::vector<float> vertices;
    for (const Vertex& vertex : mesh->vertices)
        vertices.insert(vertices.end(), {vertex.position.x, vertex.position.y, vertex.position.z});
    std::vector<std::vector<int>> triangles(TILES * TILES);
    for (int tile = 0; tile < TILES * TILES; ++tile) {
        const auto reaches = [&](float coordinate, int index) {
            const float offset = (coordinate + SIZE / 2) / (SIZE / TILES) - index;
            return offset > -0.1f && offset < 1.1f;
        };
        for (size_t i = 0; i < mesh->indices.size(); i += 3) {
            const Vec3& corner = mesh->vertices[mesh->indices[i]].position;
            if (!reaches(corner.x, tile / TILES) || !reaches(corner.z, tile % TILES)) continue;
            for (const int k : {0, 1, 2}) triangles[tile].push_back(mesh->indices[i + k]);
        }
    }

    const auto buildWithRecast = [&] {
        std::atomic<int> next = 0;
        std::vector<std::jthread> threads;
        for (int i = 0; i < CountCores(); ++i)
            threads.emplace_back([&] {
                for (int tile; (tile = next++) < TILES * TILES;)
                    BuildRecastTile(vertices, triangles[tile], tile / TILES, tile % TILES);
            });
    };
    Testing::CompareSpeeds(state, [&] { navMesh->Build(); }, buildWithRecast);
}

/// `longest` is the most that one update takes of the game thread's time, in milliseconds, while an obstacle moves
/// about on a mesh of a million triangles. It should stay below 10.
void MoveAnObstacle(benchmark::State& state) {
    const auto getMilliseconds = [] {
        timespec used{};
        clock_gettime(CLOCK_THREAD_CPUTIME_ID, &used);
        return used.tv_sec * 1e3 + used.tv_nsec / 1e6;
    };
    const auto world = CreateWorld();
    const auto ground = PlaceGround(world, MakeGround(708));
    const auto obstacle = CreateBox(world, 2, 2, 2);
    const auto navMesh = CreateNavMesh(world, SIZE, HEIGHT, SIZE, TILES, TILES, CELL_SIZE);
    navMesh->Build();
    for (int i = 0; i < 10; ++i) world->Update(1000); // the physics thread prepares the ground

    double longest = 0;
    int step = 0;
    for (auto _ : state) {
        obstacle->SetPosition(++step % 100 - 50, 1, 20);
        const double start = getMilliseconds();
        world->Update(1000);
        longest = std::max(longest, getMilliseconds() - start);
    }
    state.counters["longest"] = longest;
}

/// `ratio` compares 4096 tiles to a single one, while something moves above them. It should stay below 2.
void UpdateWithNothingToBuild(benchmark::State& state) {
    const auto world = CreateWorld();
    const auto large = CreateNavMesh(world, 640, 10, 640, 64, 64), small = CreateNavMesh(world, 10, 10, 10, 1, 1);
    const auto update = [](NavMesh& mesh) {
        for (int i = 0; i < 100; ++i) mesh.Invalidate({Vec3(0, 50, 0), Vec3(1, 51, 1)});
        mesh.Update(60);
    };
    Testing::CompareSpeeds(state, [&] { update(*large); }, [&] { update(*small); });
}

BENCHMARK(BuildTiles)->Iterations(5)->Unit(benchmark::kMillisecond);
BENCHMARK(UpdateWithNothingToBuild)->Iterations(2000)->Unit(benchmark::kMicrosecond);
BENCHMARK(MoveAnObstacle)->Iterations(300)->UseRealTime()->Unit(benchmark::kMillisecond);

} // namespace
} // namespace BrelkEngine
