#include "Classes/Core/Event.h"
#include "Classes/Files/FileSystemWatcher.h"
#include "Tests/Base/Files/InTempFolder.h"
#include "Tests/Support/WaitUntil.h"

using namespace BrelkEngine;
using namespace BrelkEngine::Testing;
using namespace testing;

namespace {

class Watcher : public InTempFolder {
protected:
    void Start(bool subfolders) {
        watcher = CreateFileSystemWatcher("", subfolders);
        ListenEvent(EVENT_NONE, watcher, [this](const Event& event) {
            const char* verbs[] = {"created ", "deleted ", "renamed ", "changed "};
            WString text = event.text;
            if (event.id == EVENT_FILERENAME) text = text.Left(event.data) + " from " + text.Mid(event.data);
            seen.push_back(verbs[event.id - EVENT_FILECREATE] + text.Replace(folder / "", ""));
            return false;
        });
    }

    /// Everything up to now: the deletion of a marker shows that the watcher has caught up.
    std::vector<String> Changes() {
        CreateDir(folder / "marker");
        DeleteDir(folder / "marker");
        EXPECT_TRUE(WaitUntil([&] {
            PeekEvent();
            return !seen.empty() && seen.back() == "deleted marker";
        }));
        std::erase_if(seen, [](const String& line) { return line.EndsWith("marker"); });
        return std::exchange(seen, {});
    }

    std::shared_ptr<FileSystemWatcher> watcher;
    std::vector<String> seen;
};

} // namespace

TEST_F(Watcher, FollowsNewAndRenamedSubfolders) {
    Start(true);
    folder.Write("new/deep/ü", "1");
    EXPECT_THAT(Changes(), IsSupersetOf({"created new", "created new/deep", "created new/deep/ü"}));

    RenameFile("new", "other");
    folder.Write("other/deep/ü", "2");
    DeleteFile("other/deep/ü");
    EXPECT_THAT(Changes(), ElementsAre("renamed other from new", "changed other/deep/ü", "deleted other/deep/ü"));

    RenameFile("other", "third");
    RenameFile("third/deep", "third/low");
    EXPECT_THAT(Changes(), ElementsAre("renamed third from other", "renamed third/low from third/deep"));

    folder.Write("third/file", "3");
    Changes();
    ASSERT_TRUE(Shell("mkdir -p new/deep && mv third/file third/low new/deep"));
    EXPECT_THAT(Changes(),
                UnorderedElementsAre("created new", "created new/deep", "renamed new/deep/file from third/file",
                                     "renamed new/deep/low from third/low"));

    const TempFolder outside;
    RenameFile("third", outside / "away");
    outside.Write("away/deep/file", "3");
    EXPECT_THAT(Changes(), ElementsAre("deleted third"));
}

TEST_F(Watcher, KnowsFilesThatMoveIntoANewFolderUnlessTheyWereReplaced) {
    folder.Write("alpha", "x");
    folder.Write("bravo", "x");
    Start(true);
    ASSERT_TRUE(Shell("mkdir new && sed -i s/x/y/ alpha bravo && mv alpha bravo new"));
    EXPECT_THAT(Changes(), Not(Contains("renamed new/bravo from alpha")));

    ASSERT_TRUE(
        Shell("echo > draft && mv draft file && mv file kept && echo > file && echo > new/draft && mv new old"));
    Changes();
    ASSERT_TRUE(Shell("mkdir new && mv file kept old/draft new"));
    EXPECT_THAT(Changes(), UnorderedElementsAre("created new", "renamed new/file from file",
                                                "renamed new/kept from kept", "renamed new/draft from old/draft"));
}

TEST_F(Watcher, FollowsAFolderThatIsMadeAgain) {
    const TempFolder outside;
    const std::pair<const char*, std::function<bool()>> cases[] = {
        {"deleted", [&] { return DeleteDir(folder.Path(), true); }},
        {"moved away", [&] { return RenameFile(folder.Path(), outside / "away"); }},
    };
    folder.Write("old", "1");
    Start(true);
    for (const auto& [name, remove] : cases) {
        ASSERT_TRUE(remove()) << name;
        folder.Write("new/deep", "2");
        EXPECT_TRUE(WaitUntil([&] { return PeekEvent(), std::ranges::count(seen, "created new/deep") > 0; })) << name;
        folder.Write("new/deep", "3");
        const std::vector<String> expected = {"deleted " + folder.Path(), "created " + folder.Path(), "created new",
                                              "created new/deep", "changed new/deep"};
        EXPECT_THAT(Changes(), IsSupersetOf(expected)) << name;
    }
}

TEST_F(Watcher, AnAtomicSaveIsOneChange) {
    folder.Write("sub/file", "1");
    Start(false);
    SaveFile("file", "1");
    SaveFile("file", "2");
    SaveFile("sub/file", "2");
    EXPECT_THAT(Changes(), ElementsAre("created file", "changed file"));
    EXPECT_EQ(CreateFileSystemWatcher("missing"), nullptr);
}
