#include "Classes/Files/FileSystem.h"
#include "Classes/GUI/Interface.h"
#include "Classes/GUI/Window.h"
#include "Editor/Windows/Console.h"
#include "Tests/Editor/Support/EditorTest.h"
#include "Tests/Engine/Support/RunLua.h"
#include "Tests/Support/Samples.h"

namespace BrelkEngine::Testing {
namespace {

using namespace Editor;
using testing::EndsWith;

class EditorScripting : public EditorTest {
protected:
    /// The console is shown only while a folder is open.
    void SetUp() override {
        folder.Write("Brelk.json", "{}");
        Start();
        program->OpenFolder(folder.Path());
        Settle();
    }

    void Enter(const WString& line) {
        program->console->inputfield->SetText(line);
        EmitEvent(EVENT_WIDGETACTION, program->console->inputfield, 0, 0, 0, 0, 0, nullptr, line);
        Settle();
    }

    static String Log() { return program->console->log->GetText(); }
};

TEST_F(EditorScripting, ThePromptRunsCommandsAndShowsValues) {
    const struct {
        const char *input, *logEnd;
    } cases[] = {
        {"x1 = 6 * 7", "\n> x1 = 6 * 7"},
        {" x1 ", "* 7\n42"},
        {"missing", "\nnil"},
        {"program", "\nuserdata"},
        {"Print(program.title)", "\nBrelk Engine"},
        {"Print(tostring(FormatBytes(1023.6) == FormatBytes(1024)))", "\ntrue"},
    };
    for (const auto& [input, logEnd] : cases) {
        Enter(input);
        EXPECT_THAT(Log(), EndsWith(logEnd));
        EXPECT_EQ(program->console->inputfield->GetText(), "");
    }
    Enter("program.console.log.text = '' Print('anew')");
    EXPECT_EQ(Log(), "anew");
    EXPECT_TRUE(boxes.empty());
}

TEST_F(EditorScripting, PastedLinesStayApart) {
    const auto& prompt = program->console->inputfield;
    desktop.clipboard = "-- the first is a comment\r\nx1 = 6 -- so is this\n\nx1 = x1 * 7\n";
    prompt->Activate();
    prompt->Paste();
    for (const char* way : {"pasted", "recalled"}) {
        Enter(prompt->GetText());
        Enter("x1");
        EXPECT_THAT(Log(), EndsWith("\n42")) << way;
        Enter("x1 = 0");
        for (int i = 0; i < 3; ++i) program->window->SendEvent(EVENT_KEYDOWN, KEY_UP);
    }
}

TEST_F(EditorScripting, ArrowKeysBrowseTheHistory) {
    for (const char* line : {"a = 1", "b", "c = 3"}) Enter(line);
    const std::pair<int, const char*> steps[] = {{KEY_UP, "c = 3"},  {KEY_UP, "b"},   {KEY_UP, "a = 1"},
                                                 {KEY_UP, "a = 1"},  {KEY_DOWN, "b"}, {KEY_DOWN, "c = 3"},
                                                 {KEY_DOWN, "c = 3"}};
    for (const auto& [key, line] : steps) {
        program->window->SendEvent(EVENT_KEYDOWN, key);
        EXPECT_EQ(program->console->inputfield->GetText(), line);
    }
}

TEST_F(EditorScripting, ThePromptKeepsTheKeyboardAfterABox) {
    Core::SetMessageBoxHandler([](const Core::MessageBox&) {
        program->window->SendEvent(EVENT_WINDOWDEACTIVATE); // as a real one does
        return Core::MessageAnswer::Yes;
    });
    for (const char* line : {"error('wrong')", "Notify('hello')"}) {
        Enter(line);
        EXPECT_EQ(program->ui->GetFocus(), program->console->inputfield) << line;
    }

    // What was being typed stays, and goes on.
    program->console->inputfield->SetText("unfinish");
    Print("Error: from elsewhere");
    Settle();
    program->window->SendEvent(EVENT_KEYCHAR, 'e');
    EXPECT_EQ(program->console->inputfield->GetText(), "unfinishe");
}

TEST_F(EditorScripting, ErrorsGetTheirPageAndOneBoxForEachPass) {
    const Console& console = *program->console;
    Print("Warning: careful");
    Settle();
    EXPECT_EQ(console.warninglog->GetItemText(0), "careful");
    EXPECT_FALSE(console.log->GetHidden());

    Print("Error: a\n b \nc");
    Settle();
    EXPECT_EQ(console.errorlog->GetItemText(0), "abc");
    EXPECT_TRUE(console.log->GetHidden() && !console.errorlog->GetHidden());

    Enter("Print('Error: first') error('second')");
    ASSERT_EQ(boxes.size(), 2u);
    EXPECT_EQ(boxes[0].text, "abc");
    EXPECT_EQ(boxes[1].text, "2 errors occurred.");
}

TEST_F(EditorScripting, ScriptsWriteOnlyWhatTheUserChoseToSave) {
    chosenPath = folder / "Größe.txt";
    EXPECT_TRUE(RunLua(R"(
        local path = RequestFile("Open", "", "Text:txt", 0, false)
        assert(WriteFile(path) == nil and OpenFile(path) == nil)
        RequestFile("Save", "", "Text:txt", 0, true)
        assert(WriteFile(path .. "2") == nil)
        local source = AppDir() .. "/config.json"
        assert(not (CreateFile("new") or CopyFile(source, "new") or CopyDir(AppDir() .. "/Scripts", ".") or
                    DownloadFile("http://127.0.0.1:1/", "new")))
        assert(CopyFile(source, path) and CreateFile(path))
        local stream = WriteFile((path:gsub("Gr", "gr"):gsub("txt$", "TXT")))
        stream:WriteLine("saved")
        stream:Close()
    )"));
    EXPECT_THAT(LoadDir(folder.Path()), testing::ElementsAre("Brelk.json", "Größe.txt"));
    EXPECT_EQ(ReadBytes(chosenPath), "saved\r\n");
}

TEST_F(EditorScripting, TheSandboxLeavesNoWayBackAndOutlastsARestart) {
    folder.Write("plain.lua", "return 7");
    folder.Write("native.so", "not a library");
    program->OpenFolder(folder.Path());
    const char* attempts = R"(
        assert(not (io or os or package or WriteFile or CreateProcess or RunFile or LoadPlugin or CreateBuffer(1).Save))
        for _, name in ipairs{"io", "os", "package", "native", "native.sub"} do
            local found, message = pcall(require, name)
            assert(not found and not message:find("%.so"), name)
        end
        assert(require("debug") == debug and next(debug) == "traceback" and next(debug, "traceback") == nil)
        assert(getfenv(require).loadlib == nil and require("_G").io == nil)
        assert(require("plain") == 7)
    )";
    Choose("Enable Sandboxing");
    EXPECT_TRUE(RunLua(attempts));
    Start();
    EXPECT_TRUE(RunLua(attempts));

    answer = Core::MessageAnswer::Cancel;
    Choose("Enable Sandboxing");
    EXPECT_TRUE(program->IsSandboxed());
    answer = Core::MessageAnswer::Yes;
    for (int i = 0; i < 3; ++i) Choose("Enable Sandboxing");
    EXPECT_FALSE(printed.Contains("Error: "));
    Start();
    EXPECT_TRUE(RunLua("assert(io and os)"));
}

TEST_F(EditorScripting, TheSandboxReachesNoServer) {
    Choose("Enable Sandboxing");
    EXPECT_TRUE(RunLua("assert(not ReadFile('http://127.0.0.1:1/secret'))"));
    EXPECT_TRUE(printed.Contains("Network access is switched off"));
}

TEST_F(EditorScripting, TheSandboxLoadsSourceCodeButNoPrecompiledCode) {
    folder.Write("text.lua", "#!/usr/bin/lua\nreturn 7, 8");
    ASSERT_TRUE(RunLua(R"(
        compiled = string.dump(function() ran = true end)
        for name, start in pairs{["compiled.lua"] = "", ["hidden.lua"] = "#!\n", ["marked.lua"] = "\239\187\191"} do
            local file = io.open(name, "wb")
            file:write(start, compiled)
            file:close()
        end
        RunScript("compiled.lua")
        assert(ran)
        ran, debug = false, true -- a script's own use of the name must not keep the sandbox from closing
    )"));
    Choose("Enable Sandboxing");
    EXPECT_TRUE(RunLua(R"(
        local function Letters(text) return text:gmatch(".") end
        assert(not (loadstring(compiled) or load(Letters(compiled)) or pcall(require, "io")))
        for _, name in ipairs{"compiled", "hidden", "marked"} do
            local file = name .. ".lua"
            assert(not (loadfile(file) or pcall(dofile, file) or pcall(require, name)), name)
            RunScript(file)
            assert(not pcall(import, file), name)
        end
        assert(not ran)
        assert(loadstring("return 7")() == 7 and load(Letters("return 7"))() == 7 and loadfile("text.lua")() == 7)
        assert(select(2, dofile("text.lua")) == 8 and require("text") == 7)
    )"));
    EXPECT_TRUE(printed.Contains("Error: Precompiled code is not allowed in the sandbox"));
}

TEST_F(EditorScripting, RunScriptNeverRunsAFileName) {
    chosenPath = folder.Write("a.lua", "ran = true");
    Choose("Run Script");
    chosenPath = "ran = false --\".lua";
    Choose("Run Script");
    EXPECT_TRUE(RunLua("assert(ran)"));
    EXPECT_EQ(printed.Count("Error: Failed to execute script"), 1);
}

TEST_F(EditorScripting, ScriptsReachTheProgramButCannotTakeItsWindowAway) {
    EXPECT_TRUE(RunLua(R"(
        assert(program.optionsdialog == program.optionsdialog and program.optionsdialog.window ~= program.window)
        assert(program.console.log and program.world and program.sidepanel == nil and EVENT_PROGRAMSTART == 11002)
        assert(not pcall(function() program.window = nil end))
        program:UpdateLayout()
        program:ResetLayout()
    )"));
}

TEST_F(EditorScripting, TheDocumentedScriptAddsAMenuEntry) {
    EXPECT_TRUE(RunLua(ReadSamples("Docs/Editor.md", "lua").at(0)));
    EmitEvent(EVENT_PROGRAMSTART);
    Settle();
    EmitEvent(EVENT_WIDGETACTION, program->menu->FindChild("Greet"));
    Settle();
    EXPECT_TRUE(printed.Contains("Hello from Brelk"));
}

TEST_F(EditorScripting, BadArgumentsLeaveTheEditorWorking) {
    EXPECT_TRUE(RunLua(R"(
        local pivot = CreatePivot(program.world)
        local object = CreateSceneObject(pivot)
        local stray = CreateWindow("Stray", 0, 0, 64, 64, GetDisplays()[1])
        local values = {false, -1, 3, 1e30, 0 / 0, "", "\255\0", {}, print, pivot, object, program, program.console,
                        program.optionsdialog, program.assetbrowser, program.menu, CreateWorld(), stray, n = 19}
        local function Call(target, ...)
            for i = 1, values.n do
                pcall(target, values[i])
                pcall(target, ..., values[i])
                pcall(target, ..., values[i], values[i])
            end
        end

        for _, target in ipairs{WriteFile, OpenFile, RequestFile, FormatTime, FormatDate, FormatBytes} do
            Call(target, "")
        end
        Call(CreateSceneObject, pivot)
        local samples = {[ProgramClass] = program, [Console] = program.console, [SceneObject] = object,
                         [OptionsWindow] = program.optionsdialog, [PropertyGridClass] = program.menu}
        for class, sample in pairs(samples) do
            for name, member in pairs(class) do
                if type(member) ~= "function" then
                    for i = 1, values.n do pcall(function() sample[name] = values[i] end) end
                elseif name ~= "Quit" then
                    Call(member, sample)
                end
            end
        end

        for class in pairs(samples) do
            for _, members in ipairs{class, WidgetClass, PanelClass} do
                for name, member in pairs(members) do
                    local empty = class()
                    if type(member) == "function" and name ~= "Quit" then Call(member, empty) end
                    for i = 1, values.n do pcall(function() empty[name] = values[i] end) end
                    pcall(function() return empty[name], empty.debug end)
                end
            end
        end
        program:ResetLayout()
        for _, sample in pairs(samples) do sample:debug() end
    )"));
    Print("Warning: still here");
    Print("Error: still here");
    Choose("Options");
    Choose("Status Bar");
    EXPECT_TRUE(program->OpenFolder(folder.Path()));
}

} // namespace
} // namespace BrelkEngine::Testing
