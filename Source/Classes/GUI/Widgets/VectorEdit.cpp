#include "Classes/GUI/Widgets/VectorEdit.h"

#include "Classes/Core/Event.h"

namespace BrelkEngine {
namespace {

constexpr const char* COMPONENT_NAMES[] = {"X", "Y", "Z", "W"};
constexpr Vec4 NUMBER_COLOR(0.8f, 0.8f, 0.8f, 1);
constexpr Vec4 LABEL_COLOR(0.5f, 0.5f, 0.5f, 1);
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
        spinners[i]->SetColor(NUMBER_COLOR, COLOR_FOREGROUND);
        labels[i]->SetColor(LABEL_COLOR, COLOR_FOREGROUND);
        Listen(EVENT_NONE, spinners[i], [this, i](const Event& event) { return HandleSpinnerEvent(i, event); });
    }
}

bool VectorEdit::HandleSpinnerEvent(int component, const Event& event) {
    switch (event.id) {
    case EVENT_WIDGETGAINFOCUS: labels[component]->SetColor(colors[COLOR_SELECTION], COLOR_FOREGROUND); break;
    case EVENT_WIDGETLOSEFOCUS: labels[component]->SetColor(LABEL_COLOR, COLOR_FOREGROUND); break;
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
