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
        CreateDir("marker");
        DeleteDir("marker");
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

    const TempFolder outside;
    RenameFile("other", outside / "away");
    outside.Write("away/deep/file", "3");
    EXPECT_THAT(Changes(), ElementsAre("deleted other"));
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
