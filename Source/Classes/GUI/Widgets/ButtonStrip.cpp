#include "Classes/GUI/Widgets/ButtonStrip.h"

#include "Classes/Core/Event.h"

namespace BrelkEngine {
namespace {

constexpr int CORNER_RADIUS = 2;
constexpr float FACE_SHADE = 0.75f;

} // namespace

bool ButtonStrip::Initialize(const WString& caption, int x, int y, int width, int height,
                             std::shared_ptr<Widget> container, int newStyle) {
    if (!Widget::Initialize(caption, x, y, width, height, std::move(container), newStyle)) return false;
    SetColor(colors[COLOR_SELECTION], COLOR_FOREGROUND);
    cornerRadius = CORNER_RADIUS;
    return true;
}

int ButtonStrip::GetButtonWidth() const {
    return std::max(Round(float(size.x) / float(std::max(CountItems(), 1))), 1);
}

void ButtonStrip::MouseMove(int x, int y) {
    if (!IsInside(x, y)) return;
    const int index = x / GetButtonWidth();
    hoverIndex = index < CountItems() ? index : -1;
}

void ButtonStrip::MouseDown(int button, int, int) {
    if (button != MOUSE_LEFT || hoverIndex < 0) return;
    pressedIndex = hoverIndex;
    Redraw();
}

void ButtonStrip::MouseUp(int, int, int) {
    const int index = std::exchange(pressedIndex, -1);
    Redraw();
    if (hoverIndex >= 0 && !GetDisabled()) Emit(EVENT_WIDGETACTION, index);
}

void ButtonStrip::Draw(int, int, int, int) {
    const int radius = int(float(cornerRadius) * GetScale());
    const auto previous = std::exchange(blocks, {}); // keeps the rasterised icons for the new blocks
    AddBlock(iVec2(), size, colors[COLOR_BACKGROUND], false, float(radius), FACE_SHADE);
    for (int index = 0; index < CountItems(); ++index) DrawButton(index, radius);
    AddBlock(iVec2(), size, colors[COLOR_BORDER], true, float(radius));
}

void ButtonStrip::DrawButton(int index, int radius) {
    const WidgetItem& item = items[index];
    const bool first = index == 0, last = index == CountItems() - 1;
    const bool on = index == GetSelectedItem() || item.state == STATE_ON;
    const int left = index * GetButtonWidth(), width = last ? size.x - left : GetButtonWidth();

    if (on || index == pressedIndex) {
        // A square fill over a rounded one leaves only the strip's own corners round.
        const int leftInset = first ? radius : 0, rightInset = last ? radius : 0;
        AddBlock(iVec2(left, 0), iVec2(width, size.y), colors[COLOR_SUNKEN], false, float(radius));
        AddBlock(iVec2(left + leftInset, 0), iVec2(width - leftInset - rightInset, size.y), colors[COLOR_SUNKEN]);
    }
    if (!last) AddBlock(iVec2(left + width - 1, 0), iVec2(1, size.y), colors[COLOR_BORDER]);
    blocks.emplace_back().ShowIcon(GetScale(), item.icon, fontScale, colors[COLOR_FOREGROUND], iVec2(left, 0),
                                   iVec2(width, size.y));
}

std::shared_ptr<ButtonStrip> CreateButtonStrip(int x, int y, int width, int height, std::shared_ptr<Widget> parent) {
    return CreateWidget<ButtonStrip>("", x, y, width, height, std::move(parent));
}

} // namespace BrelkEngine
