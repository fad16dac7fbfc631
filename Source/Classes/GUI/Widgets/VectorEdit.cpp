#include "Classes/GUI/Widgets/VectorEdit.h"

#include "Classes/Core/Event.h"

namespace BrelkEngine {
namespace {

constexpr const char* COMPONENT_NAMES[] = {"X", "Y", "Z", "W"};
constexpr float NUMBER_MUTING = 0.25f;
constexpr float LABEL_MUTING = 0.625f;
constexpr float COLUMN_GAP = 4;
constexpr float LABEL_WIDTH = 12;
constexpr float SMALLEST_LABELLED_COLUMN = 60;

} // namespace

void VectorEdit::CreateKids() {
    const int count = style & VECTOREDIT_VEC4 ? 4 : style & VECTOREDIT_VEC2 ? 2 : 3;
    const int spinnerStyle = SPINNER_NOSTEPPER | (style & VECTOREDIT_INTEGER ? SPINNER_DEFAULT : SPINNER_FLOAT);
    for (int i = 0; i < count; ++i) {
        ownSpinners.push_back(CreateSpinner(0, 0, size.x, size.y, Self<Widget>(), spinnerStyle));
        labels.push_back(CreateLabel(COMPONENT_NAMES[i], 0, 0, 0, size.y, Self<Widget>(), LABEL_MIDDLE));
        Listen(EVENT_NONE, spinners[i], [this, i](const Event& event) { return HandleSpinnerEvent(i, event); });
    }
}

void VectorEdit::ColorKids() {
    for (const auto& spinner : spinners) {
        for (const auto& part : spinner->GetKids()) part->RestoreColors();
        spinner->SetColor(MutedInk(NUMBER_MUTING), COLOR_FOREGROUND);
    }
    for (const auto& label : labels) {
        label->RestoreColors();
        label->SetColor(MutedInk(LABEL_MUTING), COLOR_FOREGROUND);
    }
}

bool VectorEdit::HandleSpinnerEvent(int component, const Event& event) {
    switch (event.id) {
    case EVENT_WIDGETGAINFOCUS: labels[component]->SetColor(colors[COLOR_SELECTION], COLOR_FOREGROUND); break;
    case EVENT_WIDGETLOSEFOCUS: labels[component]->SetColor(MutedInk(LABEL_MUTING), COLOR_FOREGROUND); break;
    case EVENT_WIDGETACTION: break;
    default: return true;
    }
    Emit(event.id);
    return false;
}

void VectorEdit::ArrangeKids() {
    const int count = int(spinners.size());
    const bool labelled = size.x / count >= Scaled(SMALLEST_LABELLED_COLUMN);
    const int labelWidth = labelled ? Scaled(LABEL_WIDTH) : 0, lead = labelWidth + Scaled(COLUMN_GAP);
    const float column = float(size.x) / float(count);
    for (int i = 0; i < count; ++i) {
        const int x = Round(column * float(i)) + lead;
        spinners[i]->SetShape(x, 0, std::min(Round(column) - lead, size.x - x), size.y);
        labels[i]->SetShape(x - labelWidth, 0, labelWidth, size.y);
        labels[i]->SetHidden(!labelled);
    }
}

void VectorEdit::SetRange(double minimum, double maximum, double step) {
    Widget::SetRange(minimum, maximum, step);
    for (const auto& spinner : spinners) spinner->SetRange(minimum, maximum, step);
}

void VectorEdit::SetColor(float r, float g, float b, float a, int role, int fade) {
    for (const auto& spinner : spinners) spinner->SetColor(r, g, b, a, role, fade);
    Widget::SetColor(r, g, b, a, role, fade);
}

std::shared_ptr<VectorEdit> CreateVectorEdit(int x, int y, int width, int height, std::shared_ptr<Widget> parent,
                                             int style) {
    return CreateWidget<VectorEdit>("", x, y, width, height, std::move(parent), style);
}

} // namespace BrelkEngine
