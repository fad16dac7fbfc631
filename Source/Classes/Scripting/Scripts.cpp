#include "Classes/Scripting/Lua.h"

#include "Classes/Core/Encoding.h"
#include "Classes/Core/Report.h"
#include "Classes/Files/Buffer.h"
#include "Classes/Files/FileSystem.h"
#include "Classes/Files/Process.h"
#include "Classes/Scripting/Sandbox.h"
#include "Classes/Scripting/VirtualMachine.h"
#include "Platform/System/ChildProcess.h"

#include <algorithm>
#include <cctype>
#include <cstdlib>

namespace BrelkEngine {
namespace {

bool errorsAreFatal = true;

/// A script error taken apart. `line` is 0 when the message names no place.
struct ScriptError {
    String text;
    WString file;
    int line = 0;
    Lua::Reference value = {}; ///< Unless it was a text.
};

/// The latest error of a script file, with its whole message as the text. When another script has run that file, the
/// text comes back within the other's error, but the place is still the one to look at.
ScriptError latestError;

/// Whether a script has called the engine and waits for the outcome.
bool IsScriptWaiting() {
    lua_State* L = Core::GetVirtualMachine().state;
    lua_Debug frame;
    return L && lua_getstack(L, 0, &frame);
}

/// Only an error that no script catches may end the program.
void LetScriptCatch(const Lua::Detail::PassingError& error) {
    if (errorsAreFatal && IsScriptWaiting()) throw error;
}

void ReportError(const Lua::Detail::PassingError& error) {
    LetScriptCatch(error);
    String line;
    for (const String& part : String(error.what()).Split("\n")) line += (line.empty() ? "" : "|") + part.Trim();
    Print("Error: " + line);
    if (!errorsAreFatal) return;
    SetPrintEnabled(false);
    std::exit(EXIT_FAILURE);
}

/// Lua parses neither UTF-16 nor a byte order mark.
std::optional<String> ReadScript(const WString& path) {
    const auto buffer = LoadBuffer(path, LOAD_QUIET);
    if (!buffer) return std::nullopt;
    std::string storage;
    return String(Core::DecodeText(buffer->Bytes(), storage));
}

bool ReportUnreadable(const WString& path) {
    Print(String("Error: Failed to read file \"" + path + "\"."));
    return false;
}

String DisplayPath(const WString& path) {
    const WString folder = CurrentDir() + "/";
    return path.StartsWith(folder) ? path.Mid(folder.GetSize()) : path;
}

String DescribePlace(const WString& file, int line) {
    return DisplayPath(file) + ":" + String(line);
}

/// The coroutine that the running function of this state has resumed, if it did: the argument of coroutine.resume(), or
/// an upvalue of what coroutine.wrap() gave.
lua_State* FindResumed(lua_State* L, lua_Debug& frame) {
    const int top = lua_gettop(L);
    lua_State* resumed = lua_getlocal(L, &frame, 1) ? lua_tothread(L, -1) : nullptr;
    if (!resumed) {
        lua_getinfo(L, "f", &frame);
        resumed = lua_getupvalue(L, -1, 1) ? lua_tothread(L, -1) : nullptr;
    }
    lua_settop(L, top);
    return resumed;
}

/// Whether it holds the ":12:" of an error from a script.
bool NamesLine(const String& message) {
    for (size_t colon = message.find(':'); colon != String::npos; colon = message.find(':', colon + 1)) {
        const size_t end = message.find_first_not_of("0123456789", colon + 1);
        if (end != String::npos && end > colon + 1 && message[end] == ':') return true;
    }
    return false;
}

/// Takes "name:12: " off the front of the text, where `name` is how Lua's messages abbreviate the file.
bool TakeLocation(ScriptError& error, const String& name, const WString& file) {
    if (!error.text.StartsWith(name + ":")) return false;
    const String rest = error.text.Mid(name.GetSize() + 1);
    const size_t digits = rest.find_first_not_of("0123456789");
    if (digits == 0 || digits == String::npos || rest[digits] != ':') return false;
    error = {rest.Mid(static_cast<int>(digits) + 1).Trim(), file, rest.ToInt(), error.value};
    return true;
}

/// The error handler of a script file. It finds the full path while the failing function is still on the stack.
int LocateError(lua_State* L) {
    auto& error = *static_cast<ScriptError*>(lua_touserdata(L, lua_upvalueindex(1)));
    Lua::Detail::NoteErrorPlace(L);
    const auto raised = Lua::Detail::GetError(L);
    error = {String(raised.what()), {}, 0, raised.value};
    lua_Debug frame;
    for (int level = 1; lua_getstack(L, level, &frame); ++level) {
        lua_getinfo(L, "S", &frame);
        if (frame.source[0] == '@' && TakeLocation(error, frame.short_src, frame.source + 1)) break;
    }
    return 1;
}

/// How Lua's messages name a chunk. Empty when there is no memory left to find out.
String AbbreviatedName(lua_State* L, const String& chunkName) {
    lua_Debug function;
    if (luaL_loadbuffer(L, "", 0, chunkName.c_str()) != 0) {
        lua_pop(L, 1);
        return {};
    }
    lua_getinfo(L, ">S", &function);
    return function.short_src;
}

/// An error in a function that the engine called, such as an entity's Update, arrives with the place of the engine
/// call in front of its own. This moves on to the place where it arose, if that is in a script that has run.
void TakeInnermostLocation(lua_State* L, ScriptError& error) {
    const auto take = [&](const WString& file) { return TakeLocation(error, AbbreviatedName(L, "@" + file), file); };
    while (std::ranges::any_of(Core::GetVirtualMachine().importedScripts, take)) {
    }
}

/// As LoadChunk, but compiles a file again only after it has changed.
int LoadScript(lua_State* L, const std::string& code, const WString& file, const String& chunkName) {
    Lua::Detail::CompiledScript& script = Core::GetVirtualMachine().compiledScripts[file];
    if (!script.function || script.code != code) {
        if (const int status = Lua::Detail::LoadChunk(L, code, chunkName.c_str())) return status;
        script = {code, Lua::Reference(L, -1)};
        return 0;
    }
    script.function.Push(L);
    lua_pushvalue(L, LUA_GLOBALSINDEX); // the script may have chosen another environment
    lua_setfenv(L, -2);
    return 0;
}

std::optional<ScriptError> RunChunk(const String& code, const WString& file) {
    const Lua::StackGuard guard;
    lua_State* L = Lua::Detail::StateWithRoom();
    const String chunkName = "@" + file;
    ScriptError error;
    lua_pushlightuserdata(L, &error);
    lua_pushcclosure(L, LocateError, 1);
    if (LoadScript(L, code, file, chunkName) != 0) {
        error.text = Lua::Detail::ErrorText(L);
        TakeLocation(error, AbbreviatedName(L, chunkName), file);
        return error;
    }
    const int status = lua_pcall(L, 0, 0, -2);
    if (status == 0) return std::nullopt;
    if (status != LUA_ERRRUN) error = {Lua::Detail::ErrorText(L), {}, 0}; // the handler has not run
    TakeInnermostLocation(L, error);
    return error;
}

/// Opens the failing line with the project's command. The arguments are split before the file's name goes in.
void StartErrorCommand(const ScriptError& error) {
    const WString command = JsonToWString(GetEngine()->GetProjectSetting("luaErrorCommand"));
    if (command.empty() || FileType(error.file) != FILE_FILE) return;
    auto arguments = SplitArguments(JsonToWString(GetEngine()->GetProjectSetting("luaErrorCommandArguments")));
    for (String& argument : arguments)
        argument = argument.Replace("$BaseDir", AppDir())
                       .Replace("$CurrentLine", String(error.line))
                       .Replace("$CurrentFile", error.file);
    if (!Platform::ChildProcess::StartDetached(String(FindExecutable(command)), {arguments.begin(), arguments.end()}))
        Print("Warning: Failed to start \"" + command + "\".");
}

void ReportFileError(ScriptError error) {
    if (!error.text.empty()) error.text[0] = static_cast<char>(std::toupper(static_cast<unsigned char>(error.text[0])));
    const String message =
        error.text + (error.line > 0 ? " (" + DescribePlace(error.file, error.line) + ")" : String());
    const bool isEcho = !latestError.text.empty() && error.text.Contains(latestError.text);
    if (!isEcho) latestError = {{}, error.file, error.line};
    latestError.text = message;
    const Lua::Detail::PassingError passing(message, error.value);
    LetScriptCatch(passing);
    if (latestError.line > 0) StartErrorCommand(latestError);
    ReportError(passing);
}

/// The script's path as it is spelled on disk, or empty. Of "a.LUA" and "a.lua", a newer "a.lua" wins.
WString ResolveScript(const WString& path) {
    const WString absolute = FindProgramData(path);
    const WString file = FileType(absolute, false) == FILE_FILE ? absolute : FixPathCase(absolute);
    if (file.empty()) return {};
    const WString lowerCase = StripExt(file) + ".lua";
    return lowerCase != file && FileTime(lowerCase) > FileTime(file) ? lowerCase : file;
}

bool RunScriptFile(const WString& file) {
    Print("Running script \"" + DisplayPath(file) + "\"");
    const auto code = ReadScript(file);
    if (!code) return ReportUnreadable(file);
    const auto error = RunChunk(*code, file);
    if (error) ReportFileError(*error);
    return !error;
}

std::set<WString>& ImportedScripts() {
    Lua::GetState();
    return Core::GetVirtualMachine().importedScripts;
}

/// Counts a script as imported. It does so during the run already, so that scripts which import each other come to an
/// end, and no longer if the run fails.
struct ImportMark {
    explicit ImportMark(const WString& file) : file(file) { ImportedScripts().insert(file); }
    ~ImportMark() {
        if (!succeeded) ImportedScripts().erase(file);
    }

