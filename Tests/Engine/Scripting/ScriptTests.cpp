#include "Classes/Core/Report.h"
#include "Classes/Files/FileSystem.h"
#include "Classes/Files/Process.h"
#include "Classes/Math/Vector.h"
#include "Classes/Scripting/Binding.h"
#include "Tests/Engine/Support/RunLua.h"
#include "Tests/Support/Folders.h"
#include "Tests/Support/WaitUntil.h"

#include <gmock/gmock.h>
#include <thread>

using namespace BrelkEngine;
using namespace BrelkEngine::Testing;
using testing::HasSubstr;

namespace {

struct Outcome {
    int exitCode;
    std::vector<String> errors;
    String output;
};

/// Runs the RunScript program with `folder` as the current one.
Outcome RunProgram(const TempFolder& folder, const String& script, const String& program = BinFolder() + "/RunScript") {
    const auto process = CreateProcess("/usr/bin/env", {"-C", folder.Path(), program, script});
    Outcome outcome{process->Wait(), {}, process->outputStream->ReadString()};
    for (const String& line : outcome.output.Split("\n"))
        if (line.StartsWith("Error: ")) outcome.errors.push_back(line);
    return outcome;
}

} // namespace

TEST(RunScriptProgram, RunsTheExampleAndClosesForgottenFiles) {
    const TempFolder folder;
    const Outcome hello = RunProgram(folder, RepositoryFolder() + "/Examples/Hello.lua");
    EXPECT_EQ(hello.exitCode, 0);
    EXPECT_THAT(hello.output, HasSubstr("x = 12."));

    folder.Write("write.lua", "\xEF\xBB\xBFout = WriteFile('out.txt') out:WriteString('kept', false)");
    EXPECT_EQ(RunProgram(folder, "write.lua").exitCode, 0);
    EXPECT_EQ(ReadBytes(folder / "out.txt"), "kept");
}

TEST(RunScriptProgram, AnErrorPrintsOneLineAndExitsWithOne) {
    const TempFolder folder;
    folder.Write("inner.lua", "function Fail()\n error('deep') end");
    folder.Write("table.lua", "\nerror({code = 5})");
    const std::pair<const char*, const char*> cases[] = {
        {"\nerror('ratio 1:2: too low\\n  see above')", "Error: Ratio 1:2: too low|see above (main.lua:2)"},
        {"x = = 1", "Error: Unexpected symbol near '=' (main.lua:1)"},
        {"\nerror({})", "Error: Unknown Lua error. (main.lua:2)"},
        {"import('table.lua')", "Error: Unknown Lua error. (table.lua:2)"},
        {"w = CreateWorld() e = CreatePivot(w)\nfunction e:Update()\nerror() end w:Update()",
         "Error: Unknown Lua error. (main.lua:3)"},
        {"RuntimeError('stop')", "Error: Stop (main.lua:1)"},
        {"import('inner.lua') Fail()", "Error: Deep (inner.lua:2)"},
        {"import('inner.lua') w = CreateWorld() e = CreatePivot(w) e.Update = Fail w:Update()",
         "Error: Deep (inner.lua:2)"},
        {"ListenEvent(9, nil, function() error('late', 0) end) EmitEvent(9)", "Error: Late (main.lua:1)"},
        {"ListenEvent(0, nil, function() error('deaf', 0) end) Print('x')", "Error: deaf"},
    };
    for (const auto& [code, line] : cases) {
        folder.Write("main.lua", code);
        const Outcome outcome = RunProgram(folder, "main.lua");
        EXPECT_EQ(outcome.exitCode, 1) << code;
        EXPECT_THAT(outcome.errors, testing::ElementsAre(line));
    }
    EXPECT_EQ(RunProgram(folder, "missing.lua").exitCode, 1);
}

TEST(RunScriptProgram, GoesOnAfterAnErrorThatAScriptCatches) {
    const TempFolder folder;
    folder.Write("broken.lua", "Break()");
    folder.Write("main.lua", R"(
        local world = CreateWorld()
        local box = CreateBox(world)
        local thrown
        function Break() error(thrown, 0) end
        ListenEvent(900, nil, Break)
        box.Use = Break
        box:Connect("Used", "Use", box)
        local cases = {
            function() world:ForEachEntityInArea(Aabb(-1, -1, -1, 1, 1, 1), Break) end,
            function() EmitEvent(900) end,
            function() box:FireOutputs("Used") end,
            function() import("broken.lua") end,
            function() box:AddComponent("broken.lua") end,
        }
        for i, case in ipairs(cases) do
            thrown = "broken"
            local succeeded, message = pcall(case)
            assert(not succeeded and message:lower():find("broken"), i)
            thrown = {code = 5}
            succeeded, message = pcall(case)
            assert(not succeeded and message == thrown, i)
        end
        assert(entity == nil)
    )");
    const Outcome outcome = RunProgram(folder, "main.lua");
    EXPECT_EQ(outcome.exitCode, 0) << outcome.output;
    EXPECT_THAT(outcome.errors, testing::IsEmpty());
}

TEST(RunScriptProgram, IsNotDisturbedByScriptsThatExtendTheEditor) {
    const TempFolder folder;
    const String program = folder / "RunScript", attach = "/Scripts/Start/AttachScript.lua";
    ASSERT_TRUE(CopyFile(BinFolder() + "/RunScript", program));
    folder.Write(attach, ReadBytes(BinFolder() + attach));
    folder.Write("Scripts/Start/Menu.lua", "program.menu:AddItem('Bake')");
    folder.Write("Part.lua", "entity.part = 'wheel'");
    folder.Write("main.lua", "car = CreatePivot(nil) assert(car:AddComponent('Part.lua') and car.part == 'wheel')");
    EXPECT_EQ(RunProgram(folder, "main.lua", program).exitCode, 0);
}

