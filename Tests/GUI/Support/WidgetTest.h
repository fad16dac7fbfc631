#pragma once

#include "Classes/GUI/Interface.h"
#include "Classes/GUI/Widget.h"
#include "Tests/GUI/Support/EventLog.h"
#include "Tests/GUI/Support/FakeDesktop.h"

#include <gmock/gmock.h>

namespace BrelkEngine::Testing {

/// A 400 by 300 window with an interface, on a FakeDesktop. Input takes the same road as real input, at once.
class WidgetTest : public testing::Test {
protected:
    WidgetTest();
    ~WidgetTest() override;

    /// Points are in the client area of `target`.
    void Move(int x, int y);
    void Press(int x, int y, int button = MOUSE_LEFT);
    void Release(int x, int y, int button = MOUSE_LEFT);

    /// Two or three `times` make a double or triple click; separate calls never do.
    void Click(int x, int y, int button = MOUSE_LEFT, int times = 1);

    /// Clicks the middle of a widget, in whichever window it is.
    void Click(const std::shared_ptr<Widget>& widget);
    void Wheel(int x, int y, float notches);

    void HoldKey(int key, bool down = true);
    void Key(int key);

    /// Characters only, without key events; control characters included.
    void Type(const WString& text);

    /// Paints all of `target`, which makes its widgets rebuild their blocks.
    void Paint();

    /// 0xRRGGBB of `target`, after the paints that were asked for.
    uint32_t Pixel(int x, int y);

    /// The texts of a widget's visible blocks, freshly drawn.
    static std::vector<String> ShownTexts(const std::shared_ptr<Widget>& widget);

    FakeDesktop desktop;
    std::shared_ptr<Window> window;
    std::shared_ptr<Interface> ui;
    std::shared_ptr<Widget> root;

    /// Where input goes: `window`, until a test points it at a pop-up.
    std::shared_ptr<Window> target;

private:
    std::shared_ptr<Desktop::WindowListener> Input() const { return FakeDesktop::NativeOf(target).Input(); }

    uint32_t clock = 0;
};

} // namespace BrelkEngine::Testing
