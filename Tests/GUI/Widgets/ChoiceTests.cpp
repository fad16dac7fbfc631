#include "Classes/GUI/Display.h"
#include "Classes/GUI/SpriteCanvas.h"
#include "Classes/GUI/Widgets/Button.h"
#include "Classes/GUI/Widgets/ButtonStrip.h"
#include "Classes/GUI/Widgets/ComboBox.h"
#include "Classes/GUI/Widgets/ListBox.h"
#include "Classes/GUI/Widgets/Menu.h"
#include "Classes/GUI/Widgets/Panel.h"
#include "Classes/GUI/Widgets/Slider.h"
#include "Classes/GUI/Widgets/Tabber.h"
#include "Tests/GUI/Support/TestDesktop.h"
#include "Tests/GUI/Support/WidgetTest.h"

namespace BrelkEngine::Testing {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

class Choices : public WidgetTest {
protected:
    template <class Kind>
    static std::shared_ptr<Kind> Filled(std::shared_ptr<Kind> widget, int count) {
        for (int i = 0; i < count; ++i) widget->AddItem("item " + WString(i));
        return widget;
    }

    std::vector<std::shared_ptr<Window>> ShownPopups() const {
        auto popups = window->GetKids();
        std::erase_if(popups, [](const auto& popup) { return popup->GetHidden(); });
        return popups;
    }
};

TEST_F(Choices, AFilteredListSpeaksOfItemsNotRows) {
    const auto list = Filled(CreateListBox(0, 0, 200, 200, root), 12);
    const int row = list->GetRowHeight();
    EventLog log(list);
    list->SetFilter("1");
    list->SetItemText(5, "item 51");
    EXPECT_THAT(ShownTexts(list), ElementsAre("item 1", "item 51", "item 10", "item 11"));

    Click(10, 2 * row + 5, MOUSE_LEFT, 2);
    EXPECT_NE(Pixel(150, 2 * row + 5), Pixel(150, row + 5));
    Key(KEY_UP);
    Click(10, 3 * row + 5, MOUSE_RIGHT);
    Click(10, 4 * row + 5);
    Key(KEY_ENTER);
    EXPECT_THAT(log.Data(EVENT_WIDGETSELECT), ElementsAre(10, 5));
    EXPECT_THAT(log.Data(EVENT_WIDGETACTION), ElementsAre(10, 5));
    EXPECT_THAT(log.Data(EVENT_WIDGETMENU), ElementsAre(11));
}

TEST_F(Choices, AComboBoxShortensWhatWouldCoverItsArrow) {
    const auto box = CreateComboBox(0, 0, 100, 24, root);
    box->AddItem("A name that is too long for such a small box", true);
    const WString shown = ShownTexts(box).at(0);
    EXPECT_TRUE(shown.StartsWith("A na") && shown.EndsWith("..."));
    EXPECT_LE(ui->GetTextWidth(nullptr, 1, shown), 100 - 24);
}

TEST_F(Choices, ALongListDrawsOnlyWhatIsInView) {
    const auto list = Filled(CreateListBox(0, 0, 200, 100, root), 1000);
    Wheel(10, 10, 2);
    EXPECT_EQ(ShownTexts(list).front(), "item 6");
    list->SelectItem(999);
    EXPECT_EQ(ShownTexts(list).back(), "item 999");
    EXPECT_LT(ShownTexts(list).size(), 8u);
    while (list->CountItems() > 1) list->RemoveItem(1);
    EXPECT_THAT(ShownTexts(list), ElementsAre("item 0"));
    EXPECT_TRUE(list->GetKids()[0]->GetHidden());
}

TEST_F(Choices, ADropDownListTakesClicksKeysAndTheWheel) {
    const auto box = Filled(CreateComboBox(10, 10, 100, 24, root), 5);
    EventLog log(box), ok(CreateButton("", 200, 0, 9, 9, root, BUTTON_OK));
    Click(box);
    target = ShownPopups().at(0);
    EXPECT_EQ(target->GetPosition(), TransformCoord(10, 33, window, nullptr));
    Click(20, target->ClientSize().y / 2);
    EXPECT_THAT(ShownPopups(), IsEmpty());

    target = window;
    Click(box);
    Key(KEY_DOWN);
    Key(KEY_ENTER);
    box->SetSelectableRange(2, 2);
    Key(KEY_DOWN);
    Wheel(20, 20, -1);
    Wheel(20, 20, -1);
    Click(box);
    box->Disable();
    target = ShownPopups().at(0);
    Click(20, 5);
    EXPECT_THAT(log.Data(EVENT_WIDGETSELECT), ElementsAre(2, 3, 2));
    EXPECT_EQ(ok.Count(EVENT_WIDGETACTION), 0);
}

TEST_F(Choices, ADropDownListClosesWhenItsPageIsHidden) {
    const auto page = CreatePanel(0, 0, 200, 100, root);
    const auto box = CreateComboBox(10, 10, 100, 24, page);
    box->AddItem("Only");
    Click(box);
    ASSERT_TRUE(box->IsPopupOpen());
    page->Hide();
    EXPECT_FALSE(box->IsPopupOpen());
}

TEST_F(Choices, ADropDownListStaysOnTheScreen) {
    window->SetShape(0, 700, 400, 300);
    Click(Filled(CreateComboBox(10, 270, 100, 24, root), 100));
    const auto popup = ShownPopups().at(0);
    EXPECT_EQ(popup->GetPosition().y + popup->GetSize().y, 971);
    EXPECT_EQ(popup->GetSize().y, 968);
}

TEST_F(Choices, ADropDownListWorksWithoutAWindow) {
    struct Canvas : SpriteCanvas {
        const std::shared_ptr<World>& GetWorld() const override { return world; }
        std::unique_ptr<WidgetSprites> CreateWidgetSprites() override { return nullptr; }
        std::shared_ptr<Pixmap> WrapTexture(const std::shared_ptr<Texture>&) override { return nullptr; }
        std::shared_ptr<World> world;
    };
    const auto world = CreateInterface(std::make_unique<Canvas>(), nullptr, iVec2(200, 100));
    const auto box = Filled(CreateComboBox(0, 0, 100, 24, world->GetRoot()), 2);
    world->ProcessEvent(EVENT_MOUSEDOWN, window, MOUSE_LEFT, 5, 5);
    world->ProcessEvent(EVENT_KEYDOWN, window, KEY_DOWN);
    EXPECT_THAT(ShownTexts(box), ElementsAre("item 0"));
    EXPECT_EQ(desktop.CountWindows(), 1);
}

TEST_F(Choices, MenusOpenSwitchAndReportTheEntry) {
    const auto bar = CreateMenu("", root), file = CreateMenu("File", bar);
    CreateMenu("Save", file)->Disable();
    CreateMenu("", file);
    const auto entry = CreateMenu("Last", CreateMenu("Recent", file));
    CreateMenu("Undo", CreateMenu("Edit", bar));
    EventLog log;

    Click(80, 10);
    Move(10, 10);
    ASSERT_EQ(ShownPopups().size(), 1u);
    target = ShownPopups()[0];
    EXPECT_EQ(target->GetSize(), iVec2(164, 8 + 2 * 24 + 9));
    Click(50, 10);
    Move(50, 50);
    target = ShownPopups().at(1);
    Click(50, 10);
    EXPECT_THAT(ShownPopups(), IsEmpty());
    const auto actions = log.Of(EVENT_WIDGETACTION);
    ASSERT_EQ(actions.size(), 2u);
    EXPECT_TRUE(actions[0].source == entry && actions[1].source == bar && actions[1].extra == entry);

    EventLog cancel(CreateButton("", 0, 0, 9, 9, root, BUTTON_CANCEL));
    target = window;
    Click(80, 10);
    for (const int pressed : {0, 1}) {
        Key(KEY_ESCAPE);
        EXPECT_THAT(ShownPopups(), IsEmpty());
        EXPECT_EQ(cancel.Count(EVENT_WIDGETACTION), pressed) << "the first press is for the menu";
    }
}

TEST_F(Choices, MenusArePaintedAgainWhenTheirTitlesOrEntriesChange) {
    const auto bar = CreateMenu("", root), file = CreateMenu("File", bar), entry = CreateMenu("Open", file);
    const auto isPaintedAfter = [](const std::shared_ptr<Window>& shown, const std::function<void()>& change) {
        Desktop::PumpMessages();
        auto& painted = FakeDesktop::NativeOf(shown).presented;
        painted.clear();
        change();
        Desktop::PumpMessages();
        return !painted.empty();
    };
    EXPECT_TRUE(isPaintedAfter(window, [&] { file->SetText("Datei"); }));
    EXPECT_TRUE(isPaintedAfter(window, [&] { file->SetParent(nullptr); }));
    EXPECT_TRUE(isPaintedAfter(window, [&] { file->SetParent(bar); }));
    EXPECT_TRUE(isPaintedAfter(window, [&] { file->SetParent(bar, 0); }));
    Click(10, 10);
    EXPECT_TRUE(isPaintedAfter(ShownPopups().at(0), [&] { entry->Disable(); }));
}

TEST_F(Choices, MenusOpenWhereTheScreenHasRoom) {
    const auto file = CreateMenu("File", CreateMenu("", root)), recent = CreateMenu("Recent", file);
    for (const char* name : {"One", "Two", "Three"}) CreateMenu(name, recent);
    const iVec4 area = GetDisplays()[0]->GetWorkArea();
    const iVec2 end(area.x + area.z, area.y + area.w);
    window->SetShape(end.x - 100, end.y - 60, 400, 300);
    Click(10, 10);
    target = ShownPopups().at(0);
    Move(50, 10);
    ASSERT_EQ(ShownPopups().size(), 2u);
    for (const auto& popup : ShownPopups()) {
        const iVec2 corner = popup->GetPosition() + popup->GetSize();
        EXPECT_TRUE(corner.x <= end.x && corner.y <= end.y) << corner;
    }
    EXPECT_LT(ShownPopups()[1]->GetPosition().x, target->GetPosition().x) << "the submenu hides its parent";
}

TEST_F(Choices, AnEntryOpensAtTheEdgeOfTheScreenAlsoWhileItsListIsClosed) {
    const auto file = CreateMenu("File", CreateMenu("", root)), recent = CreateMenu("Recent", file);
    CreateMenu("One", recent);
    const iVec4 area = GetDisplays()[0]->GetWorkArea();
    const int x = area.x + area.z - 10;
    file->OpenPopup(recent, x, 100);
    const auto popup = ShownPopups().at(0);
    EXPECT_NEAR(popup->GetPosition().x + popup->GetSize().x, x, 1);
}

TEST_F(Choices, AMenuTallerThanTheScreenScrolls) {
    const auto file = CreateMenu("File", CreateMenu("", root)), long_ = CreateMenu("Long", file);
    for (int i = 0; i < 100; ++i) {
        CreateMenu("File " + WString(i), file);
        CreateMenu("Long " + WString(i), long_);
    }
    const iVec4 area = GetDisplays()[0]->GetWorkArea();
    for (const bool isSubmenu : {false, true}) {
        EventLog log;
        target = window;
        Click(10, 10);
        target = ShownPopups().at(0);
        Move(50, 10);
        if (isSubmenu) target = ShownPopups().at(1);
        const iVec2 size = target->GetSize();
        EXPECT_LE(target->GetPosition().y + size.y, area.y + area.w);
        Move(50, 50);
        isSubmenu ? Move(50, size.y - 5) : Wheel(50, 50, 100);
        EXPECT_TRUE(PumpUntil([&] {
            Click(50, size.y - 5);
            return !log.Of(EVENT_WIDGETACTION).empty();
        }));
        EXPECT_EQ(log.Of(EVENT_WIDGETACTION).at(0).source->As<Menu>()->GetText(), isSubmenu ? "Long 99" : "File 99");
    }
}

TEST_F(Choices, PopupsNeitherPileUpNorStayOpenThroughChanges) {
    const auto box = Filled(CreateComboBox(0, 40, 100, 24, root), 3);
    const auto file = CreateMenu("File", CreateMenu("", root));
    CreateMenu("Open", file);
    const std::function<void()> changes[] = {[&] { ui->SetColor(Vec4(1)); },
                                             [&] { ui->SetScale(ui->GetScale() + 0.1f); }, [&] { Click(300, 200); },
                                             [&] { window->SendEvent(EVENT_SIZEMOVEBEGIN); }};
    for (const auto& change : changes) {
        for (const int y : {10, 55}) {
            Click(10, y);
            EXPECT_EQ(ShownPopups().size(), 1u);
            change();
            EXPECT_THAT(ShownPopups(), IsEmpty());
        }
    }
    Click(10, 10);
    CreateMenu("Close", file);
    EXPECT_THAT(ShownPopups(), IsEmpty());
    EXPECT_EQ(window->GetKids().size(), 2u);
}

TEST_F(Choices, AMenuMayBeClearedAndFilledAgain) {
    const auto load = CreateMenu("Load", CreateMenu("", root));
    for (const char* game : {"First", "Second"}) {
        for (int i = 0; i < 3; ++i) CreateMenu(game, load);
        Click(10, 10);
        EXPECT_EQ(ShownPopups().at(0)->GetSize().y, 8 + 3 * 24);
        while (!load->GetKids().empty()) load->GetKids().back()->SetParent(nullptr);
        EXPECT_THAT(ShownPopups(), IsEmpty());
    }
}

TEST_F(Choices, AContextMenuClosesWhenTheUserTurnsElsewhere) {
    const auto panel = CreatePanel(100, 100, 100, 100, root);
    const auto bar = CreateMenu("", panel), menu = CreateMenu("", bar);
    CreateMenu("Copy", menu);
    bar->Hide();
    ListenEvent(EVENT_MOUSEDOWN, panel, [&](const Event& event) {
        if (event.data == MOUSE_RIGHT) bar->OpenPopup(menu, 300, 300);
        return true;
    });
    const std::function<void()> turns[] = {[&] { Click(150, 150); }, [&] { Click(5, 250); }, [&] { Key(KEY_ESCAPE); },
                                           [&] { window->SendEvent(EVENT_WINDOWDEACTIVATE); }};
    for (const auto& turn : turns) {
        Click(150, 150, MOUSE_RIGHT);
        Move(151, 151);
        EXPECT_EQ(ShownPopups().size(), 1u);
        turn();
        EXPECT_THAT(ShownPopups(), IsEmpty());
    }
}

TEST_F(Choices, AThousandWindowsLeaveNothingBehind) {
    const size_t listeners = Core::CountListeners();
    for (int i = 0; i < 1000; ++i) {
        target = CreateWindow("", 0, 0, 120, 80, window->GetDisplay(), WINDOW_TITLEBAR);
        const auto parent = CreateInterface(target)->GetRoot();
        CreateMenu("Open", CreateMenu("File", CreateMenu("", parent)));
        Filled(CreateComboBox(0, 40, 100, 24, parent), 1);
        Click(10, 10);
        Click(10, 50);
        ASSERT_EQ(target->GetKids().size(), 2u);
    }
    target = window;
    while (PeekEvent()) WaitEvent();
    EXPECT_EQ(desktop.CountWindows(), 1);
    EXPECT_EQ(Core::CountListeners(), listeners);
}

TEST_F(Choices, TabsAndStripsReportTheirItem) {
    const auto tabber = Filled(CreateTabber(0, 0, 300, 100, root), 2);
    const auto page = CreatePanel(0, 0, 298, 66, tabber);
    const auto strip = Filled(CreateButtonStrip(0, 200, 90, 20, root), 3);
    EventLog tabs(tabber), buttons(strip);
    Click(10, 10);
    Key(KEY_RIGHT);
    Key(KEY_RIGHT);
    Click(100, 10);
    Click(290, 10);
    EXPECT_THAT(tabs.Data(EVENT_WIDGETSELECT), ElementsAre(0, 1, 1));

    Press(45, 210);
    Release(75, 210);
    Press(5, 210);
    Release(5, 250);
    Press(5, 210);
    strip->Disable();
    Release(5, 210);
    EXPECT_THAT(buttons.Data(EVENT_WIDGETACTION), ElementsAre(1));

    page->SetLayout(1, 1, 1, 1);
    ui->SetScale(2);
    EXPECT_EQ(page->GetSize(), tabber->ClientSize());
}

TEST_F(Choices, AScrollbarStepsPagesAndDrags) {
    const auto bar = CreateSlider(0, 0, 16, 232, root, SLIDER_SCROLLBAR | SLIDER_VERTICAL);
    bar->SetRange(10, 100);
    EventLog log(bar);
    Click(8, 225);
    Click(8, 150);
    Press(8, 30);
    Release(200, 50);
    Wheel(8, 100, 100);
    EXPECT_THAT(log.Data(EVENT_WIDGETACTION), ElementsAre(1, 4, 14, 90));
    EXPECT_EQ(bar->GetKnobRect(), iVec2(196, 20));
    EXPECT_EQ(bar->PositionToValue(16 + 10 + 100), 5) << "the pages before it";

    bar->SetRange(50, 20);
    EXPECT_EQ(bar->GetValue(), 0);
    bar->SetRange(1, 100000);
    Press(8, 17);
    Release(8, 290);
    EXPECT_EQ(bar->GetValue(), 99999);
}

TEST_F(Choices, ATrackbarFollowsThePointerAndAHeldStepperRepeats) {
    const auto track = CreateSlider(0, 0, 100, 24, root);
    track->SetRange(5, 5);
    EXPECT_EQ(track->GetKnobRect().x, 0);
    track->SetRange(10, 20);
    Press(3, 12);
    Release(50, 12);
    EXPECT_EQ(track->GetValue(), 15);
    Press(50, 12);
    track->Disable();
    Release(90, 12);
    EXPECT_EQ(track->GetValue(), 15) << "disabled while it was held";

    EventLog log(CreateSlider(0, 100, 20, 24, root, SLIDER_STEPPER | SLIDER_VERTICAL));
    const size_t listeners = Core::CountListeners();
    Press(10, 104);
    EXPECT_TRUE(PumpUntil([&] { return log.Count(EVENT_WIDGETACTION) >= 3; }));
    Release(10, 104);
    EXPECT_EQ(log.Data(EVENT_WIDGETACTION).at(2), 3);
    EXPECT_EQ(Core::CountListeners(), listeners);
}

} // namespace
} // namespace BrelkEngine::Testing
