#include "Classes/Scripting/Binding.h"
#include "Tests/Engine/Scene/SceneTest.h"
#include "Tests/Engine/Support/RunLua.h"
#include "Tests/Support/Folders.h"
#include "Tests/Support/PrintCapture.h"

#include <deque>

namespace BrelkEngine::Testing {
namespace {

class SceneScripts : public SceneTest {
protected:
    SceneScripts() {
        Lua::Initialize();
        Lua::SetErrorsFatal(false);
        Lua::Global("world", world);
        Lua::Global("FAST", FAST);
        Lua::Global("folder", folder.Path());
        EXPECT_TRUE(RunScript(BinFolder() + "/Scripts/Start/AttachScript.lua"));
    }

    TempFolder folder;
};

TEST_F(SceneScripts, HierarchiesBoundsAndAreaQueriesFollowMoves) {
    EXPECT_TRUE(RunLua(R"(
        local parent, box = CreatePivot(world), CreateBox(world)
        box:SetParent(parent)
        box.position = Vec3(0, 0, 2)
        parent:SetPosition(100, 0, 0)
        parent:Turn(0, 90, 0)
        near(box:GetPosition(true), Vec3(102, 0, 0))
        near(TransformPoint(0, 0, 1, box, nil), Vec3(103, 0, 0))
        near(box.bounds.max, Vec3(102.5, 0.5, 0.5))
        near(parent:GetBounds(BOUNDS_RECURSIVE).min.x, 100)
        assert(parent.kids[1] == box and box.debug.parent == parent and box.world == world)

        local function at(x) return world:GetEntitiesInArea(Aabb(x - 1, -1, -1, x + 1, 1, 1)) end
        assert(at(102)[1] == parent and #at(0) == 0)
        local found
        world:ForEachEntityInArea(Aabb(101, -1, -1, 103, 1, 1), function(entity, extra) found = {entity, extra} end, box)
        assert(found[1] == parent and found[2] == box)
        near(TransformPlane(Plane(0, 0, 1, 0), box, nil).x, 1)
        box:SetParent(nil)
        box:Move(0, 0, 50)
        assert(at(152)[1] == box and #at(102) == 0)

        box:SetColor(0.5)
        near(box.color, Vec4(0.5, 0.5, 0.5, 1))
        box.name = "Würfel"
        assert(box:Copy().name == "Würfel" and box:Instantiate(nil).world == nil)
        fails(function() box:SetParent(box) end, "Cannot parent an entity to itself.")
        fails(function() box:GetBounds(3) end, "Invalid parameter.")
    )"));
}

TEST_F(SceneScripts, ComponentsStartOnceAndUpdateWhileTheyWantTo) {
    folder.Write("Counter.lua", R"(
        entity.starts, entity.updates = 0, 0
        function entity:Start() self.starts = self.starts + 1 end
        function entity:Update() self.updates = self.updates + 1 end
    )");
    EXPECT_TRUE(RunLua(R"(
        local a, b = CreatePivot(world), CreatePivot(world)
        assert(a:AddComponent(folder .. "/Counter.lua") and b:AddComponent(folder .. "/Counter.lua"))
        assert(entity == nil)
        world:Update(FAST)

        local update = b.Update
        b.Update = 5
        world:Update(FAST)
        world:Pause()
        world:Update(FAST)
        world:Resume()
        b.Update = update
        b.Update = update
        world:Update(FAST)
        assert(a.starts == 1 and a.updates == 3 and b.updates == 2)

        local calls = 0
        function a:Update()
            calls = calls + 1
            if calls < 3 then error("broken") end
        end
        for i = 1, 2 do fails(function() world:Update(FAST) end, "broken") end
        world:Update(FAST)
        assert(calls == 3 and b.updates == 5, "an error holds back nobody else")
    )"));
}

TEST_F(SceneScripts, DroppedEntitiesEndHoweverTheyWereHeld) {
    folder.Write("Coin.lua", "function entity:Update() self.turns = (self.turns or 0) + 1 end");
    folder.Write("Level.json", R"({"scene": {"entities": [{"kids": [{}, {}]}, {}, {}]}})");
    ASSERT_TRUE(RunLua(R"(
        function Coin()
            local coin = CreatePivot(world)
            coin:AddComponent(folder .. "/Coin.lua")
            return coin
        end
    )"));
    const std::pair<const char*, const char*> cases[] = {
        {"a variable", "return Coin()"},
        {"a coroutine", "local coin = Coin()"
                        "coin.spin = coroutine.wrap(function() coin:Turn(0, 1, 0) coroutine.yield() end)"
                        "coin.spin() return coin"},
        {"a parent", "local chest, coin = Coin(), Coin() coin:SetParent(chest) coin.chest = chest return chest"},
        {"a joint", "local door = Coin() door.mass = 1 door.collisiontype = 0 "
                    "door.hinge = CreateHingeJoint(0, 0, 0, 0, 1, 0, door) return door"},
        {"connections", "local switch, door = Coin(), CreatePivot(world)"
                        "switch:Connect('Use', 'Open', door) door:Connect('Opened', 'Lock', switch) return switch"},
        {"a listener", "local coin = Coin() ListenEvent(900, coin, function() coin.hit = true end) return coin"},
        {"a listener of a dropped level", "local coin, level = Coin(), CreateWorld() level.coin = coin "
                                          "ListenEvent(900, level, function() level:Update() end) return level"},
        {"its material", "local coin, paint = CreateBox(world), CreateMaterial() coin:SetMaterial(paint) "
                         "paint.user = coin return coin"},
        {"a panel that was taken away",
         "hudWorld = hudWorld or CreateWorld() "
         "hud = hud or CreateInterface(hudWorld, LoadFont('Fonts/arial.ttf'), iVec2(99, 99)) "
         "local coin, panel = Coin(), CreatePanel(0, 0, 9, 9, hud:GetWidgetAtPoint(0, 0)) "
         "local button = CreateButton('Take', 0, 0, 9, 9, panel) button.panel, panel.coin = panel, coin "
         "ListenEvent(EVENT_WIDGETACTION, button, function() panel.coin:Turn(0, 1, 0) end) "
         "panel:SetParent(nil) return coin"},
        {"a part that names its parent", "local chest, coin = CreatePivot(world), Coin() coin:SetParent(chest) "
                                         "coin.chest = chest return chest"},
        {"a button that knows its interface",
         "local coin, hud = Coin(), CreateInterface(world, LoadFont('Fonts/arial.ttf'), iVec2(99, 99)) "
         "local button = CreateButton('Take', 0, 0, 9, 9, hud:GetWidgetAtPoint(0, 0)) "
         "ListenEvent(EVENT_WIDGETACTION, button, function() hud:SetFocus() coin.taken = true end) return coin"},
        {"the picture of a camera", "local coin, picture = Coin(), CreateTextureBuffer(9, 9) coin.picture = picture "
                                    "picture:GetColorAttachment().user = coin return coin"},
        {"a finalizer that writes to it",
         "local coin, proxy = Coin(), newproxy(true) coin.proxy = proxy "
         "getmetatable(proxy).__gc = function() coin.speed = coin.proxy and 1 end return coin"},
        {"an event that it keeps", "local coin, event = Coin(), Event() event.source = coin coin.event = event "
                                   "return coin"},
        {"a pick that it keeps", "local coin, pick = Coin(), PickInfo() pick.entity = coin coin.pick = pick "
                                 "return coin"},
        {"a level without scripts", "return LoadScene(world, folder .. '/Level.json')"},
        {"a level that knows its interface",
         "local coin, level = Coin(), CreateWorld() level.coin = coin "
         "level.hud = CreateInterface(level, LoadFont('Fonts/arial.ttf'), iVec2(99, 99)) return level"},
        {"a query of every frame", "local coin = CreateBox(world) world:GetEntitiesInArea(coin.bounds) return coin"},
    };
    for (const auto& [holder, make] : cases) {
        EXPECT_TRUE(RunLua("local function Make() " + String(make) + R"( end
            local held = {}
            for i = 1, 600 do
                held[i % 10] = Make()
                EmitEvent(901, held[i % 10])
                while PeekEvent() do WaitEvent() end
                world:Update(FAST)
            end
        )")) << holder;
        EXPECT_LT(world->GetEntities().size(), 400) << holder;
        Lua::CollectGarbage();
        EXPECT_EQ(world->GetEntities().size(), 0) << holder;
    }
}

TEST_F(SceneScripts, DroppedEntitiesEndBesideThoseOfTheEngine) {
    folder.Write("Spin.lua",
                 "function entity:Update() self.turns = (self.turns or 0) + 1 self.itself = circles and self end");
    std::vector<std::shared_ptr<Entity>> held;
    for (int i = 0; i < 600; ++i) {
        held.push_back(At({}));
        ASSERT_TRUE(held.back()->AttachScript(folder / "Spin.lua"));
    }
    const std::pair<const char*, const char*> cases[] = {
        {"whose scripts are called", ""},
        {"that a script asks for", "for _, box in ipairs(boxes) do box.lods[1].meshes[1]:SetMaterial(paint) end"},
    };
    for (const auto& [what, everyFrame] : cases) {
        EXPECT_TRUE(RunLua(String(R"(
            local boxes, paint = {}, CreateMaterial()
            for i = 1, 100 do boxes[i] = CreateBox(world) end
            for i = 1, 800 do
                local bullet = CreatePivot(world)
                bullet.itself = bullet
                bullet = nil
                EVERY_FRAME
                world:Update(FAST)
            end
        )")
                               .Replace("EVERY_FRAME", everyFrame)));
        EXPECT_LT(world->GetEntities().size(), held.size() + 100 + 400) << what;
        Lua::CollectGarbage();
        EXPECT_EQ(world->GetEntities().size(), held.size()) << what;
    }

    // Nothing new is made from here on.
    EXPECT_TRUE(RunLua("circles = true world:Update(FAST)"));
    held.clear();
    EXPECT_TRUE(RunLua("for i = 1, 800 do world:Update(FAST) end circles = nil"));
    EXPECT_EQ(world->GetEntities().size(), 0);
}

TEST_F(SceneScripts, EntitiesThatTheEngineDropsEndAfterALargeLevelToo) {
    folder.Write("Enemy.lua", "function entity:Update() self.itself = self end");
    std::deque<std::shared_ptr<Entity>> enemies;
    const auto add = [&] {
        enemies.push_back(At({}));
        ASSERT_TRUE(enemies.back()->AttachScript(folder / "Enemy.lua"));
    };
    for (int i = 0; i < 3000; ++i) add();
    for (int i = 0; i < 3; ++i) world->Update(FAST);
    enemies.clear();
    Lua::CollectGarbage();
    for (int i = 0; i < 600; ++i) {
        add();
        if (enemies.size() > 50) enemies.pop_front();
        world->Update(FAST);
    }
    EXPECT_LT(world->GetEntities().size(), 400);
}

TEST_F(SceneScripts, FieldsOutliveAFinalizerThatFails) {
    const PrintCapture printed;
    EXPECT_TRUE(RunLua(R"(
        coin, button = CreatePivot(world), CreatePivot(world)
        coin.worth = 5
        button:Connect("Use", "Open", coin)
        getmetatable(newproxy(true)).__gc = function()
            assert(coin.worth == 5)
            coin.worth, button.uses = 6, 1
            error("broken")
        end
        collectgarbage()
        assert(coin.worth == 6 and button.uses == 1)
    )"));
    EXPECT_TRUE(printed.Contains("broken"));
}

TEST_F(SceneScripts, TheEngineFindsTheFieldsOfEntitiesFromAFinalizerToo) {
    EXPECT_TRUE(RunLua(R"(
        local door, switch = CreatePivot(world), CreatePivot(world)
        door.updates, door.uses = 0, 0
        function door:Update() self.updates = self.updates + 1 end
        function door:Open() self.uses = self.uses + 1 end
        switch:Connect("Use", "Open", door)

        local dropped, scene = CreatePivot(world), Scene()
        function dropped:Update() end
        dropped.itself, dropped.proxy = dropped, newproxy(true)
        scene.entities = {door}
        getmetatable(dropped.proxy).__gc = function()
            world:Update(FAST)
            switch:FireOutputs("Use")
            assert(scene:Save(folder .. "/Doors.json"))
        end
        dropped = nil
        collectgarbage()
        world:Update(FAST)
        assert(door.updates == 2 and door.uses == 1)
        assert(LoadScene(world, folder .. "/Doors.json").entities[1].uses == 1)
    )"));
    Lua::CollectGarbage();
    EXPECT_EQ(world->GetEntities().size(), 0);
}

TEST_F(SceneScripts, ALevelThatIsDroppedWhileItRunsEndsWithTheFrame) {
    folder.Write("Exit.lua", "function entity:Update() if self.restart then self.restart(self) end end");
    const char* const readEvents = "while PeekEvent() do WaitEvent() end";
    const struct {
        const char *place, *restart, *nextFrame;
    } cases[] = {
        {"from its own Update", "exit.restart = Restart world:Update(FAST)", readEvents},
        {"from its own Update, while nobody reads events",
         "exit.restart = Restart Print('Again') world:Update(FAST) Print('Here we go')", ""},
        {"from the Update of a game that a listener runs",
         "ListenEvent(903, nil, function() exit.restart = Restart world:Update(FAST) world:Update(FAST) end) "
         "EmitEvent(903)",
         ""},
        {"from a query", "world:ForEachEntityInArea(Aabb(-1, -1, -1, 1, 1, 1), Restart)", ""},
        {"from a listener", "ListenEvent(902, exit, Restart) EmitEvent(902, exit)", readEvents},
        {"with an event under way", "EmitEvent(902, exit) Restart()", readEvents},
    };
    for (const auto& [place, restart, nextFrame] : cases) {
        EXPECT_TRUE(RunLua(R"(
            function Restart()
                exit = nil
                collectgarbage()
            end
            exit = CreatePivot(world)
            exit:AddComponent(folder .. "/Exit.lua")
            exit.itself = exit
        )")) << place;
        EXPECT_TRUE(RunLua(restart)) << place;
        EXPECT_TRUE(RunLua(String(nextFrame) + " world:Update(FAST)"));
        EXPECT_EQ(world->GetEntities().size(), 0) << place;
        EXPECT_TRUE(RunLua(readEvents));
    }
}

TEST_F(SceneScripts, AStoppedCollectorStaysStopped) {
    EXPECT_TRUE(RunLua(R"(
        local exit = CreatePivot(world)
        function exit:Update()
            self.Update = nil
            collectgarbage()
            collectgarbage("stop")
        end
        world:Update(FAST)
        world:Update(FAST) -- collects what the engine held
        collectgarbage("setpause", 200)
        local dropped = setmetatable({{}, CreatePivot(world)}, {__mode = "v"})
        for i = 1, 1000 do
            CreatePivot(world).numbers = {}
            for j = 1, 1000 do local garbage = {j} end
            world:Update(FAST)
        end
        assert(dropped[1] and dropped[2])
        collectgarbage("restart")
        for i = 1, 1000 do CreatePivot(world) world:Update(FAST) end
        assert(not dropped[1] and not dropped[2])
    )"));
}

TEST_F(SceneScripts, EachComponentKeepsItsHooks) {
    for (const char* name : {"A", "B"})
        folder.Write(String(name) + ".lua", String(R"(
            function entity:Start() self.log = (self.log or "") .. "start NAME " end
            function entity:Update() self.log = self.log .. "update NAME " end
            function entity:Collision() self.log = self.log .. "hit NAME " end
        )")
                                                .Replace("NAME", name));
    folder.Write("Silent.lua", "entity.speed = 4");
    EXPECT_TRUE(RunLua(R"(
        box = CreateBox(world)
        for _, name in ipairs({"A", "B", "Silent"}) do assert(box:AddComponent(folder .. "/" .. name .. ".lua")) end
        world:Update(FAST)
        assert(box.log == "start A start B update A update B ", box.log)
    )"));

    const auto loaded = At({});
    for (const char* name : {"A", "B", "Silent"})
        ASSERT_TRUE(loaded->AttachScript(folder / (String(name) + ".lua"), false));
    loaded->CallScriptMethod("Start");
    loaded->Collide(loaded, {}, {}, 0);
    Lua::Global("loaded", loaded);
    EXPECT_TRUE(RunLua("assert(loaded.log == 'start A start B hit A hit B ', loaded.log)"));
}

TEST_F(SceneScripts, FailedAttachmentsSayWhy) {
    const PrintCapture printed;
    const auto entity = At({});
    const int stackSize = Lua::GetStackSize();
    EXPECT_FALSE(entity->AttachScript(folder.Path()));
    EXPECT_TRUE(printed.Contains("Error: Failed to run script \"" + folder.Path() + "\"."));
    EXPECT_FALSE(entity->AttachScript(folder.Write("Broken.lua", "entity.x = 1 error('no')")));
    EXPECT_EQ(entity->GetField("x"), "nil");

    Lua::Global("__AttachScript__", nullptr);
    EXPECT_FALSE(entity->AttachScript(folder.Write("Empty.lua", "-- nothing")));
    EXPECT_TRUE(printed.Contains("Error: Script attachment function not found."));
    EXPECT_EQ(Lua::GetStackSize(), stackSize);
}

TEST_F(SceneScripts, ContactsAndNativeFieldsReachTheScript) {
    const auto entity = At({}), other = At({});
    const WString path = folder.Write("Sensor.lua", R"(
        function entity:Start() error("not asked for") end
        function entity:Collision(other, position, normal, speed, material)
            assert(other == self.expected and self.label == "door" and self.armed == true and material == nil)
            self:SetPosition(position + normal * speed * self.factor)
        end
    )");
    ASSERT_TRUE(entity->AttachScript(path, false));
    EXPECT_TRUE(entity->GetCollisionReporting());
    entity->SetField("expected", other);
    entity->SetField("label", "door");
    entity->SetField("armed", true);
    entity->SetField("factor", 2.0);

    EXPECT_TRUE(entity->Collide(other, {1, 0, 0}, {0, 1, 0}, 3));
    EXPECT_EQ(entity->GetPosition(), Vec3(1, 6, 0));
    EXPECT_THROW(entity->Collide(entity, {}, {}, 0), ReportedError);
}

TEST_F(SceneScripts, AnEntityConnectedToItselfIsStillReleased) {
    auto door = CreatePivot(nullptr);
    door->Connect("Use", "self.name = 'opened'", door);
    door->FireOutputs("Use");
    EXPECT_EQ(door->name, "opened");

    const std::weak_ptr<Entity> released = std::exchange(door, nullptr);
    Lua::CollectGarbage();
    EXPECT_TRUE(released.expired());
}

TEST_F(SceneScripts, AConnectionMayTakeItsTextFromAnother) {
    const auto door = At({});
    door->Connect("Use", "self.name = 'opened'", door);
    door->Connect("Push", door->GetConnections()[0].input, door);
    door->FireOutputs("Push");
    EXPECT_EQ(door->name, "opened");
}

TEST_F(SceneScripts, ConnectionsFireInOrder) {
    EXPECT_TRUE(RunLua(R"lua(
        log = ""
        local switch, door, bell = CreatePivot(world), CreatePivot(world), CreatePivot(world)
        door.name, bell.name = "door", "bell"
        function door:Open() log = log .. "method " .. self.name .. ";" end
        function Open() log = log .. "global;" end

        switch:Connect("Use", "Open", door)
        switch:Connect("use", "Open", door)
        switch:Connect("Use", "Missing", door)
        switch:Connect("Use", "Open", nil)
        switch:Connect("Use", "self:FireOutputs('Opened') log = log .. self.name .. ';'", door)
        door:Connect("Opened", "log = log .. self.name .. ';'", bell)
        switch:FireOutputs("Use")
        assert(log == "method door;global;bell;door;", log)
        assert(self == nil)
    )lua"));
}

TEST_F(SceneScripts, GamesMayForbidUnknownGlobals) {
    folder.Write("Door.lua", "function entity:Open() self.isOpen = true end");
    EXPECT_TRUE(RunLua(R"lua(
        local function Forbid(_, name) error("unknown global " .. name, 2) end
        setmetatable(_G, {__index = Forbid, __newindex = Forbid})
        local door = CreatePivot(world)
        assert(door:AddComponent(folder .. "/Door.lua"))
        door:Connect("Use", "self:Open()", door)
        door:FireOutputs("Use")
        assert(door.isOpen)
        fails(function() return entity end, "unknown global entity")
    )lua"));
}

TEST_F(SceneScripts, StatisticsAreCopies) {
    world->renderstats.polygons = 12;
    world->renderstats.vertices = 24;
    EXPECT_TRUE(RunLua(R"(
        local stats = world.renderstats
        stats.polygons = 0
        assert(world.renderstats.polygons == 12 and stats:debug().vertices == 24)
        assert(world.debug.physicsstats.collisions == 0 and #PickInfo().texcoords == 2)
    )"));
}

} // namespace
} // namespace BrelkEngine::Testing
