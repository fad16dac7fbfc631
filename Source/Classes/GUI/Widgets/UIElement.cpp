#include "Classes/GUI/Widgets/UIElement.h"

namespace BrelkEngine {

bool UIElement::ProcessEvent(const Event&) {
    return true;
}

void UIElement::Listen(int id, std::shared_ptr<Object> source) {
    Listen(id, std::move(source), [this](const Event& event) { return ProcessEvent(event); });
}

} // namespace BrelkEngine
