#include "Classes/Core/GameEngine.h"
#include "Classes/GUI/Display.h"
#include "Classes/Scene/PointLight.h"
#include "Tests/Engine/Support/RenderTest.h"
#include "Tests/Support/Folders.h"

#include <benchmark/benchmark.h>
#include <chrono>
#include <malloc.h>

// Single-threaded and without validation, so that a frame's time is all the work for it.

namespace BrelkEngine {
namespace {

constexpr int UNPACED = 100000; // updates a second

struct Stage {
    explicit Stage(const iVec2& size) {
        setenv("VK_ICD_FILENAMES", (Testing::RepositoryFolder() + "/.deps/lavapipe.json").c_str(), false);
        Testing::StartDesktop();
        SetMultithreading(false);
        const auto window = CreateWindow("Benchmark", 0, 0, size.x, size.y, GetDisplays().at(0), WINDOW_CLIENTCOORDS);
        if (!Testing::WaitUntilShown(window)) throw std::runtime_error("the window did not appear");
        framebuffer = CreateFramebuffer(window);
        world = CreateWorld();
        camera = CreateCamera(world);
    }

    /// Seconds per frame.
    double Draw(int frames) const {
        const auto start = std::chrono::steady_clock::now();
        for (int i = 0; i < frames; ++i) {
            world->Update(UNPACED);
            world->Render(framebuffer, false, 0);
        }
        return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count() / frames;
    }

    std::shared_ptr<World> world;
    std::shared_ptr<Camera> camera;
    std::shared_ptr<Framebuffer> framebuffer;
};

/// `ratio` is a frame with 200 small lights spread over a wall that fills the view, over a frame with one.
void ManyLights(benchmark::State& state) {
    constexpr int COLUMNS = 20, ROWS = 10, FRAMES = 20;
    const Stage stage({640, 480});
    const auto wall = CreateBox(stage.world, 30, 22, 1);
    wall->SetPosition(0, 0, 10.5f);
    std::vector<std::shared_ptr<Light>> lights;
    for (int i = 0; i < COLUMNS * ROWS; ++i) {
        const auto light = lights.emplace_back(CreatePointLight(stage.world));
        light->SetShadows(false);
        light->SetRange(0.8f);
        light->SetPosition((float(i % COLUMNS) - 9.5f) * 1.3f, (float(i / COLUMNS) - 4.5f) * 2, 9.7f);
    }
    const auto measure = [&](size_t count) {
        for (size_t i = 0; i < lights.size(); ++i) lights[i]->SetHidden(i >= count);
        stage.Draw(3);
        return stage.Draw(FRAMES);
    };

    double one = 0, all = 0;
    for (auto _ : state) {
        one += measure(1);
        all += measure(lights.size());
    }
    state.counters["ratio"] = all / one;
    state.counters["one_light_ms"] = 1000 * one / double(state.iterations());
}
BENCHMARK(ManyLights)->Iterations(5)->Unit(benchmark::kMillisecond)->UseRealTime();

/// `ratio` is the heap in use after 10,000 frames that each create and release a model, over that before them.
void ModelChurn(benchmark::State& state) {
    const Stage stage({64, 64});
    const auto churn = [&](int frames) {
        for (int i = 0; i < frames; ++i) {
            const auto model = CreateSphere(stage.world, 0.5f, 4 + i % 7);
            const auto material = CreateMaterial();
            material->SetTexture(Testing::CreateTestTexture(1, {uint32_t(i)}));
            model->SetMaterial(material);
            model->SetPosition(0, 0, 3);
            stage.Draw(1);
        }
        const auto heap = mallinfo2();
        return double(heap.uordblks + heap.hblkhd);
    };

    const double before = churn(500);
    for (auto _ : state) {
        const double after = churn(10000);
        state.counters["ratio"] = after / before;
        state.counters["growth_kb"] = (after - before) / 1024;
    }
}
BENCHMARK(ModelChurn)->Iterations(1)->Unit(benchmark::kMillisecond)->UseRealTime();

} // namespace
} // namespace BrelkEngine
