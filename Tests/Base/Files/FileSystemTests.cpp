#include "Classes/Files/FileSet.h"
#include "Tests/Base/Files/InTempFolder.h"
#include "Tests/Support/PrintCapture.h"

#include <csignal>
#include <nlohmann/json.hpp>
#include <random>
#include <sys/resource.h>
#include <sys/wait.h>
#include <thread>

using namespace BrelkEngine;
using namespace BrelkEngine::Testing;
using namespace testing;

using namespace std::string_literals;
using FileSystem = InTempFolder;

TEST_F(FileSystem, ListsAndDescribesEntries) {
    for (const char* name : {"c.txt", "b.txt", "B.txt", "日本/x"}) folder.Write(name, "12345");
    EXPECT_THAT(LoadDir(""), ElementsAre("B.txt", "b.txt", "c.txt", "日本"));
    EXPECT_EQ(FileType("日本"), FILE_FOLDER);
    EXPECT_EQ(FileType(""), FILE_NONE);
    EXPECT_EQ(FileType("c.txt\0.png"s), FILE_NONE);
    EXPECT_EQ(FileSize("日本/x"), 5);
    EXPECT_EQ(ReadFile("日本"), nullptr);

    EXPECT_TRUE(SetFileTime("c.txt", 5000000000));
    EXPECT_TRUE(MoveFile("c.txt", "日本/d.txt"));
    EXPECT_EQ(FileTime("日本/d.txt"), 5000000000);
    EXPECT_EQ(FileTime("c.txt"), 0);

    EXPECT_TRUE(HideFile("b.txt"));
    EXPECT_TRUE(FileHidden("b.txt"));
    EXPECT_FALSE(FileHidden("B.txt"));
    EXPECT_TRUE(UnhideFile("b.txt"));
    EXPECT_FALSE(FileHidden("b.txt"));
}

TEST_F(FileSystem, DeletingNeverReachesBeyondWhatWasNamed) {
    folder.Write("keep/file", "x");
    ASSERT_TRUE(CreateDir("tree/a/b", true));
    ASSERT_TRUE(Shell("ln -s ../keep tree/link && ln -s keep shortcut"));

    EXPECT_FALSE(DeleteDir("", true));
    EXPECT_FALSE(DeleteDir("tree"));
    EXPECT_FALSE(DeleteDir("keep/file", true));
    EXPECT_FALSE(DeleteFile("tree/a/b"));
    EXPECT_TRUE(DeleteDir("tree", true));
    EXPECT_TRUE(DeleteDir("shortcut//", true));
    EXPECT_THAT(LoadDir(""), ElementsAre("keep"));
    EXPECT_EQ(ReadBytes("keep/file"), "x");
}

TEST_F(FileSystem, CopiesFilesWithTheirMode) {
    const std::string bytes(200001, 'z');
    folder.Write("a", bytes);
    SetFileMode("a", 0750);
    EXPECT_TRUE(CopyFile("a", "b"));
    EXPECT_EQ(ReadBytes("b"), bytes);
    EXPECT_EQ(GetFileMode("b") & 07777, 0750);

    EXPECT_TRUE(CopyFile("Fonts/arial.ttf", "font"));
    EXPECT_EQ(GetFileMode("font") & 07111, 0);

    ASSERT_TRUE(Shell("ln -s a alias"));
    EXPECT_THAT([] { CopyFile("a", "alias"); }, Raises("CopyFile source and destination are the same."));
    const PrintCapture printed;
    EXPECT_FALSE(CopyFile("missing", "b"));
    EXPECT_FALSE(CopyFile("a", "no/b"));
    EXPECT_THAT(printed.Lines(),
                ElementsAre("Error: Failed to read file \"missing\".", "Error: Failed to write file \"no/b\"."));
}

TEST_F(FileSystem, CopiesFoldersButNotIntoThemselves) {
    folder.Write("from/sub/file", "x");
    EXPECT_FALSE(CopyDir("from", "from2"));
    CreateDir("from2");
    EXPECT_TRUE(CopyDir("from", "from2"));
    EXPECT_EQ(ReadBytes("from2/sub/file"), "x");

    folder.Write("from/back\\slash.txt", "y");
    EXPECT_TRUE(CopyDir("from", "from2"));
    EXPECT_EQ(ReadBytes("from2/back\\slash.txt"), "y");

    EXPECT_FALSE(CopyDir("from", "from/sub"));
    EXPECT_THAT(LoadDir("from/sub"), ElementsAre("file"));
    ASSERT_TRUE(Shell("ln -s .. from/sub/up"));
    EXPECT_FALSE(CopyDir("from", "from2"));
    EXPECT_THAT(LoadDir("from2/sub/up"), IsEmpty());
}

