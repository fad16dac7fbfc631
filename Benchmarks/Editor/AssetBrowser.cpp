// Opening a folder should cost little more than listing it, and scrolling the same whatever the number of files.

#include "Editor/Browser/AssetBrowser.h"

#include "Classes/Files/FileSystem.h"
#include "Classes/GUI/Widgets/ScrollPanel.h"
#include "Tests/Editor/Support/EditorTest.h"

#include <benchmark/benchmark.h>

namespace BrelkEngine::Testing {
namespace {

class FullFolder : public EditorTest {
public:
    explicit FullFolder(int64_t count) {
        setenv("XDG_DATA_HOME", home.Path().c_str(), true);
        SetPrintEnabled(false);
        for (int64_t i = 0; i < count; ++i) folder.Write("Files/" + String(i) + ".txt", "");
        Start();
        Editor::program->OpenFolder(folder.Path());
    }

    void TestBody() override {}
};

void ListFolder(benchmark::State& state) {
    const FullFolder editor(state.range());
    for (auto _ : state)
        for (const WString& name : LoadDir("Files", false)) benchmark::DoNotOptimize(FileType("Files/" + name, false));
}
BENCHMARK(ListFolder)->Arg(10000)->Unit(benchmark::kMillisecond);

void OpenFolder(benchmark::State& state) {
    const FullFolder editor(state.range());
    for (auto _ : state) {
        Editor::program->assetbrowser->SelectFolder("Files");
        Editor::program->assetbrowser->SelectFolder({});
    }
}
BENCHMARK(OpenFolder)->Arg(10000)->Unit(benchmark::kMillisecond);

void Scroll(benchmark::State& state) {
    const FullFolder editor(state.range());
    const auto browser = Editor::program->assetbrowser;
    browser->SelectFolder("Files");
    for (int direction = 1; auto _ : state) {
        browser->fileView->MouseWheel(5 * direction, 0, 0);
        direction = -direction;
    }
}
BENCHMARK(Scroll)->Arg(100)->Arg(10000)->Unit(benchmark::kMillisecond);

} // namespace
} // namespace BrelkEngine::Testing
