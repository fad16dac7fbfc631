#include "Tests/GUI/Support/WidgetTest.h"

#include "Classes/GUI/Display.h"
#include "Platform/Desktop/MessageLoop.h"
#include "Platform/Desktop/Painter.h"

namespace BrelkEngine::Testing {

WidgetTest::WidgetTest()
    : window(CreateWindow("Test", 100, 100, 400, 300, GetDisplays()[0], WINDOW_TITLEBAR | WINDOW_RESIZABLE)),
      ui(CreateInterface(window)), root(ui->GetRoot()), target(window) {}

WidgetTest::~WidgetTest() {
    Core::ClearEvents();
}

void WidgetTest::Move(int x, int y) {
    target->SetMousePosition(x, y);
    Input()->OnMotion({x, y});
}

void WidgetTest::Press(int x, int y, int button) {
    Move(x, y);
    clock += 2 * desktop.GetDoubleClickTime();
    Input()->OnButton(button, true, {x, y}, clock);
}

void WidgetTest::Release(int x, int y, int button) {
    Move(x, y);
    Input()->OnButton(button, false, {x, y}, clock);
}

void WidgetTest::Click(int x, int y, int button, int times) {
    Press(x, y, button);
    Release(x, y, button);
    for (int i = 1; i < times; ++i) {
        Input()->OnButton(button, true, {x, y}, clock);
        Release(x, y, button);
    }
}

void WidgetTest::Click(const std::shared_ptr<Widget>& widget) {
    const auto previous = std::exchange(target, widget->GetWindow());
    const iVec2 centre = widget->GetPosition(true) + widget->GetSize() / 2;
    Click(centre.x, centre.y);
    target = previous;
}

void WidgetTest::Wheel(int x, int y, float notches) {
    Move(x, y);
    Input()->OnWheel(notches, {x, y});
}

void WidgetTest::HoldKey(int key, bool down) {
    Input()->OnKey(key, down);
}

void WidgetTest::Key(int key) {
    HoldKey(key, true);
    HoldKey(key, false);
}

void WidgetTest::Type(const WString& text) {
    for (const char16_t unit : text) Input()->OnCharacter(unit);
}

void WidgetTest::Paint() {
    target->Paint(0, 0, target->ClientSize().x, target->ClientSize().y);
}

uint32_t WidgetTest::Pixel(int x, int y) {
    Desktop::PumpMessages();
    const auto image = target->GetPainter().GetImage();
    if (x < 0 || y < 0 || x >= image.size.width || y >= image.size.height) throw std::out_of_range("never painted");
    return image.pixels[y * image.size.width + x] & 0xFFFFFF;
}

std::vector<String> WidgetTest::ShownTexts(const std::shared_ptr<Widget>& widget) {
    const iVec2 corner = widget->GetPosition(true), size = widget->GetSize();
    widget->Paint(corner.x, corner.y, size.x, size.y);
    std::vector<String> texts;
    for (const WidgetBlock& block : widget->GetBlocks())
        if (block.istext && !block.hidden) texts.push_back(block.text);
    return texts;
}

} // namespace BrelkEngine::Testing
