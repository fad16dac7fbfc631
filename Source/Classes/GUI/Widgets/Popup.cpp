#include "Classes/GUI/Widgets/Popup.h"

#include "Classes/GUI/Interface.h"
#include "Classes/GUI/Window.h"

namespace BrelkEngine {

Popup::~Popup() {
    if (window) window->Discard();
}

bool Popup::Prepare(const std::shared_ptr<Interface>& owner) {
    const auto ownerWindow = owner ? owner->GetWindow() : nullptr;
    if (!ownerWindow) return false;
    if (!window || window->GetParent() != ownerWindow) {
        if (window) window->Discard();
        window = CreateWindow("", 0, 0, 1, 1, ownerWindow, WINDOW_HIDDEN | WINDOW_CLIENTCOORDS);
        interface = CreateInterface(window);
        if (!window) return false;
    }
    interface->SetColorScheme(owner->GetColorScheme());
    interface->SetScale(owner->GetScale());
    return true;
}

void Popup::Place(const iVec2& position, const iVec2& size) {
    if (window->GetPosition() != position || window->GetSize() != size) window->SetShape(position, size);
}

void Popup::Show() {
    if (!IsShown()) window->Show();
}

void Popup::Hide() {
    if (IsShown()) window->Hide();
}

bool Popup::IsShown() const {
    return window && !window->GetHidden();
}

} // namespace BrelkEngine
