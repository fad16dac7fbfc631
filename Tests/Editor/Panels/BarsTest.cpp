#include "Classes/GUI/Widgets/Button.h"
#include "Classes/GUI/Widgets/ButtonStrip.h"
#include "Classes/GUI/Widgets/SplitterPanel.h"
#include "Editor/Panels/EditMode.h"
#include "Editor/Panels/LogicEditor.h"
#include "Editor/Panels/ObjectBar.h"
#include "Editor/Panels/ObjectTemplate.h"
#include "Editor/Panels/Toolbar.h"
#include "Editor/Panels/ViewPanel.h"
#include "Tests/Editor/Panels/PanelHost.h"
#include "Tests/GUI/Support/EventLog.h"

namespace BrelkEngine::Testing {
namespace {

using namespace Editor;
using testing::ElementsAre;
using Bars = PanelHost;

TEST_F(Bars, HiddenPanelsGiveTheirRoomToTheViews) {
    const auto strip = program->toolbar->panelsStrip;
    const auto& views = *program->viewpanel;
    const iVec2 size = views.GetSize(), corner = views.GetPosition(true);
    const struct {
        int toggle;
        const char *entry, *group;
        iVec2 gain;
    } cases[] = {
        {Toolbar::TOGGLE_OBJECT_BAR, "Object Bar", "objectbar", {40, 0}},
        {Toolbar::TOGGLE_CONSOLE, "Console", "bottomPanel", {0, 112}},
        {Toolbar::TOGGLE_SIDE_PANEL, "Side Panel", "sidePanel", {360, 0}},
    };
    for (const auto& [toggle, entry, group, gain] : cases) {
        SCOPED_TRACE(entry);
        for (const bool hidden : {true, false}) {
            ClickItem(strip, toggle);
            EXPECT_EQ(views.GetSize(), hidden ? size + gain : size);
            EXPECT_EQ(IsChecked(entry), !hidden);
            EXPECT_EQ(strip->GetItems()[toggle].state == STATE_ON, !hidden);
            EXPECT_EQ(program->settings[group]["hidden"], hidden);
        }
    }

    Choose("Toolbar");
    Choose("Object Bar");
    EXPECT_EQ(views.GetPosition(true), corner - iVec2(40, 40));
    EXPECT_EQ(views.GetSize(), size + iVec2(40, 40));
    program->viewpanel->split = Vec2(0.3f, 0.3f);
    Choose("Reset Layout");
    EXPECT_EQ(views.GetPosition(true), corner);
    EXPECT_EQ(views.split, Vec2(0.5f, 0.5f));
    EXPECT_TRUE(IsChecked("Toolbar") && IsChecked("Object Bar"));
}

TEST_F(Bars, ModesParkTheActiveTemplateAndOfferTheirTools) {
    const auto& shapes = program->objectTemplateGroups.at(0).templates;
    const auto box = shapes.at(0), ball = shapes.at(1);
    EditMode &objects = *program->editModes.at(0), &faces = *program->editModes.at(1);
    const auto looksActive = [](const auto& tool) {
        return std::array{tool->button->GetState() == STATE_ON, tool->menuItem->GetState() == STATE_ON,
                          !tool->propertyBar->GetHidden()};
    };
    EXPECT_THAT(looksActive(box), testing::Each(true));
    EXPECT_FALSE(objects.toolStrip);

    const EventLog changes(ball);
    Click(ball->button);
    EXPECT_THAT(looksActive(box), testing::Each(false));
    EXPECT_THAT(looksActive(ball), testing::Each(true));

    Click(faces.button);
    EXPECT_EQ(program->editMode, 1);
    EXPECT_TRUE(faces.button->GetState() == STATE_ON && objects.button->GetState() == STATE_OFF);
    EXPECT_TRUE(ball->button->GetHidden() && ball->menuItem->GetDisabled());
    Choose("Crate");
    EXPECT_EQ(program->activeTool, ball);

    const auto middle = [](const Widget& widget) { return widget.GetPosition(true).x + widget.GetSize().x / 2; };
    EXPECT_NEAR(middle(*faces.toolStrip), middle(*program->viewpanel), 1);
    ClickItem(faces.toolStrip, 1);
    EXPECT_TRUE(faces.currentTool == 1 && IsChecked("Paint"));
    ClickItem(faces.toolStrip, 0);
    EXPECT_TRUE(IsChecked("Select") && !IsChecked("Paint"));

    Click(objects.button);
    program->SetEditMode(2);
    EXPECT_TRUE(program->editMode == 0 && faces.toolStrip->GetHidden());
    EXPECT_THAT(looksActive(ball), testing::Each(true));
    Choose("Crate");
    EXPECT_EQ(program->activeTool, shapes.at(2));
    EXPECT_THAT(changes.Data(EVENT_TOOLCHANGE), ElementsAre(1, 0, 1, 0));
}

TEST_F(Bars, TemplatesGetTheirControlsAndButtons) {
    const auto& shapes = program->objectTemplateGroups.at(0).templates;
    const auto& box = shapes.at(0)->propertyBar->GetKids();
    ASSERT_EQ(box.size(), 5u);
    EXPECT_EQ(box[0]->GetText(), "Offset:");
    EXPECT_EQ(box[1]->GetValue(), -2.5);
    EXPECT_EQ(box[3]->GetText(), "8");
    box[3]->SetValue(1);
    EXPECT_EQ(box[3]->GetValue(), 3);
    EXPECT_LE(box[4]->GetPosition(true).x + box[4]->GetSize().x, program->toolbar->panelsStrip->GetPosition(true).x);

    // A caption for the unknown type, a caption and a list, and the icon.
    const auto& ball = shapes.at(1)->propertyBar->GetKids();
    ASSERT_EQ(ball.size(), 4u);
    EXPECT_EQ(ball[2]->GetItemText(ball[2]->GetSelectedItem()), "X");

    ObjectBar& bar = *program->objectbar;
    ASSERT_EQ(bar.groups.size(), 2u);
    const auto last = bar.groups[1].buttons.at(2);
    bar.panel->SetShape(bar.panel->GetPosition(), iVec2(40, last->GetPosition().y + last->GetSize().y));
    bar.UpdateLayout();
    EXPECT_TRUE(last->GetHidden() && !bar.groups[1].buttons[1]->GetHidden());

    Toolbar& toolbar = *program->toolbar;
    EXPECT_FALSE(toolbar.AddButton("A", "missing"));
    const auto first = toolbar.AddButton("A", "cross"), other = toolbar.AddButton("B", "cross");
    const auto second = toolbar.AddButton("A", "cross");
    EXPECT_EQ(first->GetParent(), second->GetParent());
    EXPECT_LT(first->GetPosition(true).x, second->GetPosition(true).x);
    EXPECT_GT(other->GetPosition(true).x, second->GetPosition(true).x + second->GetSize().x);
}

TEST_F(Bars, ToolsAndPropertiesShareTheToolbar) {
    EditMode& mode = *program->editModes.at(0);
    mode.tools.push_back(mode.tools.at(0));
    mode.CreateToolStrip(program->toolbar->panel);
    mode.SetCurrent(true);
    const auto left = [](const Widget& widget) { return widget.GetPosition(true).x; };
    const auto right = [&](const Widget& widget) { return left(widget) + widget.GetSize().x; };
    for (const auto& tool : program->objectTemplateGroups.at(0).templates) {
        program->SetActiveTool(tool);
        program->UpdateLayout();
        EXPECT_LE(right(*mode.toolStrip), left(*tool->propertyBar)) << tool->name;
        EXPECT_GT(left(*mode.toolStrip), right(*program->toolbar->fileStrip));
        EXPECT_GE(mode.toolStrip->GetSize().x, 40);
    }
}

using PanelsAlone = EditorTest;

TEST_F(PanelsAlone, BarsAndCommandsDoWithoutTheOthers) {
    Start();
    EXPECT_FALSE(LoadObjectTemplates() || LoadToolTemplates());
    for (const char* command : {"Toolbar", "Object Bar", "Single Viewport", "Four Viewports", "Viewport Toolbars"})
        program->ProcessMenuCommand(command);

    program->objectbar = std::make_shared<ObjectBar>();
    EXPECT_TRUE(program->objectbar->Initialize(0, 0, 40, 200, program->mainPanel));
    program->ResetLayout();
    EXPECT_EQ(program->editMode, -1);
}

TEST_F(PanelsAlone, ClosingTheLogicEditorOnlyHidesIt) {
    Start();
    const auto logic = std::make_shared<LogicEditor>();
    ASSERT_TRUE(logic->Initialize(program->window));
    ASSERT_TRUE(BuildObjectPicker(logic->panel));
    EXPECT_TRUE(logic->window->GetHidden() && (logic->window->GetStyle() & WINDOW_RESIZABLE));

    logic->Show();
    logic->window->Close();
    EXPECT_TRUE(logic->window->GetHidden());
    EXPECT_EQ(ActiveWindow(), program->window);
}

} // namespace
} // namespace BrelkEngine::Testing
