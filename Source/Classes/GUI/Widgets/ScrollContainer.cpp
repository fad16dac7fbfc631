#include "Classes/GUI/Widgets/ScrollContainer.h"

#include "Classes/GUI/Interface.h"
#include "Classes/GUI/Widgets/PropertyGrid.h"
#include "Classes/GUI/Widgets/ScrollPanel.h"

namespace BrelkEngine {

bool ScrollContainerOf(const Widget& widget, int delta) {
    for (auto ancestor = widget.GetParent(); ancestor; ancestor = ancestor->GetParent()) {
        if (!Cast<PropertyGrid>(ancestor) && !Cast<ScrollPanel>(ancestor)) continue;
        ancestor->MouseWheel(delta, 0, 0);
        return true;
    }
    return false;
}

void ClosePopupIn(const Widget& container) {
    const auto ui = container.GetInterface();
    if (const auto focus = ui ? ui->GetFocus() : nullptr; container.Contains(focus)) focus->ClosePopup();
}

} // namespace BrelkEngine