    const WString& file;
    bool succeeded = false;
};

} // namespace

bool RunScript(const WString& path) {
    if (ExtractExt(path).Lower() != "lua" || path.Contains("\"")) return Lua::ExecuteString(path.ToUtf8());
    const WString file = ResolveScript(path);
    if (file.empty()) return ReportUnreadable(path);
    ImportMark mark(file);
    return mark.succeeded = RunScriptFile(file);
}

void RunScripts(const WString& folder) {
    const WString found = FindProgramData(folder);
    for (const WString& name : LoadDir(found)) {
        const WString path = found + "/" + name;
        if (FileType(path) == FILE_FOLDER)
            RunScripts(path);
        else if (ExtractExt(name).Lower() == "lua")
            RunScript(path);
    }
}

bool import(const String& path) {
    const WString absolute = AbsolutePath(path);
    latestError = {};
    if (ImportedScripts().contains(ResolveScript(absolute)) || RunScript(absolute)) return true;
    const String message = "Failed to import file \"" + absolute + "\".";
    if (!latestError.text.empty()) latestError = {message, {}, 0}; // the command has shown its place already
    RuntimeError(message);
}

namespace Lua {

int Detail::NoteErrorPlace(lua_State* L) {
    if (lua_isstring(L, -1)) return 1;
    auto& machine = Core::GetVirtualMachine();
    const void* passed = std::exchange(machine.passedError, nullptr);
    if (passed && passed == lua_topointer(L, -1)) return 1; // its own place is known
    String place;
    lua_Debug frame;
    for (int level = 1; place.empty() && lua_getstack(L, level, &frame); ++level) {
        luaL_where(L, level);
        place = lua_tostring(L, -1);
        lua_pop(L, 1);
    }
    machine.errorText = place + "Unknown Lua error.";
    return 1;
}

int Detail::CallFromEngine(lua_State* L, int argumentCount, int resultCount) {
    auto& machine = Core::GetVirtualMachine();
    const int handler = lua_gettop(L) - argumentCount;
    lua_rawgeti(L, LUA_REGISTRYINDEX, machine.errorHandler);
    lua_insert(L, handler);
    ++machine.schedule.engineCalls;
    const int status = lua_pcall(L, argumentCount, resultCount, handler);
    --machine.schedule.engineCalls;
    lua_remove(L, handler);
    return status;
}

std::string Detail::ErrorText(lua_State* L) {
    return lua_isstring(L, -1) ? std::string(ReadText(L, -1)) : Core::GetVirtualMachine().errorText;
}

Detail::PassingError Detail::GetError(lua_State* L) {
    return {ErrorText(L), lua_isstring(L, -1) ? Reference() : Reference(L, -1)};
}

void Detail::RaiseError(lua_State* L) {
    const PassingError error = GetError(L);
    lua_pop(L, 1);
    try {
        RuntimeError(String(error.what()));
    } catch (const ReportedError&) {
        throw error;
    }
}

int Detail::PassOn(lua_State* L, const PassingError& error) {
    auto& machine = Core::GetVirtualMachine();
    machine.errorText = error.what();
    error.value.Push(L);
    machine.passedError = lua_topointer(L, -1);
    return lua_error(L);
}

String Detail::FindScriptPlace(const WString& message) {
    if (!Core::IsMainThread() || NamesLine(message)) return {};
    lua_State* L = Core::GetVirtualMachine().state;
    lua_Debug frame;
    while (lua_State* resumed = lua_getstack(L, 0, &frame) ? FindResumed(L, frame) : nullptr) L = resumed;
    for (int level = 0; lua_getstack(L, level, &frame); ++level) {
        lua_getinfo(L, "Sl", &frame);
        if (frame.currentline > 0 && frame.source[0] == '@') return DescribePlace(frame.source + 1, frame.currentline);
    }
    return {};
}

void SetErrorsFatal(bool fatal) {
    errorsAreFatal = fatal;
}

bool Call(int argumentCount, int resultCount, int errorHandler) {
    lua_State* L = GetState();
    const int status = errorHandler ? lua_pcall(L, argumentCount, resultCount, errorHandler)
                                    : Detail::CallFromEngine(L, argumentCount, resultCount);
    if (status == 0) return true;
    ReportError(Detail::GetError(L));
    return false;
}

bool ExecuteString(const std::string& code) {
    const StackGuard guard;
    lua_State* L = Detail::StateWithRoom();
    if (Detail::LoadChunk(L, code, code.c_str()) == 0) return Call(0, 0);
    ReportError(Detail::GetError(L));
    return false;
}

bool CompileString(const std::string& code) {
    const StackGuard guard;
    lua_State* L = Detail::StateWithRoom();
    if (Detail::LoadChunk(L, code, "") == 0) return true;
    Print("Lua:" + Detail::ErrorText(L));
    return false;
}

bool CompileFile(const WString& path) {
    const auto code = ReadScript(path);
    return code && CompileString(*code);
}

} // namespace Lua
} // namespace BrelkEngine
