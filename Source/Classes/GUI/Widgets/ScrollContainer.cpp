#include "Classes/GUI/Widgets/ScrollContainer.h"

#include "Classes/Core/Event.h"
#include "Classes/GUI/Interface.h"
#include "Classes/GUI/Widgets/PropertyGrid.h"
#include "Classes/GUI/Widgets/ScrollPanel.h"

namespace BrelkEngine {

std::shared_ptr<Widget> FindScrollContainer(const Widget& widget) {
    auto ancestor = widget.GetParent();
    while (ancestor && !Cast<PropertyGrid>(ancestor) && !Cast<ScrollPanel>(ancestor)) ancestor = ancestor->GetParent();
    return ancestor;
}

void ScrollIntoView(const Widget& widget) {
    const auto container = FindScrollContainer(widget);
    const int y = widget.GetPosition(true).y, height = widget.GetSize().y;
    if (const auto grid = Cast<PropertyGrid>(container)) grid->EnsureVisible(y - grid->GetPosition(true).y, height);
    if (const auto panel = Cast<ScrollPanel>(container))
        panel->EnsureVisible(y - panel->GetContent()->GetPosition(true).y, height);
}

bool IsWheelFor(const Widget& container, const Event& event) {
    const auto source = Cast<Widget>(event.source);
    return source && FindScrollContainer(*source).get() == &container;
}

bool ScrollContainerOf(const Widget& widget, int delta) {
    const auto container = FindScrollContainer(widget);
    if (container) container->MouseWheel(delta, 0, 0);
    return container != nullptr;
}

void ClosePopupIn(const Widget& container) {
    const auto ui = container.GetInterface();
    if (const auto focus = ui ? ui->GetFocus() : nullptr; container.Contains(focus)) focus->ClosePopup();
}

} // namespace BrelkEngine
