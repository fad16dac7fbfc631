#include "Classes/Files/FileSystem.h"
#include "Classes/GUI/Interface.h"
#include "Classes/GUI/Widgets/ScrollPanel.h"
#include "Classes/GUI/Widgets/Slider.h"
#include "Classes/GUI/Widgets/SplitterPanel.h"
#include "Classes/GUI/Widgets/TextField.h"
#include "Classes/GUI/Widgets/TreeView.h"
#include "Classes/Images/Pixmap.h"
#include "Classes/Models/Model.h"
#include "Classes/Models/Primitives.h"
#include "Classes/Scene/Scene.h"
#include "Editor/AssetEditor/ModelEditor.h"
#include "Editor/Browser/AssetBrowser.h"
#include "Editor/EditorMain.h"
#include "Editor/FileTypes.h"
#include "Editor/MenuFile.h"
#include "Editor/ThumbnailFile.h"
#include "Editor/Thumbnails/ThumbnailManager.h"
#include "Editor/Windows/AboutWindow.h"
#include "Editor/Windows/Console.h"
#include "Editor/Windows/OptionsWindow.h"
#include "Editor/Windows/ProjectDialog.h"
#include "Editor/Windows/SplashScreen.h"
#include "Editor/Windows/Statusbar.h"
#include "Tests/Editor/Support/EditorTest.h"
#include "Tests/Support/WaitUntil.h"

#include <filesystem>

namespace BrelkEngine::Testing {
namespace {

using namespace Editor;
using testing::Contains;
using testing::ElementsAre;
using testing::IsSupersetOf;
using EditorProgram = EditorTest;

std::vector<WString> Texts(const std::shared_ptr<Widget>& parent) {
    std::vector<WString> texts;
    for (const auto& kid : parent->GetKids()) texts.push_back(kid->GetText());
    return texts;
}

TEST_F(EditorProgram, WindowPlaceAndHiddenPanelsAreRemembered) {
    Start();
    const int height = program->mainPanel->GetSize().y;
    program->window->SetShape(iVec2(123, 45), program->window->GetSize());
    EmitEvent(EVENT_WINDOWMOVE, program->window, 0, 124, 65); // inside a frame
    Choose("Status Bar");

    Start();
    EXPECT_EQ(program->window->GetPosition(), iVec2(123, 45));
    EXPECT_TRUE(program->statusbar->panel->GetHidden());
    EXPECT_EQ(program->menu->FindChild("Status Bar")->GetState(), STATE_OFF);
    Choose("Status Bar");
    EXPECT_EQ(program->mainPanel->GetSize().y, height);
}

TEST_F(EditorProgram, WindowsFitTheScreenAtEveryScale) {
    CreateDir(GetSettingsFolder(), true);
    for (const float scale : {1.0f, 1.5f, 2.0f, 3.0f}) {
        desktop.monitor.scale = scale;
        SaveFile(SettingsPath(), R"({"mainWindow": {"position": {"x": 1500, "y": 700}}})");
        Start();
        Choose("Options");
        for (const auto& window : {program->window, program->optionsWindow->window}) {
            const iVec2 corner = window->GetPosition(), end = corner + window->GetSize(), least = window->GetMinSize();
            EXPECT_TRUE(corner.x >= 0 && corner.y >= 0 && end.x <= 1920 && end.y <= 1040) << scale << corner << end;
            EXPECT_TRUE(least.x <= 1920 && least.y <= 1040) << scale;
        }
    }
}

TEST_F(EditorProgram, StartsWithAnySettingsFile) {
    const char* files[] = {
        "not JSON",
        "[1]",
        R"({"mainWindow": 3, "statusbar": {"hidden": "true"}, "recentFolders": [1, {}], "assetBrowser": []})",
        R"({"mainWindow": {"position": {"x": 90000}}, "openFolderPath": "/no/such/folder"})",
        R"({"sidePanel": {"hidden": true}, "bottomPanel": {"hidden": true}, "toolbar": {"hidden": true},
            "objectbar": {"hidden": true}})",
    };
    CreateDir(GetSettingsFolder(), true);
    for (const char* contents : files) {
        program = nullptr;
        SaveFile(SettingsPath(), contents);
        Start();
        EXPECT_EQ(program->window->GetPosition().x, (1920 - defaultWindowSize.x) / 2) << contents;
        EXPECT_FALSE(program->statusbar->panel->GetHidden());
        EmitEvent(EVENT_WINDOWMOVE, program->window, 0, 1, 2);
        EXPECT_TRUE(program->SaveSettings());
    }
}

