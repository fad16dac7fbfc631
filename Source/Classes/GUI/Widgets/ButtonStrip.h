#pragma once

#include "Classes/GUI/Widget.h"

namespace BrelkEngine {

/// A row of joined buttons that show the items' icons. The selected item and those with STATE_ON look pressed, but
/// the strip selects nothing itself. A release over it emits EVENT_WIDGETACTION with the index of the button on which
/// the left button went down, or -1.
class ButtonStrip : public Widget {
public:
    ButtonStrip() : Widget("ButtonStrip") {}

    using Widget::Initialize;
    bool Initialize(const WString& text, int x, int y, int width, int height, std::shared_ptr<Widget> parent,
                    int style) override;

    void MouseMove(int x, int y) override;
    void MouseEnter(int x, int y) override { MouseMove(x, y); }
    void MouseLeave(int, int) override { hoverIndex = -1; }
    void MouseDown(int button, int x, int y) override;
    void MouseUp(int button, int x, int y) override;

protected:
    void Draw(int x, int y, int width, int height) override;

private:
    int GetButtonWidth() const;
    void DrawButton(int index, int radius);

    int hoverIndex = -1, pressedIndex = -1;
};

/// Null without a parent.
std::shared_ptr<ButtonStrip> CreateButtonStrip(int x, int y, int width, int height, std::shared_ptr<Widget> parent);

} // namespace BrelkEngine
