#include "Classes/Files/FileSystem.h"
#include "Classes/Scene/Pivot.h"
#include "Classes/Scene/World.h"
#include "Classes/Scripting/Lua.h"
#include "Tests/Support/Folders.h"

#include <benchmark/benchmark.h>

namespace BrelkEngine::Testing {
namespace {

/// One frame with scripts on entities that a C++ game holds. The time for each entity should not grow with their
/// number.
void UpdateScripts(benchmark::State& state) {
    RunScripts(AppDir() + "/Scripts/Start");
    const TempFolder folder;
    const WString script =
        folder.Write("Spin.lua", "function entity:Update() self.turns = (self.turns or 0) + 1 + #self.kids end");
    const auto world = CreateWorld();
    std::vector<std::shared_ptr<Entity>> entities;
    for (int i = 0; i < state.range(0); ++i) {
        entities.push_back(CreatePivot(world));
        entities.back()->AttachScript(script);
    }
    for (auto _ : state) world->Update();
    state.SetItemsProcessed(state.iterations() * state.range(0));
}
BENCHMARK(UpdateScripts)->Arg(1'000)->Arg(16'000)->Unit(benchmark::kMillisecond);

} // namespace
} // namespace BrelkEngine::Testing