TEST_F(EditorProgram, TheCommandLineChoosesConfigurationAndFolder) {
    commandLineOptions = {{"config", home.Write("other.json", R"({"appTitle": "Mine"})")},
                          {"openfolder", folder.Path()}};
    Start();
    EXPECT_EQ(program->window->GetText(), "Mine");
    EXPECT_EQ(ExpandPathVariables("$PROJECT_DIR/$APP_TITLE/$app_dir"), folder / "Mine/$app_dir");
    EXPECT_TRUE(program->GetIcon("icons8-folder"));
    EXPECT_THAT(program->textureExtensions, IsSupersetOf({WString("dds"), WString("png"), WString("jpg")}));
    EXPECT_THAT(program->packageExtensions, IsSupersetOf({WString("zip"), WString("pk3")}));
}

TEST_F(EditorProgram, NothingInTheCurrentFolderReplacesTheEditorsOwnFiles) {
    folder.Write("config.json", R"({"appTitle": "Somebody else's"})");
    folder.Write("UI/Menus/AssetExplorer.json", R"({"menu": []})");
    ChangeDir(folder.Path());
    Start();
    EXPECT_EQ(program->window->GetText(), "Brelk Engine");
}

TEST_F(EditorProgram, MenuFilesSkipWhatIsNotAnItem) {
    Start();
    const auto menu = LoadMenu(R"({"menu": {"kids": [
        {"name": " A ", "enabled": false}, 5, {"name": "B", "enabled": "false", "kids": [{"name": 1}]}]}})"_json,
                               program->mainPanel);
    ASSERT_THAT(Texts(menu), ElementsAre("A", "B"));
    EXPECT_TRUE(menu->GetKids()[0]->GetDisabled());
    EXPECT_FALSE(menu->GetKids()[1]->GetDisabled());
    EXPECT_THAT(Texts(menu->GetKids()[1]), ElementsAre(""));
}

TEST_F(EditorProgram, CommandsAreSafeWithoutTheirPanelsItemsOrAProject) {
    Start();
    for (const char* command :
         {"Side Panel", "Console", "Toolbar", "Object Bar", "Viewport Toolbars", "Single Viewport", "Four Viewports",
          "Grid Snap", "Local Coordinates", "Scene", "Open", "Open File", "Save", "Import", "Export", "Reset Layout",
          "Close Folder", "No Such Command", ""})
        program->ProcessMenuCommand(command);
    EXPECT_FALSE(printed.Contains("Error: "));
}

TEST_F(EditorProgram, AModelIsOpenedSavedAsASceneAndOpenedAgain) {
    Start();
    const auto run = [&](const char* command, const String& path) {
        chosenPath = path;
        program->ProcessMenuCommand(command);
        return program->scene->entities.size();
    };
    EXPECT_EQ(run("Open File", RepositoryFolder() + "/Examples/Models/Signpost.gltf"), 1u);
    EXPECT_EQ(program->assetEditors.at(0)->window->GetText(), "Signpost.gltf") << "without views of the scene";
    EXPECT_THAT(fileRequests[0].filters.at(fileRequests[0].filterIndex).extensions,
                IsSupersetOf({"glb", "gltf", "json"}));
    EXPECT_EQ(run("Open File", folder.Write("broken.glb", "nothing")), 1u);
    run("Save", folder / "scene.json");
    EXPECT_TRUE(boxes.empty());
    EXPECT_EQ(run("Scene", ""), 0u);
    EXPECT_EQ(run("Open File", folder / "scene.json"), 1u);
    EXPECT_EQ(printed.Count("File loaded in "), 2);

    run("Save", folder / "missing/scene.json");
    EXPECT_EQ(boxes.size(), 1u);
}

