#include "Classes/Core/Report.h"
#include "Classes/Files/Buffer.h"
#include "Classes/Files/BufferStream.h"
#include "Classes/Files/FileSystem.h"
#include "Classes/GUI/Clipboard.h"
#include "Classes/GUI/Dialogs.h"
#include "Classes/GUI/Display.h"
#include "Classes/GUI/Interface.h"
#include "Classes/GUI/Shell.h"
#include "Classes/GUI/Timer.h"
#include "Classes/GUI/Widgets/Button.h"
#include "Tests/GUI/Support/EventLog.h"
#include "Tests/GUI/Support/TestDesktop.h"
#include "Tests/Support/Folders.h"
#include "Tests/Support/PrintCapture.h"

#include <future>
#include <gmock/gmock.h>

namespace BrelkEngine::Testing {
namespace {

using testing::ElementsAre;

class RealWindow : public testing::Test {
protected:
    void SetUp() override {
        StartDesktop();
        window = CreateWindow("Brelk tëst", 0, 0, 400, 300, GetDisplays().at(0), WINDOW_DEFAULT | WINDOW_RESIZABLE);
        root = CreateInterface(window)->GetRoot();
        ASSERT_TRUE(WaitUntilShown(window));
    }

    void TearDown() override { Core::ClearEvents(); }

    static String Id(const std::shared_ptr<Window>& of) { return String(of->GetHandle()); }

    static std::shared_ptr<Window> Filled(std::shared_ptr<Window> made, const Vec4& color) {
        CreateInterface(made)->GetRoot()->SetColor(color);
        return made;
    }

    /// Whether the screen shows the colour in two opposite corners of the client area, and not just outside them.
    static bool Covers(const std::shared_ptr<Window>& shown, uint32_t color) {
        const Screenshot screen = TakeScreenshot();
        const iVec2 first = TransformCoord(0, 0, shown, nullptr), last = first + shown->ClientSize() - 1;
        return screen.At(first.x, first.y) == color && screen.At(last.x, last.y) == color &&
               screen.At(first.x - 1, first.y) != color && screen.At(first.x, first.y - 1) != color &&
               screen.At(last.x + 1, last.y) != color && screen.At(last.x, last.y + 1) != color;
    }

