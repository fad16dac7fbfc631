#include "Classes/Files/FileSystem.h"
#include "Classes/GUI/Shell.h"
#include "Classes/GUI/Timer.h"
#include "Fixtures.h"
#include "Hub/Client.h"
#include "Hub/ClientSettings.h"
#include "Hub/Install/InstallPanel.h"
#include "Hub/Install/Installation.h"
#include "Hub/Pages/SettingsPanel.h"
#include "Hub/Pages/SidePanel.h"
#include "Platform/System/Descriptor.h"
#include "Platform/System/Disk.h"
#include "Tests/Hub/Support/LauncherTest.h"
#include "Tests/Hub/Support/RunningService.h"

#include <fcntl.h>
#include <nlohmann/json.hpp>
#include <sys/file.h>

namespace BrelkEngine::Testing {
namespace {

using namespace Hub;
using testing::_;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::Pair;

/// The updates page of a launcher that is signed in to the real local service.
class InstallPageTest : public LauncherTest {
protected:
    void SetUp() override {
        Release("linux/Editor", "#!/bin/sh\nexit 7\n", 100);
        Release("common/Shaders/Sky/a.spv", "first", 100);
        served.Write("Channels/Unstable/common/other", "other");
        Start(service.address);
        SignIn("developer", service.password);
        SideColumn->SelectPage(PAGE_UPDATES);
        ASSERT_TRUE(RunUntil([] { return InstallPage->channelBox->CountItems() > 0; }));
    }

    void Release(const String& name, const String& content, int time) {
        SetFileTime(served.Write("Channels/Stable/" + name, content), time);
    }

    /// The buttons take turns in one place, and rest for the length of a double click after that.
    void Push(const std::shared_ptr<Button>& button) {
        ASSERT_FALSE(button->GetHidden(true));
        ASSERT_TRUE(RunUntil([&] { return !button->GetDisabled(); }));
        Click(button);
    }

    void Run(const std::shared_ptr<Button>& button) {
        Push(button);
        ASSERT_TRUE(RunUntil([] { return !InstallPage->IsUpdating(); }));
    }

    static bool FindsUpdate() {
        EmitEvent(EVENT_TIMERTICK, InstallPage->pollTimer);
        return InstallPage->updateAvailable;
    }

    /// Keeps updates waiting, as they do for another script, for as long as the result lives.
    Platform::Descriptor HoldUpdates() const {
        Platform::Descriptor folder(open(installFolder.Path().c_str(), O_RDONLY));
        EXPECT_EQ(flock(folder.Get(), LOCK_EX), 0);
        return folder;
    }

    /// As an installation that the launcher finds in place.
    static void Record(const Json& files) {
        ASSERT_TRUE(CreateDir(GetClientFolder(), true) && SaveJson({{"files", files}}, GetInstallRecordPath()));
    }

    static Json Recorded() { return Member(LoadJson(GetInstallRecordPath()), "files"); }
    static bool HasShortcut() { return FileType(GetProgramsFolder() + "/Brelk Engine.desktop") == FILE_FILE; }

