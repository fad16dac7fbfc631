#include "Classes/Core/Report.h"
#include "Classes/GUI/Display.h"
#include "Classes/GUI/Timer.h"
#include "Classes/GUI/Widgets/Button.h"
#include "Classes/GUI/Widgets/ListBox.h"
#include "Classes/GUI/Widgets/Panel.h"
#include "Tests/GUI/Support/TestDesktop.h"
#include "Tests/GUI/Support/WidgetTest.h"

#include <thread>

namespace BrelkEngine::Testing {
namespace {

using testing::ElementsAre;
using InputRouting = WidgetTest;
using Buttons = WidgetTest;

struct Field : Widget {
    bool IsTabStop() const override { return true; }
    bool HandleEnter() override { return true; }
    void Paste() override { AddText("<paste>"); }
    void KeyChar(int character) override { AddText(ChrW(character)); }
};

TEST_F(InputRouting, ThePressedWidgetKeepsThePointerWhileOthersAreHovered) {
    const auto left = CreatePanel(10, 10, 50, 50, root), right = CreatePanel(100, 10, 50, 50, root);
    right->SetCursor(CURSOR_HAND);
    EventLog leftLog(left), rightLog(right);
    Press(20, 20);
    Move(110, 15);
    Wheel(110, 15, 1);
    Release(110, 15);

    EXPECT_THAT(leftLog.Ids({EVENT_MOUSEENTER, EVENT_MOUSEDOWN, EVENT_WIDGETGAINFOCUS, EVENT_MOUSEMOVE,
                             EVENT_MOUSELEAVE, EVENT_MOUSEUP}),
                ElementsAre(EVENT_MOUSEENTER, EVENT_MOUSEDOWN, EVENT_WIDGETGAINFOCUS, EVENT_MOUSEMOVE, EVENT_MOUSELEAVE,
                            EVENT_MOUSEUP));
    EXPECT_EQ(leftLog.Of(EVENT_MOUSEUP)[0].position, iVec2(100, 5));
    EXPECT_THAT(rightLog.Ids({EVENT_MOUSEENTER, EVENT_MOUSEWHEEL, EVENT_MOUSEUP}),
                ElementsAre(EVENT_MOUSEENTER, EVENT_MOUSEWHEEL));
    EXPECT_EQ(FakeDesktop::NativeOf(window).cursor, CURSOR_HAND);

    right->SetShape(200, 10, 50, 50);
    EXPECT_EQ(rightLog.Count(EVENT_MOUSELEAVE), 1);
    EXPECT_EQ(ui->GetHoveredWidget(), root);
    EXPECT_EQ(FakeDesktop::NativeOf(window).cursor, CURSOR_ARROW);
}

TEST_F(InputRouting, AWidgetThatAppearsIsOnlyEnteredByAPointerThatIsThere) {
    const auto corner = CreatePanel(0, 0, 50, 50, root);
    EventLog log(corner);
    corner->Hide();
    corner->Show();
    EXPECT_EQ(log.Count(EVENT_MOUSEENTER), 0);
    corner->Hide();
    Move(20, 20);
    corner->Show();
    EXPECT_EQ(log.Count(EVENT_MOUSEENTER), 1);
    const int left = log.Count(EVENT_MOUSELEAVE);
    Move(200, 200);
    EXPECT_EQ(log.Count(EVENT_MOUSELEAVE), left + 1) << "or a button would stay lit";
}

TEST_F(InputRouting, UnavailableWidgetsAreNotPressed) {
    const auto panel = CreatePanel(0, 0, 100, 100, root), kid = CreatePanel(10, 10, 20, 20, panel);
    const auto other = CreatePanel(200, 0, 10, 10, root);
    const auto focusAfterClick = [&] {
        other->Activate();
        Click(15, 15);
        return ui->GetFocus();
    };
    EXPECT_EQ(focusAfterClick(), kid);
    kid->Hide();
    EXPECT_EQ(ui->GetFocus(), nullptr);
    EXPECT_EQ(focusAfterClick(), panel);
    kid->Show();
    kid->SetInteractive(false);
    EXPECT_EQ(focusAfterClick(), panel);
    kid->SetInteractive(true);
    panel->Disable();
    EXPECT_EQ(focusAfterClick(), nullptr);
    kid->Disable();
    EXPECT_EQ(focusAfterClick(), other);
    panel->Collapse();
    EXPECT_EQ(focusAfterClick(), root);
    window->Disable();
    EXPECT_EQ(focusAfterClick(), other);
}

TEST_F(InputRouting, TabVisitsOnlyUsableFieldsAndWraps) {
    std::vector<std::shared_ptr<Widget>> fields;
    for (int i = 0; i < 4; ++i) fields.push_back(CreateWidget<Field>("", 0, 0, 9, 9, root));
    CreateButton("", 0, 0, 9, 9, root);
    fields[1]->Disable();
    fields[2]->Hide();
    fields[0]->Activate();
    Key(KEY_TAB);
    Type(u"é\x16\x1b");
    EXPECT_EQ(fields[3]->GetText(), "é<paste>");
    Key(KEY_TAB);
    EXPECT_EQ(ui->GetFocus(), fields[0]);

    // The focus moves on from where it was, also when that is out of use by now.
    fields[1]->Enable();
    fields[0]->Disable();
    Key(KEY_TAB);
    EXPECT_EQ(ui->GetFocus(), fields[1]);
    const auto page = CreatePanel(0, 0, 9, 9, root);
    CreateWidget<Field>("", 0, 0, 9, 9, page)->Activate();
    page->Disable();
    Key(KEY_TAB);
    EXPECT_EQ(ui->GetFocus(), fields[1]);

    CreateWindow("Dialog", 0, 0, 9, 9, window);
    EXPECT_EQ(ui->GetFocus(), nullptr);
}

TEST_F(InputRouting, ADisabledWidgetReportsKeysWithoutActing) {
    const auto list = CreateListBox(0, 0, 90, 90, root);
    for (const char* item : {"a", "b", "c"}) list->AddItem(item);
    EventLog log(list);
    list->Activate();
    Key(KEY_DOWN);
    list->Disable();
    for (const int key : {KEY_DOWN, KEY_ENTER}) Key(key);
    EXPECT_EQ(list->GetSelectedItem(), 0);
    EXPECT_EQ(log.Count(EVENT_WIDGETACTION), 0);
    EXPECT_THAT(log.Data(EVENT_KEYDOWN), ElementsAre(KEY_DOWN, KEY_DOWN, KEY_ENTER));
}

TEST_F(InputRouting, EnterAndEscapePressTheFirstUsableButton) {
    const auto page = CreatePanel(0, 0, 9, 9, root);
    CreateButton("Hidden", 0, 0, 9, 9, root, BUTTON_OK)->Hide();
    CreateButton("Disabled", 0, 0, 9, 9, page, BUTTON_OK | BUTTON_CANCEL);
    page->Disable();
    const auto ok = CreateButton("", 0, 0, 9, 9, root, BUTTON_OK),
               cancel = CreateButton("", 0, 0, 9, 9, root, BUTTON_CANCEL);

    EventLog log;
    Key(KEY_ENTER);
    CreateWidget<Field>("", 0, 0, 9, 9, root)->Activate();
    Key(KEY_ENTER);
    Key(KEY_ESCAPE);
    EXPECT_THAT(log.Of(EVENT_WIDGETACTION),
                ElementsAre(testing::Field(&Event::source, ok), testing::Field(&Event::source, cancel)));
}

TEST_F(InputRouting, AFineWheelAddsUpToWholeNotches) {
    EventLog log(window);
    for (int i = 0; i < 3; ++i) Wheel(5, 5, -1 / 3.0f);
    EXPECT_THAT(log.Data(EVENT_MOUSEWHEELFRACTION), ElementsAre(-33, -33, -33));
    EXPECT_THAT(log.Data(EVENT_MOUSEWHEEL), ElementsAre(-1));
}

/// What a window has to show and hear must not depend on how its program waits, nor on how busy it is.
TEST_F(InputRouting, EveryLoopPaintsTicksAndHearsOtherThreads) {
    constexpr int WORK = 4000;
    const std::pair<const char*, std::function<void()>> loops[] = {
        {"polls the window", [&] { window->Closed(); }},
        {"polls for events", [&] { PeekEvent(); }},
        {"takes events", [&] { EmitEvent(WORK), WaitEvent(); }},
    };
    for (const auto& [name, pass] : loops) {
        // Its work takes longer than its period.
        const auto busy = CreateTimer(1);
        ListenEvent(EVENT_TIMERTICK, busy, busy, [this](const Event&) {
            std::this_thread::sleep_for(std::chrono::milliseconds(12));
            root->Redraw();
            return false;
        });
        const auto other = CreateTimer(1);
        const EventLog ticks(other), thread(root);
        auto& painted = FakeDesktop::NativeOf(window).presented;
        painted.clear();
        std::thread([&] { EmitEvent(WORK, root); }).join();
        EXPECT_TRUE(WaitUntil([&] {
            pass();
            return painted.size() > 3 && ticks.Count(EVENT_TIMERTICK) > 3 && thread.Count(WORK) == 1;
        })) << name
            << ": " << painted.size() << " paints";
    }
}

TEST_F(InputRouting, AFullScreenWindowHoldsItsModeOnlyWhileFocused) {
    auto full = CreateWindow("", 0, 0, 1280, 720, window->GetDisplay(), WINDOW_FULLSCREEN);
    EXPECT_EQ(desktop.mode, (Desktop::Size{1280, 720}));
    full->SetShape(0, 0, 1000, 700);
    EXPECT_EQ(full->GetSize(), iVec2(1280, 720));
    window->Activate();
    EXPECT_FALSE(desktop.mode);
    EXPECT_TRUE(full->Minimized());
    full->Activate();
    EXPECT_TRUE(desktop.mode);

    full->Restore();
    const auto dialog = CreateWindow("Dialog", 0, 0, 9, 9, full),
               child = CreateWindow("", 0, 0, 9, 9, full, WINDOW_CHILD);
    EXPECT_FALSE(full->Minimized());
    EXPECT_TRUE(desktop.mode);
    FakeDesktop::NativeOf(full).Input()->OnProgramLeft();
    EXPECT_FALSE(desktop.mode);
    EXPECT_TRUE(full->Minimized());

    full->Activate();
    full->Hide();
    window->Activate();
    EXPECT_FALSE(desktop.mode);
    full->Show();
    full->Activate();
    EXPECT_TRUE(desktop.mode);
    full = nullptr;
    Core::ClearEvents();
    EXPECT_FALSE(desktop.mode);
}

TEST_F(Buttons, ActOnReleaseAccordingToTheirKind) {
    const struct {
        int style;
        WidgetState before;
        bool releasedInside;
        std::vector<int> actions;
        WidgetState after;
    } cases[] = {
        {BUTTON_DEFAULT, STATE_OFF, true, {0}, STATE_OFF},   {BUTTON_DEFAULT, STATE_OFF, false, {}, STATE_OFF},
        {BUTTON_TOGGLE, STATE_ON, true, {0}, STATE_OFF},     {BUTTON_CHECKBOX, STATE_OFF, false, {1}, STATE_ON},
        {BUTTON_CHECKBOX, STATE_MIXED, true, {1}, STATE_ON}, {BUTTON_RADIO, STATE_ON, true, {}, STATE_ON},
    };
    for (const auto& c : cases) {
        const auto button = CreateButton("", 10, 10, 80, 20, root, c.style);
        button->SetState(c.before);
        EventLog log(button);
        Move(0, 0);
        Click(20, 20, MOUSE_RIGHT);
        Press(20, 20);
        Release(c.releasedInside ? 20 : 200, 20);
        EXPECT_EQ(log.Data(EVENT_WIDGETACTION), c.actions) << c.style;
        EXPECT_EQ(button->GetState(), c.after) << c.style;

        Press(20, 20);
        button->Disable();
        Release(20, 20);
        EXPECT_EQ(log.Data(EVENT_WIDGETACTION), c.actions) << "disabled while it was held";
    }
}

TEST_F(Buttons, AreClickedWithoutThePointerMoving) {
    Move(20, 20);
    const auto button = CreateButton("", 10, 10, 80, 20, root);
    EventLog log(button);
    Click(20, 20);
    EXPECT_EQ(log.Count(EVENT_WIDGETACTION), 1) << "made under the pointer";
    EXPECT_EQ(ui->GetHoveredWidget(), button);

    ui->SetFocus(nullptr);
    Click(20, 20);
    EXPECT_EQ(log.Count(EVENT_WIDGETACTION), 2) << "after a dialog took the focus";

    Press(200, 20);
    Release(20, 20);
    Click(20, 20);
    EXPECT_EQ(log.Count(EVENT_WIDGETACTION), 3) << "after a drag that ended on it";
}

TEST_F(Buttons, RadioGroupsAreRunsOfNeighbors) {
    std::vector<std::shared_ptr<Widget>> kids;
    for (const int style : {BUTTON_RADIO, BUTTON_CHECKBOX, BUTTON_RADIO, BUTTON_CHECKBOX, BUTTON_RADIO, BUTTON_RADIO})
        kids.push_back(CreateButton("", 0, 30 * int(kids.size()), 80, 20, root, style));
    for (const int index : {0, 1, 2, 5, 4}) Click(kids[index]);
    std::vector<int> states;
    for (const auto& kid : kids) states.push_back(kid->GetState());
    EXPECT_THAT(states, ElementsAre(0, 1, 1, 0, 1, 0));
}

TEST_F(Buttons, MayBeRemovedByTheirOwnListener) {
    const std::weak_ptr<Widget> button = CreateButton("", 10, 10, 80, 20, root);
    ListenEvent(EVENT_WIDGETACTION, button.lock(), [](const Event& event) {
        Cast<Widget>(event.source)->SetParent(nullptr);
        return false;
    });
    Click(20, 20);
    Core::ClearEvents();
    EXPECT_TRUE(button.expired());
    Click(20, 20);
    EXPECT_EQ(ui->GetFocus(), root);
}

TEST(Timers, CountTheirTicksUntilReleasedAndPassOnErrors) {
    auto timer = CreateTimer(1);
    std::vector<int> ticks;
    ListenEvent(EVENT_TIMERTICK, timer, [&](const Event& event) {
        ticks.push_back(event.data);
        if (event.data == 3) timer = nullptr;
        return false;
    });
    const auto later = CreateTimer(20);
    ListenEvent(EVENT_TIMERTICK, later, [&, after = 0](const Event&) mutable {
        if (!timer && ++after == 2) throw std::runtime_error("from a listener");
        return false;
    });
    EXPECT_THROW((void)PumpUntil([] { return false; }), std::runtime_error);
    EXPECT_THAT(ticks, ElementsAre(1, 2, 3));
}

TEST(Timers, AndOtherThreadsEndAWaitForEvents) {
    Core::ClearEvents();
    const std::jthread other([] { EmitEvent(1234); });
    EXPECT_EQ(WaitEvent().id, 1234);
    const auto timer = CreateTimer(10);
    EXPECT_EQ(WaitEvent().source, timer);
}

} // namespace
} // namespace BrelkEngine::Testing
