#include "Tests/Support/Folders.h"

#include <cstdlib>
#include <gmock/gmock.h>

/// Cuts the tests off from the user's screen, sound card, GPU and folders.
int main(int argc, char** argv) {
    using namespace BrelkEngine::Testing;

    // Static, so that it is removed after the engine has shut down.
    static const TempFolder home;
    setenv("HOME", home.Path().c_str(), true);
    setenv("XDG_DATA_HOME", (home / "Data").c_str(), true);
    setenv("XDG_CONFIG_HOME", (home / "Config").c_str(), true);
    setenv("XDG_RUNTIME_DIR", home.Path().c_str(), true);
    setenv("XDG_CACHE_HOME", (BuildFolder() + "/Cache").c_str(), true);
    setenv("BRELK_UNATTENDED", "1", true);
    setenv("ALSOFT_DRIVERS", "null", true);
    setenv("VK_ICD_FILENAMES", (RepositoryFolder() + "/.deps/lavapipe.json").c_str(), true);
    setenv("no_proxy", "127.0.0.1,localhost", true);
    for (const char* name : {"DISPLAY", "WAYLAND_DISPLAY", "DBUS_SESSION_BUS_ADDRESS"}) unsetenv(name);

    testing::InitGoogleMock(&argc, argv);
    return RUN_ALL_TESTS();
}