TEST(RunScriptProgram, TheErrorCommandGetsTheWholePathAsOneArgument) {
    const TempFolder folder;
    folder.Write("record.sh", "printf '%s\\n' \"$@\" > partial && mv partial arguments");
    folder.Write("Brelk.json", R"({"project": {"luaErrorCommand": "sh",
                                   "luaErrorCommandArguments": "record.sh +$CurrentLine $CurrentFile"}})");
    const String script = folder.Write(String(80, 'X') + "/a: --evil $BaseDir.lua", "\n\nerror('no')");
    EXPECT_EQ(RunProgram(folder, script).exitCode, 1);
    EXPECT_TRUE(WaitUntil([&] { return !ReadBytes(folder / "arguments").empty(); }));
    EXPECT_EQ(ReadBytes(folder / "arguments"), "+3\n" + script + "\n");

    // It shows the script that fails, and not those that have run it.
    DeleteFile(folder / "arguments");
    folder.Write("outer.lua", "import('inner.lua')");
    folder.Write("inner.lua", "\nCreatePivot(nil):AddComponent('part.lua')");
    const String part = folder.Write("part.lua", "\n\n\nerror('no')");
    EXPECT_EQ(RunProgram(folder, "outer.lua").exitCode, 1);
    EXPECT_TRUE(WaitUntil([&] { return !ReadBytes(folder / "arguments").empty(); }));
    EXPECT_EQ(ReadBytes(folder / "arguments"), "+4\n" + part + "\n");
}

TEST(GarbageCollection, FollowsTheSizeOfWhatScriptsDrop) {
    EXPECT_TRUE(RunLua(R"(
        local world = CreateWorld()
        local makers = {
            buffers = function() return CreateBuffer(4 * 2^20) end,
            terrains = function() return CreateTerrain(world, 512, 512) end,
            meshes = function() return CreateNavMesh(world, 64, 8, 64, 4, 4, 0.25, 0.4, 1.8, 0.4) end,
        }
        for name, make in pairs(makers) do
            collectgarbage()
            local alive, kept = setmetatable({}, {__mode = "k"})
            for _ = 1, 100 do
                kept = make()
                alive[kept] = true
            end
            local count = 0
            for _ in pairs(alive) do count = count + 1 end
            assert(count < 60, count .. " " .. name)
        end
    )"));
}

TEST(Import, RunsAFileOnceButRetriesOneThatFailed) {
    const TempFolder folder;
    folder.Write("Cycle.lua", "runs = (runs or 0) + 1 import(root .. '/Cycle.lua')");
    folder.Write("Shaky.lua", "assert(ready)");
    Lua::Global("root", folder.Path());
    EXPECT_TRUE(RunLua(R"(
        assert(import(root .. "/Cycle.lua") and import(root .. "/CYCLE.lua") and runs == 1)
        for _ = 1, 2 do fails(function() import(root .. "/Shaky.lua") end, "Failed to import file") end
        ready = true
        assert(import(root .. "/Shaky.lua"))
        RunScript("fromCode = 'a.lua'")
        assert(fromCode)
    )"));

    RunScripts("Scripts/Start"); // beside the program
    EXPECT_TRUE(RunLua("assert(__AttachScript__)"));
}

TEST(LuaStack, FailuresLeaveTheStackAsItWas) {
    Lua::SetErrorsFatal(false);
    const Lua::StackGuard guard;
    Lua::PushVec3({1, 2, 3});
    EXPECT_FALSE(Lua::ExecuteString("error('x')"));
    EXPECT_FALSE(Lua::CompileString("not lua"));
    EXPECT_TRUE(Lua::CompileString("error('never run')"));
    Lua::PushNumber(1);
    EXPECT_THROW(Lua::SetField("nothing", -2), ReportedError);
    EXPECT_THROW(Lua::SetStackSize(Lua::GetStackSize() + 1), ReportedError);
    EXPECT_EQ(Lua::ToVec3(), Vec3(1, 2, 3));
}

TEST(LuaStack, ValuesRenderAsText) {
    const std::pair<const char*, const char*> cases[] = {
        {"{a = 1}", "{a=1}"}, {"{'x\\ny', {1}}", "{1=\"x y\",2={}}"}, {"print", "[Function]"}, {"Vec2(1, 2)", "1, 2"}};
    for (const auto& [code, text] : cases) {
        const Lua::StackGuard guard;
        ASSERT_TRUE(RunLua("value = " + String(code)));
        Lua::GetGlobal("value");
        EXPECT_EQ(Lua::ValueToString(-1, 1, false), text);
    }
}

TEST(Debugger, GetsTheLinesOfOtherThreadsInOrderWhenFlushed) {
    Lua::FlushDebuggerPrints(); // whatever this process has printed so far
    ASSERT_TRUE(RunLua("heard = '' debuggee = {print = function(line) heard = heard .. line Print('echo') end}"));
    std::thread([] {
        Print("a");
        Print("b");
    }).join();
    EXPECT_TRUE(RunLua("assert(heard == '')"));
    Lua::FlushDebuggerPrints();
    std::thread([] { Print("c"); }).join();
    EXPECT_TRUE(RunLua("Print('d') debuggee = nil assert(heard == 'abcd', heard)"));
}
