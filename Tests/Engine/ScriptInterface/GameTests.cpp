#include "Classes/Scripting/Binding.h"
#include "Tests/Engine/Support/RunLua.h"
#include "Tests/GUI/Support/TestDesktop.h"
#include "Tests/Support/Folders.h"

namespace BrelkEngine::Testing {
namespace {

TEST(ExampleGame, IsLostAndWonWithoutASoundDevice) {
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
}

} // namespace
} // namespace BrelkEngine::Testing
