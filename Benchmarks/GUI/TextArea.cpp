#include "Classes/GUI/Widgets/TextArea.h"

#include "Classes/GUI/Display.h"
#include "Classes/GUI/Interface.h"
#include "Classes/GUI/Window.h"
#include "Tests/GUI/Support/FakeDesktop.h"
#include "Tests/Support/CompareSpeeds.h"

namespace BrelkEngine::Testing {
namespace {

/// The aim is a ratio of at most 0.1: a new width breaks the lines anew without measuring their words.
void ResizingAMegabyteAgainstSettingIt(benchmark::State& state) {
    const FakeDesktop desktop;
    const auto window = CreateWindow("", 0, 0, 800, 600, GetDisplays()[0], WINDOW_TITLEBAR);
    const auto area = CreateTextArea(0, 0, 500, 500, CreateInterface(window)->GetRoot(), TEXTAREA_WORDWRAP);
    WString text;
    for (int word = 0; text.GetSize() < 1'000'000; ++word) text += WString(word) + (word % 100 ? " " : "\n");

    int width = 500;
    const auto resize = [&] { area->SetShape(0, 0, ++width, 500); };
    const auto set = [&] {
        area->SetText("");
        area->SetText(text);
    };
    set();
    CompareSpeeds(state, resize, set);
}
BENCHMARK(ResizingAMegabyteAgainstSettingIt)->Unit(benchmark::kMillisecond)->Iterations(10);

} // namespace
} // namespace BrelkEngine::Testing
