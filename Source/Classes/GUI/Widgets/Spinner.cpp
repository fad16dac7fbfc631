#include "Classes/GUI/Widgets/Spinner.h"

#include "Classes/Core/Event.h"
#include "Classes/GUI/Widgets/Slider.h"
#include "Classes/GUI/Widgets/TextField.h"

#include <limits>

namespace BrelkEngine {
namespace {

constexpr int STEPPER_WIDTH = 20;
constexpr int MOST_STEPS = 100; // at once, by a fast wheel
constexpr float DECIMAL_STEP = 0.1f;
constexpr double STEPS_PER_UNIT = 10;

} // namespace

void Spinner::CreateKids() {
    const auto self = Self<Widget>();
    if (!(style & SPINNER_NOSTEPPER)) {
        stepper =
            CreateSlider(size.x - STEPPER_WIDTH, 0, STEPPER_WIDTH, size.y, self, SLIDER_STEPPER | SLIDER_VERTICAL);
        stepper->SetLayout(0, 1, 1, 1);
        stepper->SetRange(-MOST_STEPS, MOST_STEPS);
        Listen(EVENT_WIDGETACTION, stepper, [this](const Event& event) {
            Step(event.data);
            return true;
        });
    }

    // The field and the stepper share a border line.
    textField = CreateTextField(0, 0, stepper ? size.x - STEPPER_WIDTH + 1 : size.x, size.y, self);
    textField->SetLayout(1, 1, 1, 1);
    textField->SetCharFilter([this](const WString& character, const auto&) { return AcceptsCharacter(character); },
                             self);
    Listen(EVENT_WIDGETACTION, textField, [this](const Event&) {
        CommitText();
        return true;
    });
    for (const int id : {EVENT_WIDGETGAINFOCUS, EVENT_WIDGETLOSEFOCUS})
        Listen(id, textField, [this](const Event& event) {
            Emit(event.id, FloatBitsToInt(float(value)));
            return false;
        });
    SetRange(std::numeric_limits<double>::min(), std::numeric_limits<double>::max());
}

bool Spinner::AcceptsCharacter(const WString& character) const {
    const char16_t unit = character[0];
    if (unit == ',' && IsDecimal()) textField->KeyChar('.');
    return (unit >= '0' && unit <= '9') || (unit == '-' && range.x < 0) || (unit == '.' && IsDecimal());
}

WString Spinner::FormatValue() const {
    if (!IsDecimal()) return WString(Round(value));
    const WString digits(value);
    if (digits.Contains("e-")) return "0.0";
    return digits.Contains(".") || digits.Contains("e") ? digits : digits + ".0";
}

void Spinner::SetValue(double newValue) {
    Widget::SetValue(newValue);
    textField->SetText(FormatValue());
}

WString Spinner::GetText(bool selected) const {
    return textField->GetText(selected);
}

void Spinner::SetFontScale(float scale) {
    for (const auto& kid : kids) kid->SetFontScale(scale);
}

void Spinner::SetColor(float r, float g, float b, float a, int role, int fade) {
    for (const auto& kid : kids) kid->SetColor(r, g, b, a, role, fade);
}

void Spinner::Step(int steps) {
    stepper->SetValue(0);
    const double before = value;
    SetValue(IsDecimal() ? float(std::round(value * STEPS_PER_UNIT + steps)) * DECIMAL_STEP
                         : std::round(value) + steps);
    if (value != before) ReportValue();
}

/// Makes the value that of the text. Returns whether the user has changed the text.
bool Spinner::TakeText() {
    const WString typed = GetText();
    // The text does not show all digits, so reading it back unedited would lose the others.
    const bool edited = IsDecimal() ? typed != FormatValue() : typed.ToInt() != Round(value);
    if (edited) SetValue(IsDecimal() ? typed.Replace(",", ".").ToFloat() : typed.ToInt());
    return edited;
}

void Spinner::CommitText() {
    if (TakeText()) ReportValue();
}

void Spinner::ReportValue() {
    Emit(EVENT_WIDGETACTION, IsDecimal() ? FloatBitsToInt(float(value)) : SaturateCast<int>(value));
}

std::shared_ptr<Spinner> CreateSpinner(int x, int y, int width, int height, std::shared_ptr<Widget> parent, int style) {
    return CreateWidget<Spinner>("", x, y, width, height, std::move(parent), style);
}

} // namespace BrelkEngine
