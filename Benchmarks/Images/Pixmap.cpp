#include "Tests/Images/Support/ImageFixtures.h"

#include <benchmark/benchmark.h>
#include <chrono>
#include <png.h>

namespace BrelkEngine::Testing {
namespace {

/// Alternates the two jobs, so that both meet the same load, and reports the ratio of their best times.
template <class Ours, class Baseline>
void Compare(benchmark::State& state, Ours ours, Baseline baseline) {
    const auto time = [](auto& job) {
        const auto start = std::chrono::steady_clock::now();
        job();
        benchmark::ClobberMemory();
        return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
    };
    double bestOurs = INFINITY, bestBaseline = INFINITY;
    for (auto _ : state) {
        bestOurs = Min(bestOurs, time(ours));
        bestBaseline = Min(bestBaseline, time(baseline));
    }
    state.counters["ratio"] = bestOurs / bestBaseline;
}

/// The aim is a ratio of at most 3.
void SwapChannelsAgainstMemcpy(benchmark::State& state) {
    const auto source = MakeNoise(4096, 4096, TEXTURE_RGBA), destination = CreatePixmap(source->size, TEXTURE_BGRA);
    Compare(
        state, [&] { source->Convert(TEXTURE_BGRA, destination); },
        [&] { std::memcpy(destination->Data(), source->Data(), source->pixels->GetSize()); });
}
BENCHMARK(SwapChannelsAgainstMemcpy)->Unit(benchmark::kMillisecond)->Iterations(20);

/// The aim is a ratio of at most 1.3.
void LoadPngAgainstLibpng(benchmark::State& state) {
    const auto plugin = LoadImagePlugin();
    const auto stream = CreateBufferStream(nullptr, "photograph.png");
    LoadPixmap(PHOTOGRAPH, LOAD_QUIET)->Resize(2048, 2048)->Save(stream);
    const auto file = stream->GetBuffer();
    const auto withLibpng = [&] {
        png_image image{};
        image.version = PNG_IMAGE_VERSION;
        png_image_begin_read_from_memory(&image, file->Data(), file->GetSize());
        const auto pixels = std::make_unique_for_overwrite<uint8_t[]>(PNG_IMAGE_SIZE(image));
        if (!png_image_finish_read(&image, nullptr, pixels.get(), 0, nullptr)) state.SkipWithError(image.message);
    };
    const auto withEngine = [&] {
        if (!LoadPixmap(CreateBufferStream(file))) state.SkipWithError("the image did not load");
    };
    Compare(state, withEngine, withLibpng);
}
BENCHMARK(LoadPngAgainstLibpng)->Unit(benchmark::kMillisecond)->Iterations(20);

} // namespace
} // namespace BrelkEngine::Testing
