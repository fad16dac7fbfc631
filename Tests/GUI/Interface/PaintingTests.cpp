#include "Classes/Core/Report.h"
#include "Classes/GUI/SpriteCanvas.h"
#include "Classes/GUI/Widgets/Button.h"
#include "Classes/GUI/Widgets/Label.h"
#include "Classes/GUI/Widgets/Panel.h"
#include "Classes/GUI/Widgets/TextArea.h"
#include "Classes/Images/Pixmap.h"
#include "Platform/Desktop/Painter.h"
#include "Tests/GUI/Support/TestDesktop.h"
#include "Tests/GUI/Support/WidgetTest.h"
#include "Tests/Support/Folders.h"

namespace BrelkEngine::Testing {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

constexpr uint32_t BACKGROUND = 0x333333, RED = 0xFF0000;

/// Keeps whatever blocks it is given.
struct Drawing : Widget {
    using Widget::AddBlock;
};

class Painting : public WidgetTest {
protected:
    /// Left, top, right and bottom of the pixels that differ from the background, the last two inclusive.
    iVec4 InkBounds() {
        iVec4 bounds(400, 300, -1, -1);
        for (int y = 0; y < 120; ++y)
            for (int x = 0; x < 220; ++x)
                if (Pixel(x, y) != BACKGROUND)
                    bounds = {Min(bounds.x, x), Min(bounds.y, y), Max(bounds.z, x), Max(bounds.w, y)};
        return bounds;
    }
};

TEST_F(Painting, BlocksCoverExactlyTheirPixels) {
    const auto widget = CreateWidget<Drawing>("", 10, 10, 200, 200, root);
    const auto white = CreatePixmap(2, 2);
    white->Fill(0xFFFFFFFF);
    widget->AddBlock({0, 0}, {10, 10}, Vec4(1, 0, 0, 1), true);
    widget->AddBlock({20, 0}, {10, 100}, Vec4(1), false, 0, 0.5f);
    widget->AddBlock({40, 0}, {20, 20}, Vec4(1, 0, 0, 1), false, 99);
    widget->AddBlock({70, 0}, {10, 10}, Vec4(1, 1, 1, 0.2f));
    widget->AddBlock(white, {90, 0}, Vec4(0, 1, 0, 1));
    widget->AddBlock(white, {100, 0}, Vec4(1, 1, 1, 0));
    EXPECT_EQ(widget->AddBlock(GetDefaultIcons().checkIcon, {}, 0, Vec4(1)), -1);

    const struct {
        int x, y;
        uint32_t color;
    } cases[] = {{0, 0, RED},   {9, 9, RED},       {10, 9, BACKGROUND}, {1, 1, BACKGROUND},  {40, 0, BACKGROUND},
                 {50, 10, RED}, {75, 5, 0x5C5C5C}, {91, 1, 0x00FF00},   {92, 1, BACKGROUND}, {100, 0, BACKGROUND}};
    for (const auto& [x, y, color] : cases) EXPECT_EQ(Pixel(10 + x, 10 + y), color) << x << ", " << y;
    EXPECT_NEAR(Pixel(35, 10) & 255, 255, 2);
    EXPECT_NEAR(Pixel(35, 109) & 255, 128, 2);
}

TEST_F(Painting, KidsAreCutAtThePaddingAndVanishWithTheirParent) {
    const auto parent = CreatePanel(10, 10, 50, 50, root);
    parent->SetPadding(5, 6, 7, 8);
    const auto kid = CreatePanel(-20, -20, 200, 200, parent);
    kid->SetColor(1, 0, 0);
    EXPECT_EQ(InkBounds(), iVec4(15, 17, 53, 51));
    EXPECT_EQ(kid->GetClipRegion(), iVec4(20, 20, 39, 35));

    parent->SetShape(100, 10, 50, 50);
    EXPECT_EQ(InkBounds(), iVec4(105, 17, 143, 51));
    parent->Collapse();
    parent->Redraw();
    EXPECT_EQ(Pixel(120, 30), BACKGROUND);
    parent->Expand();
    parent->Redraw();
    EXPECT_EQ(Pixel(120, 30), RED);
    parent->SetParent(nullptr);
    EXPECT_EQ(Pixel(120, 30), BACKGROUND);
}

TEST_F(Painting, AMoveAmongOrBetweenParentsIsSeenAtOnce) {
    const auto left = CreatePanel(0, 0, 50, 50, root), right = CreatePanel(100, 0, 50, 50, root);
    const auto card = CreatePanel(0, 0, 50, 50, left), above = CreatePanel(0, 0, 50, 50, left);
    card->SetColor(1, 0, 0);
    EXPECT_EQ(Pixel(10, 10), BACKGROUND);
    card->SetParent(left, 2);
    EXPECT_EQ(Pixel(10, 10), RED);
    card->SetParent(right, 0);
    EXPECT_EQ(Pixel(10, 10), BACKGROUND);
    EXPECT_EQ(Pixel(110, 10), RED);
}

TEST_F(Painting, DisabledWidgetsAndTheirKidsFade) {
    const auto row = CreatePanel(0, 0, 100, 50, root);
    const auto mark = CreateWidget<Drawing>("", 40, 10, 20, 20, row);
    mark->AddBlock(iVec2(), iVec2(20), Vec4(1, 0, 0, 1));
    EXPECT_EQ(Pixel(50, 20), RED);
    row->Disable();
    EXPECT_EQ(Pixel(50, 20), 0x991A1Au) << "half way to the background";
    row->Enable();
    EXPECT_EQ(Pixel(50, 20), RED);
}

TEST_F(Painting, RedrawsAreMergedAndHeldBack) {
    const auto parent = CreatePanel(10, 10, 100, 100, root), kid = CreatePanel(5, 5, 20, 20, parent);
    auto& presented = FakeDesktop::NativeOf(window).presented;
    const auto painted = [&] { return Desktop::PumpMessages(), std::exchange(presented, {}); };
    painted();
    kid->SetText("a");
    kid->SetColor(1, 0, 0);
    EXPECT_THAT(painted(), ElementsAre(Desktop::Rect{15, 15, 20, 20}));

    root->BeginUpdate();
    kid->SetText("b");
    EXPECT_THAT(painted(), IsEmpty());
    root->EndUpdate();
    EXPECT_THAT(painted(), ElementsAre(Desktop::Rect{0, 0, 400, 300}));
}

TEST_F(Painting, ProgramsDrawAtOnceOrWithThePaintingThatTheyAnswer) {
    Pixel(0, 0); // lets the window paint itself first
    auto& presented = FakeDesktop::NativeOf(window).presented;
    presented.clear();
    window->SetColor(255, 0, 0);
    window->DrawRect(10, 10, 20, 20);
    EXPECT_THAT(presented, ElementsAre(Desktop::Rect{10, 10, 20, 20}));
    EXPECT_EQ(Pixel(29, 29), RED);

    window->SetClipRect(0, 0, 35, 300);
    window->SetClipping(true);
    window->DrawRect(31, 10, 10, 10);
    window->SetClipping(false);
    EXPECT_EQ(Pixel(34, 12), RED);
    EXPECT_EQ(Pixel(35, 12), BACKGROUND);

    window->DrawLine(50, 50, 59, 50);
    window->DrawPolygon({{60, 60}, {70, 60}, {70, 70}, {60, 70}});
    window->SetFont(2);
    window->DrawText("M", 80, 80, 40, 40, TEXT_CENTER | TEXT_MIDDLE);
    for (const auto& [x, y] : {std::pair(55, 50), {65, 65}}) EXPECT_EQ(Pixel(x, y), RED);
    EXPECT_GT(InkBounds().z, 90);

    ListenEvent(EVENT_WINDOWPAINT, window, [&](const Event&) {
        window->DrawRect(100, 10, 5, 5);
        return true;
    });
    presented.clear();
    Paint();
    EXPECT_EQ(presented.size(), 1u);
    EXPECT_EQ(Pixel(102, 12), RED);
}

TEST_F(Painting, ColorsFollowTheSchemeUnlessTheyAreTheWidgetsOwn) {
    const auto plain = CreatePanel(0, 0, 10, 10, root), own = CreatePanel(20, 0, 10, 10, root);
    own->SetColor(1, 0, 0, 1, COLOR_BACKGROUND, 50);
    EXPECT_EQ(own->GetColor(), Vec4(1, 0, 0, 1));
    EXPECT_TRUE(PumpUntil([&] { return Pixel(25, 5) == RED; }));

    const TempFolder folder;
    EXPECT_FALSE(ui->LoadColorScheme(folder / "missing.json"));
    EXPECT_FALSE(ui->LoadColorScheme(folder.Write("bad.json", R"({"colorScheme": []})")));
    ASSERT_TRUE(
        ui->LoadColorScheme(folder.Write("a.json", R"({"colorScheme": {"background": "#33AAFF", "border": 5}})")));
    EXPECT_EQ(Pixel(5, 5), 0x33AAFFu);
    EXPECT_EQ(Pixel(25, 5), RED);
    EXPECT_EQ(plain->GetColor(COLOR_BORDER), Vec4(0, 0, 0, 1));
    own->RestoreColors();
    EXPECT_EQ(Pixel(25, 5), 0x33AAFFu);
    EXPECT_THROW(own->SetColor(Vec4(), COLOR_ROLE_COUNT), ReportedError);
}

TEST_F(Painting, PanelsPlaceTheirPixmap) {
    const auto picture = CreatePixmap(40, 10);
    const auto panel = CreatePanel(0, 0, 100, 100, root);
    const std::pair<PixmapAlignment, iVec4> cases[] = {
        {PIXMAP_CENTER, {30, 45, 40, 10}},  {PIXMAP_FIT, {30, 45, 40, 10}},     {PIXMAP_COVER, {-150, 0, 400, 100}},
        {PIXMAP_STRETCH, {0, 0, 100, 100}}, {PIXMAP_CONTAIN, {0, 38, 100, 25}},
    };
    for (const auto& [alignment, expected] : cases) {
        panel->SetPixmap(picture, alignment);
        Paint();
        const WidgetBlock& block = panel->GetBlocks()[1];
        EXPECT_EQ(iVec4(block.position.x, block.position.y, block.size.x, block.size.y), expected) << alignment;
    }

    panel->SetIcon(GetDefaultIcons().checkIcon);
    ui->SetScale(2);
    EXPECT_EQ(panel->GetPixmap()->size, iVec2(32, 32));
}

TEST_F(Painting, LabelsAlignAndShortenTheirText) {
    const int width = ui->GetTextWidth(nullptr, 1, "HHHH");
    for (const auto& [style, left, top] : {std::tuple(int(LABEL_LEFT), 0, 3),
                                           {LABEL_RIGHT, 200 - width, 3},
                                           {LABEL_CENTER | LABEL_MIDDLE, 100 - width / 2, 46}}) {
        const auto label = CreateLabel("HHHH", 0, 0, 200, 100, root, style);
        const iVec4 ink = InkBounds();
        EXPECT_NEAR(ink.x, left, 2) << style;
        EXPECT_NEAR(ink.y, top, 2) << style;
        EXPECT_NEAR(ink.z - ink.x, width, 3) << style;
        label->SetParent(nullptr);
    }

    const auto label = CreateLabel("Abcdefghijkl", 0, 0, 200, 20, root, LABEL_ELLIPSIS);
    EXPECT_THAT(ShownTexts(label), ElementsAre("Abcdefghijkl"));
    label->SetShape(0, 0, ui->GetTextWidth(nullptr, 1, "Abcd..."), 20);
    EXPECT_THAT(ShownTexts(label), ElementsAre("Abcd..."));
    label->SetShape(0, 0, ui->GetTextWidth(nullptr, 1, "A...") - 1, 20);
    EXPECT_THAT(ShownTexts(label), IsEmpty());
}

TEST_F(Painting, LinesOfAnyLengthAreLegible) {
    const auto area = CreateTextArea(0, 0, 300, 100, root);
    const auto row = [&](int words) {
        WString text;
        for (int i = 0; i < words; ++i) text += "öx ";
        area->SetText(text);
        std::vector<uint32_t> pixels;
        for (int x = 5; x < 280; ++x) pixels.push_back(Pixel(x, 10));
        return pixels;
    };
    EXPECT_EQ(row(300000), row(100));
    for (const char* letter : {"ö", "Ж", "水", "\x80"}) {
        std::string text = "x";
        for (int i = 0; i < 10000; ++i) text += letter;
        EXPECT_GT(Desktop::Painter().GetTextWidth(text), 10000) << letter;
    }
    EXPECT_NEAR(ui->GetTextWidth(nullptr, 1, WString(size_t(1000000), u'm')),
                1000 * ui->GetTextWidth(nullptr, 1, WString(size_t(1000), u'm')), 1000);
}

TEST_F(Painting, AnInterfaceWithoutAWindowBuildsSpritesForWhatChanged) {
    static std::vector<String> calls;
    struct Sprites : WidgetSprites {
        void Build(Widget& widget) override { calls.push_back("build " + widget.GetText()); }
        void Hide() override { calls.push_back("hide"); }
        void Show(Widget&) override {}
        void UpdateDepth(Widget&, int64_t&) override {}
    };
    struct Canvas : SpriteCanvas {
        const std::shared_ptr<World>& GetWorld() const override { return world; }
        std::unique_ptr<WidgetSprites> CreateWidgetSprites() override { return std::make_unique<Sprites>(); }
        std::shared_ptr<Pixmap> WrapTexture(const std::shared_ptr<Texture>&) override { return nullptr; }
        std::shared_ptr<World> world;
    };
    const auto world = CreateInterface(std::make_unique<Canvas>(), nullptr, iVec2(200, 100));
    const auto button = CreateButton("A", 0, 0, 50, 20, world->GetRoot());
    button->SetCursor(CURSOR_TEXT);
    const auto update = [&] { return world->UpdateSprites(), std::exchange(calls, {}); };
    EXPECT_THAT(update(), testing::UnorderedElementsAre("build ", "build A"));
    EXPECT_THAT(update(), IsEmpty());

    world->ProcessEvent(EVENT_MOUSEMOVE, window, 0, 5, 5);
    EXPECT_THAT(update(), ElementsAre("build A"));
    world->GetRoot()->Hide();
    EXPECT_THAT(update(), testing::AllOf(testing::SizeIs(testing::Ge(2)), testing::Each("hide")));
}

} // namespace
} // namespace BrelkEngine::Testing
