#include "Platform/System/ChildProcess.h"
#include "Tests/Support/Folders.h"

#include <filesystem>
#include <gmock/gmock.h>

namespace BrelkEngine::Testing {
namespace {

namespace fs = std::filesystem;

TEST(SetUp, ACheckoutThatWasCopiedOrRenamedBuildsItsOwnSources) {
    const TempFolder folder;
    folder.Write("first/CMakeLists.txt", R"(cmake_minimum_required(VERSION 3.25)
project(Sample LANGUAGES NONE)
file(GLOB sources CONFIGURE_DEPENDS *.txt)
add_custom_target(Copy ALL COMMAND ${CMAKE_COMMAND} -E copy ${CMAKE_SOURCE_DIR}/source.txt ${CMAKE_BINARY_DIR}/built))");
    fs::copy((RepositoryFolder() + "/CMakePresets.json").c_str(), (folder / "first").c_str());

    const auto expectBuild = [&](const String& checkout) {
        folder.Write(checkout + "/source.txt", checkout);
        constexpr const char* BUILD = "set -euo pipefail; root=$1; source \"$2/Tools/Setup/setup.sh\"; build_targets";
        const auto build =
            Platform::ChildProcess::Start("/bin/bash", {"-c", BUILD, "bash", folder / checkout, RepositoryFolder()});
        EXPECT_EQ(build->Wait(), 0) << build->error->Take();
        EXPECT_EQ(ReadBytes(folder / checkout + "/build/built"), checkout);
    };
    expectBuild("first");
    fs::copy((folder / "first").c_str(), (folder / "copied").c_str(), fs::copy_options::recursive);
    expectBuild("copied");
    fs::rename((folder / "first").c_str(), (folder / "renamed").c_str());
    expectBuild("renamed");
}

TEST(SetUp, TheLauncherStartsWhereAnAdministratorHasInstalled) {
    const TempFolder folder;
    for (const String name : {"service.json", "background.jpg", "UI/Icons/a.svg", "Icons/defaultphoto.png",
                              "Icons/Program.svg", "Plugins/FITextureLoader.so"})
        folder.Write("build/bin/" + name, "");
    fs::permissions(folder.Write("build/bin/Launcher", "#!/bin/sh\n").c_str(), fs::perms::owner_all);

    // The list of installed files is root's then. Whoever runs this test, its second name shows a write.
    fs::create_hard_link(folder.Write("Brelk Engine/Program/.installed", "").c_str(), (folder / "list").c_str());
    const fs::file_time_type installed{};
    fs::last_write_time((folder / "list").c_str(), installed);

    const auto launcher = Platform::ChildProcess::Start(
        "/usr/bin/env", {"XDG_DATA_HOME=" + folder.Path(), "BRELK_SERVICE_URL=http://127.0.0.1:1",
                         RepositoryFolder() + "/Tools/Setup/start-launcher", folder / "build"});
    EXPECT_EQ(launcher->Wait(), 0) << launcher->error->Take();
    EXPECT_EQ(fs::last_write_time((folder / "list").c_str()), installed);
}

} // namespace
} // namespace BrelkEngine::Testing
