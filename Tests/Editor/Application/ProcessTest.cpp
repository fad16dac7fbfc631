#include "Classes/Files/Process.h"
#include "Classes/Files/Buffer.h"
#include "Classes/Files/FileSystem.h"
#include "Classes/GUI/Shell.h"
#include "Editor/Program.h"
#include "Tests/GUI/Support/TestDesktop.h"
#include "Tests/Support/Folders.h"

#include <gtest/gtest.h>

namespace BrelkEngine::Testing {
namespace {

TEST(EditorProcess, TakesAFolderFromTheLauncherAndRemembersItOnClosing) {
    StartDesktop();
    const TempFolder first, second;
    const auto editor = CreateProcess(BinFolder() + "/Editor", std::vector<String>{"+openfolder", first.Path()});
    ASSERT_TRUE(editor);
    const auto hasOpened = [](const TempFolder& folder) {
        const Json settings = LoadJson(Editor::GetSettingsFolder() + "/Settings.json");
        return JsonToWString(Member(settings, "openFolderPath")) == folder.Path();
    };
    ASSERT_TRUE(PumpUntil([&] { return hasOpened(first); }));

    const WString path = second.Path();
    const auto message = CreateBuffer(path.c_str(), (path.size() + 1) * sizeof(char16_t));
    ASSERT_TRUE(
        PumpUntil([&] { return FindWindowByText("Brelk Engine", "Editor", Editor::OPEN_FOLDER_REQUEST, message); }));
    ASSERT_TRUE(PumpUntil([&] { return hasOpened(second); }));

    const auto splashIsGone = [] { return !RunWhilePumping("xprop -root _NET_CLIENT_LIST").Contains(","); };
    const auto activeTitle = [] { return Xdotool("getactivewindow getwindowname 2>/dev/null || true").Trim(); };
    // In this order: before the main window is listed, the splash screen stands alone as well.
    ASSERT_TRUE(PumpUntil([&] { return activeTitle() == "Brelk Engine" && splashIsGone(); }));
    Xdotool("key alt+F4");
    ASSERT_TRUE(PumpUntil([&] { return editor->Finished(); }));
    EXPECT_EQ(editor->Wait(), 0);
    EXPECT_TRUE(hasOpened(second));
    EXPECT_EQ(FileType(second / "Brelk.json"), FILE_FILE);
}

} // namespace
} // namespace BrelkEngine::Testing