TEST_F(FileSystem, FindsFilesByName) {
    folder.Write("textures/rock.png", "x");
    ASSERT_TRUE(Shell("ln -s .. textures/loop"));
    EXPECT_EQ(FindFile("Rock.png"), folder / "textures/rock.png");
    MoveFile("textures/rock.png", "rock.png");
    EXPECT_EQ(FindFile("rock.png"), "");
    ClearFileIndex();
    EXPECT_EQ(FindFile("rock.png"), folder / "rock.png");
    EXPECT_EQ(FindFile(StripDir(AppPath())), AppPath());
}

TEST_F(FileSystem, SearchesALargeProjectButNotTheWholeDisk) {
    for (int i = 0; i < 20'000; ++i) folder.Write("a/" + String(i), "");
    folder.Write("b/rock.png", "x");
    const TempFolder elsewhere;
    elsewhere.Write("outside.png", "x");
    ASSERT_TRUE(Shell("ln -s / disk"));
    ClearFileIndex();
    EXPECT_EQ(FindFile("rock.png"), folder / "b/rock.png");
    EXPECT_EQ(FindFile("outside.png"), "");
}

TEST_F(FileSystem, SearchesTheNearestFilesOfAHomeThatIsNoProject) {
    const String home = getenv("HOME");
    setenv("HOME", folder.Path().c_str(), true);
    for (const char* file : {"a/rock.png", "z/b/rock.png", ".cache/c.png"}) folder.Write(file, "");
    ClearFileIndex();
    EXPECT_EQ(FindFile("rock.png"), folder / "a/rock.png");
    EXPECT_EQ(FindFile("c.png"), "");
    folder.Write("Brelk.json", "{}");
    ClearFileIndex();
    EXPECT_EQ(FindFile("c.png"), folder / ".cache/c.png");
    setenv("HOME", home.c_str(), true);
}

TEST_F(FileSystem, AFailedSaveLeavesTheOldFileWhole) {
    folder.Write("file", "old");
    const auto thenThrow = [](const std::shared_ptr<Stream>& stream) -> bool {
        stream->WriteInt(1);
        throw std::runtime_error("broken");
    };
    EXPECT_THAT([&] { SaveFile("file", thenThrow); }, Raises("broken"));
    EXPECT_ANY_THROW(SaveJson(Json("\xFF"), "file"));

    // A size limit stands in for a full disk.
    rlimit normal;
    getrlimit(RLIMIT_FSIZE, &normal);
    const rlimit tiny{10, normal.rlim_max};
    signal(SIGXFSZ, SIG_IGN);
    setrlimit(RLIMIT_FSIZE, &tiny);
    const bool saved = SaveFile("file", std::string(100, 'x'));
    setrlimit(RLIMIT_FSIZE, &normal);

    EXPECT_FALSE(saved);
    EXPECT_EQ(ReadBytes("file"), "old");
    EXPECT_THAT(LoadDir(""), ElementsAre("file"));
}

TEST_F(FileSystem, AKilledSaveLeavesAWholeFileAndNoGrowingLitter) {
    const std::string versions[] = {std::string(300'000, 'a'), std::string(200'000, 'b')};
    folder.Write("file", versions[0]);
    std::minstd_rand random;
    for (int round = 0; round < 30; ++round) {
        const pid_t saver = fork();
        ASSERT_GE(saver, 0);
        if (saver == 0) {
            for (int i = 1; SaveFile("file", versions[i % 2]);) ++i;
            _exit(EXIT_FAILURE);
        }
        std::this_thread::sleep_for(std::chrono::microseconds(random() % 20'000));
        kill(saver, SIGKILL);
        int status = 0;
        waitpid(saver, &status, 0);
        ASSERT_TRUE(WIFSIGNALED(status)) << "a save failed";
        ASSERT_EQ(std::ranges::count(versions, ReadBytes("file")), 1);
        ASSERT_THAT(LoadDir(""), SizeIs(Le(2)));
    }
    ASSERT_TRUE(SaveFile("file", "last"));
    EXPECT_THAT(LoadDir(""), ElementsAre("file"));
}

TEST_F(FileSystem, ASetKilledBetweenItsRenamesIsFinishedLater) {
    for (const int names : {0, 1, 2}) {
        for (const bool firstRenamed : {false, true}) {
            folder.Write("first", "old");
            for (const char* name : {"later", "snapshot"}) DeleteFile(name);
            if (names > 0) folder.Write("later", "old");
            if (names > 1) std::filesystem::create_hard_link("later", "snapshot");
            const auto saveAndDie = [&] {
                FileSet files;
                for (const char* name : {"first", "obstacle", "later"}) files.Add(name, "new");
                CreateDir("obstacle"); // stops Commit() at this file
                if (firstRenamed) files.Commit();
                raise(SIGKILL);
            };
            EXPECT_EXIT(saveAndDie(), KilledBySignal(SIGKILL), "");
            DeleteDir("obstacle");

            FileSet::FinishInterrupted("first", "later");
            EXPECT_EQ(ReadBytes("first"), firstRenamed ? "new" : "old");
            EXPECT_EQ(ReadBytes("later"), firstRenamed ? "new" : names > 0 ? "old" : "");
        }
    }
}

TEST_F(FileSystem, WhatASetHasLeftReplacesNoOtherFile) {
    const auto saveAndDie = [] {
        FileSet files;
        for (const char* name : {"first", "obstacle", "later"}) files.Add(name, "theirs");
        CreateDir("obstacle");
        files.Commit();
        raise(SIGKILL);
    };
    EXPECT_EXIT(saveAndDie(), KilledBySignal(SIGKILL), "");
    folder.Write("later", "mine"); // as in a folder into which somebody else's files are unpacked
    FileSet::FinishInterrupted("first", "later");
    EXPECT_EQ(ReadBytes("later"), "mine");
}

TEST_F(FileSystem, ASaveInProgressIsNotTakenForLitter) {
    EXPECT_TRUE(SaveFile("file", [](const std::shared_ptr<Stream>& stream) {
        return stream->Write("outer", 5) == 5 && SaveFile("file", "inner") && ReadBytes("file") == "inner";
    }));
    EXPECT_EQ(ReadBytes("file"), "outer");
    EXPECT_THAT(LoadDir(""), ElementsAre("file"));
}

TEST_F(FileSystem, SavingKeepsLinksAndPermissions) {
    folder.Write("secret", "old");
    ASSERT_TRUE(Shell("chmod 600 secret && ln -s secret link"));
    EXPECT_TRUE(SaveJson({{"b", "é"}, {"a", {1}}}, "link"));
    EXPECT_EQ(ReadBytes("secret"), "{\n\t\"a\": [\n\t\t1\n\t],\n\t\"b\": \"é\"\n}");
    EXPECT_EQ(GetFileMode("secret") & 0777, 0600);

    ASSERT_TRUE(Shell("mkdir folder && ln -s ../new folder/link"));
    EXPECT_TRUE(SaveFile("folder/link", "text"s));
    EXPECT_EQ(ReadBytes("new"), "text");
}

TEST_F(FileSystem, AFileThatNobodyNamedIsNotWrittenThroughALinkThatLeavesItsFolder) {
    ASSERT_TRUE(
        Shell("mkdir project && cd project && ln -s ../notes out && ln -s own in && ln -s ../missing dangling"));
    for (const char* file : {"notes", "project/own"}) folder.Write(file, "old");
    for (const char* link : {"project/out", "project/in", "project/dangling"}) {
        EXPECT_TRUE(SaveFile(link, "new"s, SAVE_IN_FOLDER));
        EXPECT_EQ(ReadBytes(link), "new") << link;
    }
    EXPECT_EQ(ReadBytes("notes") + ReadBytes("project/own"), "oldnew");
    EXPECT_EQ(FileType("missing"), FILE_NONE);
}

TEST_F(FileSystem, AFailedSaveSaysWhy) {
    SetFileMode(folder.Write("locked", "old"), 0444);
    CreateDir("folder");
    for (const auto& [path, reason] : {std::pair("locked", "\"locked\" is read-only"),
                                       {"missing/file", "No such file or directory"},
                                       {"folder", "\"folder\" is not a file"}}) {
        EXPECT_FALSE(SaveFile(path, "new"));
        EXPECT_EQ(TakeSaveError(), reason);
    }
    EXPECT_EQ(ReadBytes("locked") + TakeSaveError(), "old");
}

TEST_F(FileSystem, JsonTellsDamagedFromForeign) {
    const std::pair<std::string, Json> cases[] = {
        {"  {\"a\":1}", {{"a", 1}}},
        {"\xEF\xBB\xBF[2]", {2}},
        {"[3]\0junk"s, {3}},
        {" \n", false},
        {"text", false},
        {"{oops", nullptr},
        {std::string(100000, '[') + std::string(100000, ']'), nullptr},
        {"[\"\\\"" + std::string(5000, '[') + "\"]", {"\"" + std::string(5000, '[')}},
    };
    for (const auto& [text, value] : cases) EXPECT_EQ(LoadJson(folder.Write("f", text)), value) << text.substr(0, 20);
    EXPECT_EQ(LoadJson("missing"), nullptr);

    const auto stream = ReadFile(folder.Write("f", "head[4]"));
    stream->Seek(4);
    EXPECT_EQ(LoadJson(stream), Json({4}));
}

TEST_F(FileSystem, LoadsTextInEitherEncoding) {
    EXPECT_EQ(LoadWString(folder.Write("f", "\xFF\xFE\xAC\x20x\0\0\0y\0"s)), "€x");
    EXPECT_EQ(LoadWString(folder.Write("f", "€x\0y"s)), "€x");
    EXPECT_EQ(LoadString("f"), "€x\0y"s);

    uint64_t size = 0;
    void* block = LoadFileToMemory("f", size);
    EXPECT_EQ(std::string(static_cast<char*>(block), size), "€x\0y"s);
    FreeFileMemory(block);
    EXPECT_FALSE(LoadFileToMemory("missing", size));
}
