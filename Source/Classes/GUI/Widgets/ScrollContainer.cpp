#include "Classes/GUI/Widgets/ScrollContainer.h"

#include "Classes/Core/Event.h"
#include "Classes/GUI/Interface.h"
#include "Classes/GUI/Widgets/PropertyGrid.h"
#include "Classes/GUI/Widgets/ScrollPanel.h"

namespace BrelkEngine {
namespace {

std::shared_ptr<Widget> FindContainer(const Widget& widget) {
    auto ancestor = widget.GetParent();
    while (ancestor && !Cast<PropertyGrid>(ancestor) && !Cast<ScrollPanel>(ancestor)) ancestor = ancestor->GetParent();
    return ancestor;
}

} // namespace

bool IsWheelFor(const Widget& container, const Event& event) {
    const auto source = Cast<Widget>(event.source);
    return source && FindContainer(*source).get() == &container;
}

bool ScrollContainerOf(const Widget& widget, int delta) {
    const auto container = FindContainer(widget);
    if (container) container->MouseWheel(delta, 0, 0);
    return container != nullptr;
}

void ClosePopupIn(const Widget& container) {
    const auto ui = container.GetInterface();
    if (const auto focus = ui ? ui->GetFocus() : nullptr; container.Contains(focus)) focus->ClosePopup();
}

} // namespace BrelkEngine
