#include "Classes/Materials/Texture.h"

#include "Classes/Rendering/RenderingThreadManager.h"
#include "Tests/Images/Support/DecodeWithLibpng.h"
#include "Tests/Images/Support/ImageFixtures.h"
#include "Tests/Support/CompareSpeeds.h"

namespace BrelkEngine::Testing {
namespace {

/// Forty images with all their mipmaps. The aim is a ratio of at most 2.
void LoadTexturesAgainstLibpng(benchmark::State& state) {
    constexpr int COUNT = 40, SIDE = 512;
    const auto plugin = LoadImagePlugin();
    const auto stream = CreateBufferStream(nullptr, "photograph.png");
    LoadPixmap(PHOTOGRAPH, LOAD_QUIET)->Resize(SIDE, SIDE)->Save(stream);
    const auto file = stream->GetBuffer();
    const auto repeat = [&](auto load) {
        for (int i = 0; i < COUNT; ++i)
            if (!load()) state.SkipWithError("the image did not load");
    };
    const auto withEngine = [&] {
        repeat([&] { return LoadTexture(CreateBufferStream(file), LOAD_QUIET) != nullptr; });
        Render::GetRenderingThreadManager()->Publish(); // as each frame does; what is queued keeps its memory
    };
    CompareSpeeds(state, withEngine, [&] { repeat([&] { return DecodeWithLibpng(*file); }); });
}
BENCHMARK(LoadTexturesAgainstLibpng)->Unit(benchmark::kMillisecond)->Iterations(10);

} // namespace
} // namespace BrelkEngine::Testing
