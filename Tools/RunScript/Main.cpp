#include "Classes/Core/Event.h"
#include "Classes/Core/Report.h"
#include "Classes/Files/FileSystem.h"
#include "Classes/Files/Plugin.h"
#include "Classes/Rendering/RenderingThreadManager.h"
#include "Classes/Scripting/Lua.h"

#include <cstdlib>

using namespace BrelkEngine;

namespace {

std::vector<std::shared_ptr<Plugin>> LoadPlugins(const WString& folder) {
    std::vector<std::shared_ptr<Plugin>> plugins;
    for (const WString& name : LoadDir(folder))
        if (ExtractExt(name) == "so") plugins.push_back(LoadPlugin(folder + "/" + name, LOAD_QUIET));
    return plugins;
}

} // namespace

int main(int argc, char** argv) {
    if (argc != 2) {
        Print("Usage: RunScript FILE.lua");
        return EXIT_FAILURE;
    }
    bool succeeded = false, drawable = true;
    ListenEvent(EVENT_STARTRENDERER, nullptr, [&](const Event& event) {
        if (event.data == 0) drawable = false;
        return true;
    });
    Core::ReportExceptions([&] {
        const auto plugins = LoadPlugins(AppDir() + "/Plugins");
        RunScript(AppDir() + "/Scripts/Start/AttachScript.lua"); // the others in that folder extend the editor
        succeeded = RunScript(argv[1]);
        Lua::Shutdown(); // closes the files that the script has left open
    });
    return succeeded && drawable ? EXIT_SUCCESS : EXIT_FAILURE;
}