    std::shared_ptr<Window> window;
    std::shared_ptr<Widget> root;
};

TEST_F(RealWindow, IsWhereItSaysFromTheStart) {
    root->SetColor(1, 0, 0);
    EXPECT_EQ(window->ClientSize(), iVec2(400, 300));
    EXPECT_GT(window->GetSize().y, 300);
    EXPECT_EQ(window->GetPosition(), (TEST_SCREEN_SIZE - window->GetSize()) / 2);
    EXPECT_TRUE(PumpUntil([&] { return Covers(window, 0xFF0000); }));

    EventLog log(window);
    window->SetShape(10, 20, 300, 200);
    window->SetShape(50, 60, 640, 480);
    EXPECT_EQ(root->GetSize(), window->ClientSize());
    EXPECT_TRUE(PumpUntil([&] { return Covers(window, 0xFF0000); }));

    window->Hide();
    EXPECT_TRUE(PumpUntil([&] { return !IsOnScreen(window); }));
    window->Show();
    EXPECT_TRUE(PumpUntil([&] { return Covers(window, 0xFF0000); }));
    EXPECT_EQ(window->GetPosition(), iVec2(50, 60));
    EXPECT_EQ(window->GetSize(), iVec2(640, 480));
    EXPECT_EQ(log.Count(EVENT_WINDOWSIZE), 2);
    EXPECT_EQ(log.Count(EVENT_SIZEMOVEBEGIN), 0);
}

TEST_F(RealWindow, FollowsTheUserWhoMovesResizesAndClosesIt) {
    EventLog log(window);
    const iVec2 start = window->GetPosition();
    const auto placeOnServer = [&] { return Xdotool("getwindowgeometry " + Id(window)); };
    const String startOnServer = placeOnServer();

    // The window manager spends the first motion that it sees on taking hold of the window.
    MovePointer(window, 100, -8);
    Xdotool("mousedown 1 mousemove_relative 20 0");
    ASSERT_TRUE(PumpUntil([&] { return Xdotool("mousemove_relative 1 0"), placeOnServer() != startOnServer; }));

    // Until the new window's 100 ms timer has fired, a move counts as the window manager's. A longer one fires later.
    const auto timer = CreateTimer(150);
    const EventLog ticks(timer);
    ASSERT_TRUE(PumpUntil([&] { return ticks.Count(EVENT_TIMERTICK) > 0; }));
    Xdotool("mousemove_relative 20 0 mouseup 1");
    ASSERT_TRUE(PumpUntil([&] { return log.Count(EVENT_SIZEMOVEEND) > 0; }));
    EXPECT_GT(window->GetPosition().x, start.x);
    EXPECT_THAT(log.Ids({EVENT_SIZEMOVEBEGIN, EVENT_SIZEMOVEEND}),
                ElementsAre(EVENT_SIZEMOVEBEGIN, EVENT_SIZEMOVEBEGIN, EVENT_SIZEMOVEEND))
        << "the press on the frame and the start of the drag";
    EXPECT_EQ(log.Of(EVENT_WINDOWMOVE).back().position, window->GetPosition());
    EXPECT_EQ(ActiveWindow(), window);

    window->SetMinSize(300, 250);
    Xdotool("windowsize " + Id(window) + " 100 500");
    ASSERT_TRUE(PumpUntil([&] { return root->GetSize().y == 500; }));
    EXPECT_EQ(window->GetSize().x, 300);

    Xdotool("keydown alt keydown --delay 0 F4 keyup --delay 0 alt keyup F4");
    ASSERT_TRUE(PumpUntil([&] { return log.Count(EVENT_WINDOWCLOSE) > 0; }));
    EXPECT_TRUE(window->Closed());
    EXPECT_FALSE(window->Closed());
    EXPECT_TRUE(IsOnScreen(window));
    EXPECT_TRUE(PumpUntil([&] { return !window->KeyDown(KEY_ALT); })) << "its release went to the window manager";
}

TEST_F(RealWindow, MaximizesMinimizesAndRestores) {
    window->Maximize();
    EXPECT_TRUE(PumpUntil([&] { return root->GetSize().x == TEST_SCREEN_SIZE.x; }));
    EXPECT_TRUE(window->Maximized());
    window->Restore();
    EXPECT_TRUE(PumpUntil([&] { return root->GetSize() == iVec2(400, 300); }));

    window->Maximize();
    EXPECT_TRUE(PumpUntil([&] { return root->GetSize().x == TEST_SCREEN_SIZE.x; }));
    window->Hide();
    window->Show();
    EXPECT_TRUE(PumpUntil([&] { return IsOnScreen(window); }));
    window->Restore();
    EXPECT_TRUE(PumpUntil([&] { return root->GetSize() == iVec2(400, 300); }));

    EventLog log(window);
    window->Minimize();
    EXPECT_TRUE(PumpUntil([&] { return !IsOnScreen(window) && !ActiveWindow(); }));
    EXPECT_TRUE(window->Minimized());
    window->Restore();
    EXPECT_TRUE(PumpUntil([&] { return IsOnScreen(window) && !window->Minimized(); }));
    EXPECT_EQ(log.Count(EVENT_WINDOWSIZE), 0);

    window->Maximize();
    ASSERT_TRUE(PumpUntil([&] { return root->GetSize().x == TEST_SCREEN_SIZE.x; }));
    root->SetColor(1, 0, 0);
    window->SetShape(100, 120, 500, 400);
    EXPECT_TRUE(PumpUntil([&] { return Covers(window, 0xFF0000); }));
    EXPECT_EQ(window->GetPosition(), iVec2(100, 120));
    EXPECT_EQ(window->GetSize(), iVec2(500, 400));
}

TEST_F(RealWindow, FullScreenTakesOnlyAListedMode) {
    const PrintCapture printed;
    EXPECT_EQ(CreateWindow("", 0, 0, 123, 456, window->GetDisplay(), WINDOW_FULLSCREEN), nullptr);
    EXPECT_TRUE(printed.Contains("Error: The display has no mode of 123 x 456"));
    const auto full =
        CreateWindow("", 0, 0, TEST_SCREEN_SIZE.x, TEST_SCREEN_SIZE.y, window->GetDisplay(), WINDOW_FULLSCREEN);
    ASSERT_TRUE(full);
    Filled(full, Vec4(0, 0, 1, 1));
    EXPECT_TRUE(PumpUntil([&] { return std::ranges::count(TakeScreenshot().pixels, 0x0000FFu) == 1920 * 1080; }));
}

TEST_F(RealWindow, TranslatesKeysAndCharacters) {
    EventLog log(window);
    Xdotool("key shift+a Tab Escape BackSpace ctrl+c ctrl+x ctrl+z ctrl+b Left Next F5 slash KP_Add");
    ASSERT_TRUE(PumpUntil([&] { return log.Count(EVENT_KEYUP) == 18; }));
    EXPECT_THAT(log.Data(EVENT_KEYDOWN),
                ElementsAre(16, 65, 9, 27, 8, 17, 67, 17, 88, 17, 90, 17, 66, 37, 34, 116, 191, 107));
    EXPECT_THAT(log.Data(EVENT_KEYCHAR), ElementsAre('A', 8, 3, 24, 26, '/', '+'));

    log.events.clear();
    TypeText("Ж😀");
    ASSERT_TRUE(PumpUntil([&] { return log.Count(EVENT_KEYCHAR) >= 3; }));
    EXPECT_THAT(log.Data(EVENT_KEYCHAR), ElementsAre(0x416, 0xD83D, 0xDE00));

    log.events.clear();
    Xdotool("keydown w");
    ASSERT_TRUE(PumpUntil([&] { return log.Count(EVENT_KEYREPEAT) >= 2; }));
    EXPECT_THAT(log.Ids({EVENT_KEYDOWN, EVENT_KEYUP}), ElementsAre(EVENT_KEYDOWN));
    EXPECT_TRUE(window->KeyHit(KEY_W));
    EXPECT_FALSE(window->KeyHit(KEY_W));
    EXPECT_TRUE(window->KeyDown(KEY_W));
    Xdotool("keyup w");
    EXPECT_TRUE(PumpUntil([&] { return !window->KeyDown(KEY_W); }));
}

TEST_F(RealWindow, KnowsTheKeysOfOtherLayouts) {
    constexpr auto W_A_S_D = "key 25 38 39 40", KEYPAD_POINT = "key Num_Lock 91 Num_Lock";
    const struct {
        const char* layout;
        const char* keys;
        std::vector<int> codes, characters;
    } cases[] = {
        {"ru", W_A_S_D, {KEY_W, KEY_A, KEY_S, KEY_D}, {u'ц', u'ф', u'ы', u'в'}},
        {"il", "key 24 25 38", {KEY_Q, KEY_W, KEY_A}, {'/', '\'', u'ש'}},
        {"kz", "key 14 15 16", {KEY_D5, KEY_D6, KEY_D7}, {u'ғ', ',', '.'}},
        {"us,il -option grp:shifts_toggle", W_A_S_D, {KEY_W, KEY_A, KEY_S, KEY_D}, {'w', 'a', 's', 'd'}},
        {"fr", "key 25 38", {KEY_Z, KEY_Q}, {'z', 'q'}},
        {"de", "key 47 48", {KEY_SEMICOLON, KEY_QUOTES}, {u'ö', u'ä'}},
        {"de", KEYPAD_POINT, {KEY_NUMLOCK, KEY_NUMPADPERIOD, KEY_NUMLOCK}, {'.'}},
        {"us", W_A_S_D, {KEY_W, KEY_A, KEY_S, KEY_D}, {'w', 'a', 's', 'd'}},
    };
    for (const auto& [layout, keys, codes, characters] : cases) {
        RunWhilePumping(String("setxkbmap ") + layout);
        EventLog log(window);
        Xdotool(keys);
        EXPECT_TRUE(PumpUntil([&] { return log.Count(EVENT_KEYUP) == int(codes.size()); })) << layout;
        EXPECT_EQ(log.Data(EVENT_KEYDOWN), codes) << layout;
        EXPECT_EQ(log.Data(EVENT_KEYCHAR), characters) << layout;
    }
}

TEST_F(RealWindow, KeepsAHiddenPointerInside) {
    const auto game = CreateWindow("Game", 0, 0, 400, 300, window->GetDisplay());
    ASSERT_TRUE(WaitUntilShown(game));
    MovePointer(game, 200, 150);
    game->HideMouse();
    game->ResetMouse();
    Xdotool("mousemove_relative 10 0");
    ASSERT_TRUE(PumpUntil([&] { return game->GetMouseAxis().x == 10; }));
    Xdotool("mousemove_relative 1000 0");
    EXPECT_TRUE(PumpUntil([&] { return game->GetMouseAxis().x == 1010; })) << game->GetMouseAxis();
    EXPECT_EQ(game->GetMousePosition().x, 399);
    game->ShowMouse();
    Xdotool("mousemove_relative 100 0");
    EXPECT_TRUE(PumpUntil([&] { return game->GetMousePosition().x == 499; }));
}

TEST_F(RealWindow, ReportsButtonsWheelAndRawMotion) {
    const auto button = CreateButton("Press", 10, 10, 100, 30, root);
    EventLog log(window), actions(button);
    ClickOn(button);
    EXPECT_TRUE(PumpUntil([&] { return actions.Count(EVENT_WIDGETACTION) == 1; }));

    log.events.clear();
    ClickAt(window, 200, 150, 3, 3);
    Xdotool("click 4 click 5 click 5");
    ASSERT_TRUE(PumpUntil([&] { return log.Count(EVENT_MOUSEWHEEL) == 3; }));
    EXPECT_THAT(log.Ids({EVENT_MOUSEDOWN, EVENT_DOUBLECLICK, EVENT_TRIPLECLICK}),
                ElementsAre(EVENT_MOUSEDOWN, EVENT_MOUSEDOWN, EVENT_DOUBLECLICK, EVENT_MOUSEDOWN, EVENT_TRIPLECLICK));
    EXPECT_THAT(log.Data(EVENT_MOUSEUP), ElementsAre(MOUSE_RIGHT, MOUSE_RIGHT, MOUSE_RIGHT));
    EXPECT_THAT(log.Data(EVENT_MOUSEWHEEL), ElementsAre(-1, 1, 1));
    EXPECT_EQ(window->GetMousePosition(), iVec3(200, 150, 1));
    EXPECT_EQ(log.Count(EVENT_MOUSELEAVE), 0);

    log.events.clear();
    for (int x = 0; x < 100; ++x) window->SetMousePosition(x, 150);
    const auto arrived = [&] { return log.events.back().position == iVec2(99, 150); };
    ASSERT_TRUE(PumpUntil([&] { return log.Count(EVENT_MOUSEMOVE) > 0 && arrived(); }));
    EXPECT_LT(log.Count(EVENT_MOUSEMOVE), 50) << "most places on the way are out of date by now";

    Xdotool("mousemove_relative -- 30 -10");
    EXPECT_TRUE(PumpUntil([&] { return window->GetMouseAxis(10) == Vec3(3, -1, 1); }));
    MovePointer(window, -50, -50);
    EXPECT_TRUE(PumpUntil([&] { return log.Count(EVENT_MOUSELEAVE) == 1; }));
}

TEST_F(RealWindow, ChildrenAndPopupsGetClicksButNotTheFocus) {
    const auto child = Filled(CreateWindow("", 20, 30, 100, 80, window, WINDOW_CHILD), Vec4(0, 1, 0, 1));
    const iVec2 corner = TransformCoord(350, 250, window, nullptr);
    const auto popup = Filled(CreateWindow("", corner.x, corner.y, 120, 120, window, 0), Vec4(0, 0, 1, 1));
    EXPECT_EQ(ActiveWindow(), child);
    EventLog parentLog(window), childLog(child), popupLog(popup);
    Xdotool("key a");
    EXPECT_TRUE(PumpUntil([&] { return childLog.Count(EVENT_KEYUP) == 1; }));

    ClickAt(window, 200, 10);
    ClickAt(child, 5, 6);
    ASSERT_TRUE(PumpUntil([&] { return childLog.Count(EVENT_MOUSEUP) == 1; }));
    ClickAt(popup, 7, 8);
    Xdotool("key b");
    ASSERT_TRUE(PumpUntil([&] { return parentLog.Count(EVENT_KEYUP) == 1; }));
    EXPECT_EQ(childLog.Of(EVENT_MOUSEDOWN).at(0).position, iVec2(5, 6));
    EXPECT_EQ(popupLog.Of(EVENT_MOUSEDOWN).at(0).position, iVec2(7, 8));
    EXPECT_EQ(parentLog.Count(EVENT_MOUSEDOWN), 1);
    EXPECT_EQ(parentLog.Count(EVENT_WINDOWDEACTIVATE), 0);
    EXPECT_TRUE(PumpUntil([&] { return Covers(child, 0x00FF00) && Covers(popup, 0x0000FF); }));

    popup->Discard();
    window->SetShape(100, 100, 900, 700);
    child->SetShape(50, 50, 800, 600);
    EXPECT_TRUE(PumpUntil([&] { return Covers(child, 0x00FF00); }));
    child->SetParent(nullptr);
    EXPECT_TRUE(window->GetKids().empty());
    window->Hide();
    EXPECT_TRUE(PumpUntil([&] { return !IsOnScreen(window) && Covers(child, 0x00FF00); }));
}

TEST_F(RealWindow, ADisabledWindowLeavesTheFocusToItsDialog) {
    const auto dialog = CreateWindow("Dialog", 0, 0, 200, 200, window, WINDOW_TITLEBAR);
    ASSERT_TRUE(WaitUntilShown(dialog));
    window->Disable();
    EventLog log(dialog);
    ClickAt(window, 200, 150);
    Xdotool("key a");
    EXPECT_TRUE(PumpUntil([&] { return log.Count(EVENT_KEYUP) == 1; }));
    EXPECT_EQ(log.Count(EVENT_WINDOWDEACTIVATE), 0);
}

TEST_F(RealWindow, LateFocusReportsDoNotUndoAnActivation) {
    const auto first = CreateWindow("First", 0, 0, 200, 200, window, WINDOW_TITLEBAR);
    const auto second = CreateWindow("Second", 300, 0, 200, 200, window, WINDOW_TITLEBAR);
    EventLog log(second);
    EXPECT_EQ(ActiveWindow(), second);
    ASSERT_TRUE(WaitUntilShown(second));
    Xdotool("key a");
    ASSERT_TRUE(PumpUntil([&] { return log.Count(EVENT_KEYUP) == 1; }));
    EXPECT_EQ(log.Count(EVENT_WINDOWDEACTIVATE), 0);

    Xdotool("windowactivate " + Id(first));
    EXPECT_TRUE(PumpUntil([&] { return ActiveWindow() == first; }));
}

TEST_F(RealWindow, SharesTheClipboardWithOtherPrograms) {
    ASSERT_TRUE(SetClipboardText("größer 😀"));
    EXPECT_EQ(RunWhilePumping("xclip -o -selection clipboard"), "größer 😀");
    RunWhilePumping("printf 'привет' | xclip -selection clipboard >/dev/null 2>&1");
    EXPECT_TRUE(PumpUntil([] { return GetClipboardText() == "привет"; }));

    for (const char* text : {"a\r\nb", "a\nb\r", "\r\n"}) {
        SetClipboardText(text);
        EXPECT_EQ(GetClipboardText(), text);
    }
}

TEST_F(RealWindow, IsFoundByTitleAndProgramAndTakesData) {
    EventLog log(window);
    const auto data = CreateBuffer("a\0b", 3);
    EXPECT_FALSE(FindWindowByText("Brelk", "DesktopTests", 1, data));
    EXPECT_FALSE(FindWindowByText("Brelk tëst", "Editor", 2, data));

    window->Minimize();
    ASSERT_TRUE(PumpUntil([&] { return !IsOnScreen(window) && !ActiveWindow(); }));
    ASSERT_TRUE(FindWindowByText("Brelk tëst", "DesktopTests", 11001, data));
    ASSERT_TRUE(
        PumpUntil([&] { return log.Count(EVENT_COPYDATA) > 0 && ActiveWindow() == window && !window->Minimized(); }));
    EXPECT_THAT(log.Data(EVENT_COPYDATA), ElementsAre(11001));
    EXPECT_THAT(Cast<Buffer>(log.Of(EVENT_COPYDATA)[0].extra)->Bytes(), ElementsAre('a', 0, 'b'));
}

TEST_F(RealWindow, SystemDialogsAreAnsweredFromTheKeyboard) {
    unsetenv("BRELK_UNATTENDED");
    const auto answer = [](const String& title, const String& keys) {
        return std::async(std::launch::async, [=] {
            const WString isActive = "[ \"$(xdotool getactivewindow getwindowname 2>/dev/null)\" = " + title + " ]";
            return Command("until " + isActive + "; do sleep 0.05; done; while " + isActive + "; do xdotool key " +
                           keys + "; sleep 0.5; done");
        });
    };

    for (const auto& [keys, expected] : {std::pair("Return", 1), {"alt+n", -1}, {"Escape", 0}}) {
        const auto user = answer("Question", keys);
        EXPECT_EQ(ConfirmOrCancel("100%s sure?", "Question"), expected) << keys;
    }
    {
        // Too tall, and too wide, for the screen: its buttons can still be reached.
        std::promise<String> place;
        const auto user = std::async(std::launch::async, [&] {
            const WString isActive = "[ \"$(xdotool getactivewindow getwindowname 2>/dev/null)\" = List ]";
            const auto output = CreateBufferStream();
            Command("until " + isActive +
                        "; do sleep 0.05; done; xdotool getactivewindow getwindowgeometry --shell; "
                        "while " +
                        isActive + "; do xdotool key Return; sleep 0.5; done",
                    output);
            place.set_value(output->GetBuffer()->PeekString(0));
        });
        WString list(size_t(3000), u'w');
        for (int i = 0; i < 90; ++i) list += "\nmodel " + WString(i);
        Notify(list, "List");
        const String geometry = place.get_future().get();
        int width = 0, height = 0;
        ASSERT_EQ(sscanf(strstr(geometry.c_str(), "WIDTH="), "WIDTH=%d\nHEIGHT=%d", &width, &height), 2) << geometry;
        EXPECT_GT(width, 300) << "too narrow to read";
        EXPECT_LT(width, TEST_SCREEN_SIZE.x);
        EXPECT_LT(height, TEST_SCREEN_SIZE.y);
    }
    {
        const auto full =
            CreateWindow("", 0, 0, TEST_SCREEN_SIZE.x, TEST_SCREEN_SIZE.y, window->GetDisplay(), WINDOW_FULLSCREEN);
        ASSERT_TRUE(WaitUntilShown(full));
        const auto user = answer("Game", "Return");
        EXPECT_TRUE(Confirm("Quit?", "Game"));
        EXPECT_FALSE(full->Minimized());
        EXPECT_EQ(ActiveWindow(), full);
        Xdotool("windowactivate " + Id(window));
        EXPECT_TRUE(PumpUntil([&] { return full->Minimized(); }));
    }
    {
        const auto user = answer("Worker", "Return");
        auto confirmed = std::async(std::launch::async, [] { return Confirm("From another thread", "Worker"); });
        ASSERT_TRUE(
            PumpUntil([&] { return confirmed.wait_for(std::chrono::seconds(0)) == std::future_status::ready; }));
        EXPECT_TRUE(confirmed.get());
    }
    {
        const auto user = answer("Color", "alt+s");
        EXPECT_EQ(RequestColor(255, 128, 1), 0x0180FF);
    }
    const TempFolder folder;
    {
        const auto user = answer("Folder", "alt+s");
        EXPECT_EQ(RequestDir("Folder", folder / "yet/to be made/"), folder.Path());
    }
    for (const bool isFolder : {true, false}) {
        const String typed =
            "ctrl+a; xdotool type --delay 50 '" + folder / "typo" + "'; xdotool key Return; sleep 0.5; ";
        const auto user = answer("Mistyped", typed + "xdotool key alt+c");
        const WString start = folder.Path() + "/";
        EXPECT_EQ(isFolder ? RequestDir("Mistyped", start) : RequestFile("Mistyped", start), "") << isFolder;
        EXPECT_EQ(FileType(folder / "typo", false), FILE_NONE);
    }
    for (const char* kid : {"game/Maps", "game/Models"}) ASSERT_TRUE(CreateDir(folder / kid, true));
    {
        const auto user = answer("Whole", "ctrl+a; xdotool type --delay 50 '" + folder / "game/" +
                                              "'; sleep 0.5; xdotool key Return");
        EXPECT_EQ(RequestDir("Whole", folder.Path() + "/"), folder / "game") << "without the proposed M";
    }
    {
        const auto user = answer("Save", "Return");
        EXPECT_EQ(RequestFile("Save", folder / "scène", "Text:txt;Images:png,jpg", 1, true), folder / "scène.png");
    }
    setenv("BRELK_UNATTENDED", "1", true);
}

TEST_F(RealWindow, LeavesNothingBehind) {
    const auto create = [&] {
        const auto made = CreateWindow("", 0, 0, 100, 100, window->GetDisplay(), WINDOW_HIDDEN | WINDOW_TITLEBAR);
        CreateButton("", 0, 0, 10, 10, CreateInterface(made)->GetRoot())->SetColor(1, 0, 0, 1, COLOR_BACKGROUND, 60000);
        CreateInterface(CreateWindow("", 0, 0, 10, 10, made, WINDOW_HIDDEN));
        CreateWindow("", 0, 0, 10, 10, made, WINDOW_CHILD | WINDOW_HIDDEN);
    };
    const int windows = CountServerWindows();
    const size_t listeners = Core::CountListeners();
    for (int i = 0; i < 100; ++i) create();
    EXPECT_EQ(CountServerWindows(), windows);
    EXPECT_EQ(Core::CountListeners(), listeners);
}

TEST(Display, TakesItsScaleFromTheDesktop) {
    if (getenv("DISPLAY")) GTEST_SKIP() << "needs a process of its own";
    EXPECT_TRUE(GetDisplays().empty());
    EXPECT_EQ(CreateWindow("", 0, 0, 10, 10, std::shared_ptr<Display>()), nullptr);

    StartDesktop(144);
    const auto display = GetDisplays().at(0);
    EXPECT_EQ(display->GetScale(), 1.5f);
    EXPECT_EQ(display->GetSize(), TEST_SCREEN_SIZE);
    EXPECT_EQ(GetDisplayAt(5, 5), display);
    EXPECT_EQ(GetDisplayAt(-1, 5), nullptr);
}

} // namespace
} // namespace BrelkEngine::Testing
