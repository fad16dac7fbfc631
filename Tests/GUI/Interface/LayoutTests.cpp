#include "Classes/Core/Report.h"
#include "Classes/Files/FileSystem.h"
#include "Classes/GUI/Widgets/Button.h"
#include "Classes/GUI/Widgets/Panel.h"
#include "Tests/GUI/Support/WidgetTest.h"
#include "Tests/Support/Folders.h"
#include "Tests/Support/PrintCapture.h"

#include <nlohmann/json.hpp>

namespace BrelkEngine::Testing {
namespace {

using testing::ElementsAre;
using Layout = WidgetTest;

iVec4 Shape(const std::shared_ptr<Widget>& widget) {
    return {widget->GetPosition().x, widget->GetPosition().y, widget->GetSize().x, widget->GetSize().y};
}

TEST_F(Layout, AnchorsKeepDistancesInsideThePadding) {
    const struct {
        iVec4 anchors, shape;
    } cases[] = {
        {{1, 0, 1, 0}, {10, 20, 100, 30}},  {{1, 1, 1, 0}, {10, 20, 150, 30}},  {{0, 1, 1, 0}, {60, 20, 100, 30}},
        {{0, 0, 0, 1}, {10, 100, 100, 30}}, {{1, 1, 1, 1}, {10, 20, 150, 110}},
    };
    const auto group = CreatePanel(0, 0, 400, 300, root, PANEL_GROUP);
    group->SetLayout(1, 1, 1, 1);
    for (const auto& [anchors, shape] : cases) {
        window->SetSize(400, 300);
        const auto panel = CreatePanel(10, 20, 100, 30, group);
        panel->SetLayout(anchors.x, anchors.y, anchors.z, anchors.w);
        window->SetSize(20, 20);
        window->SetSize(450, 380);
        EXPECT_EQ(Shape(panel), shape) << anchors;
        EXPECT_EQ(panel->GetPosition(true), shape.xy() + 20);
    }
}

TEST_F(Layout, TheContentsOfAGroupScaleWithIt) {
    const auto group = CreatePanel(5, 5, 150, 100, root, PANEL_GROUP);
    const auto content = CreatePanel(0, 0, 110, 60, group);
    content->SetLayout(1, 1, 1, 1);
    ui->SetScale(2);
    EXPECT_EQ(content->GetPosition(true), iVec2(50, 50));
    EXPECT_EQ(content->GetSize(), iVec2(220, 120));
}

TEST_F(Layout, ScalingMultipliesShapesButNotTheRoot) {
    const auto fixed = CreatePanel(10, 20, 100, 30, root), corner = CreatePanel(340, 270, 50, 20, root);
    corner->SetLayout(0, 1, 0, 1);
    const auto filler = CreatePanel(5, 5, 90, 20, fixed);
    filler->SetLayout(1, 1, 1, 1);

    ui->SetScale(2);
    window->SetSize(800, 600);
    window->Redraw();
    EXPECT_EQ(Shape(root), iVec4(0, 0, 800, 600));
    EXPECT_EQ(Shape(fixed), iVec4(20, 40, 200, 60));
    EXPECT_EQ(Shape(filler), iVec4(10, 10, 180, 40));
    EXPECT_EQ(Shape(corner), iVec4(680, 540, 100, 40));
}

TEST_F(Layout, FilesRestoreShapesAndSurviveDamage) {
    struct Password : Widget {
        bool HasSecretText() const override { return true; }
    };
    const auto button = CreateButton("OK", 1, 2, 30, 40, root);
    CreateWidget<Password>("hunter2", 0, 0, 5, 5, root);
    const TempFolder folder;
    ASSERT_TRUE(ui->Save(WString(folder / "layout.json")));
    EXPECT_FALSE(ui->Save(WString(folder / "missing/layout.json")));
    EXPECT_THAT(ReadBytes(folder / "layout.json"), testing::Not(testing::HasSubstr("hunter2")));

    Json saved = LoadJson(folder / "layout.json");
    Json& kids = saved["interface"]["widgets"][0]["kids"];
    EXPECT_EQ(kids[0], Json::parse(R"({"type": "BUTTON", "text": "OK", "position": [1, 2], "size": [30, 40], "style": 0,
        "scale": 1.0, "alignment": [1, 0, 1, 0], "edgedistance": [1, 369, 2, 258]})"));
    button->SetShape(9, 9, 9, 9);
    EXPECT_TRUE(ui->Load(saved));
    EXPECT_EQ(Shape(button), iVec4(1, 2, 30, 40));

    for (const char* damage :
         {R"({"scale": 0})", R"({"size": [1]})", R"({"size": ["a", 1]})", R"({"size": [1e30, 1]})"}) {
        Json entry = kids[0];
        entry.update(Json::parse(damage));
        button->Load(entry);
        EXPECT_EQ(Shape(button), iVec4(1, 2, 30, 40)) << damage;
    }
    const PrintCapture printed;
    kids.erase(1);
    EXPECT_FALSE(ui->Load(saved));
    EXPECT_TRUE(printed.Contains("Error: kids list does not match"));
    for (const char* other : {"3", R"({"interface": 3})", R"({"interface": {"widgets": []}})"})
        EXPECT_FALSE(ui->Load(Json::parse(other))) << other;
}

TEST_F(Layout, ReparentingKeepsOrderAndRefusesCycles) {
    const std::shared_ptr<Widget> a = CreatePanel(0, 0, 9, 9, root), b = CreatePanel(0, 0, 9, 9, root),
                                  c = CreatePanel(0, 0, 9, 9, root), inner = CreateButton("Deep", 0, 0, 9, 9, a);
    a->SetParent(root, 2);
    EXPECT_THAT(root->GetKids(), ElementsAre(b, a, c));
    c->SetParent(root, 0);
    EXPECT_THAT(root->GetKids(), ElementsAre(c, b, a));
    EXPECT_EQ(a->GetNextSibling(), c);
    EXPECT_EQ(c->GetPrevSibling(), a);
    EXPECT_EQ(inner->GetNextSibling(), nullptr);
    EXPECT_THROW(a->SetParent(root, 4), ReportedError);

    a->SetParent(inner);
    a->SetParent(inner, 0);
    a->SetParent(a, 0);
    EXPECT_EQ(a->GetParent(), root);
    EXPECT_EQ(root->FindChild("dEEP"), inner);
    EXPECT_EQ(root->FindChild("deep", false), nullptr);

    const auto other = CreateInterface(CreateWindow("", 0, 0, 50, 50, window, 0));
    a->SetParent(other->GetRoot());
    EXPECT_EQ(inner->GetInterface(), other);
    EXPECT_THAT(root->GetKids(), ElementsAre(c, b));
}

TEST_F(Layout, ReleasingTheWindowReleasesEverythingAndLeavesWidgetsUsable) {
    const auto button = CreateButton("Kept", 0, 0, 50, 20, root);
    const std::weak_ptr<Object> parts[] = {window, ui, root, CreateWindow("", 0, 0, 9, 9, window, 0)};
    Click(button);
    window = target = nullptr;
    ui = nullptr;
    root = nullptr;
    Core::ClearEvents();
    for (const auto& part : parts) EXPECT_TRUE(part.expired());
    EXPECT_EQ(desktop.CountWindows(), 0);

    button->SetShape(1, 1, 30, 30);
    button->Hide();
    button->Show();
    button->Activate();
    EXPECT_THAT(ShownTexts(button), ElementsAre("Kept"));
}

TEST_F(Layout, ItemsKeepAValidSelectionAndValuesTheirRange) {
    const auto list = CreateWidget<Widget>("", 0, 0, 9, 9, root);
    for (const char* text : {"apple", "grape", "Apple"}) list->AddItem(text, true);
    list->RemoveItem(2);
    EXPECT_EQ(list->GetSelectedItem(), 1);
    list->SetItemState(0, false);
    EXPECT_EQ(list->GetSelectedItem(), 1);
    list->SetItemState(1, false);
    EXPECT_EQ(list->GetSelectedItem(), -1);
    EXPECT_THROW(list->SelectItem(2), ReportedError);
    EXPECT_THROW(list->SetItemText(-1, ""), ReportedError);
    EXPECT_THROW(list->ModifyItem(2, ""), ReportedError);

    list->SetValue(50);
    EXPECT_EQ(list->GetValue(), 9);
    list->SetRange(-5, 5);
    EXPECT_EQ(list->GetValue(), 5);
}

} // namespace
} // namespace BrelkEngine::Testing
