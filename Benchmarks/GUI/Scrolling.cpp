#include "Classes/Core/Event.h"
#include "Classes/GUI/Display.h"
#include "Classes/GUI/Interface.h"
#include "Classes/GUI/Widgets/ListBox.h"
#include "Classes/GUI/Widgets/TreeView.h"
#include "Tests/GUI/Support/FakeDesktop.h"
#include "Tests/Support/CompareSpeeds.h"

namespace BrelkEngine::Testing {
namespace {

constexpr iVec2 VIEW(300, 400);

using Builder = std::shared_ptr<Widget> (*)(const std::shared_ptr<Widget>& parent, int rows);

std::shared_ptr<Widget> List(const std::shared_ptr<Widget>& parent, int rows) {
    auto list = CreateListBox(0, 0, VIEW.x, VIEW.y, parent);
    for (int i = 0; i < rows; ++i) list->AddItem("Row " + WString(i));
    return list;
}

std::shared_ptr<Widget> Tree(const std::shared_ptr<Widget>& parent, int rows) {
    auto tree = CreateTreeView(0, 0, VIEW.x, VIEW.y, parent);
    for (int i = 0; i < rows; ++i) tree->GetRoot()->AddNode("Row " + WString(i));
    return tree;
}

/// One notch of the wheel and the paint that follows.
struct ScrollStep {
    ScrollStep(Builder build, int rows)
        : window(CreateWindow("", 0, 0, VIEW.x, VIEW.y, GetDisplays()[0], WINDOW_TITLEBAR)),
          widget(build(CreateInterface(window)->GetRoot(), rows)) {}

    void operator()() const {
        widget->MouseWheel(1, 0, 0);
        window->Paint(0, 0, VIEW.x, VIEW.y);
    }

    std::shared_ptr<Window> window;
    std::shared_ptr<Widget> widget;
};

/// The aim is a ratio of at most 10, with blocks only for the rows in view.
void TenThousandRowsAgainstOneThousand(benchmark::State& state, Builder build) {
    const FakeDesktop desktop;
    const ScrollStep large(build, 10000), small(build, 1000);
    CompareSpeeds(state, large, small);
    state.counters["blocks"] = double(large.widget->GetBlocks().size());
    Core::ClearEvents();
}
BENCHMARK_CAPTURE(TenThousandRowsAgainstOneThousand, List, List)->Unit(benchmark::kMillisecond)->Iterations(200);
BENCHMARK_CAPTURE(TenThousandRowsAgainstOneThousand, Tree, Tree)->Unit(benchmark::kMillisecond)->Iterations(200);

} // namespace
} // namespace BrelkEngine::Testing