TEST_F(EditorProgram, ASceneKeepsWhatTheEditorCannotLoad) {
    Start();
    const auto run = [&](const char* command, const String& path) {
        chosenPath = path;
        program->ProcessMenuCommand(command);
    };
    const String result = folder / "result.json";
    const auto names = [&] {
        std::vector<std::string> found;
        const Json document = LoadJson(result);
        for (const Json& record : document["scene"]["entities"]) found.push_back(record["name"]);
        return found;
    };
    const String street = folder.Write("street.json", R"({"notes": "ours", "scene": {"paths": [1], "entities": [
        {"name": "Car", "model": {"path": "gone.glb"}, "kids": [{"name": "Driver"}]},
        {"name": "Wheel", "actor": {"components": [{"class": "Mover"}]}}]}})");
    const String yard = folder.Write("yard.json", R"({"notes": "theirs", "plan": 2, "scene": {"entities": [
        {"name": "Gate"}, {"name": "Crane", "model": {"path": "gone.glb"}}, {"name": "Wall"}]}})");

    run("Open", street);
    run("Save", result);
    const Json alone = LoadJson(result);
    ASSERT_THAT(names(), ElementsAre("Car", "Wheel"));
    EXPECT_EQ(alone["scene"]["entities"][0]["kids"][0]["name"], "Driver");
    EXPECT_EQ(alone["scene"]["entities"][1]["actor"]["components"].size(), 1u);
    EXPECT_TRUE(alone["notes"] == "ours" && alone["scene"]["paths"] == Json({1}));
    EXPECT_EQ(printed.Count("Error: "), 1) << "for the missing model";

    run("Open", yard);
    run("Save", result);
    EXPECT_THAT(names(), ElementsAre("Car", "Wheel", "Gate", "Crane", "Wall"));
    EXPECT_TRUE(LoadJson(result)["notes"] == "ours" && LoadJson(result)["plan"] == 2);
    EXPECT_TRUE(printed.Contains("Error: The scene has a \"notes\" of its own"));

    run("Scene", "");
    run("Save", result);
    EXPECT_TRUE(names().empty() && !LoadJson(result).contains("notes"));
}

TEST_F(EditorProgram, AnOpenLevelFollowsItsFiles) {
    Start();
    int64_t time = 1000;
    const auto writeBox = [&](float width) {
        const String path = folder.Write("Models/box.glb", "");
        ASSERT_TRUE(CreateBox(nullptr, width)->Save(path));
        SetFileTime(path, ++time);
        EmitEvent(EVENT_FILECHANGE, nullptr, 0, 0, 0, 0, 0, nullptr, path);
        Settle();
    };
    const auto run = [&](const char* command, const String& path) {
        chosenPath = path;
        program->ProcessMenuCommand(command);
    };
    folder.Write("Scripts/spin.lua", "entity.speed = 1");
    folder.Write("level.json", R"({"scene": {"entities": [
        {"name": "Box", "scripts": ["Scripts/spin.lua", "Scripts/gone.lua"], "collider": "Models/gone.phy",
         "model": {"path": "Models/box.glb", "lods": [{"meshes": [{"material": "Models/gone.json"}]}]}},
        {"name": "Gone", "luaState": {"path": "Models/gone.glb"},
         "model": {"path": "Models/gone.glb", "lods": [{"meshes": [{"material": "Models/gone.json"}]}]},
         "kids": [{"name": "Kid", "scripts": ["Scripts/gone.lua"]}]}]}})");
    const String link = home / "link";
    std::filesystem::create_directory_symlink(folder.Path().c_str(), link.c_str());
    for (const String& project : {folder.Path(), link}) {
        writeBox(1);
        program->OpenFolder(project);
        run("Scene", "");
        run("Open", project + "/level.json");
        writeBox(2);
        run("Open File", project + "/Models/box.glb");
        const auto& entities = program->scene->entities;
        ASSERT_EQ(entities.size(), 2u);
        for (const int i : {0, 1}) EXPECT_EQ(entities[i]->GetBounds(BOUNDS_GLOBAL).size.x, i + 1);

        const String box = project + "/Models/box.glb", backup = box + ".bak"; // as a slow export makes one
        ASSERT_TRUE(RenameFile(box, backup));
        program->FollowMove(box, backup);
        writeBox(3);

        for (const char* name : {"Models", "Scripts"}) {
            ASSERT_TRUE(RenameFile(folder / name, folder / "New" + name));
            const WString from = project + "/" + name, gone = project + "/Gone" + name; // renamed, and then deleted
            EmitEvent(EVENT_FILERENAME, nullptr, gone.GetSize(), 0, 0, 0, 0, nullptr, gone + from);
            EmitEvent(EVENT_FILEDELETE, nullptr, 0, 0, 0, 0, 0, nullptr, gone);
            Settle();
            program->FollowMove(project + "/" + name, project + "/" + name + "Old"); // where it was for a moment
            program->FollowMove(project + "/" + name + "Old", project + "/New" + name);
        }
        run("Save", project + "/saved.json");
        for (const char* name : {"Models", "Scripts"}) RenameFile(folder / "New" + name, folder / name);
        const Json saved = LoadJson(folder / "saved.json")["scene"], &records = saved["entities"];
        ASSERT_EQ(records.size(), 3u);
        EXPECT_FALSE(saved.contains("meshes"));
        for (const int i : {0, 2}) EXPECT_EQ(records[i]["model"]["path"], "NewModels/box.glb");
        for (const int i : {0, 1})
            EXPECT_EQ(records[i]["model"]["lods"][0]["meshes"][0]["material"], "NewModels/gone.json");
        EXPECT_EQ(records[0]["scripts"], Json({"NewScripts/spin.lua", "NewScripts/gone.lua"}));
        EXPECT_EQ(records[0]["collider"], "NewModels/gone.phy");
        EXPECT_EQ(records[1]["model"]["path"], "NewModels/gone.glb");
        EXPECT_EQ(records[1]["kids"][0]["scripts"], Json({"NewScripts/gone.lua"}));
        EXPECT_EQ(records[1]["luaState"]["path"], "Models/gone.glb") << "a field of the game's own";
    }
}

