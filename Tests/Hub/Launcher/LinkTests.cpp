#include "Classes/Files/FileSystem.h"
#include "Hub/Pages/SidePanel.h"
#include "Tests/Hub/Support/LauncherTest.h"

using namespace BrelkEngine;
using namespace BrelkEngine::Hub;
using namespace BrelkEngine::Testing;

namespace {

TEST_F(LauncherTest, ADoubleClickOnATileOpensItsPageOnce) {
    const String log = dataFolder / "opened", browser = dataFolder / "browser";
    SetFileMode(dataFolder.Write("browser", "#!/bin/sh\necho \"$1\" >> '" + log + "'\n"), 0755);
    dataFolder.Write("applications/Browser.desktop",
                     "[Desktop Entry]\nType=Application\nName=Browser\nExec=" + browser + " %u\n");
    const String config = getenv("XDG_CONFIG_HOME");
    CreateDir(config, true);
    ASSERT_TRUE(SaveFile(config + "/mimeapps.list", "[Default Applications]\nx-scheme-handler/http=Browser.desktop\n"));

    Start("http://127.0.0.1:1");
    ShowArrangement(Arrangement::SignedIn);
    SideColumn->SelectPage(PAGE_COMMUNITY);
    desktop.doubleClickTime = ONE_MINUTE;
    const iVec2 forums = ContentPanel->GetPosition(true) + iVec2(150, 150), blogs = forums + iVec2(320, 0);
    Click(forums.x, forums.y, MOUSE_LEFT, 2);
    EXPECT_TRUE(RunUntil([&] { return !ReadBytes(log).empty(); }));
    Click(blogs.x, blogs.y);
    EXPECT_TRUE(RunUntil([&] { return String(ReadBytes(log)).EndsWith("blogs\n"); }));
    EXPECT_EQ(ReadBytes(log), "http://127.0.0.1:1/community\nhttp://127.0.0.1:1/community/blogs\n");
}

} // namespace
