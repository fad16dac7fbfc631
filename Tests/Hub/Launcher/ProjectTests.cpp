#include "Classes/Files/FileSystem.h"
#include "Classes/GUI/Shell.h"
#include "Hub/ClientSettings.h"
#include "Hub/Projects/ProjectSync.h"
#include "Hub/Projects/ProjectWizard.h"
#include "Hub/Projects/ProjectsPanel.h"
#include "Hub/Projects/SyncPanel.h"
#include "Tests/Hub/Support/LauncherTest.h"
#include "Tests/Support/WaitUntil.h"

#include <csignal>
#include <filesystem>
#include <sys/wait.h>
#include <unistd.h>

using namespace BrelkEngine;
using namespace BrelkEngine::Hub;
using namespace BrelkEngine::Testing;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

constexpr int64_t OLD = 1000000000, NEWER = OLD + 100, NEWEST = OLD + 200;

/// A signed-in launcher with the editor installed, and no templates yet.
class ProjectTest : public LauncherTest {
protected:
    ProjectTest() {
        dataFolder.Write("Brelk Engine/uninstall.json", R"({"files": []})");
        for (const char* name : {"Common", "C++"}) CreateDir(GetTemplateFolder(name), true);
        Start();
        ShowArrangement(Arrangement::SignedIn);
    }

    void WriteTemplate(const String& name, const String& text, int64_t time = OLD) {
        SetFileTime(installFolder.Write("Templates/" + name, text), time);
    }

    std::string Read(const String& name) const { return ReadBytes(project.path + "/" + name); }

    std::vector<String> Titles() const {
        std::vector<String> titles;
        for (const Project& listed : ProjectsPage->projects) titles.push_back(listed.title);
        return titles;
    }

    static bool TileIsOutdated() { return ProjectsPage->projects.front().statusIcon->GetInteractive(); }

    TempFolder location;
    const Project project{"Größe", location / "Game"};
    const WString common = GetTemplateFolder("Common");
};

TEST_F(ProjectTest, CreationFillsInNamesAndTextsAndIsUpToDate) {
    const std::string binary("$PROJECTNAME\0\xff", 14);
    WriteTemplate("Common/$PROJECTNAME/README.TXT", "$PROJECTNAME é $BRELKENGINEPATH $PROJECTPATH");
    WriteTemplate("Common/Info.plist.txt", "$PROJECTNAME");
    WriteTemplate("C++/Makefile", "$PROJECTNAME");
    WriteTemplate("C++/image.png", binary);
    ASSERT_TRUE(CreateProject(project, "C++"));

    EXPECT_EQ(Read("Größe/README.TXT"), "Größe é " + installFolder.Path() + " $PROJECTPATH");
    EXPECT_EQ(Read("Info.plist"), "Größe");
    EXPECT_EQ(Read("Makefile"), "Größe");
    EXPECT_EQ(Read("image.png"), binary);
    EXPECT_EQ(Json::parse(Read("Brelk.json")), Json::parse(R"({"project": {"name": [71, 114, 246, 223, 101],
        "templates": ["C++", "Common"], "validationLayers": {"debug": ["VK_LAYER_KHRONOS_validation"], "release": []}}})"));
    EXPECT_FALSE(IsProjectOutdated(project, common));
}

TEST_F(ProjectTest, CreationBacksUpWhatItReplaces) {
    for (const String name : {"Common/README.txt", "C++/README.txt", "C++/Source/main.cpp"})
        WriteTemplate(name, "template");
    const String notes = location.Write("notes", "precious");
    for (const String name : {"README.txt", "Source/main.cpp"}) location.Write("Game/" + name, "mine");
    const String readme = project.path + "/README.txt";
    DeleteFile(readme);
    std::filesystem::create_symlink(notes.c_str(), readme.c_str());
    CreateDir(project.path + "/backup");
    std::filesystem::create_symlink((location / "missing").c_str(), (project.path + "/backup/README.txt.bak1").c_str());
    ASSERT_TRUE(CreateProject(project, "C++"));
    EXPECT_EQ(FileType(location / "missing"), FILE_NONE);
    EXPECT_EQ(Read("README.txt") + Read("Source/main.cpp"), "templatetemplate");
    EXPECT_EQ(Read("backup/README.txt.bak1") + Read("backup/Source/main.cpp.bak1"), "preciousmine");
    EXPECT_EQ(Read("backup/README.txt.bak2") + ReadBytes(notes), "precious");
}

