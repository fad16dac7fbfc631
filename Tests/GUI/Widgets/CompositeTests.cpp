#include "Classes/GUI/Widgets/Button.h"
#include "Classes/GUI/Widgets/ColorEdit.h"
#include "Classes/GUI/Widgets/PathEdit.h"
#include "Classes/GUI/Widgets/PropertyGrid.h"
#include "Classes/GUI/Widgets/ScrollPanel.h"
#include "Classes/GUI/Widgets/Spinner.h"
#include "Classes/GUI/Widgets/SplitterPanel.h"
#include "Classes/GUI/Widgets/TreeView.h"
#include "Classes/GUI/Widgets/UIElement.h"
#include "Classes/GUI/Widgets/VectorEdit.h"
#include "Platform/Desktop/SystemDialogs.h"
#include "Tests/GUI/Support/WidgetTest.h"

namespace BrelkEngine::Testing {
namespace {

using testing::ElementsAre;

class Composites : public WidgetTest, public Desktop::SystemDialogs {
protected:
    Composites() { Desktop::SetSystemDialogs(this); }
    ~Composites() override { Desktop::SetSystemDialogs(nullptr); }

    std::optional<Desktop::FileChoice> ChooseFile(const Desktop::FileRequest&) override {
        return Desktop::FileChoice{"/models/car.glb", 0};
    }
    std::optional<Desktop::Rgb> ChooseColor(Desktop::Rgb) override { return Desktop::Rgb{1, 2, 3}; }

