#include "Tests/Images/Support/DecodeWithLibpng.h"
#include "Tests/Images/Support/ImageFixtures.h"
#include "Tests/Support/CompareSpeeds.h"

#include <benchmark/benchmark.h>

namespace BrelkEngine::Testing {
namespace {

/// The aim is a ratio of at most 3.
void SwapChannelsAgainstMemcpy(benchmark::State& state) {
    const auto source = MakeNoise(4096, 4096, TEXTURE_RGBA), destination = CreatePixmap(source->size, TEXTURE_BGRA);
    CompareSpeeds(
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
        if (!DecodeWithLibpng(*file)) state.SkipWithError("libpng did not load the image");
    };
    const auto withEngine = [&] {
        if (!LoadPixmap(CreateBufferStream(file))) state.SkipWithError("the image did not load");
    };
    CompareSpeeds(state, withEngine, withLibpng);
}
BENCHMARK(LoadPngAgainstLibpng)->Unit(benchmark::kMillisecond)->Iterations(20);

} // namespace
} // namespace BrelkEngine::Testing
