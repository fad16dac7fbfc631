#include "Editor/Panels/ViewPanel.h"
#include "Classes/GUI/Widgets/SplitterPanel.h"
#include "Editor/Panels/EditTool.h"
#include "Editor/Panels/Viewport.h"
#include "Editor/Windows/Console.h"
#include "Tests/Editor/Panels/PanelHost.h"
#include "Tests/Support/IsNear.h"

namespace BrelkEngine::Testing {
namespace {

using namespace Editor;

constexpr int PERSPECTIVE = 0, SIDE = 1, TOP = 2, FRONT = 3;
constexpr int WHEEL_UP = 4, WHEEL_DOWN = 5;

class Views : public PanelHost {
protected:
    static Viewport& View(int index) { return *program->viewpanel->viewports[index]; }

    /// The box around what a view shows on a black background, relative to the view's middle.
    static iVec4 Shown(int index) {
        const Screenshot picture = TakeScreenshot(View(index).window);
        return CoveredArea(picture) - iVec4(picture.size.x / 2, picture.size.y / 2, 0, 0);
    }

    /// Presses the left button at a point of the main window and moves on to another.
    void Drag(const iVec2& from, const iVec2& to) {
        MovePointer(program->window, from.x, from.y);
        Xdotool("mousedown 1");
        ASSERT_TRUE(PumpUntil([] { return program->window->IsButtonHeld(MOUSE_LEFT); }));
        MovePointer(program->window, to.x, to.y);
        Settle();
    }

    void Drop() {
        Xdotool("mouseup 1");
        ASSERT_TRUE(PumpUntil([] { return !program->window->IsButtonHeld(MOUSE_LEFT); }));
        Settle();
    }

    static iVec2 CenterHandle() { return View(TOP).frame->GetPosition(true) - iVec2(2, 2); }

