#include "Classes/Files/Path.h"
#include "Platform/System/ChildProcess.h"
#include "Tests/Hub/Programs/ActiveProgram.h"
#include "Tests/Support/Folders.h"
#include "Tests/Support/Samples.h"

#include <filesystem>
#include <fstream>
#include <gmock/gmock.h>

namespace BrelkEngine::Testing {
namespace {

namespace fs = std::filesystem;
using Platform::ChildProcess;

/// A project's name, and that of its folder, in which CMake can build.
constexpr const char *TITLE = "R&D [v2] #1", *FOLDER = "R&D [v2] _1";

// The middle of the launcher's controls, in its window.
constexpr iVec2 LOGIN_BUTTON(150, 316), PROJECTS_ENTRY(150, 118), UPDATES_ENTRY(150, 154), INSTALL_BUTTON(599, 216),
    CREATE_BUTTON(840, 37), NEXT_BUTTON(800, 288);

/// A square that faces the camera, with a green PNG picture inside the file.
constexpr const char* SIGN = R"({"asset": {"version": "2.0"}, "scene": 0, "scenes": [{"nodes": [0]}],
"nodes": [{"mesh": 0}], "meshes": [{"primitives": [
    {"attributes": {"POSITION": 0, "TEXCOORD_0": 1}, "indices": 2, "material": 0}]}],
"materials": [{"pbrMetallicRoughness": {"baseColorTexture": {"index": 0}}, "extensions": {"KHR_materials_unlit": {}}}],
"extensionsUsed": ["KHR_materials_unlit"], "textures": [{"source": 0}],
"images": [{"uri": "data:image/png;base64,iVBORw0KGgoAAAANSUhEUgAAAAQAAAAECAIAAAAmkwkpAAAAEElEQVR42mNQOOAARwzEcQDSQxIBKXENxgAAAABJRU5ErkJggg=="}],
"accessors": [
    {"bufferView": 0, "componentType": 5126, "count": 4, "type": "VEC3", "min": [-1, -1, 0], "max": [1, 1, 0]},
    {"bufferView": 1, "componentType": 5126, "count": 4, "type": "VEC2"},
    {"bufferView": 2, "componentType": 5123, "count": 12, "type": "SCALAR"}],
"bufferViews": [{"buffer": 0, "byteLength": 48}, {"buffer": 0, "byteOffset": 48, "byteLength": 32},
                {"buffer": 0, "byteOffset": 80, "byteLength": 24}],
"buffers": [{"byteLength": 104, "uri": "data:application/octet-stream;base64,AACAvwAAgL8AAAAAAACAPwAAgL8AAAAAAACAPwAAgD8AAAAAAACAvwAAgD8AAAAAAAAAAAAAgD8AAIA/AACAPwAAgD8AAAAAAAAAAAAAAAAAAAEAAgAAAAIAAwAAAAIAAQAAAAMAAgA="}]})";
constexpr uint32_t SIGN_COLOR = 0x20C040;

/// Takes the sign from where nobody can see it to where the template has its box.
constexpr const char* SHOW_SCRIPT =
    "entity = {} function entity:Update() self:SetPosition(0, 0, 0) self:SetRotation(0, 0, 0) end\n";

String ClientFile(const String& name) {
    return String(getenv("XDG_DATA_HOME")) + "/Brelk Engine/" + name;
}

bool ActiveWindowIs(const String& title) {
    return PumpUntil([&] { return ActiveTitle() == title; }, LONG_WAIT);
}

/// Whether the Updates page has a channel to install from: its box is empty until the service has answered.
bool ListsChannels() {
    constexpr int LEFT = 365, RIGHT = 500, MIDDLE = 174;
    const Screenshot window = ShowActive();
    if (window.size.x < RIGHT || window.size.y < MIDDLE) return false;
    for (int x = LEFT; x < RIGHT; ++x)
        if (window.At(x, MIDDLE) != window.At(RIGHT, MIDDLE)) return true;
    return false;
}

void CloseActive() {
    const String title = ActiveTitle();
    Xdotool("key alt+F4");
    ASSERT_TRUE(PumpUntil([&] { return ActiveTitle() != title; })) << title;
}

/// The launcher's road from the first sign-in to the new project in the editor.
void CreateProjectInLauncher(ChildProcess& launcher) {
    String said;
    ASSERT_TRUE(ActiveWindowIs("Brelk Engine Client"));
    ASSERT_TRUE(PumpUntil([&] { return said += launcher.error->Take(), said.Contains("Password: "); }));
    TypeText("developer");
    Xdotool("key Tab");
    TypeText(said.Split("Password: ").at(1).Split("\n").at(0));
    ClickActive(LOGIN_BUTTON);
    ASSERT_TRUE(
        PumpUntil([] { return String(ReadBytes(ClientFile("userdata.json"))).Contains("authenticationToken"); }));

    ClickActive(UPDATES_ENTRY);
    ASSERT_TRUE(PumpUntil(ListsChannels));
    ClickActive(INSTALL_BUTTON);
    ASSERT_TRUE(PumpUntil([] { return fs::exists(ClientFile("uninstall.json").c_str()); }, LONG_WAIT));

    ClickActive(PROJECTS_ENTRY);
    ClickActive(CREATE_BUTTON);
    TypeText(TITLE);
    ClickActive(NEXT_BUTTON);
}

