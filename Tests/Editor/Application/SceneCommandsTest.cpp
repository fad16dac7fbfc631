#include "Classes/Files/FileSystem.h"
#include "Classes/GUI/Window.h"
#include "Classes/Scene/Actors/Actor.h"
#include "Classes/Scene/Pivot.h"
#include "Classes/Scene/Scene.h"
#include "Classes/Scene/World.h"
#include "Classes/Scripting/Lua.h"
#include "Editor/AssetEditor/ModelEditor.h"
#include "Editor/EditorMain.h"
#include "Tests/Editor/Support/EditorTest.h"
#include "Tests/Engine/Support/RunLua.h"

namespace BrelkEngine::Testing {
namespace {

using namespace Editor;
using testing::ElementsAre;
using testing::UnorderedElementsAre;

/// Works on the scene as a level designer does: by menu commands, and by scripts.
class SceneCommands : public EditorTest {
protected:
    void SetUp() override {
        ASSERT_NO_FATAL_FAILURE(Start());
        ChangeDir(folder.Path());
    }

    void Run(const char* command, const String& path) {
        chosenPath = path;
        program->ProcessMenuCommand(command);
    }

    /// Whether File > Exit ends the main loop.
    static bool Exits() {
        program->ProcessMenuCommand("Exit");
        while (PeekEvent())
            if (!ProcessNextEvent()) return true;
        return false;
    }

    static int CountAssetWindows() {
        return std::ranges::count(program->assetEditors, false,
                                  [](const auto& editor) { return editor->window->GetHidden(); });
    }

    /// The top-level entities in a saved scene, read without the engine.
    std::vector<std::string> SavedNames(const String& file) const {
        std::vector<std::string> names;
        const Json document = Json::parse(ReadBytes(file));
        for (const Json& record : document["scene"]["entities"]) names.push_back(record.value("name", ""));
        return names;
    }

    /// Written by hand, with members, numbers and an order that a save would not use.
    const String yard = folder.Write("yard.json", R"({"scene": {"entities": [
        {"rotation": [0, 30.5, 0], "position": [1, 2.25, 3], "name": "Crate", "scripts": ["Crate.lua"]},
        {"name": "Sail", "model": {"path": "sail.obj"}}, {"name": "Lamp", "pointLight": {"range": [0.1, 8]}}]},
        "notes": 1e2})");
    const String ruin = folder.Write("ruin.json", R"({"scene": {"entities": [{"model": {"path": "gone.obj"}}]}})");
    const String sail = folder.Write("sail.obj", "v 0 0 0\nv 1 0 0\nv 0 1 0\nf 1 2 3\n");
    const String copy = folder / "copy.json";
};

TEST_F(SceneCommands, OnlyAnUnsavedSceneIsAskedAboutBeforeItIsDropped) {
    using enum Core::MessageAnswer;
    const struct {
        const char* what;
        std::function<void()> prepare;
        bool isUnsaved;
    } cases[] = {
        {"nothing", [] {}, false},
        {"opened", [&] { Run("Open", yard); }, false},
        {"moved by a script", [&] { Run("Open", yard), program->scene->entities[0]->SetPosition(9, 0, 0); }, true},
        {"saved", [&] { Run("Open", yard), program->scene->entities[0]->name = "Box", Run("Save", copy); }, false},
        {"not saved",
         [&] {
             Run("Open", yard), program->scene->entities[0]->name = "Box", Run("Save", folder / "missing/copy.json");
             EXPECT_EQ(boxes.size(), 1u);
             boxes.clear();
         },
         true},
        {"two levels in one", [&] { Run("Open", yard), Run("Open File", yard); }, true},
        {"a level of missing models and another one", [&] { Run("Open", ruin), Run("Open", yard); }, true},
        {"a model to look at", [&] { Run("Open File", sail); }, false},
        {"a model for a new level", [&] { Run("Import", sail); }, true},
        {"made by a script", [] { EXPECT_TRUE(RunLua("crate = CreateBox(program.world)")); }, true},
        {"opened beside what start-up scripts made",
         [&] {
             EXPECT_TRUE(RunLua("crate = CreateBox(program.world)"));
             program->ClearScene();
             Run("Open", yard);
         },
         false},
        {"opened before the project", [&] { Run("Open", yard), program->OpenFolder(home.Path()); }, false},
    };
    for (const auto& [what, prepare, isUnsaved] : cases) {
        SCOPED_TRACE(what);
        prepare();
        answer = Cancel;
        const size_t hash = program->HashScene();
        const int windows = CountAssetWindows();
        EXPECT_EQ(Exits(), !isUnsaved);
        EXPECT_EQ(CountAssetWindows(), isUnsaved ? windows : 0);
        program->ProcessMenuCommand("Scene");
        EXPECT_EQ(std::ranges::count(boxes, "Close Scene", &Core::MessageBox::title), isUnsaved ? 2 : 0);
        EXPECT_EQ(program->HashScene(), isUnsaved ? hash : 0);

        answer = Yes;
        chosenPath = "";
        if (isUnsaved) EXPECT_FALSE(Exits()) << "though no file was chosen";
        answer = No;
        EXPECT_TRUE(Exits());
        program->ProcessMenuCommand("Scene");
        EXPECT_TRUE(RunLua("crate = nil collectgarbage()"));
        EXPECT_TRUE(program->world->GetEntities().empty());
        ChangeDir(folder.Path());
        boxes.clear();
    }
}