    static void ExpectWindowsOnFrames() {
        for (const auto& view : program->viewpanel->viewports) {
            EXPECT_EQ(TransformCoord(0, 0, view->window, program->window),
                      view->frame->GetPosition(true) + iVec2(1, 1));
            EXPECT_EQ(view->window->ClientSize(), view->frame->ClientSize());
        }
    }
};

TEST_F(Views, EachShowsTheWorldFromItsOwnSide) {
    program->settings["colors"]["viewportBackground"] = {0, 0, 0, 1};
    AddBox("Box", Vec3(0.25f, 0.5f, 0.75f), Vec4(1, 0, 0, 1))->SetScale(0.4f);

    // At 100 pixels to the metre. The side view looks along +X, so +Z is to its left; the top view has +Z up.
    const std::pair<int, iVec4> boxes[] = {
        {SIDE, {-95, -70, 40, 40}}, {TOP, {5, -95, 40, 40}}, {FRONT, {5, -70, 40, 40}}};
    for (const auto& [index, box] : boxes) {
        const auto matches = [index = index, box = box] { return Difference(Shown(index), box) <= 2; };
        EXPECT_TRUE(RunUntil(matches)) << index << " shows " << Shown(index);
    }
    const Screenshot front = TakeScreenshot(View(FRONT).window), perspective = TakeScreenshot(View(PERSPECTIVE).window);
    EXPECT_THAT(front.At(front.size.x / 2 + 25, front.size.y / 2 - 38), IsColor(BLACK)) << "not in wireframe";
    const iVec4 solid = CoveredArea(perspective);
    EXPECT_THAT(perspective.At(solid.x + solid.z / 2, solid.y + solid.w / 2), IsColor(RED));

    // A command at the prompt has them drawn again.
    program->settings["colors"]["viewportBackground"] = {true, 1, 0, 1};
    Click(program->console->inputfield);
    TypeText("x = 1");
    Xdotool("key Return");
    EXPECT_TRUE(
        RunUntil([] { return testing::Matches(IsColor(0x20FF00))(TakeScreenshot(View(TOP).window).At(2, 2)); }));
}

TEST_F(Views, WheelKeysAndMouseSteerTheCameras) {
    Viewport& view = View(PERSPECTIVE);
    Click(view.window, {50, 50}, WHEEL_UP, 3);
    EXPECT_THAT(view.camera->GetPosition(), IsNear(Vec3(0, 0, -7)));
    Click(View(SIDE).window, {50, 50}, WHEEL_DOWN, 2);
    EXPECT_NEAR(View(SIDE).camera->GetZoom(), 81, 0.01);

    MovePointer(view.window, 60, 60);
    Xdotool("mousedown 3");
    ASSERT_TRUE(PumpUntil([&] { return view.IsNavigating(); }));
    for (int i = 0; i < 3; ++i) Xdotool("mousemove_relative 40 20");
    EXPECT_TRUE(RunUntil([&] { return Difference(view.camera->GetRotation(), Vec3(6, 12, 0)) < 0.1; }))
        << view.camera->GetRotation();
    EXPECT_EQ(view.window->GetMousePosition().xy(), iVec2(60, 60));
    program->window->Activate();
    ASSERT_TRUE(RunUntil([&] { return !view.IsNavigating(); }));
    EXPECT_LT(Difference(view.camera->GetRotation(), Vec3(6, 12, 0)), 0.1) << "the view leaps as it loses the focus";
    Xdotool("mouseup 3");
    view.window->Activate();
    ASSERT_TRUE(PumpUntil([&] { return ActiveWindow() == view.window; }));

    const Vec3 start = view.camera->GetPosition();
    Xdotool("keydown w");
    EXPECT_TRUE(RunUntil([&] { return (view.camera->GetPosition() - start).Length() > 1; }));
    Xdotool("keyup w");
    ASSERT_TRUE(RunUntil([&] { return !view.IsNavigating(); }));
    EXPECT_THAT(TransformNormal(view.camera->GetPosition() - start, nullptr, view.camera), IsNear(Vec3(0, 0, 1), 1e-3));

    // Flight needs the pointer over the view.
    MovePointer(View(SIDE).window, 50, 50);
    Xdotool("keydown w");
    EXPECT_FALSE(view.IsNavigating());
    Xdotool("keyup w");

    // An orthographic view pans without turning.
    Click(View(SIDE).window, {50, 50});
    EXPECT_EQ(program->viewpanel->GetActiveIndex(), SIDE);
    Xdotool("keydown d");
    EXPECT_TRUE(RunUntil([] { return View(SIDE).camera->GetPosition().z < -0.5f; }));
    MovePointer(view.window, 50, 50);
    EXPECT_TRUE(RunUntil([] { return !View(SIDE).IsNavigating(); }));
    Xdotool("keyup d");
    EXPECT_THAT(View(SIDE).camera->GetRotation(), IsNear(Vec3(0, 90, 0), 0.01));
}

TEST_F(Views, DividersResizeTheViewsAndHoldBackDrawing) {
    ViewPanel& views = *program->viewpanel;
    ExpectWindowsOnFrames();
    Drag(CenterHandle(), views.GetPosition(true) + iVec2(5, views.GetSize().y * 6 / 10));
    EXPECT_THAT(views.split, IsNear(Vec2(0.25f, 0.6f), 0.01));
    EXPECT_TRUE(View(TOP).NeedsRender());
    Drop();
    EXPECT_FALSE(View(TOP).NeedsRender());
    ExpectWindowsOnFrames();

    Click(program->window, CenterHandle(), 1, 2);
    EXPECT_EQ(views.split, Vec2(0.5f, 0.5f));

    const int width = views.GetSize().x;
    const iVec2 divider = program->mainsplitter->GetPane(1)->GetPosition(true) + iVec2(-2, 200);
    Drag(divider, divider - iVec2(100, 0));
    EXPECT_EQ(views.GetSize().x, width - 100);
    EXPECT_TRUE(View(SIDE).NeedsRender());
    Drop();
    EXPECT_FALSE(View(SIDE).NeedsRender());
    ExpectWindowsOnFrames();

    program->window->SetSize(1400, 900);
    ASSERT_TRUE(RunUntil([&] { return views.GetSize().x > width; }));
    ExpectWindowsOnFrames();
}

TEST_F(Views, AreDrawnAgainBehindADialog) {
    program->settings["colors"]["viewportBackground"] = {1, 0, 0, 1};
    program->InvalidateViews();
    const auto showsRed = [] { return testing::Matches(IsColor(RED))(TakeScreenshot(View(TOP).window).At(9, 9)); };
    ASSERT_TRUE(RunUntil(showsRed));
    const auto cover = CreateWindow("Cover", 0, 0, 1900, 1100, program->display, WINDOW_TITLEBAR);
    ASSERT_TRUE(WaitUntilShown(cover));
    ASSERT_TRUE(PumpUntil([&] { return !showsRed(); }));

    // A dialog handles messages, but the main loop stands still.
    cover->SetHidden(true);
    EXPECT_TRUE(PumpUntil(showsRed));
    cover->Discard();
}

TEST_F(Views, AToolHearsWhatHappensInThem) {
    struct Recorder : EditTool {
        Recorder() : EditTool("Recorder", nullptr) {}
        bool ProcessEvent(const Event& event) override {
            if (event.id == EVENT_MOUSEDOWN) presses.emplace_back(event.source, event.position);
            return true;
        }
        std::vector<std::pair<std::shared_ptr<Object>, iVec2>> presses;
    };
    const auto tool = std::make_shared<Recorder>();
    tool->ListenViewports();
    Click(View(TOP).window, {30, 40});
    EXPECT_THAT(tool->presses, testing::ElementsAre(std::pair(View(TOP).Self(), iVec2(30, 40))));
}

TEST_F(Views, MenuSwitchesBetweenOneAndFour) {
    const auto isLit = [](int index) {
        return View(index).frame->GetColor(COLOR_BORDER) != program->viewpanel->GetColor(COLOR_BORDER);
    };
    Click(View(TOP).window, {20, 20});
    EXPECT_TRUE(isLit(TOP) && !isLit(PERSPECTIVE));

    Choose("Single Viewport");
    EXPECT_EQ(View(PERSPECTIVE).frame->GetSize(), program->viewpanel->GetSize());
    for (const int index : {PERSPECTIVE, SIDE, TOP, FRONT}) {
        EXPECT_EQ(View(index).window->GetHidden(), index != PERSPECTIVE);
        EXPECT_FALSE(isLit(index));
    }

    Choose("Viewport Toolbars");
    Choose("Four Viewports");
    EXPECT_TRUE(IsChecked("Four Viewports") && !IsChecked("Single Viewport") && IsChecked("Viewport Toolbars"));
    EXPECT_TRUE(isLit(PERSPECTIVE) && !View(TOP).window->GetHidden());
    ExpectWindowsOnFrames();
}

} // namespace
} // namespace BrelkEngine::Testing
