#include "Classes/GUI/Widgets/ColorEdit.h"

#include "Classes/Core/Event.h"
#include "Classes/GUI/Dialogs.h"
#include "Classes/GUI/Widgets/Panel.h"
#include "Classes/GUI/Widgets/VectorEdit.h"
#include "Classes/Images/Color.h"

namespace BrelkEngine {
namespace {

constexpr const char* CHANNEL_NAMES[] = {"R", "G", "B"};
constexpr int CHANNEL_MAXIMUM = 255;
constexpr int SWATCH_INSET = 2;
constexpr float SMALLEST_WIDTH_WITH_SWATCH = 140;
constexpr float OVERLAY_ALPHA = 0.5f;

} // namespace

void ColorEdit::CreateKids() {
    const int components = style & COLOREDIT_ALPHA ? VECTOREDIT_VEC4 : VECTOREDIT_VEC3;
    componentEditor = CreateVectorEdit(0, 0, size.x, size.y, Self<Widget>(), components | VECTOREDIT_INTEGER);
    componentEditor->SetRange(0, CHANNEL_MAXIMUM);
    for (size_t i = 0; i < std::size(CHANNEL_NAMES); ++i) {
        componentEditor->GetLabels()[i]->SetText(CHANNEL_NAMES[i]);
        componentEditor->GetSpinners()[i]->SetValue(CHANNEL_MAXIMUM);
    }

    const int side = size.y - 2 * SWATCH_INSET;
    swatch = CreatePanel(SWATCH_INSET, SWATCH_INSET, side, side, Self<Widget>(), PANEL_BORDER);
    swatch->SetColor(Vec4(1));
    swatch->SetLayout(1, 0, 1, 1);
    pressOverlay = CreatePanel(0, 0, side, side, swatch);
    pressOverlay->SetInteractive(false);
    pressOverlay->Hide();

    Listen(EVENT_NONE, swatch, [this](const Event& event) {
        if (event.id == EVENT_MOUSEDOWN) PressSwatch();
        if (event.id == EVENT_MOUSEUP) ReleaseSwatch(event.position);
        return true;
    });
    Listen(EVENT_WIDGETACTION, componentEditor, [this](const Event&) {
        CommitChannels();
        return false;
    });
}

void ColorEdit::ColorKids() {
    swatch->SetColor(colors[COLOR_BORDER], COLOR_BORDER);
    pressOverlay->SetColor(Vec4(colors[COLOR_BACKGROUND].xyz(), OVERLAY_ALPHA));
}

void ColorEdit::ArrangeKids() {
    const bool wide = size.x >= Scaled(SMALLEST_WIDTH_WITH_SWATCH);
    const int left = wide ? swatch->GetSize().x : 0;
    swatch->SetHidden(!wide);
    componentEditor->SetShape(left, 0, size.x - left, size.y);
}

void ColorEdit::SetColor(float r, float g, float b, float a, int role, int fade) {
    if (role != COLOR_BACKGROUND) return Widget::SetColor(r, g, b, a, role, fade);
    color = Vec4(r, g, b, a);
    swatch->SetColor(color, COLOR_BACKGROUND, fade);
    int channel = 0;
    for (const auto& spinner : componentEditor->GetSpinners()) spinner->SetValue(color[channel++] * CHANNEL_MAXIMUM);
}

Vec4 ColorEdit::GetColor(int role) const {
    return role == COLOR_BACKGROUND ? color : Widget::GetColor(role);
}

/// As the spinners show them.
iVec4 ColorEdit::ReadChannels() const {
    iVec4 channels(CHANNEL_MAXIMUM);
    int channel = 0;
    for (const auto& spinner : componentEditor->GetSpinners()) channels[channel++] = int(Round(spinner->GetValue()));
    return channels;
}

void ColorEdit::CommitChannels() {
    const iVec4 channels = ReadChannels();
    color = Vec4(channels) / float(CHANNEL_MAXIMUM);
    swatch->SetColor(Vec4(color.xyz(), 1));
    Emit(EVENT_WIDGETACTION, int(Rgba(channels.x, channels.y, channels.z, channels.w)));
}

void ColorEdit::PressSwatch() {
    swatch->SetColor(Vec4(color.a), COLOR_BORDER);
    pressOverlay->Show();
}

void ColorEdit::ReleaseSwatch(const iVec2& point) {
    ColorKids();
    pressOverlay->Hide();
    if (point.x < 0 || point.y < 0 || point.x >= swatch->GetSize().x || point.y >= swatch->GetSize().y) return;

    const iVec3 current = ReadChannels().xyz();
    const int answer = RequestColor(current.x, current.y, current.z);
    const iVec3 chosen(Red(uint32_t(answer)), Green(uint32_t(answer)), Blue(uint32_t(answer)));
    if (answer == -1 || chosen == current) return;
    for (int i = 0; i < 3; ++i) componentEditor->GetSpinners()[i]->SetValue(chosen[i]);
    CommitChannels();
}

std::shared_ptr<ColorEdit> CreateColorEdit(int x, int y, int width, int height, std::shared_ptr<Widget> parent,
                                           int style) {
    return CreateWidget<ColorEdit>("", x, y, width, height, std::move(parent), style);
}

} // namespace BrelkEngine
