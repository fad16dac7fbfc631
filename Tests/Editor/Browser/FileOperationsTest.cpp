#include "Editor/Browser/FileOperations.h"
#include "Classes/Files/Package.h"
#include "Editor/Browser/SearchIndex.h"
#include "Tests/Editor/Browser/Fixtures.h"
#include "Tests/Editor/Support/EditorTest.h"

#include <filesystem>

namespace BrelkEngine::Testing {
namespace {

using namespace Editor;
using testing::ElementsAre;
namespace fs = std::filesystem;

class FileOperations : public EditorTest {
protected:
    FileOperations() {
        ChangeDir(folder.Path());
        folder.Write("A/x/one", "1");
        folder.Write("A/x/x/one", "2");
        folder.Write("A/x/x/x/one", "3");
        folder.Write("B/x/one", "4");
        folder.Write("B/x/two", "5");
    }

    /// Every file as "path=contents", in order.
    std::set<std::string> Contents() const {
        std::set<std::string> files;
        for (const auto& entry : fs::recursive_directory_iterator("."))
            if (entry.is_regular_file())
                files.insert(entry.path().string().substr(2) + "=" + ReadBytes(entry.path().string()));
        return files;
    }
};

TEST_F(FileOperations, NothingChangesWhenDeclined) {
    const auto before = Contents();
    answer = Core::MessageAnswer::Cancel;
    EXPECT_EQ(MoveFileTo(FilePath(folder / "B/x/two"), folder / "A"), FileOutcome::Declined);
    EXPECT_EQ(MoveFileTo(FilePath(folder / "B/x/one"), folder / "A/x"), FileOutcome::Declined);
    EXPECT_EQ(MoveFolderTo(folder / "B/x", folder.Path()), FileOutcome::Declined);
    EXPECT_EQ(CopyInto(folder / "B/x/one", folder / "A/x"), FileOutcome::Declined);
    EXPECT_EQ(CopyInto(folder / "B/x", folder / "A"), FileOutcome::Declined);
    EXPECT_EQ(Contents(), before);

    std::vector<String> questions;
    for (const auto& box : boxes) questions.push_back(box.title + ": " + box.text);
    EXPECT_THAT(questions, ElementsAre(R"(Move File: Do you want to move the file "B/x/two" to "A"?)",
                                       R"(Move File: Do you want to overwrite the file "A/x/one"?)",
                                       R"(Move Folder: Do you want to move the folder "B/x" to ")" +
                                           String(StripDir(folder.Path())) + "\"?",
                                       R"(Copy File: Do you want to overwrite the file "A/x/one"?)",
                                       R"(Copy Folder: Do you want to overwrite files in the folder "A/x"?)"));
}

TEST_F(FileOperations, WhatWouldLoseFilesOrNeverEndIsRefused) {
    fs::create_directory_symlink("A/x", "Link");
    fs::create_directories("C/one");
    const auto before = Contents();
    const FileOutcome outcomes[] = {
        MoveFileTo(FilePath(folder / "A/x/one"), folder / "A/x"),
        MoveFileTo(FilePath(folder / "A/x/one"), folder / "Link"),
        MoveFileTo(FilePath(folder / "A/x/one"), folder / "C"),
        MoveFileTo(FilePath(folder / "A/x/one"), folder / "Missing"),
        MoveFolderTo(folder / "A/x", folder / "A"),
        MoveFolderTo(folder / "A/x/x", folder / "A"),
        MoveFolderTo(folder / "A", folder / "Link"),
        CopyInto(folder / "A/x/one", folder / "Link"),
        CopyInto(folder / "A/x/x", folder / "A"),
        CopyInto(folder / "A", folder / "Link"),
    };
    EXPECT_THAT(outcomes, testing::Each(FileOutcome::Failed));
    EXPECT_EQ(Contents(), before);
}

TEST_F(FileOperations, AMergeAsksFirstAndKeepsLinksAndWhatItCannotMove) {
    fs::create_symlink("nowhere", "B/x/dangling");
    folder.Write("B/x/x", "a file where the other has a folder");
    EXPECT_EQ(MoveFolderTo(folder / "B/x", folder / "A"), FileOutcome::Failed);
    ASSERT_EQ(boxes.size(), 2u);
    EXPECT_EQ(boxes[1].text, R"(Do you want to overwrite files in the folder "A/x"?)");
    EXPECT_TRUE(printed.Contains("Error: Failed to move folder"));
    EXPECT_TRUE(fs::is_symlink("A/x/dangling"));
    EXPECT_THAT(Contents(), ElementsAre("A/x/one=4", "A/x/two=5", "A/x/x/one=2", "A/x/x/x/one=3",
                                        "B/x/x=a file where the other has a folder"));
}

TEST_F(FileOperations, NewFoldersAreCopiedAndEntriesExtracted) {
    const TempFolder outside;
    outside.Write("New/Deep/three", "6");
    EXPECT_EQ(CopyInto(outside / "New", folder / "B"), FileOutcome::Done);
    EXPECT_TRUE(boxes.empty());
    EXPECT_EQ(ReadBytes("B/New/Deep/three"), "6");

    const auto package = LoadPackage(Zip(outside, folder / "p.zip"), LOAD_QUIET);
    const std::string archive = ReadBytes("p.zip");
    EXPECT_EQ(MoveFileTo(FilePath("New/Deep/three", package), folder / "A"), FileOutcome::Done);
    EXPECT_EQ(MoveFileTo(FilePath(folder / "New/Deep/three"), folder / "B"), FileOutcome::Done) << "found by a search";
    EXPECT_EQ(ReadBytes("A/three") + ReadBytes("B/three"), "66");
    EXPECT_EQ(ReadBytes("p.zip"), archive);
}

TEST_F(FileOperations, TheSearchIndexSurvivesItsFileAndRefusesADamagedOne) {
    const TempFolder contents;
    contents.Write("In/TWO", "");
    Zip(contents, folder / "p.zip");
    fs::create_directory_symlink("..", "B/Loop");
    SearchIndex({"zip"}).BuildCurrent();

    SearchIndex index({});
    ASSERT_TRUE(index.Load());
    EXPECT_THAT(index.Find("T*"), ElementsAre(WString(folder / "B/x/two"), WString("/In/TWO")));
    EXPECT_THAT(index.Find("x"), testing::IsEmpty());

    const WString file = SearchIndex::GetIndexFile(folder.Path());
    const std::string good = ReadBytes(file);
    EXPECT_EQ(good.substr(0, 12), std::string("SRCH\3\0\0\0\0\0\0\0", 12));
    const auto spoil = [&](size_t at) { return std::string(good).replace(at, 1, "\x7F"); };
    for (const std::string& bad : {spoil(0), spoil(11), spoil(19), spoil(27), good.substr(0, good.size() - 1)}) {
        SaveFile(file, bad);
        EXPECT_FALSE(index.Load());
        EXPECT_EQ(index.Find("*").size(), 7u);
    }
}

} // namespace
} // namespace BrelkEngine::Testing
