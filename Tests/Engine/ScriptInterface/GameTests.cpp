#include "Classes/Scripting/Binding.h"
#include "Tests/Engine/Support/RenderTest.h"
#include "Tests/Engine/Support/RunLua.h"
#include "Tests/GUI/Support/TestDesktop.h"
#include "Tests/Support/Folders.h"

namespace BrelkEngine::Testing {
namespace {

TEST(ExampleRange, CountsHitsAndKeepsTheBestScore) {
    StartDesktop();
    Lua::Global("GAME", RepositoryFolder() + "/Examples/Range.lua");
    EXPECT_TRUE(RunLua(R"lua(
        dofile(AppDir() .. "/Scripts/Start/AttachScript.lua")

        -- What the game makes, in order. Its widgets are known by their texts.
        local made, deadline = {}, Millisecs() + 200000
        for _, name in ipairs{"CreateBox", "CreateCamera", "CreateLabel", "CreateButton"} do
            local create = _G[name]
            _G[name] = function(...) table.insert(made, (create(...))) return made[#made] end
        end
        local function Find(text)
            for _, widget in ipairs(made) do
                if widget.text and widget.text:find(text) then return widget end
            end
        end
        local function FindTarget()
            for _, box in ipairs(made) do
                if box.Hit and not box.upAgain then return box end
            end
        end

        -- The pointer moves by as much as the view has to turn for the next target.
        function ActiveWindow() return made.window end
        function WindowClass:GetMousePosition()
            local eye = Camera(made[1])
            local target = FindTarget()
            local way = (target or made[2]).position - eye.position
            local turn = eye:GetRotation()
            return iVec3(480 + 10 * (ATan(way.x, way.z) - turn.y), 270 + 10 * (-ATan(way.y, way.z) - turn.x), 0)
        end
        function WindowClass:MouseHit() return FindTarget() ~= nil end
        function WindowClass:KeyHit(key) return key == KEY_ESCAPE and Find("Hits: [3-9]") ~= nil end
        function WindowClass:Closed()
            made.window = self
            if Find("Best score: 0") and not made.started then
                made.started = true
                EmitEvent(EVENT_WIDGETACTION, Find("Play"))
            elseif Find("Best score: [3-9]") then
                EmitEvent(EVENT_WIDGETACTION, Find("Quit"))
            end
            return Millisecs() > deadline
        end

        dofile(GAME)
        assert(Millisecs() < deadline, "The game does not end.")
        local saved = assert(io.open(GetPath(PATH_PROGRAMDATA) .. "/Range/best.txt")):read("*n")
        assert(saved >= 3, saved)
    )lua"));
    Lua::Shutdown();
}

TEST(ExampleGame, IsLostAndWonWithoutASoundDevice) {
    RunInOwnProcess([] {
        setenv("ALSOFT_DRIVERS", "none", true);
        StartDesktop();
        Lua::Global("GAME", RepositoryFolder() + "/Examples/Game.lua");
        EXPECT_TRUE(RunLua(R"lua(
            local said, scene, loadScene, deadline = {}, nil, LoadScene, Millisecs() + 200000
            function Print(text) table.insert(said, text) end
            function LoadScene(...) scene = loadScene(...) return scene end

            local function Find(name)
                for _, entity in ipairs(scene.entities) do
                    if entity.name == name and not entity.taken then return entity end
                end
            end

            -- Runs right, past a gem and into a corner that the guard has to find. Then jumps from gem to gem.
            function WindowClass:KeyDown(key)
                if key ~= KEY_ESCAPE then return key == KEY_D and #said < 2 end
                if #said >= 2 and Find("Gem") then
                    local gem = Find("Gem").position
                    Find("Player"):SetPosition(gem.x, 0, gem.z)
                end
                return #said == 8 or Millisecs() > deadline
            end

            dofile(GAME)
            assert(said[1] == "Gems left: 4" and said[2] == "Caught!" and said[8] == "You have them all!",
                   table.concat(said, " | "))
        )lua"));
        Lua::Shutdown();
    });
}

} // namespace
} // namespace BrelkEngine::Testing
