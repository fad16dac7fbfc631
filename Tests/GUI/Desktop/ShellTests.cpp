#include "Classes/Files/BufferStream.h"
#include "Classes/Files/FileSystem.h"
#include "Classes/GUI/Dialogs.h"
#include "Classes/GUI/Shell.h"
#include "Platform/Desktop/SystemDialogs.h"
#include "Tests/GUI/Support/FrozenBus.h"
#include "Tests/Support/Folders.h"
#include "Tests/Support/PrintCapture.h"
#include "Tests/Support/WaitUntil.h"

#include <gmock/gmock.h>

namespace BrelkEngine::Testing {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

struct Answers : Desktop::SystemDialogs {
    Answers() { Desktop::SetSystemDialogs(this); }
    ~Answers() override { Desktop::SetSystemDialogs(nullptr); }
    std::optional<Desktop::FileChoice> ChooseFile(const Desktop::FileRequest& request) override {
        return asked = request, choice;
    }
    std::optional<Desktop::Rgb> ChooseColor(Desktop::Rgb initial) override { return initial; }

    Desktop::FileRequest asked;
    Desktop::FileChoice choice;
};

/// A program that writes its arguments, one to a line, to the file "arguments" beside it.
String WriteRecorder(const TempFolder& folder, const String& name) {
    const String path = folder.Write(name, "#!/bin/sh\ncd \"${0%/*}\"; printf '%s\\n' \"$@\" >new; mv new arguments\n");
    SetFileMode(path, 0755);
    return path;
}

std::string TakeRecord(const TempFolder& folder) {
    EXPECT_TRUE(WaitUntil([&] { return FileType(folder / "arguments") == FILE_FILE; }));
    const std::string record = ReadBytes(folder / "arguments");
    DeleteFile(folder / "arguments");
    return record;
}

TEST(Dialogs, CompleteTheExtensionOfTheNameOnly) {
    const struct {
        const char* typed;
        int filter;
        const char* result;
    } cases[] = {{"/v1.2/scene", 0, "/v1.2/scene.png"},
                 {"/a/scene.jpg", 0, "/a/scene.jpg"},
                 {"/a/scene.PNG", 0, "/a/scene.PNG"},
                 {"/a/brick.001", 0, "/a/brick.001.png"},
                 {"/a/brick.001", 3, "/a/brick.001.gltf"},
                 {"/a/brick.001", 1, "/a/brick.001"},
                 {"/a/scene", 1, "/a/scene"},
                 {"/a/scene", 2, "/a/scene"},
                 {"/a/scene", -1, "/a/scene"}};
    Answers answers;
    for (const auto& [typed, filter, result] : cases) {
        answers.choice = {typed, filter};
        EXPECT_EQ(RequestFile("Save", "/start/name", "Images:png,jpg;All Files:*;Odd;Models:glTF", 0, true), result);
    }
    EXPECT_THAT(answers.asked.filters.at(0).extensions, ElementsAre("png", "jpg"));
    EXPECT_EQ(answers.asked.folder, "/start");
    EXPECT_EQ(answers.asked.name, "name");

    const TempFolder folder;
    SetFileMode(folder.Write("locked.png", ""), 0444);
    folder.Write("scene.png", "precious");
    for (const char* name : {"scene", "locked.png"}) {
        answers.choice = {folder / name, 0};
        EXPECT_EQ(RequestFile("Save", "", "Images:png", 0, true), "") << name;
    }
}

TEST(Dialogs, CancelWhenNobodyCanAnswer) {
    const PrintCapture printed;
    EXPECT_EQ(RequestFile("Pick a file"), "");
    EXPECT_EQ(RequestDir("Pick a folder"), "");
    EXPECT_EQ(RequestColor(1, 2, 3), -1);
    EXPECT_FALSE(Confirm("Sure?"));
    EXPECT_TRUE(printed.Contains("Pick a file") && printed.Contains("Sure?"));
}

TEST(Shell, CommandsGiveTheirOutputAndExitCode) {
    const String hostile = "it's $(false) `x` \"ü\"; *";
    const auto output = CreateBufferStream();
    EXPECT_EQ(Command("printf %s " + QuoteArgument(hostile) + "; exit 3", output), 3);
    EXPECT_EQ(output->GetBuffer()->PeekString(0), hostile);
    EXPECT_EQ(output->GetSize(), hostile.size() + 1);
    EXPECT_EQ(Command("true", output), 0);
    EXPECT_EQ(output->GetSize(), hostile.size() + 1);
    EXPECT_EQ(Command("kill -9 $$"), 137);
    EXPECT_EQ(Command("set -- $(cat /proc/$$/stat); test $6 = $$ && ! read answer"), 0) << "it could read our terminal";
}

TEST(Shell, CommandsDoNotWaitForTheJobsThatTheyLeaveBehind) {
    const TempFolder folder;
    const auto output = CreateBufferStream();
    const String job = "(for i in $(seq 100); do [ -e go ] && break; sleep 0.1; done; echo late; touch done) & echo hi";
    EXPECT_EQ(Command("cd " + QuoteArgument(folder.Path()) + "; " + job, output), 0);
    EXPECT_EQ(output->GetBuffer()->PeekString(0), "hi\n");
    EXPECT_EQ(FileType(folder / "done"), FILE_NONE);
    folder.Write("go", "");
    EXPECT_TRUE(WaitUntil([&] { return FileType(folder / "done") == FILE_FILE; })) << "the job lives on";
}

TEST(Shell, RunsProgramsWithoutAShell) {
    const TempFolder folder;
    ASSERT_TRUE(RunFile(WriteRecorder(folder, "my prögram"), "+openfolder \"/a b/$HOME;x\""));
    EXPECT_EQ(TakeRecord(folder), "+openfolder\n/a b/$HOME;x\n");
    EXPECT_FALSE(RunFile(folder / "missing"));
    EXPECT_FALSE(RunFile(""));
    EXPECT_FALSE(RevealFile(folder / "missing"));
}

TEST(Shell, ShortcutsServeTheDesktopToOpenFolders) {
    const TempFolder folder;
    const String link = String(GetProgramsFolder(0)) + "/Viewer.desktop";
    EXPECT_FALSE(CreateShortcut("/bin/true", folder / "missing/a.desktop"));
    ASSERT_TRUE(CreateDir(GetProgramsFolder(0), true));
    const String icon = folder.Write("Icons/Program.svg", "<svg/>");
    ASSERT_TRUE(CreateShortcut(WriteRecorder(folder, "a \"$b\" viewer"), link, "Two\nExec=lines"));
    EXPECT_THAT(ReadBytes(link), HasSubstr("\nIcon=" + icon + "\n"));
    EXPECT_THAT(ReadBytes(link), HasSubstr("Name=Viewer\nComment=Two\\nExec=lines\n"));

    const String config = getenv("XDG_CONFIG_HOME");
    CreateDir(config, true);
    ASSERT_TRUE(SaveFile(config + "/mimeapps.list",
                         "[Default Applications]\ninode/directory=Viewer.desktop\nimage/png=Viewer.desktop\n"));
    ASSERT_TRUE(RevealFile(folder.Write("shown/file.txt", "")));
    EXPECT_THAT(TakeRecord(folder), HasSubstr(folder / "shown"));
    ASSERT_TRUE(RevealInFolder(folder / "shown"));
    EXPECT_THAT(TakeRecord(folder), Not(HasSubstr("shown")));

    // A document goes to its application even if it could run.
    const TempFolder downloads;
    setenv("DBUS_SESSION_BUS_ADDRESS", "unix:path=/of/an/earlier/session", true);
    ASSERT_TRUE(OpenDocument(WriteRecorder(downloads, "rock.png")));
    unsetenv("DBUS_SESSION_BUS_ADDRESS");
    EXPECT_THAT(TakeRecord(folder), HasSubstr(downloads / "rock.png"));
    EXPECT_THAT(LoadDir(downloads.Path()), ElementsAre("rock.png"));
}

TEST(Shell, GivesUpOnAFrozenMessageBus) {
    const TempFolder folder;
    const FrozenBus bus;
    EXPECT_FALSE(RevealInFolder(folder.Path()));
}

} // namespace
} // namespace BrelkEngine::Testing
