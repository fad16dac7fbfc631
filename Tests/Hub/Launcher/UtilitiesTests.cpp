#include "Hub/Utilities.h"

#include "Classes/Core/Event.h"
#include "Classes/Files/FileSystem.h"
#include "Hub/Background.h"
#include "Tests/Support/Folders.h"
#include "Tests/Support/PrintCapture.h"
#include "Tests/Support/WaitUntil.h"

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

TEST(BackgroundWork, FailsAloneAndFinishesOnlyForOwnersThatLive) {
    const PrintCapture printed;
    const auto owner = std::make_shared<Object>(), witness = std::make_shared<Object>();
    auto gone = std::make_shared<Object>();
    std::string finished;
    const auto workOn = [&](char name) {
        return [&finished, name, witness] { return [&finished, name, witness] { finished += name; }; };
    };
    RunInBackground(gone, workOn('x'));
    gone.reset();
    RunInBackground(owner, [witness]() -> std::function<void()> { throw std::runtime_error("It breaks."); });
    RunInBackground(owner, workOn('a'));
    EXPECT_TRUE(WaitUntil([&] { return PeekEvent(), witness.use_count() == 1; }));
    EXPECT_EQ(finished, "a");
    EXPECT_TRUE(printed.Contains("Error: It breaks."));
}

} // namespace
} // namespace BrelkEngine::Testing
