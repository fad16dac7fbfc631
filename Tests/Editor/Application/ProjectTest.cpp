#include "Editor/Project.h"

#include "Classes/Files/Buffer.h"
#include "Classes/Files/FileSystem.h"
#include "Classes/Files/FileSystemWatcher.h"
#include "Classes/GUI/Widget.h"
#include "Classes/GUI/Window.h"
#include "Classes/Images/Pixmap.h"
#include "Tests/Editor/Support/EditorTest.h"
#include "Tests/Support/WaitUntil.h"

#include <filesystem>
#include <fstream>

namespace BrelkEngine::Testing {
namespace {

using namespace Editor;
using testing::ElementsAre;

class ProjectTest : public EditorTest {
protected:
    /// A converter from "src" to "out" that notes each run, and whose result lists its arguments. It fails for a
    /// source that says "bad".
    void AddConverter() {
        const String tool = home.Write("tool.sh", "#!/bin/sh\necho >> \"$HOME/runs\"\necho working\n"
                                                  "grep -q bad \"$1\" || printf '%s|' \"$@\" > \"$2\"\n");
        SetFileMode(tool, 0755);
        const Json converter = {{"path", {{"linux", tool}}},
                                {"commandLine", "$FILEPATH \"$FILEDIR/$FILENAME.out\""},
                                {"extensions", {"src"}},
                                {"saveExtension", "out"}};
        Json incomplete = converter;
        incomplete.erase("extensions");
        SaveJson(Json{{"converters", {incomplete, converter}}}, folder / "Brelk.json");
    }

    size_t Runs() const { return ReadBytes(home / "runs").size(); }