TEST_F(EditorProgram, TheConsoleKeepsItsSizeWhileHiddenAndBetweenStarts) {
    Start();
    program->subsplitter->SetOffset(200);
    for (const bool hidden : {true, false}) {
        Choose("Console");
        program->SetConsoleHidden(hidden);
        Start();
        EXPECT_EQ(program->subsplitter->GetOffset(), hidden ? 0 : 200);
        EXPECT_EQ(program->menu->FindChild("Console")->GetState() == STATE_ON, !hidden);
    }
}

TEST_F(EditorProgram, TheConsoleTellsThatARememberedFolderIsGone) {
    CreateDir(GetSettingsFolder(), true);
    SaveFile(SettingsPath(), R"({"openFolderPath": "/no/such/folder"})");
    Start();
    program->console->Update();
    EXPECT_TRUE(program->console->log->GetText().Contains("Failed to open folder \"/no/such/folder\""));
    EXPECT_FALSE(program->console->log->GetHidden(true));
}

TEST_F(EditorProgram, ResettingTheLayoutRestoresThatOfTheFirstStart) {
    Start();
    const auto& browser = *program->assetbrowser;
    const auto layout = [&] {
        return std::tuple(program->window->GetPosition(), program->window->GetSize(), browser.splitter->GetOffsets(),
                          browser.thumbnailSlider->GetValue(), program->console->GetSize(),
                          program->statusbar->panel->GetHidden());
    };
    const auto first = layout();
    for (const char* command : {"Console", "Status Bar"}) Choose(command);
    program->window->SetShape(10, 20, 900, 650);
    browser.splitter->SetOffsets(250, 220);
    EmitEvent(EVENT_WIDGETACTION, browser.thumbnailSlider, 12);
    EXPECT_NE(layout(), first);
    Choose("Reset Layout");
    EXPECT_EQ(layout(), first);
}

