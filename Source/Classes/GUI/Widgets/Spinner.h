#pragma once

#include "Classes/GUI/Widget.h"

namespace BrelkEngine {

class Slider;
class TextField;

enum SpinnerStyle {
    SPINNER_DEFAULT = 0,
    SPINNER_FLOAT = 1, ///< decimals, stepped by 0.1
    SPINNER_NOSTEPPER = 2,
};

/// A field for a number, which cannot be negative until SetRange() allows it. Emits EVENT_WIDGETACTION with the value,
/// as FloatBitsToInt() with SPINNER_FLOAT, and the focus events of its field with the value always in that form.
class Spinner : public Widget {
public:
    Spinner() : Widget("Spinner") {}

    void SetValue(double newValue) override;
    WString GetText(bool selected = false) const override;

    /// Both apply to the field and the stepper.
    void SetFontScale(float scale) override;
    using Widget::SetColor;
    void SetColor(float r, float g, float b, float a = 1, int role = COLOR_BACKGROUND, int fade = 0) override;

protected:
    void CreateKids() override;

private:
    bool IsDecimal() const { return style & SPINNER_FLOAT; }
    bool AcceptsCharacter(const WString& character) const;
    WString FormatValue() const;
    void Step(int steps);
    bool TakeText();
    void CommitText();
    void ReportValue();

    std::shared_ptr<TextField> textField;
    std::shared_ptr<Slider> stepper;
};

/// Null without a parent.
std::shared_ptr<Spinner> CreateSpinner(int x, int y, int width, int height, std::shared_ptr<Widget> parent,
                                       int style = SPINNER_DEFAULT);

} // namespace BrelkEngine
