#include "Classes/Core/Event.h"
#include "Classes/Core/Report.h"
#include "Classes/Scripting/Binding.h"
#include "Tests/Engine/Support/RunLua.h"
#include "Tests/Support/Folders.h"
#include "Tests/Support/PrintCapture.h"

#include <gmock/gmock.h>

using namespace BrelkEngine;
using namespace BrelkEngine::Testing;

TEST(LuaMath, RotationsFollowTheConventionsOfSpace) {
    EXPECT_TRUE(RunLua(R"(
        local h = math.sqrt(0.5)
        for _, case in ipairs({
            {Vec3(0, 90, 0), Vec3(0, 0, 1), Vec3(1, 0, 0), Quat(0, -h, 0, h)},
            {Vec3(90, 0, 0), Vec3(0, 0, 1), Vec3(0, -1, 0), Quat(-h, 0, 0, h)},
            {Vec3(0, 0, 90), Vec3(1, 0, 0), Vec3(0, 1, 0), Quat(0, 0, -h, h)},
            {Vec3(90, 90, 0), Vec3(0, 1, 0), Vec3(1, 0, 0), Quat(-0.5, -0.5, 0.5, 0.5)},
        }) do
            local angles, from, to, quat = unpack(case)
            near(Quat(angles), quat)
            near(quat * from, to)
            near(TransformPoint(from, Mat4(Vec3(), quat), Mat4()), to)
        end
        near(Quat(Vec3(90, 0, 0)) * Quat(Vec3(0, 90, 0)), Quat(Vec3(90, 90, 0)))
        near(Mat4.MakeRotationY(90) * Mat4.MakeRotationX(90) * Vec3(0, 1, 0), Vec3(1, 0, 0))
    )"));
}

TEST(LuaMath, ValuesCalculateCompareAndChangeInPlace) {
    EXPECT_TRUE(RunLua(R"(
        assert(2 * Vec3(1, 2, 3) - Vec3(1) / 2 == -Vec3(-1.5, -3.5, -5.5) and Vec2() ~= Vec3())
        assert(iVec2(7, -7) / 2 == iVec2(3, -3) and tostring(Vec4(Vec3(0.1, 2), 4)) == "0.1, 2, 2, 4")
        fails(function() return iVec2(1) / 0 end, "Division by zero.")
        fails(function() return Vec2()[2] end, "Index out of range.")

        local box = Aabb(Vec3(), Vec3(1))
        box.max.x = 3
        box:Update()
        local size = box.size
        box = nil
        collectgarbage()
        assert(size == Vec3(3, 1, 1))

        local m, axes, hit = Mat4(), Mat3(), Vec3()
        m[3][1] = 8
        axes[0], axes[5] = 5, 1
        assert(m:GetPosition().y == 8 and axes.i == Vec3(5) and axes[1] == Vec3(0, 1, 0) and axes[3] == Vec3())
        assert(Plane(0, 1, 0, 0):IntersectsLine(Vec3(2, 1, 0), Vec3(2, -1, 0), hit) and hit.x == 2)
    )"));
}

TEST(LuaMath, FunctionsWorkInDegrees) {
    EXPECT_TRUE(RunLua(R"(
        near(Sin(180), 3.59e-9, 1e-11)
        near(ATan(1, -1), 135.00000015, 1e-8)
        near(ATan(-1), -45.00000005, 1e-8)
        assert(Min(0 / 0, 1) == 1 and Max(0 / 0, 1) == 1 and Round(-2.5) == -3 and Mod(-1, 3) == 2)
        assert(Hex(255) == "ff" and Hex(2 ^ 64) == "8000000000000000")
        Seed(7)
        local first = Random(5, 6)
        Seed(7)
        assert(first >= 5 and first <= 6 and Random(5, 6) == first and Random(5, 6) ~= first)
    )"));
}

TEST(LuaMath, WhatMovesTowardsAFractionArrives) {
    EXPECT_TRUE(RunLua(R"(
        for _, move in ipairs({MoveTowards, MoveAngle}) do
            for _, target in ipairs({0.9, -0.7}) do
                local value = 0
                for step = 1, 12 do value = move(value, target, 0.1) end
                assert(value == target)
            end
        end
    )"));
}

TEST(LuaNumbers, ColorsKeepTheirBitsAsIntegers) {
    Core::ClearEvents();
    EXPECT_TRUE(RunLua(R"(
        local red, buffer, stream, event = Rgba(255, 0, 0, 255), CreateBuffer(8), CreateBufferStream(), Event()
        buffer:PokeInt(4, red)
        stream:WriteInt(red)
        stream:Seek(0)
        event.data = red
        EmitEvent(900, nil, red)
        for _, kept in ipairs({buffer:PeekInt(4), stream:ReadInt(), event.data, WaitEvent().data, iVec2(red).y}) do
            assert(kept == red - 2 ^ 32 and Red(kept) == 255 and Green(kept) == 0 and Alpha(kept) == 255)
        end
        for _, large in ipairs({2 ^ 32 + 5, 999999999999, math.huge}) do
            assert(iVec2(large).x == 2 ^ 31 - 1 and iVec2(-large).x == -2 ^ 31)
        end
    )"));
}

TEST(LuaFiles, ScriptsWriteReadAndMountFiles) {
    const TempFolder folder;
    folder.Write("in/note.txt", "packed");
    ASSERT_EQ(std::system(("cd '" + folder.Path() + "' && zip -qrm pack.zip in").c_str()), 0);
    Lua::Global("root", folder.Path());
    EXPECT_TRUE(RunLua(R"(
        local path = root .. "/ä/b/data.bin"
        assert(not CreateDir(root .. "/ä/b") and CreateDir(root .. "/ä/b", true))
        local out = WriteFile(path)
        out:WriteInt(-5)
        out:WriteString("Grüße")
        out:Close()
        assert(LoadDir(root .. "/ä/b")[1] == "data.bin" and FileSize(path) == 12)
        local buffer = LoadBuffer(path)
        assert(buffer:PeekInt(0) == -5 and buffer:PeekString(4) == "Grüße")
        fails(function() buffer:PeekInt(-1) end)
        fails(function() buffer:Resize(-1) end)
        DeleteFile(path)
        assert(FileType(path) == 0 and ReadFile(path) == nil and LoadPlugin(path) == nil)

        local package = LoadPackage(root .. "/pack.zip")
        assert(package.path == root .. "/pack.zip" and ReadFile(root .. "/in/note.txt"):ReadLine() == "packed")
        assert(GetPath(1.6) == GetPath(PATH_PROGRAMDATA) and Find("abc", "c") == 3 and Find("abc", "x") == 0)
    )"));
}

TEST(LuaEvents, ListenersFilterAndWaitEventCountsItemsFromOne) {
    Core::ClearEvents();
    EXPECT_TRUE(RunLua(R"(
        local source, seen = CreateBuffer(), {}
        ListenEvent(EVENT_KEYDOWN, source, function(event, extra) table.insert(extra, event.data) return event.data end, seen)
        ListenEvent(EVENT_WIDGETSELECT, nil, function() end)
        EmitEvent(EVENT_KEYDOWN, source, 0)
        EmitEvent(EVENT_KEYDOWN, source, 13, 4, 5)
        EmitEvent(EVENT_WIDGETSELECT)
        assert(#seen == 2)
        local event = WaitEvent()
        assert(event.data == 13 and event.source == source and event.position == iVec2(4, 5))
        assert(WaitEvent().data == 1 and not PeekEvent())
        EmitEvent(event)
        assert(seen[3] == 13)
    )"));
}

TEST(LuaMessages, BoxesAreShownOnceAndPrintedValuesAreText) {
    static std::vector<String> boxes;
    const auto previous = Core::SetMessageBoxHandler([](const Core::MessageBox& box) {
        boxes.push_back(box.text + "/" + box.title + (box.critical ? "!" : ""));
        return Core::MessageAnswer::Cancel;
    });
    const PrintCapture printed;
    EXPECT_TRUE(RunLua(R"(
        Print(Vec2(1, 2.5))
        Print(12)
        DebugLog("silent")
        Notify("a")
        assert(Confirm("b", "title", 1) == 0)
        Assert(CreateBuffer())
        fails(function() Assert(nil) end, "Assert failed.")
    )"));
    Core::SetMessageBoxHandler(previous);
    EXPECT_THAT(boxes, testing::ElementsAre("a/", "b/title!", "Assert failed./Runtime Error!"));
    EXPECT_THAT(printed.Lines(), testing::ElementsAre("1, 2.5", "12", "Assert failed."));
}

TEST(LuaMessages, BoxesOfErrorsNameTheLineOfTheScript) {
    static std::vector<String> boxes;
    boxes.clear();
    const auto previous = Core::SetMessageBoxHandler([](const Core::MessageBox& box) {
        boxes.push_back(box.text);
        return Core::MessageAnswer::Cancel;
    });
    const TempFolder folder;
    Lua::Global("script", folder.Write("Game.lua", R"(
        local function Fail() Assert(nil) end
        pcall(Fail)
        local routine = coroutine.create(function()
            Assert(nil) end)
        coroutine.resume(routine)
        pcall(coroutine.wrap(function() coroutine.yield(pcall(
            Fail)) end))
        local world = CreateWorld()
        local doors = {CreatePivot(world), CreatePivot(world)}
        for _, door in ipairs(doors) do door.Update = function() error("locked") end end
        pcall(world.Update, world)
    )"));
    EXPECT_TRUE(RunLua("RunScript(script)"));
    Core::SetMessageBoxHandler(previous);
    for (String& box : boxes) box = box.Replace(folder / "", "");
    EXPECT_THAT(boxes, testing::ElementsAre("Assert failed. (Game.lua:2)", "Assert failed. (Game.lua:5)",
                                            "Assert failed. (Game.lua:2)", testing::EndsWith(":11: locked")));
}

TEST(LuaMessages, FactoriesThatFailSayWhy) {
    const PrintCapture printed;
    EXPECT_TRUE(RunLua(R"(
        local world = CreateWorld()
        for _, create in ipairs({
            function() return CreateBox(world, 1, 1, 1, 0) end,
            function() return CreateSphere(world, 1, 1e6) end,
            function() return CreateTerrain(world, 63, 64) end,
            function() return CreateConvexHullCollider({Vec3()}) end,
            function() return CreateConvexHullCollider(CreateModel(world)) end,
            function() return CreateFramebuffer(nil) end,
            function() return CreateHingeJoint(0, 0, 0, 0, 1, 0, nil, CreatePivot(world)) end,
            function() return CreateInterface(nil) end,
            function() return CreateInterface(world, nil, iVec2(9)) end,
            function() return CreateLabel("", 0, 0, 9, 9, nil) end,
            function() return CreateMenu("", nil) end,
            function() return CreateNavAgent(nil) end,
            function() return CreatePixmap(0, 9) end,
            function() return CreateProcess("/no/such/program") end,
            function() return CreateTextureBuffer(0, 9) end,
            function() return LoadPlugin("missing") end,
        }) do
            assert(create() == nil)
            Print("next")
        end
    )"));
    const auto& lines = printed.Lines();
    ASSERT_EQ(lines.size(), 2 * printed.Count("next"));
    for (size_t i = 0; i < lines.size(); i += 2) EXPECT_THAT(lines[i], testing::StartsWith("Error: ")) << i / 2;
}

TEST(LuaObjects, CastsOfOtherObjectsGiveNil) {
    EXPECT_TRUE(RunLua(R"(
        local world = CreateWorld()
        for _, cast in ipairs({Camera, Light, Model, ModelBase, Widget, Window}) do
            assert(cast(world) == nil and cast(CreatePivot(world)) == nil and cast(nil) == nil and cast(3) == nil)
        end
        local light = CreateDirectionalLight(world)
        assert(Light(light) == light)
    )"));
}
