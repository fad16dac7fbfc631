#include "Classes/GUI/Widgets/ScrollbarPair.h"

namespace BrelkEngine {

void ScrollbarPair::Create(const std::shared_ptr<Widget>& owner) {
    horizontal = CreateSlider(0, 0, 0, 0, owner, SLIDER_SCROLLBAR);
    vertical = CreateSlider(0, 0, 0, 0, owner, SLIDER_SCROLLBAR | SLIDER_VERTICAL);
    horizontal->Hide();
    vertical->Hide();
}

void ScrollbarPair::Arrange(const iVec2& ownerSize, int thickness, bool needHorizontal, bool needVertical) {
    const iVec2 corner = ownerSize - thickness;
    horizontal->SetShape(0, corner.y, needVertical ? corner.x : ownerSize.x, thickness);
    vertical->SetShape(corner.x, 0, thickness, needHorizontal ? corner.y : ownerSize.y);
    horizontal->SetHidden(!needHorizontal);
    vertical->SetHidden(!needVertical);
    if (!needHorizontal) horizontal->SetValue(0);
    if (!needVertical) vertical->SetValue(0);
}

iVec2 ScrollbarPair::GetFrameSize(const iVec2& ownerSize) const {
    return {vertical->GetHidden() ? ownerSize.x : vertical->GetPosition().x + 1,
            horizontal->GetHidden() ? ownerSize.y : horizontal->GetPosition().y + 1};
}

iVec2 ScrollbarPair::GetValues() const {
    return {int(horizontal->GetValue()), int(vertical->GetValue())};
}

std::shared_ptr<Slider> ScrollbarPair::GetWheelTarget() const {
    return !vertical->GetHidden() ? vertical : !horizontal->GetHidden() ? horizontal : nullptr;
}

} // namespace BrelkEngine