    const TempFolder served;
    const RunningService service{served.Path()};
};

TEST_F(InstallPageTest, InstallsUpdatesAndRemovesOnlyWhatItInstalled) {
    installFolder.Write("Shaders/mine.txt", "mine");
    CreateDir(installFolder / "Empty");
    const Tree before = ReadTree(installFolder.Path());

    ASSERT_EQ(InstallPage->channelBox->CountItems(), 2);
    Run(InstallPage->installButton);
    EXPECT_EQ(Command(QuoteArgument(installFolder / "Editor")), 7);
    EXPECT_EQ(InstallPage->statusLabel->GetText(), "Application is up to date");
    EXPECT_TRUE(HasShortcut());

    Quit();
    Start(service.address);
    EXPECT_FALSE(InstallPage->updateAvailable);
    ASSERT_TRUE(RunUntil([] { return !ContentPanel->GetHidden() && InstallPage->channelBox->CountItems() > 0; }));

    Release("common/Shaders/Sky/a.spv", "second", 101);
    Release("common/New.txt", "new", 101);
    ASSERT_TRUE(RunUntil(FindsUpdate));
    EXPECT_FALSE(SideColumn->indicatorPanels[PAGE_UPDATES]->GetHidden());
    SideColumn->SelectPage(PAGE_UPDATES);
    Run(InstallPage->updateButton);
    EXPECT_EQ(ReadBytes(installFolder / "Shaders/Sky/a.spv"), "second");
    EXPECT_EQ(Recorded(), Json({"Editor", "New.txt", "Shaders/Sky/a.spv"}));
    EXPECT_GE(ClientSettings["lastUpdateTime"], 101) << "one more if the service saw the release half laid out";
    EXPECT_FALSE(InstallPage->updateAvailable);

    Release("common/Old.txt", "old", 1);
    ASSERT_TRUE(RunUntil(FindsUpdate)) << "a file from an archive keeps its time";
    Run(InstallPage->updateButton);
    EXPECT_EQ(Recorded(), Json({"Editor", "New.txt", "Old.txt", "Shaders/Sky/a.spv"}));

    DeleteFile(served / "Channels/Stable/common/New.txt");
    ASSERT_TRUE(RunUntil(FindsUpdate)) << "a release without one of the files is another one";
    Run(InstallPage->updateButton);
    EXPECT_EQ(Recorded(), Json({"Editor", "Old.txt", "Shaders/Sky/a.spv"}));

    const TempFolder elsewhere;
    elsewhere.Write("Editor", "somebody else's");
    ChangeDir(elsewhere.Path());
    Run(InstallPage->uninstallButton);
    EXPECT_EQ(ReadTree(installFolder.Path()), before);
    EXPECT_EQ(ReadBytes(elsewhere / "Editor"), "somebody else's");
    EXPECT_FALSE(InstallPage->IsInstalled() || HasShortcut());
    EXPECT_TRUE(InstallPage->installedPanel->GetHidden());
    EXPECT_THAT(TakeMessages(), IsEmpty());
}

TEST_F(InstallPageTest, AFailedScriptIsNoInstallationAndLosesNoFile) {
    // The script gets as far as the editor. What it then deletes is all in place.
    SetFileMode(dataFolder.Write("bin/mv", "#!/bin/sh\n/bin/mv \"$@\"\n[ \"$2\" != -t ]\n"), 0755);
    {
        const ScopedVariable path("PATH", dataFolder / "bin:" + getenv("PATH"));
        Run(InstallPage->installButton);
    }
    EXPECT_THAT(TakeMessages(), ElementsAre("Installation failed."));
    EXPECT_THAT(ReadTree(installFolder.Path()),
                ElementsAre(Pair("Editor", _), Pair("Shaders/", _), Pair("Shaders/Sky/", _)));
    EXPECT_FALSE(InstallPage->IsInstalled() || HasShortcut());
    EXPECT_EQ(ClientSettings["lastUpdateTime"], 0);
    EXPECT_TRUE(InstallPage->installedPanel->GetHidden());

    Run(InstallPage->installButton);
    Run(InstallPage->uninstallButton);
    EXPECT_THAT(ReadTree(installFolder.Path()), IsEmpty());
}

TEST_F(InstallPageTest, AnUpdateThatIsRefusedOrCancelledInstallsNothing) {
    for (const auto& stop : std::vector<std::function<void()>>{[&] { Push(InstallPage->cancelButton); }, SignOut}) {
        const auto hold = HoldUpdates();
        Push(InstallPage->installButton);
        EXPECT_EQ(InstallPage->statusLabel->GetText(), "Downloading...");
        stop();
        EXPECT_FALSE(InstallPage->IsUpdating());
        EXPECT_TRUE(InstallPage->installedPanel->GetHidden());
    }
    SignIn("developer", service.password);
    SideColumn->SelectPage(PAGE_UPDATES);
    {
        const auto hold = HoldUpdates(); // or the launcher may list the other channel alone, and install that
        Push(InstallPage->installButton);
        DeleteDir(served / "Channels/Stable", true);
    }
    ASSERT_TRUE(RunUntil([] { return !InstallPage->IsUpdating(); }));
    EXPECT_THAT(TakeMessages(), ElementsAre("No such channel."));
    EXPECT_THAT(ReadTree(installFolder.Path()), IsEmpty());
    EXPECT_FALSE(InstallPage->IsInstalled());
}

TEST_F(InstallPageTest, TheSecondHalfOfADoubleClickPressesNoOtherButton) {
    const auto hold = HoldUpdates();
    const uint32_t usual = desktop.doubleClickTime;
    for (const bool starts : {true, false}) {
        const auto& button = starts ? InstallPage->installButton : InstallPage->cancelButton;
        ASSERT_TRUE(RunUntil([&] { return !button->GetDisabled(); }));
        desktop.doubleClickTime = ONE_MINUTE;
        for (int press = 0; press < 2; ++press) {
            Click(button);
            while (PeekEvent()) HandleLauncherEvent(WaitEvent());
        }
        EXPECT_EQ(InstallPage->IsUpdating(), starts);

        desktop.doubleClickTime = usual;
        InstallPage->CancelUpdate();
        if (starts) Push(InstallPage->installButton);
    }
}

TEST_F(InstallPageTest, SaysSoWhenAdministratorRightsCannotBeHad) {
    Record({"Editor"});
    ClientSettings["editorInstallPath"] = "/proc";
    ASSERT_TRUE(RunUntil([&] {
        EmitEvent(EVENT_TIMERTICK, InstallPage->checkTimer);
        return !InstallPage->uninstallButton->GetHidden(true);
    }));
    const ScopedVariable noPkexec("PATH", "/nowhere");
    Run(InstallPage->uninstallButton);
    EXPECT_THAT(TakeMessages(), ElementsAre(testing::StartsWith("Administrator rights are needed")));
    EXPECT_TRUE(InstallPage->IsInstalled());
}

TEST_F(InstallPageTest, ManualScriptsAreLeftToTheUser) {
    const ScopedVariable noFileManager("PATH", "/nowhere");
    const auto runByHand = [&](const String& script) {
        return Command("PATH=/usr/bin:/bin " + QuoteArgument(dataFolder / "Brelk Engine/Temp/" + script) +
                       " </dev/null >/dev/null");
    };
    SettingsPage->manualScriptsBox->SetState(true);
    Run(InstallPage->installButton);
    EXPECT_THAT(ReadTree(installFolder.Path()), IsEmpty());
    EXPECT_EQ(runByHand("Update/patch.sh"), 0);

    // Another file of the same size, from before the installation. The user changes the old one while the script waits.
    Release("common/Shaders/Sky/a.spv", "other", 101);
    ASSERT_TRUE(RunUntil(FindsUpdate));
    Run(InstallPage->updateButton);
    installFolder.Write("Shaders/Sky/a.spv", "mine");
    EXPECT_EQ(runByHand("Update/patch.sh"), 0);

    Run(InstallPage->uninstallButton);
    EXPECT_EQ(ReadBytes(installFolder / "Shaders/Sky/a.spv"), "other");
    EXPECT_EQ(runByHand("Remove/remove.sh"), 0);
    EXPECT_EQ(ReadTree(installFolder.Path()), (Tree{{"backup/", ""},
                                                    {"backup/Shaders/", ""},
                                                    {"backup/Shaders/Sky/", ""},
                                                    {"backup/Shaders/Sky/a.spv.bak1", "mine"}}));
    EXPECT_NE(FileType(installFolder / ".installed"), FILE_FILE);
}

TEST_F(InstallPageTest, FollowsAnInstallationThatComesAndGoesBehindItsBack) {
    const auto showsInstalledAfterCheck = [this](bool installed) {
        return RunUntil([&] {
            EmitEvent(EVENT_TIMERTICK, InstallPage->checkTimer);
            return InstallPage->installedPanel->GetHidden() != installed;
        });
    };
    Record({"Editor"});
    EXPECT_TRUE(showsInstalledAfterCheck(true));
    DeleteFile(GetInstallRecordPath());
    EXPECT_TRUE(showsInstalledAfterCheck(false));
}

TEST_F(InstallPageTest, ATamperedRecordDeletesNothingElse) {
    Run(InstallPage->installButton);
    const String outside = dataFolder.Write("outside", "kept");
    installFolder.Write("Projects/game.cpp", "mine");
    Record({".", "/", "", "Projects", "../" + StripDir(dataFolder.Path()).ToUtf8() + "/outside", outside,
            "$(rm -r Projects)", "a&b", "a\nb", 5, "Editor", "Shaders/Sky/a.spv"});
    Run(InstallPage->uninstallButton);
    EXPECT_THAT(TakeMessages(), ElementsAre("Illegal character \"\n\" detected in uninstall file(a\nb)"));
    EXPECT_EQ(ReadTree(installFolder.Path()), (Tree{{"Projects/", ""}, {"Projects/game.cpp", "mine"}}));
    EXPECT_EQ(ReadBytes(outside), "kept");
}

TEST_F(InstallPageTest, AFailedRemovalKeepsTheRecord) {
    Run(InstallPage->installButton);
    const ScopedVariable noTools("PATH", "/nowhere");
    Run(InstallPage->uninstallButton);
    EXPECT_THAT(TakeMessages(), ElementsAre(testing::StartsWith("Uninstall failed.")));
    EXPECT_EQ(Recorded().size(), 2u);
}

TEST(InstallScript, AsksForRightsOnlyWhereTheFolderNeedsThem) {
    const TempFolder folder;
    SetFileMode(folder.Write("pkexec", "#!/bin/sh\nexit 126\n"), 0755);
    folder.Write("test1.txt", "taken");
    const String script = folder.Write("patch.sh", "exit 0\n");
    const Tree before = ReadTree(folder.Path());

    const ScopedVariable path("PATH", folder.Path());
    EXPECT_EQ(InstallScript::Run(script, folder.Path()), InstallScript::Outcome::Succeeded);
    EXPECT_EQ(InstallScript::Run(script, "/proc"), InstallScript::Outcome::Refused);
    EXPECT_EQ(ReadTree(folder.Path()), before);
}

TEST(InstallScript, AProgramThatIsMissingIsNoRefusalOfTheUser) {
    const TempFolder folder;
    SetFileMode(folder.Write("pkexec", "#!/bin/sh\nexec \"$@\"\n"), 0755);
    InstallScript script(folder.Path());
    script.AddLine("no-such-program");
    ASSERT_TRUE(script.Save(folder / "patch.sh", "", false));

    const ScopedVariable path("PATH", folder.Path() + ":" + getenv("PATH"));
    String complaint;
    EXPECT_EQ(InstallScript::Run(folder / "patch.sh", "/proc", &complaint), InstallScript::Outcome::Failed);
    EXPECT_THAT(complaint, testing::HasSubstr("no-such-program"));
}

TEST_F(InstallPageTest, AnEditorWhoseFolderIsGoneCanBeUninstalled) {
    Record({"Editor", "Shaders/a"});
    ClientSettings["editorInstallPath"] = (dataFolder / "deleted").c_str();
    ASSERT_TRUE(RunUntil([&] {
        EmitEvent(EVENT_TIMERTICK, InstallPage->checkTimer);
        return !InstallPage->uninstallButton->GetHidden(true);
    }));
    Run(InstallPage->uninstallButton);
    EXPECT_THAT(TakeMessages(), IsEmpty());
    EXPECT_FALSE(InstallPage->IsInstalled());
}

TEST_F(InstallPageTest, TheWindowLivesWhileAScriptRuns) {
    // The script goes on once a timer of the window has ticked.
    const String word = dataFolder / "go on";
    SetFileMode(dataFolder.Write("bin/sync", "#!/bin/sh\nuntil [ -e '" + word + "' ]; do sleep 0.01; done\n"), 0755);
    const ScopedVariable path("PATH", dataFolder / "bin:" + getenv("PATH"));
    const auto timer = CreateTimer(10);
    ListenEvent(EVENT_TIMERTICK, timer, [&](const Event&) {
        if (Platform::IsLocked(installFolder.Path())) dataFolder.Write("go on", "");
        return false;
    });
    Run(InstallPage->installButton);
    EXPECT_TRUE(InstallPage->IsInstalled());
}

} // namespace
} // namespace BrelkEngine::Testing
