#include "Classes/GUI/Widgets/ProgressBar.h"

namespace BrelkEngine {
namespace {

constexpr float BAR_SHADE = 0.7f;

} // namespace

void ProgressBar::Draw(int, int, int, int) {
    const double fraction = progress > 0 ? std::min(progress, 1.0) : 0;
    blocks.clear();
    AddBlock(iVec2(), size, colors[COLOR_SUNKEN]);
    AddBlock(iVec2(), size, colors[COLOR_BORDER], true);
    AddBlock(iVec2(1), iVec2(int(Round((size.x - 2) * fraction)), size.y - 2), colors[COLOR_SELECTION], false, 0,
             BAR_SHADE);
}

std::shared_ptr<ProgressBar> CreateProgressBar(int x, int y, int width, int height, std::shared_ptr<Widget> parent,
                                               int style) {
    return CreateWidget<ProgressBar>("", x, y, width, height, std::move(parent), style);
}

} // namespace BrelkEngine