TEST_F(ProjectTest, ATitleCannotLeadOutOfTheLocation) {
    WriteTemplate("Common/$PROJECTNAME.txt", "");
    for (const char* title : {"../Escaped", "a/b", "..\\Escaped", ".."})
        EXPECT_FALSE(CreateProject({title, location / "Game"}, "C++")) << title;
    EXPECT_THAT(LoadDir(location.Path()), IsEmpty());
}

TEST_F(ProjectTest, CreationReportsEveryFileThatItCannotWrite) {
    WriteTemplate("Common/Source/a.cpp", "");
    for (const String obstacle : {"Source/a.cpp", "Brelk.json"}) {
        const TempFolder folder;
        folder.Write(obstacle + "/makes-it-a-folder", "");
        EXPECT_FALSE(CreateProject({"Game", folder.Path()}, "C++")) << obstacle;
    }
}

TEST_F(ProjectTest, AFailedCreationLeavesItsNameFree) {
    WriteTemplate("Common/Source", "");
    WriteTemplate("C++/Source/main.cpp", "");
    EXPECT_FALSE(CreateProject(project, "C++"));
    DeleteDir(GetTemplateFolder("C++"), true);
    EXPECT_FALSE(CreateProject(project, "C++")) << "a template is missing";
    EXPECT_THAT(LoadDir(location.Path()), IsEmpty());
}

TEST_F(ProjectTest, ALauncherThatIsKilledLeavesNoHalfOfAProject) {
    constexpr int FILES = 300;
    for (int number = 0; number < FILES; ++number) WriteTemplate("Common/" + String(number), "x");
    const pid_t launcher = fork();
    if (launcher == 0) _exit(!CreateProject(project, "C++"));
    const auto findFirst = [&] {
        for (const WString& name : LoadDir(location.Path()))
            if (!LoadDir(location / name).empty()) return true;
        return false;
    };
    EXPECT_TRUE(WaitUntil(findFirst));
    kill(launcher, SIGKILL);
    waitpid(launcher, nullptr, 0);
    EXPECT_EQ(FileType(project.path), FILE_NONE);

    ASSERT_TRUE(CreateProject({"Another", location / "Another"}, "C++"));
    EXPECT_THAT(LoadDir(location.Path()), ElementsAre("Another"));
    EXPECT_EQ(LoadDir(location / "Another").size(), FILES + 1u);
}

TEST_F(ProjectTest, TemplateNamesCannotLeaveTheTemplateFolder) {
    location.Write("Brelk.json", R"({"project": {"templates": ["..", "a/b", "a\\b", "/etc", "", 3, "Common"]}})");
    EXPECT_THAT(*ReadProjectTemplates(location.Path()), ElementsAre("Common"));
}

TEST_F(ProjectTest, SyncKeepsExactBackupsAndSparesProtectedAndEditedFiles) {
    for (const String name : {"Source/game.cpp", "Source/MAIN.cpp", "edited.h", "deleted.h"})
        WriteTemplate("Common/" + name, "first");
    ASSERT_TRUE(CreateProject(project, "C++"));
    SetFileTime(location.Write("Game/Source/game.cpp", "my $PROJECTNAME"), OLD);
    location.Write("Game/edited.h", "mine");
    DeleteFile(project.path + "/deleted.h");
    for (const String name : {"Source/game.cpp", "Source/MAIN.cpp", "edited.h"})
        WriteTemplate("Common/" + name, "$PROJECTPATH", NEWER);

    EXPECT_THAT(FindOutdatedFiles(project, common), ElementsAre("deleted.h", "Source/game.cpp"));
    ASSERT_TRUE(UpdateProjectFiles(project, common));
    EXPECT_FALSE(IsProjectOutdated(project, common));
    EXPECT_EQ(Read("Source/MAIN.cpp") + Read("edited.h") + Read("deleted.h"), "firstminefirst");

    WriteTemplate("Common/Source/game.cpp", "third", NEWEST);
    ASSERT_TRUE(UpdateProjectFiles(project, common));
    EXPECT_EQ(Read("backup/Source/game.cpp.bak1"), "my $PROJECTNAME");
    EXPECT_EQ(Read("backup/Source/game.cpp.bak2"), location / "Game");
    EXPECT_EQ(Read("Source/game.cpp"), "third");
}

TEST_F(ProjectTest, AFileThatCannotBeBackedUpIsNotReplaced) {
    WriteTemplate("Common/a.h", "first");
    ASSERT_TRUE(CreateProject(project, "C++"));
    location.Write("Game/backup", "a file");
    WriteTemplate("Common/a.h", "second", NEWER);
    EXPECT_FALSE(UpdateProjectFiles(project, common));
    EXPECT_EQ(Read("a.h"), "first");
}

