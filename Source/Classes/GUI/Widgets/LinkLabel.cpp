#include "Classes/GUI/Widgets/LinkLabel.h"

#include "Classes/Core/Event.h"

namespace BrelkEngine {

std::shared_ptr<Label> CreateLinkLabel(const WString& text, int x, int y, int width, int height,
                                       std::shared_ptr<Widget> parent, int style) {
    auto label = CreateLabel(text, x, y, width, height, std::move(parent), style);
    if (!label) return nullptr;
    label->AdaptColors([](ColorScheme& colors) { colors[COLOR_FOREGROUND] = colors[COLOR_SELECTION]; });
    label->SetCursor(CURSOR_HAND);
    ListenEvent(EVENT_MOUSEDOWN, label, [](const Event& event) {
        if (event.data == MOUSE_LEFT) EmitEvent(EVENT_WIDGETACTION, event.source);
        return true;
    });
    return label;
}

} // namespace BrelkEngine
