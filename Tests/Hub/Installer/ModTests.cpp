#include "Classes/Files/FileSystem.h"
#include "Classes/Files/Plugin.h"
#include "Classes/GUI/Shell.h"
#include "Classes/Images/Pixmap.h"
#include "Fixtures.h"
#include "Hub/Mods/DownloadsPanel.h"
#include "Hub/Mods/KeyValues.h"
#include "Hub/Mods/ModFiles.h"
#include "Hub/WebClient.h"
#include "Platform/System/Descriptor.h"
#include "Tests/Hub/Support/LauncherTest.h"
#include "Tests/Hub/Support/RunningService.h"
#include "Tests/Support/WaitUntil.h"

#include <csignal>
#include <nlohmann/json.hpp>
#include <pty.h>
#include <sys/wait.h>
#include <unistd.h>

namespace BrelkEngine::Testing {
namespace {

using namespace Hub;
using testing::ElementsAre;
using testing::IsEmpty;

ZipMember Describe(const Json& mod) {
    return {"mod.json", Json{{"mod", mod}}.dump()};
}

class ModInstallerTest : public testing::Test {
protected:
    ModInstallerTest() {
        manager.appId = 2310;
        manager.gameSubFolder = "rerelease";
        manager.defaultModFolder = "id1";
    }

    bool Install(const std::string& archive) {
        data.Write("Quillet/Downloads/1.zip", archive);
        return manager.InstallMod(1);
    }