TEST_F(ProjectTest, TheDiffCommandGetsPathsUntouchedHoweverItQuotesThem) {
    const String left = "a  'b' \"c\" * $PROJECTFILE", right = "$(touch hacked);`touch hacked`\\";
    for (const String words :
         {"$TEMPLATEFILE $PROJECTFILE", R"("$TEMPLATEFILE" "$PROJECTFILE")", "'$TEMPLATEFILE' '$PROJECTFILE'"}) {
        EXPECT_EQ(Command(FormatDiffCommand("printf '%s|' " + words + " > output", left, right)), 0);
        EXPECT_EQ(ReadBytes(installFolder / "output"), left + "|" + right + "|") << words;
    }
    EXPECT_EQ(FileType(installFolder / "hacked"), FILE_NONE);
}

TEST_F(ProjectTest, TheWizardCreatesListsAndOpensAProject) {
    SetFileMode(installFolder.Write("Editor", "#!/bin/sh\nprintf '%s|' \"$@\" > '" + location / "opened" + "'\n"),
                0755);
    location.Write("New Project/x", "");
    location.Write("New Project 2", "");
    const auto wizard = ProjectsPage->wizard;

    Click(ProjectsPage->createButton);
    chosenPath = location.Path();
    Click(wizard->browseButton);
    Click(wizard->backButton);
    Click(ProjectsPage->createButton);
    EXPECT_EQ(wizard->nameField->GetText(), "New Project 3");

    Type("New Project");
    Click(wizard->nextButton);
    EXPECT_THAT(TakeMessages(), ElementsAre("A project already exists in this location."));

    Click(wizard->backButton);
    Click(ProjectsPage->createButton);
    Type("\b");
    EXPECT_TRUE(wizard->nextButton->GetDisabled());
    const String name = "é? +option #'x[";
    Type(name);
    const String record = dataFolder / "Brelk Engine/uninstall.json";
    RenameFile(record, location / "record");
    Click(wizard->nextButton);
    EXPECT_THAT(TakeMessages(), ElementsAre("Application is not installed."));
    RenameFile(location / "record", record);
    Click(wizard->nextButton);
    EXPECT_TRUE(wizard->wizardPanel->GetHidden());
    EXPECT_TRUE(RunUntil(
        [&] { return ReadBytes(location / "opened") == "+openfolder|" + location / "é_ +option _'x_" + "|"; }));

    Quit();
    Start();
    EXPECT_THAT(Titles(), ElementsAre(name));
    EXPECT_EQ(ProjectsPage->wizard->locationField->GetText(), location.Path());
}

TEST_F(ProjectTest, TheWizardAsksAboutALocationThatCMakeMayRefuse) {
    const auto wizard = ProjectsPage->wizard;
    const String parent = ExtractDir(location.Write("C# & more/notes", ""));
    chosenPath = parent;
    Click(ProjectsPage->createButton);
    Click(wizard->browseButton);
    answer = Core::MessageAnswer::Cancel;
    Click(wizard->nextButton);
    EXPECT_THAT(TakeMessages(), ElementsAre(testing::HasSubstr("CMake may fail to build in \"" + parent + "\"")));
    EXPECT_FALSE(wizard->wizardPanel->GetHidden());
    EXPECT_THAT(LoadDir(parent), ElementsAre("notes"));

    answer = Core::MessageAnswer::Yes;
    Click(wizard->nextButton);
    EXPECT_EQ(TakeMessages().size(), 1u);
    EXPECT_EQ(FileType(parent + "/New Project/Brelk.json"), FILE_FILE);
    EXPECT_THAT(Titles(), ElementsAre("New Project"));
}

TEST_F(ProjectTest, ImportingAndRemovingChangeOnlyTheList) {
    for (const String folder : {"Demo.Final", "Gone", "Other", "Demo.Final"}) {
        chosenPath = ExtractDir(location.Write(folder + "/file", "kept"));
        Click(ProjectsPage->importButton);
    }
    EXPECT_THAT(Titles(), ElementsAre("Demo", "Other", "Gone"));

    DeleteDir(location / "Gone", true);
    Click(ProjectsPage->projects[2].tileButton);
    EXPECT_THAT(TakeMessages(), ElementsAre("Project \"" + location / "Gone" + "\" is missing."));

    answer = Core::MessageAnswer::Cancel;
    Click(ProjectsPage->projects[0].removeIcon);
    answer = Core::MessageAnswer::Yes;
    Click(ProjectsPage->projects[1].removeIcon);
    EXPECT_THAT(Titles(), ElementsAre("Demo"));
    EXPECT_EQ(ReadBytes(location / "Other/file"), "kept");

    TakeMessages();
    DeleteFile(dataFolder / "Brelk Engine/uninstall.json");
    Click(ProjectsPage->importButton);
    EXPECT_THAT(TakeMessages(), ElementsAre("Application is not installed."));
}