    void Open() {
        Start();
        ASSERT_TRUE(program->OpenFolder(folder.Path()));
    }
};

TEST_F(ProjectTest, AStaleFileIsConvertedOnceWhateverItsName) {
    AddConverter();
    const String names[] = {"plain", "two words", "a\" \"b", "$FILEDIR", "$(touch x);'", "Ünï 日本", "Sub/deep"};
    for (const String& name : names) folder.Write(name + ".src", "fine");
    std::filesystem::create_directory_symlink(folder.Path().c_str(), (folder / "Sub/loop").c_str());
    Open();
    program->OpenFolder(folder.Path());

    for (const String& name : names)
        EXPECT_EQ(ReadBytes(folder / name + ".out"), folder / name + ".src|" + folder / name + ".out|");
    EXPECT_EQ(Runs(), std::size(names));
    EXPECT_TRUE(printed.Contains("Converting \"plain.src\" to \"plain.out\""));
    EXPECT_TRUE(printed.Contains("working"));
}

TEST_F(ProjectTest, AFailedSourceWaitsUntilItChanges) {
    AddConverter();
    const String source = folder.Write("a.src", "bad");
    Open();
    EXPECT_TRUE(printed.Contains("Error: Failed to convert \"a.src\" to \"a.out\""));
    Start();
    EXPECT_EQ(Runs(), 1u);

    program->CloseFolder();
    SetFileTime(source, 1000);
    program->OpenFolder(folder.Path());
    EXPECT_EQ(Runs(), 2u);
    EXPECT_EQ(program->project->document["failedConversions"], R"([{"path": "a.src", "time": 1000}])"_json);
}

TEST_F(ProjectTest, AConverterThatIsMissingOrFailsLeavesTheOldResult) {
    for (const char* text : {"bad", "fine"}) {
        AddConverter();
        if (text == String("fine")) DeleteFile(home / "tool.sh");
        SetFileTime(folder.Write("a.out", "old"), 1000);
        folder.Write("a.src", text);
        Open();
        EXPECT_EQ(ReadBytes(folder / "a.out"), "old") << text;
        EXPECT_EQ(LoadDir(folder.Path()).size(), 3u);
    }
}

TEST_F(ProjectTest, ChangedFilesAreConvertedAndReloaded) {
    AddConverter();
    const String picture = folder / "picture.dds";
    CreatePixmap(4, 4)->Save(picture);
    SetFileTime(picture, 1000);
    Open();
    const auto pixmap = LoadPixmap(picture);

    CreatePixmap(8, 8)->Save(picture);
    SaveFile(folder / "new.src", "fine");
    EXPECT_TRUE(WaitUntil([&] { return Settle(), pixmap->size.x == 8 && Runs() == 1; }));

    program->settings["hotReloadAssets"] = false;
    EmitEvent(EVENT_FILECHANGE, nullptr, 0, 0, 0, 0, 0, nullptr, folder.Write("other.src", "fine"));
    EXPECT_EQ(Runs(), 1u);
}

TEST_F(ProjectTest, ThousandsOfChangesPushNoCommandOutOfTheQueue) {
    Open();
    while (PeekEvent()) WaitEvent();
    EmitEvent(EVENT_QUIT);
    for (int i = 0; i < 1000; ++i)
        EmitEvent(EVENT_FILECREATE, program->folderWatcher, 0, 0, 0, 0, 0, nullptr, folder / "copied.txt");
    EXPECT_EQ(WaitEvent().id, EVENT_QUIT);
}

TEST_F(ProjectTest, AChangeWithinTheSameSecondCounts) {
    AddConverter();
    Open();
    const auto touch = [&](const String& path, int milliseconds) {
        std::filesystem::last_write_time(
            path.c_str(),
            std::filesystem::file_time_type(std::chrono::seconds(1000) + std::chrono::milliseconds(milliseconds)));
        EmitEvent(EVENT_FILECHANGE, nullptr, 0, 0, 0, 0, 0, nullptr, path);
    };
    const String source = folder.Write("a.src", "fine"), picture = folder / "picture.dds";
    touch(source, 1);
    touch(source, 2);
    touch(source, 2);
    EXPECT_EQ(Runs(), 2u);

    CreatePixmap(4, 4)->Save(picture);
    touch(picture, 1);
    const auto pixmap = LoadPixmap(picture);
    CreatePixmap(8, 8)->Save(picture);
    touch(picture, 2);
    EXPECT_EQ(pixmap->size.x, 8);
}

TEST_F(ProjectTest, AFileIsConvertedOnceItIsComplete) {
    AddConverter();
    Open();
    std::ofstream writer((folder / "a.src").c_str());
    writer << "half" << std::flush;
    EmitEvent(EVENT_FILECREATE, nullptr, 0, 0, 0, 0, 0, nullptr, folder / "a.src");
    EXPECT_EQ(Runs(), 0u);
    writer.close();
    EXPECT_TRUE(WaitUntil([&] { return Settle(), Runs() == 1; }));
}

TEST_F(ProjectTest, ADamagedFileIsNeverOverwritten) {
    for (const char* damaged : {"{\"name\": \"Game\",", "[1]", "text"}) {
        const String file = folder.Write("Brelk.json", damaged);
        {
            Project project(folder.Path());
            EXPECT_FALSE(project.Load());
            project.document["currentPath"] = "Models";
            EXPECT_FALSE(project.Save());
        }
        EXPECT_EQ(ReadBytes(file), damaged);
    }
    EXPECT_EQ(printed.Count("Error: Failed to read project file"), 3);
}

TEST_F(ProjectTest, SavingDropsOnlyEmptyMembersAndKeepsEditsByOthers) {
    const String file =
        folder.Write("Brelk.json", R"({"a": null, "b": {"c": []}, "d": [null, 1], "e": {"0": "", "x": 0}})");
    Project project(folder.Path());
    ASSERT_TRUE(project.Load());
    ASSERT_TRUE(project.Save());
    EXPECT_EQ(LoadJson(file), R"({"d": [null, 1], "e": {"0": "", "x": 0}})"_json);

    folder.Write("Brelk.json", R"({"name": "Edited"})");
    project.document["currentPath"] = "Models";
    ASSERT_TRUE(project.Save());
    EXPECT_EQ(LoadJson(file), R"({"name": "Edited", "currentPath": "Models"})"_json);
}

TEST_F(ProjectTest, AnotherProcessCanOnlyAskForARealFolder) {
    Start();
    const auto request = [](const WString& path) {
        const auto bytes = CreateBuffer(path.size() * sizeof(char16_t)); // no terminator
        bytes->PokeMemory(0, path.data(), bytes->GetSize());
        return program->ProcessEvent(Event(EVENT_COPYDATA, program->window, OPEN_FOLDER_REQUEST, 0, 0, 0, 0, bytes));
    };
    EXPECT_FALSE(program->ProcessEvent(Event(EVENT_COPYDATA, program->window, OPEN_FOLDER_REQUEST)));
    EXPECT_FALSE(request(folder.Write("file", "")));
    EXPECT_FALSE(program->project);
    EXPECT_TRUE(request(folder.Path()));
    EXPECT_EQ(CurrentDir(), folder.Path());
}

TEST_F(ProjectTest, RecentFoldersReopenAndMoveToTheFront) {
    const String tail = "/" + String(std::string(60, 'b'));
    const String first = ExtractDir(folder.Write("Één/x", ""));
    const String second = ExtractDir(folder.Write(String(std::string(60, 'a')) + tail + "/x", ""));
    Start();
    for (const String& path : {first, second}) {
        chosenPath = path;
        Choose("Open Folder...");
    }
    Start();
    EXPECT_EQ(program->project->path, second);
    EXPECT_TRUE(program->menu->FindChild("3 <empty>")->GetDisabled());

    Choose("2 " + first);
    EXPECT_EQ(program->project->path, first);
    EXPECT_THAT(program->recentFolders, ElementsAre(first, second));
    Choose("2 ..." + tail);
    EXPECT_EQ(program->project->path, second);

    Choose("Close Folder");
    Start();
    EXPECT_FALSE(program->project);
}

} // namespace
} // namespace BrelkEngine::Testing
