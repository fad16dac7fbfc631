#include "Tests/Support/Isolation.h"

#include "Tests/Support/Folders.h"

#include <cstdlib>

namespace BrelkEngine::Testing {

void IsolateProcess() {
    // Static, so that it is removed after the engine has shut down.
    static const TempFolder home;

    // So do the folders of the processes that this one starts and that do not end by themselves.
    setenv("TMPDIR", home.Path().c_str(), true);
    setenv("HOME", home.Path().c_str(), true);
    setenv("XDG_DATA_HOME", (home / "Data").c_str(), true);
    setenv("XDG_CONFIG_HOME", (home / "Config").c_str(), true);
    setenv("XDG_RUNTIME_DIR", home.Path().c_str(), true);
    setenv("XDG_CACHE_HOME", (BuildFolder() + "/Cache").c_str(), true);
    setenv("BRELK_UNATTENDED", "1", true);
    setenv("ALSOFT_DRIVERS", "null", true);
    setenv("VK_ICD_FILENAMES", (RepositoryFolder() + "/.deps/lavapipe.json").c_str(), true);
    setenv("no_proxy", "127.0.0.1,localhost", true);
    for (const char* name :
         {"DISPLAY", "WAYLAND_DISPLAY", "DBUS_SESSION_BUS_ADDRESS", "BRELK_SERVICE_URL", "BRELK_CLIENT_ID"})
        unsetenv(name);
}

} // namespace BrelkEngine::Testing