TEST_F(ProjectTest, ADoubleClickOpensOneProject) {
    const String log = location / "opened";
    SetFileMode(installFolder.Write("Editor", "#!/bin/sh\necho \"$2\" >> '" + log + "'\n"), 0755);
    for (int number = 0; number < 6; ++number)
        ProjectsPage->AddProject({"Game", ExtractDir(location.Write(String(number) + "/file", ""))});
    const auto doubleClick = [this](const std::shared_ptr<Widget>& widget) {
        const iVec2 centre = widget->GetPosition(true) + widget->GetSize() / 2;
        Click(centre.x, centre.y, MOUSE_LEFT, 2);
    };
    doubleClick(ProjectsPage->projects[0].tileButton);
    EXPECT_TRUE(RunUntil([&] { return !ReadBytes(log).empty(); }));
    Click(ProjectsPage->createButton);
    doubleClick(ProjectsPage->wizard->backButton); // has another project's tile beneath
    Click(ProjectsPage->projects[1].tileButton);
    EXPECT_TRUE(RunUntil([&] { return String(ReadBytes(log)).EndsWith("/4\n"); }));
    EXPECT_EQ(ReadBytes(log), location / "5\n" + location / "4\n");
}

TEST_F(ProjectTest, AListedFileIsNeverRun) {
    const String path = location / "a picture";
    ASSERT_TRUE(CopyFile("/bin/true", path));
    ProjectsPage->AddProject({"Game", path});
    Click(ProjectsPage->projects[0].tileButton);
    EXPECT_THAT(TakeMessages(), ElementsAre("No application opens \"" + path + "\"."));
}

TEST_F(ProjectTest, TheWheelReachesTheLastTile) {
    for (int number = 0; number < 11; ++number)
        ProjectsPage->AddProject({"Game", ExtractDir(location.Write(String(number) + "/file", ""))});
    const auto last = ProjectsPage->projects.back().tileButton;
    const auto bottom = [&] { return last->GetPosition(true).y + last->GetSize().y; };
    ASSERT_GT(bottom(), MainWindow->ClientSize().y);

    for (int turn = 0; turn < 3; ++turn) Wheel(500, 300, 1);
    EXPECT_LT(bottom(), MainWindow->ClientSize().y);
    EXPECT_EQ(last->GetClipRegion().w, last->GetSize().y);
}

TEST_F(ProjectTest, TheSyncPageFollowsSavedFilesAndAppliesTheRest) {
    ASSERT_TRUE(CreateProject(project, "C++"));
    for (const String name : {"A/same.h", "B/same.h"}) WriteTemplate("Common/" + name, "template");
    ProjectsPage->AddProject(project);
    ASSERT_TRUE(TileIsOutdated());

    const auto page = ProjectsPage->syncPage;
    const auto& folders = page->fileTree->GetRoot()->GetKids();
    Click(ProjectsPage->projects.front().statusIcon);
    ASSERT_EQ(folders.size(), 2u);
    EXPECT_TRUE(page->diffButton->GetDisabled());

    location.Write("Game/B/same.h", "mine");
    ASSERT_TRUE(RunUntil([&] { return folders.size() == 1; }));
    EXPECT_EQ(folders.front()->GetText(), "A");

    Click(page->okButton);
    EXPECT_EQ(Read("A/same.h") + Read("B/same.h"), "templatemine");
    EXPECT_FALSE(TileIsOutdated());

    WriteTemplate("Common/A/same.h", "newer", NEWER);
    ProjectsPage->RebuildProjectTiles();
    Click(ProjectsPage->projects.front().statusIcon);
    ClientSettings["diffCommand"] = "cat $TEMPLATEFILE >> $PROJECTFILE";
    Click(page->diffButton);
    EXPECT_EQ(Read("A/same.h"), "templatenewer");
    EXPECT_TRUE(RunUntil([&] { return page->syncPanel->GetHidden(); }));
    EXPECT_FALSE(TileIsOutdated());
    EXPECT_THAT(TakeMessages(), IsEmpty());
}

} // namespace