    const TempFolder home, data;
    const ScopedVariable homeVariable{"HOME", home.Path()}, dataVariable{"XDG_DATA_HOME", data.Path()};
    const String game = MakeSteamLibrary(home);
    const Tree untouched = ReadTree(home.Path());
    GameManager manager;
};

TEST_F(ModInstallerTest, FindsTheGameInSteamsRecordsElseInLikelyPlaces) {
    manager.gameName = "Game";
    manager.searchFolders = {"Classics"};
    manager.probeFiles = {"absent", "present"};
    home.Write("Games/Classics/Game/present", "");
    EXPECT_EQ(manager.FindGameFolder(), home / game);

    data.Write("Brelk Engine/registry.ini",
               "[HKEY_LOCAL_MACHINE\\SOFTWARE\\Wow6432Node\\Valve\\Steam]\nInstallPath=" + data.Path());
    data.Write("steamapps/libraryfolders.vdf", "\"libraryfolders\" { \"0\" { \"path");
    EXPECT_EQ(manager.GetSteamPath(), data.Path());
    EXPECT_EQ(manager.FindGameFolder(), home / "Games/Classics/Game");

    manager.probeFiles = {};
    EXPECT_FALSE(Install(MakeZip({{"a", "a"}})));
    EXPECT_FALSE(manager.UninstallMod(1));
}

TEST(KeyValues, MalformedTextsGiveNothing) {
    std::string deep;
    for (int i = 0; i < 100000; ++i) deep += "a{";
    for (const std::string& text : std::vector<std::string>{"", "a", "a {", "a { b }", "a { \"b\\", "{ }", deep})
        EXPECT_FALSE(ParseKeyValues(text)) << text.substr(0, 20);
    EXPECT_EQ(ParseKeyValues("\xEF\xBB\xBF a { b c [$LINUX] d \"e\\\\f\" }")->Get("d"), "e\\f");
}

TEST_F(ModInstallerTest, RemovalRestoresTheGameFolderExactly) {
    const std::vector<ZipMember> content = {
        {"maps/start.bsp", "1"}, {"maps/b_batt0.bsp", "2"},  {"maps/E1M1.BSP", "3"},
        {"maps/a b.bsp", "4"},   {"sound/é $(x)'.wav", "5"}, {"more.PAK", MakeZip({{"maps/packed.BSP", "6"}})}};
    const struct {
        Json mod;
        String folder;
        WString defaultFolder = "id1";
    } cases[] = {{{{"subFolder", "hills"}, {"modFolder", "old"}}, "hills"},
                 {{{"subFolder", "./hi//lls"}}, "hi/lls"},
                 {{{"modFolder", "old/er"}}, "old/er"},
                 {{{"subFolder", ""}, {"modFolder", "old"}}, "id1"},
                 {"no object", "id1"},
                 {"no object", "", ""}};
    for (const auto& [mod, folder, defaultFolder] : cases) {
        manager.defaultModFolder = defaultFolder;
        std::vector<ZipMember> members = content;
        members.push_back(Describe(mod));
        ASSERT_TRUE(Install(MakeZip(members))) << mod;
        EXPECT_TRUE(manager.IsModInstalled(1));
        EXPECT_EQ(ReadBytes(home / game + "/" + folder + "/sound/é $(x)'.wav"), "5");
        EXPECT_EQ(FileType(home / game + "/" + folder + "/mod.json"), FILE_NONE);
        EXPECT_EQ(LoadJson(ModFiles(1).record)["mod"]["maps"], Json::array({"packed", "start"}));

        ASSERT_TRUE(manager.UninstallMod(1));
        EXPECT_FALSE(manager.IsModInstalled(1));
        EXPECT_EQ(ReadTree(home.Path()), untouched) << mod;
    }
}

TEST_F(ModInstallerTest, RemovalKeepsWhatTheGameWroteLater) {
    ASSERT_TRUE(Install(MakeZip({Describe({{"subFolder", "hills"}}), {"maps/a.bsp", "a"}})));
    home.Write(game + "/hills/quick.sav", "saved");
    ASSERT_TRUE(manager.UninstallMod(1));
    EXPECT_EQ(ReadTree(home / game + "/hills"), (Tree{{"quick.sav", "saved"}}));
}

TEST_F(ModInstallerTest, ALinkThatLeadsNowhereTakesNoFileOutOfTheGame) {
    std::filesystem::create_symlink((home / "missing").c_str(), (home / game + "/id1/readme.txt").c_str());
    ASSERT_TRUE(Install(MakeZip({{"readme.txt", "the mod's"}})));
    EXPECT_EQ(ReadBytes(home / game + "/id1/readme.txt"), "the mod's");
    EXPECT_EQ(FileType(home / "missing", false), FILE_NONE);
}

TEST_F(ModInstallerTest, ConflictingAndHostileModsChangeNothing) {
    const ZipMember harmless{"a.txt", "a"};
    const struct {
        std::string archive;
        std::vector<WString> conflicts = {};
    } cases[] = {
        {MakeZip({harmless, {"pak0.pak", "x"}}), {"id1/pak0.pak"}},
        {MakeZip({harmless, {"PAK0.pak/inside", "x"}}), {"id1/pak0.pak"}},
        {MakeZip({harmless, {"saves", "x"}}), {"id1/saves"}},
        {MakeZip({harmless, Describe({{"subFolder", "game"}})}), {"game"}},
        {MakeZip({harmless, Describe({{"subFolder", "../up"}})})},
        {MakeZip({harmless, Describe({{"subFolder", "."}})})},
        {MakeZip({harmless, Describe({{"subFolder", "..\\up"}})})},
        {MakeZip({harmless, Describe({{"modFolder", home.Path()}})})},
        {MakeZip({harmless, Describe({{"subFolder", "a +exec"}})})},
        {MakeZip({harmless, {"../escaped", "x"}})},
        {MakeZip({harmless, {home / "escaped", "x"}})},
        {MakeZip({harmless, {"link", "a.txt", ZipMember::LINK}})},
        {"#mtree\n./private type=dir mode=0755 link=" + home / ".steam" + "\n"},
        {"no archive"},
    };
    for (const auto& mod : cases) {
        SCOPED_TRACE(&mod - cases);
        EXPECT_FALSE(Install(mod.archive));
        EXPECT_EQ(manager.conflicts, mod.conflicts);
        EXPECT_EQ(ReadTree(home.Path()), untouched);
        EXPECT_THAT(ReadTree(data / "Quillet/Mods"), IsEmpty());
    }
}

TEST_F(ModInstallerTest, NamesFollowTheGamesSpelling) {
    const Json mod = {{"subFolder", "ID1"}};
    ASSERT_TRUE(Install(MakeZip({{"Mod.json", Json{{"mod", mod}}.dump()},
                                 {"SAVES/quick.sav", "1"},
                                 {"MAPS/new.bsp", "2"},
                                 {"maps/newer.bsp", "3"}})));
    const Tree installed = ReadTree(home / game + "/id1");
    EXPECT_EQ(installed, (Tree{{"pak0.pak", "the game's data"},
                               {"saves/", ""},
                               {"saves/quick.sav", "1"},
                               {"MAPS/", ""},
                               {"MAPS/new.bsp", "2"},
                               {"MAPS/newer.bsp", "3"}}));
    EXPECT_EQ(GetModFolder(LoadJson(ModFiles(1).record)["mod"]), "id1");
    ASSERT_TRUE(manager.UninstallMod(1));
    EXPECT_EQ(ReadTree(home.Path()), untouched);
}

TEST_F(ModInstallerTest, AKilledInstallCanBeRepeatedOrTakenBack) {
    std::vector<ZipMember> members;
    for (int number = 0; number < 300; ++number) members.push_back({"maps/" + std::to_string(number), "map"});
    data.Write("Quillet/Downloads/1.zip", MakeZip(members));
    const auto interrupt = [&] {
        const pid_t launcher = fork();
        if (launcher == 0) _exit(!manager.InstallMod(1));
        EXPECT_TRUE(WaitUntil([&] { return FileType(home / game + "/id1/maps/1", false) == FILE_FILE; }));
        kill(launcher, SIGKILL);
        waitpid(launcher, nullptr, 0);
        EXPECT_FALSE(manager.IsModInstalled(1));
        EXPECT_TRUE(manager.HasModFiles(1));
    };
    interrupt();
    data.Write("Quillet/Downloads/2.zip", MakeZip({{"maps/1", "another mod's"}}));
    ASSERT_TRUE(manager.InstallMod(2)) << "what is left of the first mod must not be in the way";
    ASSERT_TRUE(manager.UninstallMod(2));
    ASSERT_TRUE(manager.InstallMod(1));
    ASSERT_TRUE(manager.UninstallMod(1));
    EXPECT_EQ(ReadTree(home.Path()), untouched);

    interrupt();
    ASSERT_TRUE(manager.UninstallMod(1));
    EXPECT_FALSE(manager.HasModFiles(1));
    EXPECT_EQ(ReadTree(home.Path()), untouched);
}

TEST_F(ModInstallerTest, AnArchiveWithAPasswordIsRefusedWithoutAskingOnTheTerminal) {
    data.Write("maps/a.bsp", "a");
    const String zip = "cd " + QuoteArgument(data.Path()) + " && mkdir -p Quillet/Downloads && ";
    ASSERT_EQ(Command(zip + "zip -qP secret Quillet/Downloads/1.zip maps/a.bsp"), 0);

    int terminal = -1;
    const pid_t launcher = forkpty(&terminal, nullptr, nullptr, nullptr);
    if (launcher == 0) _exit(manager.InstallMod(1));
    const Platform::Descriptor closer(terminal);
    int status = -1;
    EXPECT_TRUE(WaitUntil([&] { return waitpid(launcher, &status, WNOHANG) == launcher; }));
    EXPECT_EQ(status, 0);
    if (status == -1) kill(launcher, SIGKILL);
    EXPECT_EQ(ReadTree(home.Path()), untouched);
}

TEST_F(ModInstallerTest, AnInstallThatCannotBeRecordedIsTakenBack) {
    data.Write("Quillet/Mods/1.json/in the way", "");
    EXPECT_FALSE(Install(MakeZip({{"maps/a.bsp", "a"}})));
    EXPECT_EQ(ReadTree(home.Path()), untouched);
}

TEST(ModDescription, BecomesParagraphs) {
    const std::pair<String, String> cases[] = {
        {"<p>First</p><p>Second</p>", "First\n\nSecond"},
        {"<ul><li>One</li><li>Two</li></ul>", "- One\n\n- Two"},
        {" a<br><br> \t<br>b ", "a\n\nb"},
        {"<P>a<br/>&amp;", "<P>a<br/>&amp;"},
    };
    for (const auto& [html, text] : cases) EXPECT_EQ(DescriptionToText(html), text);
}

/// Hosts the mod browser in a launcher that is signed in to the real local service.
class ModBrowserTest : public LauncherTest {
protected:
    void SetUp() override {
        SetFileMode(home.Write("bin/steam", "#!/bin/sh\nprintf '%s,' \"$@\" >\"$HOME/started\"\n"), 0755);
        Start(service.address);
        SignIn("developer", service.password);
    }

