#include "Hub/Utilities.h"

#include "Classes/Files/FileSystem.h"
#include "Tests/Support/Folders.h"

#include <gtest/gtest.h>
#include <nlohmann/json.hpp>

namespace BrelkEngine::Testing {
namespace {

using namespace Hub;

TEST(LauncherUtilities, NewestFileTimeLooksIntoFoldersOnlyWhenAsked) {
    const TempFolder folder;
    EXPECT_EQ(NewestFileTime(folder.Path(), true), 0u);
    SetFileTime(folder.Write("a", ""), 100);
    SetFileTime(folder.Write("deep/er/b", ""), 200);
    EXPECT_EQ(NewestFileTime(folder.Path(), false), 100u);
    EXPECT_EQ(NewestFileTime(folder.Path(), true), 200u);
}

TEST(LauncherUtilities, TextsMatchOnlyAsWholes) {
    EXPECT_EQ(StripFolderPrefix("/a/b/c.txt", "/a"), "b/c.txt");
    for (const char* other : {"/A", "/a/b/c", "/a/b/c.txt"})
        EXPECT_EQ(StripFolderPrefix("/a/b/c.txt", other), "/a/b/c.txt");

    const Json names = Json::array({"cpp", WStringToJson("Zoë")});
    EXPECT_TRUE(JsonArrayContains(names, "Zoë"));
    EXPECT_FALSE(JsonArrayContains(names, "c"));
    EXPECT_FALSE(JsonArrayContains("cpp", "cpp"));
}

} // namespace
} // namespace BrelkEngine::Testing
