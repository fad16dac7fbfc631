#include "Platform/System/ChildProcess.h"
#include "Tests/Hub/Programs/ActiveProgram.h"
#include "Tests/Support/Folders.h"
#include "Tests/Support/Samples.h"

#include <filesystem>
#include <gmock/gmock.h>

namespace BrelkEngine::Testing {
namespace {

namespace fs = std::filesystem;
using Platform::ChildProcess;

/// Scripts by their file, and C++ examples by their folder.
std::vector<std::string> FindExamples() {
    std::vector<std::string> names;
    for (const fs::path& path : fs::directory_iterator((RepositoryFolder() + "/Examples").c_str()))
        if (path.extension() == ".lua" || fs::exists(path / "Main.cpp")) names.push_back(path.filename());
    std::ranges::sort(names);
    return names;
}

std::unique_ptr<ChildProcess> StartExample(const std::string& name) {
    if (!name.ends_with(".lua")) return ChildProcess::Start(BinFolder() + "/" + name + "Example", {});
    return ChildProcess::Start(BinFolder() + "/RunScript", {RepositoryFolder() + "/Examples/" + name});
}

class Examples : public testing::TestWithParam<std::string> {};

TEST_P(Examples, StartAndDraw) {
    StartDesktop();
    const auto program = StartExample(GetParam());
    ASSERT_TRUE(program);
    if (GetParam() == "Hello.lua") {
        EXPECT_EQ(program->Wait(), 0);
        EXPECT_THAT(program->output->Take(), testing::HasSubstr("The listener received the number 42."));
    } else {
        ExpectPicture(*program);
    }
}

INSTANTIATE_TEST_SUITE_P(, Examples, testing::ValuesIn(FindExamples()), [](const auto& info) {
    return fs::path(info.param).stem().string() + (info.param.ends_with(".lua") ? "Script" : "Program");
});

TEST(Readme, TheFirstScriptDraws) {
    StartDesktop();
    const TempFolder folder;
    const auto program = ChildProcess::Start(BinFolder() + "/RunScript",
                                             {folder.Write("first.lua", ReadSamples("README.md", "lua").at(0))});
    ASSERT_TRUE(program);
    ExpectPicture(*program);
}

} // namespace
} // namespace BrelkEngine::Testing