    void OpenPage() {
        page->BuildUI(0, 0, ContentPanel->GetSize().x, ContentPanel->GetSize().y, ContentPanel);
        page->rootPanel->Show();
        page->ListMods();
        ASSERT_TRUE(RunUntil([&] { return !page->IsListing(); }));
    }

    void Publish(int id, const Json& info, const std::vector<ZipMember>& members) {
        served.Write("Mods/" + String(id) + "/info.json", info.dump());
        SetFileTime(served.Write("Mods/" + String(id) + "/mod.zip", MakeZip(members)), id);
    }

    /// Presses the action button, which must read `text`, and waits for what that starts.
    void Act(const char* text) {
        ASSERT_EQ(page->actionButton->GetText(), text);
        Click(page->actionButton);
        ASSERT_TRUE(RunUntil([&] { return !page->actionButton->GetDisabled(); }));
    }

    const TempFolder home, served;
    const ScopedVariable homeVariable{"HOME", home.Path()}, path{"PATH", home / "bin:" + getenv("PATH")};
    const String game = home / MakeSteamLibrary(home);
    const RunningService service{served.Path()};
    const std::shared_ptr<Plugin> jpeg = LoadPlugin("Plugins/FITextureLoader");
    const std::shared_ptr<DownloadsPanel> page = std::make_shared<DownloadsPanel>();
};

TEST_F(ModBrowserTest, DownloadsInstallsPlaysAndRemovesAMod) {
    Publish(1, {{"title", "Base"}, {"rating", 5}}, {{"base.txt", "base"}});
    Publish(2, {{"title", "Hügel 丘"}, {"description", "<p>Grün</p><p>Steep</p>"}},
            {Describe({{"subFolder", "hills"}, {"dependencies", {1}}}), {"maps/e1m1.bsp", ""}, {"maps/start.bsp", ""}});
    ASSERT_TRUE(CreatePixmap(64, 48)->Save(served / "Mods/2/picture.jpg"));
    const Tree before = ReadTree(game);
    OpenPage();

    std::vector<int> ids;
    for (const auto& tile : page->tiles) ids.push_back(tile.id);
    ASSERT_THAT(ids, ElementsAre(2, 1, 1, 2));
    Click(page->tiles[0].panel);
    ASSERT_TRUE(page->detailsPanel);
    EXPECT_EQ(page->titleLabel->GetText(), "Hügel 丘");
    EXPECT_EQ(page->descriptionArea->GetText(), "Grün\n\nSteep");
    EXPECT_TRUE(page->picturePanel->GetPixmap());
    EXPECT_EQ(page->detailsPanel->GetSize(), iVec2(760, 500));

    for (const char* action : {"Download", "Install", "Play"}) Act(action);
    EXPECT_THAT(TakeMessages(), ElementsAre(testing::StartsWith("This mod requires additional files")));
    EXPECT_EQ(page->titleLabel->GetText(), "Base");
    for (const char* action : {"Download", "Install"}) Act(action);

    page->ShowModDetails(2);
    Act("Play");
    ASSERT_TRUE(RunUntil([&] { return !ReadBytes(home / "started").empty(); }));
    EXPECT_EQ(ReadBytes(home / "started"), "-applaunch,2310,-skipmovies,-game,hills,+map,start,");

    for (const int id : {1, 2}) {
        page->ShowModDetails(id);
        Click(page->uninstallButton);
        EXPECT_EQ(page->actionButton->GetText(), "Install");
    }
    EXPECT_EQ(ReadTree(game), before);

    // A double click installs the mod, and does not play it.
    ASSERT_TRUE(RunUntil([&] { return !page->actionButton->GetDisabled(); }));
    desktop.doubleClickTime = ONE_MINUTE;
    for (int press = 0; press < 2; ++press) {
        Click(page->actionButton);
        while (PeekEvent()) HandleLauncherEvent(WaitEvent());
    }
    EXPECT_EQ(page->actionButton->GetText(), "Play");
    EXPECT_THAT(TakeMessages(), IsEmpty());
}

TEST_F(ModBrowserTest, AFailedDownloadOrInstallCanBeTriedAgain) {
    Publish(1, {{"title", "Clash"}}, {{"pak0.pak", "x"}});
    OpenPage();
    page->ShowModDetails(1);
    RenameFile(served / "Mods/1/mod.zip", served / "away");
    Act("Download");
    RenameFile(served / "away", served / "Mods/1/mod.zip");
    for (const char* action : {"Download", "Install", "Install"}) Act(action);
    EXPECT_THAT(TakeMessages(), ElementsAre("Mod failed to install.", "Mod failed to install."));

    // A gateway's page takes the place of an archive until the next download.
    const WString archive = dataFolder / "Quillet/Downloads/1.zip";
    ASSERT_EQ(FileType(archive), FILE_FILE);
    ASSERT_TRUE(SaveFile(archive, "<html>Please sign in</html>"));
    Act("Install");
    EXPECT_THAT(TakeMessages(), ElementsAre("Mod failed to install."));
    EXPECT_EQ(page->actionButton->GetText(), "Download");
}

TEST_F(ModBrowserTest, APictureThatCannotBeShownIsFetchedAgain) {
    Publish(1, {{"title", "Base"}}, {{"base.txt", "base"}});
    const String picture = served / "Mods/1/picture.jpg";
    const auto isShown = [&] {
        page->ListMods();
        EXPECT_TRUE(RunUntil([&] { return !page->IsListing(); }));
        return page->tiles.back().picture->GetPixmap() != nullptr;
    };
    served.Write("Mods/1/picture.jpg", "<html>Please log in</html>");
    OpenPage();
    EXPECT_FALSE(isShown());
    ASSERT_TRUE(CreatePixmap(8000, 6000)->Save(picture));
    EXPECT_FALSE(isShown()) << "a small file that takes hundreds of megabytes";
    ASSERT_TRUE(CreatePixmap(64, 48)->Save(picture));
    EXPECT_TRUE(isShown());
}

TEST_F(ModBrowserTest, AHostileListOpensNoLocalFile) {
    ASSERT_TRUE(CreatePixmap(4, 4)->Save(home / "private.jpg"));
    const Json local = {{"url", home / "private.jpg"}};
    const Json results = {
        {{"id", 1}, {"title", "Local"}, {"primaryScreenshot", local}, {"files", Json::array({local})}},
        {{"id", "../2"}, {"title", "No number"}},
        {{"id", 3}, {"title", "No files"}, {"files", Json::array()}},
        nullptr};
    const ScriptedService hostile([&](auto&, auto& response) { response.body = Json{{"results", results}}.dump(); });
    InitWebClient({hostile.address, "id"});
    OpenPage();

    ASSERT_EQ(page->tiles.size(), 4u);
    for (const int id : {1, 3}) {
        page->ShowModDetails(id);
        Act("Download");
        EXPECT_FALSE(page->IsModDownloaded(id) || page->picturePanel->GetPixmap());
    }
}

} // namespace
} // namespace BrelkEngine::Testing
