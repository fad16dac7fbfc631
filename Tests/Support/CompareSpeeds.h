#pragma once

#include <algorithm>
#include <benchmark/benchmark.h>
#include <chrono>
#include <cmath>

namespace BrelkEngine::Testing {

/// Alternates the two jobs, so that both meet the same load, and reports the ratio of their best times.
template <class Ours, class Baseline>
void CompareSpeeds(benchmark::State& state, Ours ours, Baseline baseline) {
    const auto time = [](auto& job) {
        const auto start = std::chrono::steady_clock::now();
        job();
        benchmark::ClobberMemory();
        return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
    };
    double bestOurs = INFINITY, bestBaseline = INFINITY;
    for (auto _ : state) {
        bestOurs = std::min(bestOurs, time(ours));
        bestBaseline = std::min(bestBaseline, time(baseline));
    }
    state.counters["ratio"] = bestOurs / bestBaseline;
}

} // namespace BrelkEngine::Testing