TEST_F(SceneCommands, EditingALevelLeavesItsScriptsToTheGame) {
    folder.Write("Hang.lua", R"(
        entity.bulbs, entity.target, entity.paint = 0, false, "red"
        function entity:Start()
            STARTS = (STARTS or 0) + 1
            self:Turn(0, 10, 0)
            self.bulb = CreatePivot(self.world)
            self.bulb:SetParent(self)
            self.bulbs, self.target = self.bulbs + 1, "player"
        end
        function entity:Load() CreatePivot(self.world):SetParent(self) end)");
    const String level = folder.Write("level.json", R"({"scene": {"entities": [
        {"name": "Crate", "scripts": ["Hang.lua"], "luaState": {"paint": "blue", "hat": null}}]}})");
    for (int round = 0; round < 3; ++round) {
        Run("Open", level);
        EXPECT_TRUE(RunLua("assert(STARTS == nil)"));
        if (round == 1)
            EXPECT_TRUE(RunLua(R"(
                local crate = program.world:GetEntitiesInArea(Aabb(Vec3(-9), Vec3(9)))[1]
                assert(crate.paint == "blue" and crate.target == false)
                crate.size = 3)"));
        Run("Save", level);
        program->ProcessMenuCommand("Scene");
    }
    const Json record = Json::parse(ReadBytes(level))["scene"]["entities"][0];
    EXPECT_EQ(record["luaState"], R"({"paint": "blue", "hat": null, "size": 3})"_json);
    EXPECT_FALSE(record.contains("kids"));

    const auto game = BrelkEngine::LoadScene(CreateWorld(), level);
    const auto crate = game->entities.at(0);
    EXPECT_NEAR(crate->GetRotation().y, 10, 1e-4);
    Lua::PushObject(crate);
    Lua::SetGlobal("crate");
    EXPECT_TRUE(RunLua(R"(assert(STARTS == 1 and crate.bulbs == 1 and crate.target == "player"))"));
}

TEST_F(SceneCommands, ASaveKeepsTheActorsOfTheGame) {
    const Json actors = R"([{"steps": 7}, {"components": [{"class": "Door", "open": true}, {"class": "Mover"}]}])"_json;
    Json level;
    for (const Json& actor : actors)
        level["scene"]["entities"].push_back({{"actor", actor}, {"kids", {{{"actor", actor}}}}});
    Run("Open", folder.Write("level.json", level.dump()));
    Run("Save", copy);
    const Json saved = Json::parse(ReadBytes(copy))["scene"]["entities"];
    for (size_t i = 0; i < actors.size(); ++i) {
        EXPECT_EQ(saved.at(i)["actor"], actors[i]);
        EXPECT_EQ(saved.at(i)["kids"][0]["actor"], actors[i]);
    }
    EXPECT_TRUE(GetActor(BrelkEngine::LoadScene(CreateWorld(), copy)->entities.at(1))) << "in a game";
}

