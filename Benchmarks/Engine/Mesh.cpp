#include "Classes/Models/MeshUpload.h"
#include "Classes/Models/Primitives.h"

#include <benchmark/benchmark.h>

// Each pass runs on about 100,000 and 1,000,000 triangles; the triangles per second should stay alike.

namespace BrelkEngine {
namespace {

void MeshPass(benchmark::State& state, void (*pass)(Mesh&)) {
    const auto segments = static_cast<int>(state.range(0));
    const auto mesh = CreateCubeSphere(nullptr, segments, segments)->lods[0]->meshes[0];
    for (auto _ : state) pass(*mesh);
    state.SetItemsProcessed(state.iterations() * mesh->CountPrimitives());
}

#define MESH_PASS(name, ...)                                                                                           \
    BENCHMARK_CAPTURE(MeshPass, name, [](Mesh& mesh) { __VA_ARGS__; })->Arg(91)->Arg(289)->Unit(benchmark::kMillisecond)

MESH_PASS(Create, CreateMesh(MESH_TRIANGLES, mesh.vertices, mesh.indices));
MESH_PASS(Normals, mesh.UpdateNormals());
MESH_PASS(Rebuild, mesh.Rebuild());
MESH_PASS(Creases, mesh.UpdateCreases());
MESH_PASS(Pack, PackMesh(mesh));
MESH_PASS(PickGeometry, mesh.BuildPickGeometry());

} // namespace
} // namespace BrelkEngine
