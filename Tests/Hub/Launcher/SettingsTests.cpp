#include "Classes/Files/FileSystem.h"
#include "Classes/Files/Web.h"
#include "Classes/Images/Pixmap.h"
#include "Hub/Client.h"
#include "Hub/ClientSettings.h"
#include "Hub/Install/InstallPanel.h"
#include "Hub/Pages/SettingsPanel.h"
#include "Hub/Pages/SidePanel.h"
#include "Hub/Projects/ProjectsPanel.h"
#include "Hub/Registry.h"
#include "Tests/Hub/Support/LauncherTest.h"

using namespace BrelkEngine;
using namespace BrelkEngine::Hub;
using namespace BrelkEngine::Testing;
using testing::ElementsAre;

namespace {

class SettingsTest : public LauncherTest {
protected:
    void OpenSettings() {
        Start();
        ShowArrangement(Arrangement::SignedIn);
        Click(SideColumn->entryPanels[PAGE_SETTINGS]);
    }

    void Retype(const std::shared_ptr<TextField>& field, const WString& text) {
        Click(field);
        field->SetText("");
        Type(text);
    }

    const String file = "Brelk Engine/clientsettings.json";
};

TEST_F(SettingsTest, ADamagedFileGivesTheDefaults) {
    for (const char* text :
         {"{\"diffCommand\": ", "[1]", "text", R"({"textFileExtensions": 3, "projects": [1, {}]})"}) {
        dataFolder.Write(file, text);
        Start();
        Quit();
        const Json saved = Json::parse(ReadBytes(dataFolder / file));
        EXPECT_EQ(saved["textFileExtensions"].size(), 23u) << text;
        EXPECT_EQ(saved["neverCopyFiles"].size(), 8u) << text;
    }
}

TEST_F(SettingsTest, AFailedSaveIsReported) {
    dataFolder.Write(file + "/in the way", "");
    Start();
    Quit();
    EXPECT_THAT(TakeMessages(), ElementsAre("Failed to save settings."));
}

TEST_F(SettingsTest, EditsAndUnknownKeysSurviveARestart) {
    dataFolder.Write(file, R"({"mine": 5})");
    OpenSettings();
    Click(SettingsPage->manualScriptsBox);
    Retype(SettingsPage->diffCommandField, "");
    Retype(SettingsPage->textExtensionsField, ".CPP, cpp ,h,,H");
    Retype(SettingsPage->neverCopyField, "b, ,A"); // still has the focus at the end
    Quit();

    const Json saved = Json::parse(ReadBytes(dataFolder / file));
    EXPECT_EQ(saved["mine"], 5);
    EXPECT_EQ(saved["textFileExtensions"].dump(), R"(["cpp","h"])");
    EXPECT_EQ(saved["neverCopyFiles"].dump(), "[[98],[],[65]]");

    OpenSettings();
    EXPECT_TRUE(SettingsPage->RunsScriptsManually());
    EXPECT_EQ(SettingsPage->neverCopyField->GetText(), "A, b");
    EXPECT_TRUE(GetTextSetting("diffCommand").StartsWith("code --diff"));
}

TEST_F(SettingsTest, LaunchersOnTwoDisplaysKeepEachOthersChanges) {
    const TempFolder home;
    const auto list = [&](const std::vector<const char*>& names) {
        Json projects = Json::array();
        for (const char* name : names) {
            CreateDir(home / name);
            projects.push_back({{"path", (home / name).c_str()}, {"title", name}});
        }
        return projects;
    };
    dataFolder.Write(file, Json{{"projects", list({"old", "left"})}, {"mine", 5}}.dump());
    Start();
    dataFolder.Write(file, Json{{"projects", list({"theirs", "old"})}, {"mine", 6}}.dump());
    for (const char* name : {"ours", "ours too"}) {
        CreateDir(home / name);
        ProjectsPage->AddProject({name, home / name});
    }
    Quit();
    const Json saved = Json::parse(ReadBytes(dataFolder / file));
    EXPECT_EQ(saved["projects"], list({"ours too", "ours", "old", "theirs"}));
    EXPECT_EQ(saved["mine"], 6);
}

TEST_F(SettingsTest, TheSideColumnShowsOnePageAndMarksAnUpdate) {
    OpenSettings();
    const auto shown = [](const auto& widgets) {
        std::vector<int> indices;
        for (size_t index = 0; index < widgets.size(); ++index)
            if (!widgets[index]->GetHidden()) indices.push_back(int(index));
        return indices;
    };
    EXPECT_THAT(shown(SideColumn->indicatorPanels), ElementsAre(PAGE_SETTINGS));

    InstallPage->updateAvailable = true;
    Click(SideColumn->entryPanels[PAGE_LEARN]);
    EXPECT_THAT(shown(ContentPanel->GetKids()), ElementsAre(PAGE_LEARN));
    EXPECT_THAT(shown(SideColumn->indicatorPanels), ElementsAre(PAGE_UPDATES, PAGE_LEARN));
}

TEST_F(SettingsTest, AWidePhotoIsCutToItsMiddle) {
    Start();
    const auto photo = CreatePixmap(40, 20);
    photo->WritePixel(10, 0, 0xFF0000FF);
    const WString cached = WebCachePath("https://photos/wide.dds");
    ASSERT_TRUE(CreateDir(ExtractDir(cached), true) && photo->Save(cached));
    SideColumn->SetUserInfo({{"photoUrl", "//photos/wide.dds"}});
    ASSERT_TRUE(RunUntil([] { return SideColumn->photoPanel->GetPixmap() != nullptr; }));
    const auto shown = SideColumn->photoPanel->GetPixmap();
    EXPECT_EQ(shown->size, iVec2(20, 20));
    EXPECT_EQ(shown->ReadPixel(0, 0), 0xFF0000FFu);
}

TEST_F(SettingsTest, TheRegistryFindsValuesByTheirFullPath) {
    dataFolder.Write("Brelk Engine/registry.ini", "[HKEY_USERS\\A\\B]\r\nPath = /a=b/ü\r\nBig=5000000000\n"
                                                  "[HKEY_USERS\\C]\nPath=other\n[HKU\\A]\nPath=x\n");
    WString text;
    EXPECT_TRUE(ReadRegistryString("HKEY_USERS\\a\\b\\PATH", text));
    for (const char* path : {"hkey_users\\A\\B\\Path", "HKU\\A\\Path", "HKEY_USERS\\A\\Path", "Path", ""})
        EXPECT_FALSE(ReadRegistryString(path, text)) << path;
    EXPECT_EQ(text, "/a=b/ü");

    int small = 1;
    int64_t big = 0;
    EXPECT_FALSE(ReadRegistryInt("HKEY_USERS\\A\\B\\Big", small));
    EXPECT_TRUE(ReadRegistryInt64("HKEY_USERS\\A\\B\\Big", big));
    EXPECT_EQ(big, 5000000000);
}

} // namespace