TEST_F(SceneCommands, ASaveHasTheFieldsThatSomebodyHasSet) {
    folder.Write("Hero.lua", R"(
        entity.armed, entity.home, entity.bag = false, {place = {0, 0, 0}}, {{name = "sword"}, {name = "bow"}}
        entity.weapon, entity.hand = entity.bag[1], entity.bag[1]
        function entity:Start() self.armed, self.bag[3] = true, {name = "map"} end)");
    const struct {
        const char *edit, *inTheGame;
    } cases[] = {
        {"", "hero.armed and #hero.bag == 3 and hero.weapon == hero.bag[1]"},
        {"hero.goal = Vec3(1, 2, 3)", "hero.goal.z == 3 and #hero.bag == 3 and hero.weapon == hero.bag[1]"},
        {"hero.armed = false", "hero.armed == false and #hero.bag == 3"},
        {"hero.armed = nil", "hero.armed == nil"},
        {"hero.home.place = Vec3(0, 0, 0)", "hero.home.place.x == 0"},
        {"hero.weapon = hero.bag[2]", "hero.bag[1].name == 'sword' and hero.weapon == hero.bag[2]"},
        {"hero.weapon = {name = 'axe'}",
         "hero.weapon.name == 'axe' and hero.bag[1].name == 'sword' and hero.hand == hero.bag[1]"},
        {"hero.weapon.name = 'axe'", "hero.bag[1].name == 'axe' and hero.weapon == hero.bag[1]"},
    };
    const auto run = [](const std::shared_ptr<Entity>& hero, const std::string& code) {
        Lua::PushObject(hero);
        Lua::SetGlobal("hero");
        return RunLua((code + " hero = nil").c_str());
    };
    for (const auto& [edit, inTheGame] : cases) {
        Run("Open", folder.Write("level.json", R"({"scene": {"entities": [{"scripts": ["Hero.lua"]}]}})"));
        EXPECT_TRUE(run(program->scene->entities.at(0), edit));
        Run("Save", copy);
        program->ProcessMenuCommand("Scene");
        const auto game = BrelkEngine::LoadScene(CreateWorld(), copy);
        EXPECT_TRUE(run(game->entities.at(0), std::string("assert(") + inTheGame + ")")) << edit;
    }
}

TEST_F(SceneCommands, ASaveTakesAlongWhatScriptsMadeButNothingOfTheEditor) {
    Run("Open", yard);
    const auto camera = CreatePivot(program->world);
    camera->name = "Camera of a view";
    program->outsiders.push_back(camera);
    EXPECT_TRUE(RunLua(R"(
        shelf, jar = CreatePivot(program.world), CreateBox(program.world)
        shelf.name, jar.name = "Shelf", "Jar"
        jar:SetParent(shelf))"));
    Run("Save", copy);
    EXPECT_THAT(SavedNames(copy), ElementsAre("Crate", "Sail", "Lamp", "Shelf"));
    Run("Save", copy);
    EXPECT_THAT(SavedNames(copy), ElementsAre("Crate", "Sail", "Lamp", "Shelf"));

    // A new scene has nothing of the old one, even if scripts hold on to it.
    program->ProcessMenuCommand("Scene");
    EXPECT_TRUE(RunLua(R"(lid = CreatePivot(program.world) lid.name = "Lid")"));
    Run("Save", copy);
    EXPECT_THAT(SavedNames(copy), ElementsAre("Lid"));
}

TEST_F(SceneCommands, WhatScriptsTakeOffAnEntityIsOnlySavedIfTheyKeepIt) {
    folder.Write("Bulb.lua", "entity.watts = 60");
    Run("Open", folder.Write("lamp.json", R"({"scene": {"entities": [{"name": "Lamp", "kids": [
        {"name": "Shade", "kids": [{"name": "Rim"}]}, {"name": "Bulb", "scripts": ["Bulb.lua"]}, {"name": "Key"},
        {"name": "Cord", "kids": [{"name": "Plug"}]}]}]}})"));
    EXPECT_TRUE(RunLua(R"(
        local parts = {}
        for _, part in ipairs(program.world:GetEntitiesInArea(Aabb(Vec3(-9), Vec3(9)))[1].kids) do
            part:SetParent(nil)
            parts[part.name] = part
        end
        parts.Bulb.shade, parts.Shade.bulb = parts.Shade, parts.Bulb
        key, plug = parts.Key, parts.Cord.kids[1]
        CreateSceneObject(CreatePivot(program.world)):SetName("Stand"))"));
    Run("Save", copy);
    EXPECT_THAT(SavedNames(copy), UnorderedElementsAre("Lamp", "Key", "Plug", "Stand"));
    program->ProcessMenuCommand("Scene");
    EXPECT_EQ(program->world->GetEntities().size(), 2u);
}

TEST_F(SceneCommands, WhatIsNoSceneIsRefused) {
    for (const char* contents : {R"({"material": {"color": [1, 0, 0, 1]}})", R"({"currentPath": "", "converters": []})",
                                 R"({"scene": 0, "scenes": [{}]})", "[]"}) {
        const int errors = printed.Count("Error: ");
        Run("Open File", folder.Write("other.json", contents));
        EXPECT_EQ(printed.Count("Error: "), errors + 1) << contents;
    }
    Run("Save", copy);
    EXPECT_EQ(Json::parse(ReadBytes(copy)).size(), 1u);
    EXPECT_EQ(printed.Count("File loaded in "), 0);
}

} // namespace
} // namespace BrelkEngine::Testing
