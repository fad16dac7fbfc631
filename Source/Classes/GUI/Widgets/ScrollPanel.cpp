#include "Classes/GUI/Widgets/ScrollPanel.h"

#include "Classes/Core/Event.h"
#include "Classes/GUI/Interface.h"
#include "Classes/GUI/Widgets/ScrollContainer.h"
#include "Classes/GUI/Widgets/Slider.h"

namespace BrelkEngine {
namespace {

constexpr float SCROLL_STEP = 32;

} // namespace

bool ScrollPanel::Initialize(const WString& caption, int x, int y, int width, int height,
                             std::shared_ptr<Widget> container, int newStyle) {
    if (!Panel::Initialize(caption, x, y, width, height, std::move(container), newStyle)) return false;
    content = CreatePanel(0, 0, 0, 0, Self<Widget>());
    scrollbar = CreateSlider(0, 0, 0, 0, Self<Widget>(), SLIDER_SCROLLBAR | SLIDER_VERTICAL);
    ArrangeKids();

    Listen(EVENT_MOUSEWHEEL, nullptr, [this](const Event& event) {
        if (IsWheelFor(*this, event)) MouseWheel(event.data, event.position.x, event.position.y);
        return true;
    });
    Listen(EVENT_WIDGETACTION, scrollbar, [this](const Event& event) {
        ScrollTo(event.data);
        const iVec2 at = content->GetPosition(), extent = content->GetSize();
        EmitEvent(EVENT_WIDGETACTION, Self(), 0, at.x, at.y, extent.x, extent.y);
        return true;
    });
    return true;
}

void ScrollPanel::SetContentSize(int, int height) {
    contentHeight = float(height) / GetScale();
    ArrangeKids();
}

void ScrollPanel::ArrangeKids() {
    const int height = Scaled(contentHeight), thickness = Scaled(defaultRowHeight);
    const iVec2 view = ClientSize();
    const bool needed = size.y < height;

    // The scrollbar's frame falls on the panel's border.
    const int barX = view.x - thickness + 1;
    scrollbar->SetShape(barX, -1, thickness, size.y);
    scrollbar->SetHidden(!needed);
    scrollbar->SetRange(size.y, height, Scaled(SCROLL_STEP));
    content->SetShape(iVec2(0, -int(Round(scrollbar->GetValue()))), needed ? iVec2(barX, height) : view);
}

void ScrollPanel::ScrollTo(int offset) {
    ClosePopupIn(*this);
    scrollbar->SetValue(offset);
    content->SetShape(iVec2(0, -offset), content->GetSize());
}

void ScrollPanel::EnsureVisible(int y, int height) {
    const int offset = -content->GetPosition().y, view = ClientSize().y;
    if (y < offset)
        ScrollTo(y);
    else if (y + height > offset + view)
        ScrollTo(y + height - view);
}

void ScrollPanel::MouseWheel(int delta, int, int) {
    if (!scrollbar->GetHidden()) scrollbar->Scroll(delta);
}

std::shared_ptr<ScrollPanel> CreateScrollPanel(int x, int y, int width, int height, std::shared_ptr<Widget> parent) {
    return CreateWidget<ScrollPanel>("", x, y, width, height, std::move(parent), PANEL_BORDER);
}

} // namespace BrelkEngine
