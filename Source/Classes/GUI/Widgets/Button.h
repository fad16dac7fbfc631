#pragma once

#include "Classes/GUI/Widget.h"

namespace BrelkEngine {

enum ButtonStyle {
    BUTTON_DEFAULT = 0,
    BUTTON_TOGGLE = 1,
    BUTTON_RADIO = 2, ///< exclusive with the radio buttons next to it among its parent's kids
    BUTTON_CHECKBOX = 4,
    BUTTON_OK = 8,      ///< also pressed by Enter
    BUTTON_CANCEL = 16, ///< also pressed by Escape
    BUTTON_TOOLBAR = 32,
};

/// Emits EVENT_WIDGETACTION when clicked: with the new state as data if it has one, else with 0.
class Button : public Widget {
public:
    Button();

    using Widget::SetState;
    void SetState(WidgetState newState) override;

    void MouseMove(int x, int y) override;
    void MouseEnter(int x, int y) override;
    void MouseLeave(int x, int y) override;
    void MouseDown(int button, int x, int y) override;
    void MouseUp(int button, int x, int y) override;
    void LoseFocus() override;
    bool PressOkButton() override;
    bool PressCancelButton() override;

protected:
    void Draw(int x, int y, int width, int height) override;

private:
    void DrawCheckBox();
    void DrawPushButton();
    Vec4 FaceColor() const;
    Vec4 FrameColor() const;
    bool IsDown() const { return pressed || state == STATE_ON; }
    bool IsHighlighted() const { return hovered && !disabled; }
    bool PressByKey(ButtonStyle kind);
    void UncheckRadioNeighbors(std::shared_ptr<Widget> (Widget::*next)() const);

    bool hovered = false, pressed = false;
};

/// Null without a parent.
std::shared_ptr<Button> CreateButton(const WString& text, int x, int y, int width, int height,
                                     std::shared_ptr<Widget> parent, int style = BUTTON_DEFAULT);

} // namespace BrelkEngine
