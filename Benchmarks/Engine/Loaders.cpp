#include "Classes/Files/BufferStream.h"
#include "Classes/Models/Primitives.h"
#include "Classes/Scene/Scene.h"
#include "Tests/Support/Folders.h"

#include <benchmark/benchmark.h>

namespace BrelkEngine {
namespace {

std::string WriteGrid(int side) {
    std::string text = "vn 0 1 0\n";
    const auto corner = [](int index) { return " " + std::to_string(index) + "/" + std::to_string(index) + "/1"; };
    for (int z = 0; z < side; ++z) {
        for (int x = 0; x < side; ++x) {
            const std::string across = std::to_string(x * 0.1), along = std::to_string(z * 0.1);
            text += "v " + across + " 0 " + along + "\nvt " + across + " " + along + "\n";
            if (x == 0 || z == 0) continue;
            const int last = z * side + x + 1;
            text += "f" + corner(last) + corner(last - side) + corner(last - 1) + "\n";
            text += "f" + corner(last - 1) + corner(last - side) + corner(last - side - 1) + "\n";
        }
    }
    return text;
}

/// Grids of about 100,000 and 1,000,000 triangles; the triangles per second should stay alike.
void LoadOBJ(benchmark::State& state) {
    const auto side = static_cast<int>(state.range(0));
    const std::string text = WriteGrid(side);
    const auto file = CreateStaticBuffer(text.data(), text.size());
    for (auto _ : state) benchmark::DoNotOptimize(LoadModel(nullptr, CreateBufferStream(file, "grid.obj"), LOAD_QUIET));
    state.SetItemsProcessed(state.iterations() * 2 * (side - 1) * (side - 1));
}
BENCHMARK(LoadOBJ)->Arg(224)->Arg(708)->Unit(benchmark::kMillisecond);

/// The cost per part should hardly depend on their number.
void SaveCopiedParts(benchmark::State& state) {
    const Testing::TempFolder folder;
    const auto model = CreateModel(), box = CreateBox(nullptr);
    for (int i = 0; i < state.range(0); ++i) {
        const auto part = CreateModel();
        part->AddMesh(box->lods[0]->meshes[0]);
        part->SetParent(model, false);
    }
    model->Save(folder / "model.glb", SAVE_QUIET);

    Scene scene;
    scene.entities = {LoadModel(nullptr, folder / "model.glb", LOAD_QUIET)->Copy()};
    for (auto _ : state) scene.Save(folder / "scene.json", SAVE_QUIET);
    state.SetItemsProcessed(state.iterations() * state.range(0));
}
BENCHMARK(SaveCopiedParts)->Arg(1'000)->Arg(10'000)->Unit(benchmark::kMillisecond);

} // namespace
} // namespace BrelkEngine
