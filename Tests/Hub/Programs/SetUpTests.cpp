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

} // namespace
} // namespace BrelkEngine::Testing
