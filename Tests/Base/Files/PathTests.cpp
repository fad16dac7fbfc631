#include "Tests/Base/Files/InTempFolder.h"

using namespace BrelkEngine;
using namespace BrelkEngine::Testing;
using namespace testing;

using Paths = InTempFolder;

TEST_F(Paths, SplitIntoFolderNameAndExtension) {
    const struct {
        const char *path, *dir, *name, *extension, *withoutExtension;
    } cases[] = {
        {"a/b.tar.GZ", "a", "b.tar.GZ", "GZ", "a/b.tar"},
        {"a\\b\\ü.txt", "a/b", "ü.txt", "txt", "a\\b\\ü"},
        {"dir.old/file", "dir.old", "file", "", "dir.old/file"},
        {"/file.", "", "file.", "", "/file"},
        {".hidden", "", ".hidden", "hidden", ""},
        {"a/", "a", "", "", "a/"},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(ExtractDir(c.path), c.dir);
        EXPECT_EQ(StripDir(c.path), c.name);
        EXPECT_EQ(ExtractExt(c.path), c.extension);
        EXPECT_EQ(StripExt(c.path), c.withoutExtension);
    }
}

TEST_F(Paths, BecomeAbsolute) {
    const std::pair<String, String> cases[] = {
        {"", folder.Path()},
        {"a/./b/../c:d", folder / "a/c:d"},
        {"\\A\\b\\..\\c\\", "/A/c"},
        {"/a//../b", "/b"},
        {"/a/..", "/"},
        {"/a/../..", ""},
        {"http://h/a/../b", "http://h/a/../b"},
    };
    for (const auto& [path, absolute] : cases) EXPECT_EQ(AbsolutePath(path), absolute) << path;

    ASSERT_TRUE(ChangeDir("http://host/assets"));
    EXPECT_EQ(AbsolutePath("x/../a.png"), "http://host/assets/a.png");
    EXPECT_FALSE(ChangeDir(folder / "missing"));
    EXPECT_EQ(CurrentDir(), folder.Path());
}

TEST_F(Paths, TheCurrentFolderOutlivesItsDeletion) {
    ASSERT_TRUE(CreateDir("project") && ChangeDir("project") && DeleteDir(folder / "project"));
    EXPECT_EQ(AbsolutePath("a"), folder / "project/a");
    folder.Write("project/a", "new");
    EXPECT_EQ(LoadString("a"), "new");
    EXPECT_TRUE(SaveFile("b", "saved"));
    EXPECT_EQ(ReadBytes(folder / "project/b"), "saved");
}

TEST_F(Paths, AreRelativeByWholeNamesOnly) {
    EXPECT_EQ(RelativePath("/game/data/a.png", "/game"), "/data/a.png");
    EXPECT_EQ(RelativePath("/game2/a", "/game"), "/game2/a");
    EXPECT_EQ(RelativePath(folder / "x/y"), "x/y");
    EXPECT_TRUE(IsInsideDir("/a", "/"));
    EXPECT_FALSE(IsInsideDir("/game/../etc", "/game"));
}

TEST_F(Paths, AreRelativeThroughALinkToTheFolder) {
    const TempFolder other;
    ASSERT_TRUE(Shell("mkdir -p data && ln -s \"$PWD\" " + (other / "project") + " && ln -s / " + (other / "disk")));
    const std::pair<String, String> cases[] = {
        {other / "project/data/a.png", "data/a.png"},
        {other / "disk" + folder.Path() + "/missing/a.png", "missing/a.png"},
        {other / "project", other / "project"},
        {other / "disk/a.png", other / "disk/a.png"},
        {other / "a.png", other / "a.png"},
    };
    for (const auto& [path, relative] : cases) EXPECT_EQ(RelativePath(path), relative) << path;
    EXPECT_EQ(RelativePath(other / "project/data/a.png", folder / "data"), "/a.png");
}

TEST_F(Paths, ReadingFindsAnotherLetterCase) {
    folder.Write("Äpfel/Rock.PNG", "upper");
    EXPECT_EQ(FixPathCase("äpfel\\rock.png"), "Äpfel/Rock.PNG");
    EXPECT_EQ(FixPathCase(folder / "äpfel"), folder / "Äpfel");
    EXPECT_EQ(FixPathCase("äpfel/missing"), "");
    EXPECT_EQ(LoadString("äpfel\\rock.png"), "upper");
    EXPECT_EQ(FileType("äpfel/rock.png", false), FILE_NONE);

    folder.Write("Äpfel/rock.png", "lower");
    EXPECT_EQ(LoadString("Äpfel/rock.png"), "lower");
}

TEST_F(Paths, FoldersServeInAnotherLetterCase) {
    folder.Write("saves/one.sav", "1");
    EXPECT_EQ(FileType("Saves"), FILE_FOLDER);
    EXPECT_EQ(FileType("Saves", false), FILE_NONE);
    EXPECT_TRUE(CreateDir("Saves") && CreateDir("SAVES/old/older", true));
    EXPECT_TRUE(SaveFile("Saves/two.sav", "2") && CreateFile("Saves/three.sav") &&
                CopyFile("Saves/one.sav", "SAVES/4"));
    EXPECT_TRUE(RenameFile("Saves/two.sav", "Saves/Two.sav") && DeleteFile("Saves/three.sav"));
    EXPECT_THAT(LoadDir("saves", false), ElementsAre("4", "old", "one.sav", "Two.sav"));

    // Where both are there, a copy keeps them apart.
    for (const char* name : {"a", "A"}) folder.Write("from/" + String(name) + "/x", name);
    EXPECT_TRUE(CreateDir("copy") && CopyDir("From", "Copy"));
    for (const char* name : {"a", "A"}) EXPECT_EQ(ReadBytes("copy/" + String(name) + "/x"), name);
}

TEST_F(Paths, ProgramDataIsFoundHereFirstThenBesideTheProgram) {
    const WString name = StripDir(AppPath());
    EXPECT_EQ(FindProgramData(name), BinFolder() + "/FilesTests");
    EXPECT_EQ(ReadFile(AbsolutePath(name))->ReadString(4), "\177ELF");

    // A game asks these what it still has to make.
    EXPECT_TRUE(CanReadFile(name));
    EXPECT_EQ(FileType(name), FILE_NONE);
    EXPECT_EQ(FileType("Materials"), FILE_NONE);
    EXPECT_EQ(FileSize(name) + FileTime(name), 0);
    EXPECT_THAT(LoadDir("Materials"), IsEmpty());

    folder.Write(name, "mine");
    EXPECT_EQ(FindProgramData(name), folder / name);
    EXPECT_EQ(LoadString(name), "mine");
}

TEST_F(Paths, UserFoldersFollowTheDesktopSettings) {
    const std::string home = getenv("HOME"), config = getenv("XDG_CONFIG_HOME");
    ASSERT_TRUE(CreateDir(config, true));
    ASSERT_TRUE(SaveFile(config + "/user-dirs.dirs", "# x\nXDG_DESKTOP_DIR=\"$HOME/Mein Büro\"\n"));
    EXPECT_EQ(GetPath(PATH_DESKTOP), home + "/Mein Büro");
    EXPECT_EQ(GetPath(PATH_DOCUMENTS), home + "/Documents");
    EXPECT_EQ(FileType(GetPath(PATH_PROGRAMDATA)), FILE_FOLDER);
    EXPECT_EQ(GetPath(7), "");
}
