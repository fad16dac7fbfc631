#include "Editor/Program.h"

#include "Classes/Core/Report.h"
#include "Classes/Scripting/Lua.h"

namespace BrelkEngine::Editor {
namespace {

/// Everything that writes files, starts programs, reaches the network or loads native code.
constexpr const char* UNSAFE_GLOBALS[] = {
    "DeleteFile",   "DeleteDir",    "WriteFile", "OpenFile",     "RunFile",  "CreateFile", "CreateDir",
    "CopyFile",     "CopyDir",      "Command",   "DownloadFile", "FetchUrl", "LoadPlugin", "CreateProcess",
    "CreateServer", "CreateClient", "io",        "os",           "package",
};

/// Closes the other ways to those libraries. `require` keeps its loaders for preloaded modules and Lua files, and of
/// the debug library only the traceback stays, since the rest reads the registry, environments and upvalues.
constexpr const char* CLOSE_BACK_DOORS = R"(
    if not (debug and debug.getregistry) then return end
    local loaded, package = debug.getregistry()._LOADED, debug.getfenv(require)
    package.loaders = {package.loaders[1], package.loaders[2]}
    package.loadlib, package.cpath = nil, ""
    loaded.io, loaded.os, loaded.package = nil, nil, nil
    for name in pairs(debug) do
        if name ~= "traceback" then debug[name] = nil end
    end
)";

} // namespace

void Program::SetSandboxed(bool on) {
    if (on == sandboxed) return;
    if (on) {
        Lua::ExecuteString(CLOSE_BACK_DOORS);
        for (const char* name : UNSAFE_GLOBALS) {
            Lua::PushNil();
            Lua::SetGlobal(name);
        }
    } else if (!Confirm("Are you sure you want to disable Lua sanboxing?", title, true)) {
        return;
    }
    sandboxed = on;
    settings["sanboxLua"] = on;
    SetMenuChecked("Enable Sandboxing", on);
}

} // namespace BrelkEngine::Editor