TEST_F(EditorProgram, AllWindowsFollowTheColorSchemeOfTheMainOne) {
    Start();
    const WString scheme = home.Write(
        "light.json", R"({"colorScheme": {"background": "#e0e0e0", "sunken": "#ffffff", "foreground": "#000000"}})");
    Choose("Options");
    ASSERT_TRUE(program->ui->LoadColorScheme(scheme));
    Choose("Project Settings");
    const auto& browser = *program->assetbrowser;
    for (const auto& widget : std::initializer_list<std::shared_ptr<Widget>>{
             program->menu->FindChild("File"), program->statusbar->labels[0], program->console->log,
             program->console->inputfield, browser.searchField, browser.treeView})
        EXPECT_LT(widget->GetColor(COLOR_FOREGROUND).x, 0.4f) << widget->GetText();
    EXPECT_EQ(browser.fileView->GetContent()->GetColor(), Vec4(1));
    for (const auto& window : {program->optionsWindow->window, program->projectDialog->window})
        EXPECT_EQ(window->GetInterfaces()[0]->GetRoot()->FindChild("Cancel")->GetColor(COLOR_FOREGROUND).x, 0);
}

TEST_F(EditorProgram, DialogsCloseOnEscapeAndOptionsApplyOnlyWhenConfirmed) {
    Start();
    for (const char* command : {"About", "Project Settings", "Options"}) Choose(command);
    const auto options = program->optionsWindow->window;
    const auto reload = options->GetInterfaces()[0]->GetRoot()->FindChild("Automatic file reload");
    reload->SetState(false);
    for (const auto& window : {program->aboutWindow->window, program->projectDialog->window, options}) {
        window->SendEvent(EVENT_KEYDOWN, KEY_ESCAPE);
        EXPECT_TRUE(window->GetHidden());
    }

    Choose("Options");
    EXPECT_EQ(reload->GetState(), STATE_ON);
    reload->SetState(false);
    options->SendEvent(EVENT_KEYDOWN, KEY_ENTER);
    EXPECT_TRUE(options->GetHidden());
    EXPECT_EQ(LoadJson(SettingsPath())["hotReloadAssets"], false);

    ASSERT_TRUE(DeleteFile(SettingsPath()) && CreateDir(SettingsPath()));
    Choose("Options");
    options->SendEvent(EVENT_KEYDOWN, KEY_ENTER);
    ASSERT_EQ(boxes.size(), 1u);
    EXPECT_EQ(boxes[0].text, "Failed to save settings.");
}

TEST_F(EditorProgram, JsonShowsAsATree) {
    Start();
    const auto root = CreateTreeView(0, 0, 100, 100, program->mainPanel)->GetRoot();
    AddJsonToTree(*root, R"({"title": "X", "list": ["a", 1.5, true, {"k": 2}], "safe": true, "none": null})"_json);
    ASSERT_THAT(Texts(root), ElementsAre("list", "safe: true", "title: \"X\""));
    EXPECT_THAT(Texts(root->GetKids()[0]), ElementsAre("\"a\"", "1.5", "k: 2"));
}

TEST_F(EditorProgram, TheSplashScreenGoesAfterStartUp) {
    Start();
    EXPECT_FALSE(program->splashscreen->window->GetHidden());
    EmitEvent(EVENT_PROGRAMSTART);
    EXPECT_TRUE(WaitUntil([&] { return Settle(), program->splashscreen->window->GetHidden(); }));
}

TEST_F(EditorProgram, BatchThumbnailsStopAtAGapAndReportFailures) {
    const String missing = folder / "missing.png", skipped = folder / "skipped.dds", wide = folder / "wide.dds";
    const String photo = RepositoryFolder() + "/Examples/Textures/Bricks.png";
    CreatePixmap(1024, 512)->Save(wide);
    CopyFile(wide, skipped);
    const char* arguments[] = {"Editor",         "+genthumbnail", missing.c_str(),  "+genthumbnail1", wide.c_str(),
                               "+genthumbnail2", photo.c_str(),   "+genthumbnail4", skipped.c_str()};
    EXPECT_EQ(EditorMain(std::size(arguments), arguments), 1);
    EXPECT_EQ(printed.Count("Error: "), 1);
    EXPECT_EQ(desktop.CountWindows(), 0);
    EXPECT_EQ(LoadPixmap(GetThumbnailFilePath(wide))->size, iVec2(256, 128));
    EXPECT_EQ(FileType(GetThumbnailFilePath(photo)), FILE_FILE);
    EXPECT_EQ(FileType(GetThumbnailFilePath(skipped)), FILE_NONE);

    CreateFile(GetThumbnailCacheFolder() + "/loose.dds");
    Program().ClearThumbnailCache();
    EXPECT_TRUE(LoadDir(GetThumbnailCacheFolder()).empty());
}

TEST_F(EditorProgram, FileTypesDependOnKindDirectionAndPlugins) {
    EXPECT_EQ(GetFileTypeDescriptions(ASSET_SOUND), "Sound (*.wav):wav");
    EXPECT_EQ(GetFileTypeDescriptions(32), "All Files:*.*");
    for (const int kinds : {int{ASSET_MODEL}, ASSET_SCENE | ASSET_MATERIAL}) {
        std::vector<WString> types, extensions;
        for (const WString& entry : GetFileTypeDescriptions(kinds, true).Split(";")) {
            types.push_back(entry);
            extensions.push_back(entry.Split(":").at(1));
        }
        EXPECT_THAT(types, Contains(kinds == ASSET_MODEL ? "GL Transmission Format:glTF" : "Quorvance Map:map"));
        const WString all = extensions.back();
        extensions.pop_back();
        EXPECT_EQ(types.back(), "All Supported Files:" + all);
        EXPECT_EQ(all.Split(","), extensions) << "each once, though scenes and materials share one";
    }
    EXPECT_THAT(GetSupportedExtensions(ASSET_MODEL), IsSupersetOf({"gltf", "mdl"}));
    EXPECT_FALSE(GetSupportedExtensions(ASSET_MODEL, true).contains("mdl"));

    Start();
    EXPECT_TRUE(GetSupportedExtensions(ASSET_TEXTURE).contains("jpeg"));
    EXPECT_FALSE(GetSupportedExtensions(ASSET_SOUND).contains("png"));
}

} // namespace
} // namespace BrelkEngine::Testing