/// Builds the project as its files say, and starts the game from its folder.
std::unique_ptr<ChildProcess> BuildAndStart(const String& project) {
    constexpr const char* BUILD = "cd \"$1\" && { cmake -B build && cmake --build build; } >build.log 2>&1";
    const auto build = ChildProcess::Start("/bin/sh", {"-c", BUILD, "sh", project});
    const bool ended = PumpUntil([&] { return build->GetExitCode().has_value(); }, LONG_WAIT);
    EXPECT_TRUE(ended && build->GetExitCode() == 0) << ReadBytes(project + "/build.log");
    return ChildProcess::Start("/bin/sh", {"-c", "cd \"$1\" && exec build/Game", "sh", project});
}

std::unique_ptr<ChildProcess> StartLauncher() {
    return ChildProcess::Start(RepositoryFolder() + "/Tools/Setup/start-launcher", {BuildFolder()});
}

TEST(NewGame, ComesFromTheLauncherAndShowsATexturedModelWithAScript) {
#ifdef GAME_COMPILER
    setenv("CXX", GAME_COMPILER, true);
    // The game has the sanitizer of our libraries, but not the options that our own programs are linked with.
    setenv("TSAN_OPTIONS", ("suppressions='" + RepositoryFolder() + "/Tools/Sanitizers/thread.supp'").c_str(), false);
#endif
    StartDesktop();
    const auto launcher = StartLauncher();
    ASSERT_TRUE(launcher);
    ASSERT_NO_FATAL_FAILURE(CreateProjectInLauncher(*launcher));

    ASSERT_TRUE(ActiveWindowIs("Brelk Engine"));
    const String editor = "/proc/" + Xdotool("getactivewindow getwindowpid").Trim();
    EXPECT_EQ(fs::read_symlink((editor + "/exe").c_str()), ClientFile("Program/Editor").c_str());
    const String project = GetPath(PATH_DOCUMENTS) + "/Brelk Engine/Projects/" + FOLDER;
    EXPECT_THAT(ReadBytes(editor + "/cmdline"), testing::HasSubstr(project));

    // The splash screen comes to the front once more, and would take the keys.
    const auto countWindows = [] { return RunWhilePumping("xprop -root _NET_CLIENT_LIST").Split(",").size(); };
    ASSERT_TRUE(PumpUntil([&] { return countWindows() == 2; }));
    ASSERT_TRUE(ActiveWindowIs("Brelk Engine"));
    ASSERT_NO_FATAL_FAILURE(CloseActive());
    ASSERT_TRUE(ActiveWindowIs("Brelk Engine Client"));
    ASSERT_NO_FATAL_FAILURE(CloseActive());
    ASSERT_TRUE(PumpUntil([&] { return launcher->GetExitCode().has_value(); }));
    EXPECT_EQ(launcher->GetExitCode(), 0);

    const fs::path code = (project + "/Source/main.cpp").c_str();
    String program = ReadBytes(code.string());
    program = program.Replace("CreateBox(world);", "LoadModel(world, \"Sign.gltf\");\n"
                                                   "    box->SetPosition(0, 100, 0);\n"
                                                   "    box->AttachScript(\"Show.lua\");");
    std::ofstream(code) << program.Replace("box->SetColor", "light->SetColor");
    std::ofstream((project + "/Sign.gltf").c_str()) << SIGN;
    std::ofstream((project + "/Show.lua").c_str()) << SHOW_SCRIPT;
    ExpectPicture(*BuildAndStart(project), [] {
        const Screenshot window = ShowActive();
        return !window.pixels.empty() && window.At(window.size.x / 2, window.size.y / 2) == SIGN_COLOR;
    });

    std::ofstream(code) << ReadSamples("README.md", "cpp").at(0);
    ExpectPicture(*BuildAndStart(project), [] { return ActiveTitle() == "Box" && HasDrawn(); });
}

TEST(NewGame, ALauncherThatIsKilledLeavesNoServiceBehind) {
    StartDesktop();
    auto launcher = StartLauncher();
    String said;
    ASSERT_TRUE(PumpUntil([&] { return said += launcher->error->Take(), said.Contains("Updates page"); }));
    EXPECT_EQ(RunWhilePumping("cd '" + ClientFile("Program") +
                              "' && touch .installed && find * -type f -exec stat -c 'file %s %.9Y %n' {} + | grep "
                              "-vxF -f .installed || true"),
              "")
        << "updates would take these for the user's";

    const String id(launcher->GetId());
    const std::string service = ReadBytes("/proc/" + id + "/task/" + id + "/children");
    const String commandLine = "/proc/" + service.substr(0, service.find(' ')) + "/cmdline";
    ASSERT_THAT(ReadBytes(commandLine), testing::HasSubstr("LocalService"));
    launcher.reset();
    // Some containers have nothing that collects an ended process, but its command line is empty.
    EXPECT_TRUE(PumpUntil([&] { return ReadBytes(commandLine).empty(); }));
}

} // namespace
} // namespace BrelkEngine::Testing
