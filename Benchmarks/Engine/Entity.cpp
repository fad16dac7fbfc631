#include "Classes/Models/Model.h"
#include "Classes/Rendering/RenderingThreadManager.h"
#include "Classes/Scene/Pivot.h"
#include "Classes/Scene/World.h"

#include <benchmark/benchmark.h>
#include <latch>

namespace BrelkEngine {
namespace {

/// The main thread's share of a frame, then a wait that keeps commands from piling up. The wait costs no CPU time.
void HandOver(World& world) {
    world.FlushOctreeUpdates();
    world.SyncRenderTransforms();

    const auto received = std::make_shared<std::latch>(1);
    Render::GetRenderingThreadManager()->AddCommand([received] { received->count_down(); });
    Render::GetRenderingThreadManager()->Publish();
    received->wait();
}

/// The cost per entity should hardly depend on their number: compare `items_per_second` of the two sizes.
void CreateMoveDestroy(benchmark::State& state) {
    constexpr int ROW = 250, MOVES = 4;
    const int count = static_cast<int>(state.range(0));
    const auto world = CreateWorld();

    for (auto _ : state) {
        std::vector<std::shared_ptr<Pivot>> pivots;
        for (int i = 0; i < count; ++i) pivots.push_back(CreatePivot(world));
        for (int move = 0; move < MOVES; ++move) {
            for (int i = 0; i < count; ++i) pivots[i]->SetPosition(i % ROW, move * 10, i / ROW);
            HandOver(*world);
        }
        pivots.clear();
        HandOver(*world);
    }
    state.SetItemsProcessed(state.iterations() * count);
}

/// A chain of models, each hung onto the one before. Its length should count for little here as well.
void BuildChain(benchmark::State& state) {
    const auto world = CreateWorld();
    for (auto _ : state) {
        std::vector<std::shared_ptr<Model>> links{CreateModel(world)};
        while (std::ssize(links) < state.range(0)) {
            const auto link = CreateModel(world);
            link->SetParent(links.back());
            links.push_back(link);
        }
        HandOver(*world);
        while (!links.empty()) links.pop_back();
        HandOver(*world);
    }
    state.SetItemsProcessed(state.iterations() * state.range(0));
}

BENCHMARK(CreateMoveDestroy)->Arg(6'000)->Arg(60'000)->MinWarmUpTime(1)->MinTime(2)->Unit(benchmark::kMillisecond);
BENCHMARK(BuildChain)->Arg(300)->Arg(3'000)->Unit(benchmark::kMillisecond);

} // namespace
} // namespace BrelkEngine