    void Enter(const std::shared_ptr<Widget>& spinner, const WString& typed) {
        Click(spinner);
        Type(typed);
        Key(KEY_ENTER);
    }
};

TEST_F(Composites, SpinnersFilterClampAndStep) {
    const auto whole = CreateSpinner(0, 0, 100, 24, root);
    whole->SetRange(0, 5);
    EventLog log(whole);
    Enter(whole, "-x.77\b\b3");
    for (int i = 0; i < 3; ++i) Click(90, 4);
    Enter(whole, "300");
    EXPECT_THAT(log.Data(EVENT_WIDGETACTION), ElementsAre(3, 4, 5, 5));

    const auto decimal = CreateSpinner(0, 40, 100, 24, root, SPINNER_FLOAT);
    decimal->SetRange(-1e9, 1e9);
    Enter(decimal, "-3");
    Click(90, 60);
    Click(90, 60);
    EXPECT_EQ(decimal->GetText(), "-3.2");
}

TEST_F(Composites, SpinnersCountWhatWasTypedButNotEntered) {
    const struct {
        int style;
        const char* typed;
        const char* afterStepUp;
    } cases[] = {{SPINNER_DEFAULT, "3", "4"}, {SPINNER_FLOAT, "0,5", "0.6"}, {SPINNER_FLOAT, "2.5", "2.6"}};
    for (const auto& [style, typed, afterStepUp] : cases) {
        const auto spinner = CreateSpinner(0, 0, 100, 24, root, style);
        Click(20, 10);
        Type(typed);
        Click(90, 4);
        EXPECT_EQ(spinner->GetText(), afterStepUp) << typed;
        spinner->SetParent(nullptr);
    }
}

TEST_F(Composites, SpinnersKeepDigitsThatTheyDoNotShow) {
    const struct {
        int style;
        double value;
        const char* shown;
    } cases[] = {{SPINNER_FLOAT, 1, "1.0"},     {SPINNER_FLOAT, 1234.567, "1234.57"}, {SPINNER_FLOAT, 0.00001, "0.0"},
                 {SPINNER_FLOAT, 1e6, "1e+06"}, {SPINNER_DEFAULT, 2.5, "3"},          {SPINNER_DEFAULT, 0, "0"}};
    for (const auto& [style, value, shown] : cases) {
        const auto spinner = CreateSpinner(0, 0, 100, 24, root, style);
        EventLog log(spinner);
        spinner->SetValue(value);
        Enter(spinner, "");
        EXPECT_EQ(spinner->GetText(), shown);
        EXPECT_NEAR(spinner->GetValue(), value, 1e-300);
        EXPECT_EQ(log.Count(EVENT_WIDGETACTION), 0) << "nothing was changed";
        spinner->SetParent(nullptr);
    }
}

TEST_F(Composites, VectorEditsDropTheirLabelsWhenNarrow) {
    const auto edit = CreateVectorEdit(0, 0, 300, 24, root);
    const auto second = edit->GetSpinners()[1];
    EXPECT_EQ(iVec2(second->GetPosition().x, second->GetSize().x), iVec2(116, 84));
    edit->SetShape(0, 0, 150, 24);
    EXPECT_EQ(iVec2(second->GetPosition().x, second->GetSize().x), iVec2(54, 46));
    EXPECT_TRUE(edit->GetLabels()[1]->GetHidden());
}

TEST_F(Composites, ColorEditsReportTheChannelsAsShown) {
    const auto edit = CreateColorEdit(0, 0, 300, 24, root, COLOREDIT_ALPHA);
    edit->SetColor(0.5f, 0.5f, 0.5f, 0.5f);
    EventLog log(edit);
    Enter(Cast<VectorEdit>(edit->GetKids()[0])->GetSpinners()[0], "300");
    Click(10, 10);
    Click(10, 10);
    EXPECT_THAT(log.Data(EVENT_WIDGETACTION), ElementsAre(int(0x808080FF), int(0x80030201)));
    EXPECT_FLOAT_EQ(edit->GetColor().b, 3 / 255.0f);
}

TEST_F(Composites, PathEditsBrowseStarAndClear) {
    const auto edit = CreatePathEdit(0, 0, 300, 24, root, PATHEDIT_CLEAR | PATHEDIT_STAR);
    EventLog log(edit);
    for (const int x : {240, 240, 288}) Click(x, 12);
    EXPECT_THAT(ShownTexts(edit->GetKids()[0]), ElementsAre("car.glb"));
    Click(264, 12);
    EXPECT_THAT(log.Data(EVENT_WIDGETACTION), ElementsAre(0, 1, 0));
    EXPECT_EQ(log.Of(EVENT_WIDGETACTION).at(1).text, "/models/car.glb");
    EXPECT_EQ(edit->GetText(), "");
}

TEST_F(Composites, ScrollPanelsMoveTheirContent) {
    const auto panel = CreateScrollPanel(0, 0, 200, 100, root);
    const auto content = panel->GetContent();
    EventLog log(panel);
    panel->SetContentSize(198, 300);
    panel->EnsureVisible(250, 20);
    EXPECT_EQ(content->GetPosition().y, -172);
    CreateButton("", 0, 0, 100, 300, content);
    for (const int x : {20, 120}) Wheel(x, 20, -1); // over the button and beside it
    EXPECT_EQ(log.Of(EVENT_WIDGETACTION).at(0).position, iVec2(0, -76));
    EXPECT_EQ(log.Of(EVENT_WIDGETACTION).at(1).position, iVec2(0, 0));
    panel->SetContentSize(198, 50);
    EXPECT_EQ(content->GetPosition(), iVec2(0, 0));
    EXPECT_EQ(content->GetSize(), iVec2(198, 98));
}

TEST_F(Composites, SplittersDragWithinLimitsAndTurn) {
    const auto splitter = CreateSplitterPanel(0, 0, 400, 300, root);
    const auto first = splitter->GetPane(0);
    EXPECT_EQ(first->GetSize(), iVec2(400, 148));
    splitter->SetMinimumSize(40);
    EventLog log(splitter);
    Click(50, 150);
    Press(50, 150);
    Move(50, 200);
    EXPECT_EQ(splitter->GetOffset(), 100);
    Release(50, 299);
    EXPECT_EQ(splitter->GetOffset(), 40);
    EXPECT_THAT(log.Ids({EVENT_SIZEMOVEBEGIN, EVENT_WINDOWSIZE, EVENT_SIZEMOVEEND}), ElementsAre(30, 3, 3, 31));

    splitter->SetOrientationWidth(500);
    splitter->SetShape(0, 0, 600, 300);
    EXPECT_EQ(first->GetSize(), iVec2(298, 300));
    splitter->HideSecondPane();
    EXPECT_EQ(first->GetSize(), iVec2(600, 300));
}

TEST_F(Composites, SplittersRememberTheDividerThroughNarrowWindowsAndScales) {
    const auto splitter = CreateSplitterPanel(0, 0, 400, 300, root, SPLITTER_VERTICAL);
    const auto second = splitter->GetPane(1);
    splitter->SetOffset(120);
    const int width = second->GetSize().x;
    for (const int narrow : {100, 4, 0}) {
        splitter->SetShape(0, 0, narrow, 300);
        EXPECT_LE(second->GetSize().x, narrow / 2);
        splitter->SetShape(0, 0, 400, 300);
        EXPECT_EQ(second->GetSize().x, width) << narrow;
    }
    for (const float scale : {2.0f, 1.5f, 1.0f}) {
        ui->SetScale(scale);
        EXPECT_EQ(second->GetSize().x, Round(width * scale)) << scale;
    }
}

TEST_F(Composites, AreReadableOnALightScheme) {
    ColorScheme light;
    light.fill(Vec4(1));
    for (const int role : {COLOR_FOREGROUND, COLOR_BORDER, COLOR_SLIDER_ARROW}) light[role] = Vec4(0, 0, 0, 1);
    light[COLOR_SELECTION] = Vec4(0, 0, 0.5f, 1);

    std::vector<std::shared_ptr<Widget>> boxes;
    const auto build = [&](int y) {
        const auto grid = CreatePropertyGrid(0, y, 400, 150, root);
        const auto group = grid->AddGroup("Group");
        for (const int kind : {PROPERTY_VEC3, PROPERTY_COLOR, PROPERTY_BOOLEAN, PROPERTY_NUMBER})
            group->AddProperty("Row", kind)->SetState(STATE_ON);
        boxes.push_back(CreateButton("Off", 100, y, 100, 20, root, BUTTON_CHECKBOX));
        boxes.back()->Disable();
        const auto tree = CreateTreeView(0, y, 100, 100, root, TREEVIEW_CHECKBOXES);
        tree->GetRoot()->AddNode("Node")->SetState(STATE_ON);
    };
    const std::function<int(const std::shared_ptr<Widget>&)> countInk = [&](const std::shared_ptr<Widget>& widget) {
        int ink = 0;
        for (const WidgetBlock& block : widget->GetBlocks()) {
            if (block.hidden || !(block.istext || block.pixmap)) continue;
            ++ink;
            EXPECT_LT(block.color.g, 0.7f) << block.text;
        }
        for (const auto& kid : widget->GetKids()) ink += countInk(kid);
        return ink;
    };
    build(0); // before the scheme, and after it
    ui->SetColorScheme(light);
    build(150);
    Paint();
    EXPECT_GT(countInk(root), 40);
    for (const auto& box : boxes) EXPECT_EQ(box->GetShownColor(box->GetBlocks()[0]), Vec4(1));
}

TEST_F(Composites, TheTabKeyGoesThroughAllNumbersOfAForm) {
    const auto grid = CreatePropertyGrid(0, 0, 400, 60, root);
    const auto group = grid->AddGroup("Place");
    const auto position = Cast<VectorEdit>(group->AddProperty("Position", PROPERTY_VEC2));
    const auto name = group->AddProperty("Name", PROPERTY_TEXT);
    grid->ArrangeGroups();

    Click(position->GetSpinners()[0]);
    const std::shared_ptr<Widget> stops[] = {position->GetSpinners()[1]->GetKids()[0], name,
                                             position->GetSpinners()[0]->GetKids()[0]};
    for (const auto& expected : stops) {
        Key(KEY_TAB);
        EXPECT_EQ(ui->GetFocus(), expected);
        EXPECT_GE(expected->GetPosition(true).y, 0);
        EXPECT_LE(expected->GetPosition(true).y + expected->GetSize().y, 60) << "scrolled into view";
    }
}

TEST_F(Composites, PropertyGridsNameTheEditAndFoldGroups) {
    const auto grid = CreatePropertyGrid(0, 0, 400, 300, root);
    const auto group = grid->AddGroup("Light");
    const auto box = group->AddProperty("On", PROPERTY_BOOLEAN), vector = group->AddProperty("Aim", PROPERTY_VEC2);
    const auto link = grid->AddGroup("More")->AddProperty("Help", PROPERTY_LINK);
    EXPECT_EQ(grid->AddGroup("Light"), group);
    EventLog log(grid);
    grid->SetPropertyState("Light", "On", true);
    grid->SetPropertyValue("Light", "Aim", Vec4(1, 2, 3, 4));
    grid->SetPropertyValue("Light", "Missing", Vec2(1, 2));
    EXPECT_EQ(box->GetText(), "True");
    EXPECT_EQ(Cast<VectorEdit>(vector)->GetSpinners()[1]->GetValue(), 2);

    Click(box);
    EXPECT_EQ(box->GetText(), "False");
    EXPECT_EQ(link->GetPosition(true), iVec2(112, 28 + 58 + 30));
    Click(200, 10);
    EXPECT_EQ(link->GetPosition(true), iVec2(112, 27 + 30));
    Click(link);
    const auto edits = log.Of(EVENT_WIDGETACTION);
    ASSERT_EQ(edits.size(), 2u);
    EXPECT_TRUE(edits[0].text == "Light:On" && edits[0].extra == box && edits[1].text == "More:Help");
}

TEST_F(Composites, ScrollingMovesPastEditorsWithoutChangingThem) {
    const auto grid = CreatePropertyGrid(0, 0, 400, 150, root);
    const auto group = grid->AddGroup("Rows");
    std::vector<std::shared_ptr<Widget>> editors;
    for (int row = 0; row < 4; ++row)
        for (const int kind : {PROPERTY_CHOICE, PROPERTY_VEC3}) editors.push_back(group->AddProperty("", kind));
    for (const auto& editor : editors)
        for (const char* item : {"a", "b", "c"}) editor->AddItem(item, true);
    grid->ArrangeGroups();

    EventLog edits(grid);
    Click(editors[0]);
    const auto list = window->GetKids().at(0);
    EXPECT_FALSE(list->GetHidden());
    const int top = editors[0]->GetPosition(true).y;
    for (const int x : {200, 230}) // over the drop-down lists and over the steppers
        for (const int direction : {1, -1, 1}) Wheel(x, 60, float(direction));
    EXPECT_LT(editors[0]->GetPosition(true).y, top);
    EXPECT_TRUE(list->GetHidden());
    EXPECT_EQ(edits.Count(EVENT_WIDGETACTION), 0);
    for (const auto& editor : editors) EXPECT_EQ(editor->GetSelectedItem(), 2);
}

TEST_F(Composites, AnElementConsumesEventsWithoutBeingKeptAliveByThem) {
    struct Page : UIElement {
        bool ProcessEvent(const Event&) override { return false; }
    };
    auto page = CreateWidget<Page>("", 0, 0, 100, 100, root);
    const auto button = CreateButton("", 0, 0, 50, 50, page);
    page->Listen(EVENT_WIDGETACTION, button);
    EventLog log(button);
    Click(button);
    EXPECT_EQ(log.Count(EVENT_WIDGETACTION), 0);

    Core::ClearEvents();
    page->Listen(EVENT_NONE, button);
    page->SetParent(nullptr);
    const std::weak_ptr<Page> watched = std::exchange(page, nullptr);
    EXPECT_TRUE(watched.expired());
}

} // namespace
} // namespace BrelkEngine::Testing
