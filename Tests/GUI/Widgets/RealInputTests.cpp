#include "Classes/GUI/Clipboard.h"
#include "Classes/GUI/Display.h"
#include "Classes/GUI/Interface.h"
#include "Classes/GUI/Widgets/ComboBox.h"
#include "Classes/GUI/Widgets/ListBox.h"
#include "Classes/GUI/Widgets/Menu.h"
#include "Classes/GUI/Widgets/SplitterPanel.h"
#include "Classes/GUI/Widgets/TextField.h"
#include "Classes/GUI/Widgets/TreeView.h"
#include "Tests/GUI/Support/EventLog.h"
#include "Tests/GUI/Support/TestDesktop.h"

namespace BrelkEngine::Testing {
namespace {

class RealInput : public testing::Test {
protected:
    void SetUp() override {
        StartDesktop();
        window = CreateWindow("Widgets", 0, 0, 400, 300, GetDisplays().at(0), WINDOW_DEFAULT | WINDOW_RESIZABLE);
        root = CreateInterface(window)->GetRoot();
        ASSERT_TRUE(WaitUntilShown(window));
    }

    void TearDown() override { Core::ClearEvents(); }

    void Drag(const iVec2& from, const iVec2& to) const {
        MovePointer(window, from.x, from.y);
        Xdotool("mousedown 1");
        ASSERT_TRUE(PumpUntil([&] { return window->IsButtonHeld(MOUSE_LEFT); }));
        MovePointer(window, (from.x + to.x) / 2, (from.y + to.y) / 2);
        MovePointer(window, to.x, to.y);
        Xdotool("mouseup 1");
    }

    /// The window's nth pop-up, once it is on the screen.
    std::shared_ptr<Window> AwaitPopup(size_t index) const {
        const auto& popups = window->GetKids();
        EXPECT_TRUE(PumpUntil([&] { return popups.size() > index && IsOnScreen(popups[index]); }));
        return popups.at(index);
    }

    std::shared_ptr<Window> window;
    std::shared_ptr<Widget> root;
};

TEST_F(RealInput, TypesCopiesPastesAndUndoes) {
    const auto field = CreateTextField(10, 10, 300, 24, root);
    const auto reads = [&](const char* expected) { return PumpUntil([&] { return field->GetText() == expected; }); };
    ClickOn(field);
    TypeText("Gö жx");
    Xdotool("key BackSpace");
    ASSERT_TRUE(reads("Gö ж")) << field->GetText();

    Xdotool("key ctrl+a ctrl+x");
    ASSERT_TRUE(reads(""));
    EXPECT_EQ(RunWhilePumping("xclip -selection clipboard -o"), "Gö ж");
    RunWhilePumping("printf 'from elsewhere' | xclip -selection clipboard >/dev/null 2>&1");
    ASSERT_TRUE(PumpUntil([] { return GetClipboardText() == "from elsewhere"; }));
    Xdotool("key ctrl+v");
    EXPECT_TRUE(reads("from elsewhere"));
    Xdotool("key ctrl+z ctrl+z");
    EXPECT_TRUE(reads("Gö ж"));
}

TEST_F(RealInput, ChoosesFromASubmenuAndADropDownList) {
    const auto file = CreateMenu("File", CreateMenu("", root));
    EventLog chosen(CreateMenu("Last", CreateMenu("Recent", file)));
    const auto box = CreateComboBox(10, 200, 100, 24, root);
    for (const char* item : {"a", "b", "c"}) box->AddItem(item);

    ClickAt(window, 20, 10);
    const auto entries = AwaitPopup(0);
    ClickAt(window, 200, -8);
    EXPECT_TRUE(PumpUntil([&] { return !IsOnScreen(entries); })) << "a press on the frame may start to move the window";

    ClickAt(window, 20, 10);
    MovePointer(AwaitPopup(0), 60, 15);
    ClickAt(AwaitPopup(1), 60, 15);
    EXPECT_TRUE(PumpUntil([&] { return chosen.Count(EVENT_WIDGETACTION) == 1; }));
    ClickOn(box);
    const auto list = AwaitPopup(2);
    ClickAt(list, 20, list->ClientSize().y / 2);
    EXPECT_TRUE(
        PumpUntil([&] { return box->GetSelectedItem() == 1 && std::ranges::none_of(window->GetKids(), IsOnScreen); }));
    EXPECT_EQ(ActiveWindow(), window);
}

TEST_F(RealInput, DropsANodeOnAnother) {
    const auto tree = CreateTreeView(0, 0, 200, 200, root, TREEVIEW_DRAGANDDROP);
    EventLog log(tree->GetRoot()->AddNode("a"));
    tree->GetRoot()->AddNode("b");
    const auto folder = tree->GetRoot()->AddNode("c");
    Drag({100, 12}, {100, 2 * tree->GetRowHeight() + 12});
    ASSERT_TRUE(PumpUntil([&] { return log.Count(EVENT_WIDGETDROP) == 1; }));
    EXPECT_EQ(log.Of(EVENT_WIDGETDROP)[0].extra, folder);
}

TEST_F(RealInput, DragsADividerScrollsAndResizes) {
    const auto splitter = CreateSplitterPanel(0, 0, 400, 300, root, SPLITTER_VERTICAL);
    splitter->SetLayout(1, 1, 1, 1);
    const auto list = CreateListBox(0, 0, 198, 300, splitter->GetPane(0));
    list->SetLayout(1, 1, 1, 1);
    for (int i = 0; i < 100; ++i) list->AddItem(WString(i));

    Drag({200, 100}, {300, 100});
    EXPECT_TRUE(PumpUntil([&] { return list->GetSize().x == 298 && splitter->GetState() == STATE_OFF; }));
    constexpr int WHEEL_DOWN = 5;
    ClickAt(window, 50, 50, WHEEL_DOWN);
    EXPECT_TRUE(PumpUntil([&] { return list->GetKids()[0]->GetValue() == 3; }));
    Xdotool("windowsize " + String(window->GetHandle()) + " 500 350");
    EXPECT_TRUE(PumpUntil([&] { return list->GetSize() == iVec2(398, 350); }));
    EXPECT_EQ(list->GetKids()[0]->GetPosition().x, 398 - 16);
}

} // namespace
} // namespace BrelkEngine::Testing
