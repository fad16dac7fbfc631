#include "Tests/Engine/Support/RunLua.h"
#include "Tests/GUI/Support/FakeDesktop.h"
#include "Tests/GUI/Support/TestDesktop.h"

namespace BrelkEngine::Testing {
namespace {

TEST(GuiScripts, BuildAWindowAndReceiveItsButtonsEvent) {
    StartDesktop();
    ASSERT_TRUE(RunLua(R"(
        window = CreateWindow("Script", 0, 0, 300, 200, GetDisplays()[1])
        ui = CreateInterface(window)
        button = CreateButton("Größe", 10, 10, 100, 30, ui:GetWidgetAtPoint(0, 0))
        assert(window:ClientSize().x == 300 and ActiveWindow() == window and ui.window == window)
    )"));
    ASSERT_TRUE(WaitUntilShown(ActiveWindow()));
    ClickAt(ActiveWindow(), 50, 20);
    Xdotool("key F5");
    EXPECT_TRUE(RunLua(R"(
        local event
        repeat event = WaitEvent() until event.id == EVENT_WIDGETACTION
        assert(Widget(event.source) == button and Window(event.source) == nil and button.text == "Größe")
        repeat event = WaitEvent() until event.id == EVENT_KEYDOWN
        assert(event.data == KEY_F5 and window:KeyHit(KEY_F5) and window:MouseHit(MOUSE_LEFT) and not window:Closed())
    )"));
}

TEST(GuiScripts, CountItemsFromOneAndReportMisuse) {
    const FakeDesktop desktop;
    EXPECT_TRUE(RunLua(R"(
        local window = CreateWindow("", 0, 0, 300, 200, nil, WINDOW_HIDDEN)
        local root = CreateInterface(window):GetWidgetAtPoint(0, 0)
        local panel = CreatePanel(0, 0, 50, 50, root, PANEL_BORDER)
        assert(panel:AddItem("a") == 1 and panel:GetSelectedItem() == 0)
        assert(panel:AddItem("b", true) == 2 and panel:GetSelectedItem() == 2 and panel.items[2].text == "b")
        panel:SelectItem(0)
        assert(panel:GetSelectedItem() == 0)
        fails(function() panel:SelectItem(3) end, "Index out of range.")
        fails(function() CreateButton("", 0, 0, 1, 1, nil) end, "Parent must not be NULL")
        assert(CreateLabel("", 0, 0, 1, 1, window) == nil)

        local box = CreateButton("Box", 0, 0, 9, 9, panel, BUTTON_CHECKBOX)
        assert(root:FindChild("box") == box and root:FindChild("box", false) == nil and root.kids[1] == panel)
        box:SetState(-1)
        assert(box:GetState() == -1)
        box.blocks[1].radius = 7
        assert(box.blocks[1].radius == 7 and WidgetBlock().hidden)
        assert(window.display.graphicsmodes[1].x == 1280 and RequestFile("Open") == "")
    )"));
}

TEST(GuiScripts, ADroppedDialogEndsThoughItsButtonClosesIt) {
    const FakeDesktop desktop;
    EXPECT_TRUE(RunLua(R"(
        local dropped = setmetatable({}, {__mode = "v"})
        local function Open()
            local dialog = CreateWindow("", 0, 0, 300, 200, nil, WINDOW_HIDDEN)
            local button = CreateButton("Close", 0, 0, 9, 9, CreateInterface(dialog):GetWidgetAtPoint(0, 0))
            ListenEvent(EVENT_WIDGETACTION, button, function() dialog:Hide() end)
            dropped[1] = dialog
            return button
        end
        local button = Open()
        collectgarbage()
        EmitEvent(EVENT_WIDGETACTION, button)
        assert(WaitEvent().source == button)
        button = nil
        collectgarbage()
        assert(not dropped[1])
    )"));
}

TEST(GuiScripts, MakeEveryKindOfWidget) {
    const FakeDesktop desktop;
    EXPECT_TRUE(RunLua(R"(
        local window = CreateWindow("", 0, 0, 300, 200, nil, WINDOW_HIDDEN)
        local root = CreateInterface(window):GetWidgetAtPoint(0, 0)
        for _, kind in ipairs{"ComboBox", "ListBox", "ProgressBar", "Slider", "Tabber", "TextArea", "TreeView"} do
            local widget = _G["Create" .. kind](1, 2, 80, 40, root)
            assert(widget:GetParent() == root and widget:GetSize().x == 80 and widget.style == 0, kind)
            assert(_G[kind == "Tabber" and "Tabberlass" or kind .. "Class"], kind)
            assert(_G["Create" .. kind](1, 2, 80, 40, nil) == nil, kind)
        end
        assert(CreateTextField(0, 0, 80, 20, root).style == 24 and CreateComboBox(0, 0, 80, 20, root, 5).style == 0)

        local bar = CreateSlider(0, 0, 16, 90, root, SLIDER_SCROLLBAR + SLIDER_VERTICAL)
        bar:SetRange(10, 100)
        bar:SetValue(95)
        assert(bar:GetValue() == 90)
        local progress = CreateProgressBar(0, 0, 102, 20, root)
        progress:SetProgress(0.5)
        assert(progress:GetProgress() == 0.5)
        local entry = CreateMenu("Open", CreateMenu("File", CreateMenu("", root)))
        assert(root:FindChild("open") == entry)
    )"));
}

} // namespace
} // namespace BrelkEngine::Testing
