#include "Editor/Program.h"

#include "Classes/Core/Report.h"
#include "Classes/Scripting/Lua.h"
#include "Classes/Scripting/Sandbox.h"
#include "Platform/System/Http.h"

namespace BrelkEngine::Editor {
namespace {

/// The engine's functions that write files, start programs, reach the network or load native code.
constexpr const char* UNSAFE_GLOBALS[] = {
    "DeleteFile", "DeleteDir",     "WriteFile",    "OpenFile",     "RunFile",      "CreateFile",
    "CreateDir",  "CopyFile",      "CopyDir",      "Command",      "DownloadFile", "FetchUrl",
    "LoadPlugin", "CreateProcess", "CreateServer", "CreateClient",
};

} // namespace

void Program::SetSandboxed(bool on) {
    if (on == sandboxed) return;
    if (on) {
        Lua::EnterSandbox();
        // It writes any bytes to any path, such as a start-up script, which would run outside the sandbox.
        Lua::ExecuteString("BufferClass.Save = nil");
        for (const char* name : UNSAFE_GLOBALS) {
            Lua::PushNil();
            Lua::SetGlobal(name);
        }
    } else if (!Confirm("Are you sure you want to disable Lua sanboxing?", title, true)) {
        return;
    }
    sandboxed = on;
    networkBlock = on ? std::make_shared<Platform::HttpBlock>() : nullptr;
    settings["sanboxLua"] = on;
    SetMenuChecked("Enable Sandboxing", on);
}

} // namespace BrelkEngine::Editor
