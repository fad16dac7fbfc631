#include "Platform/System/ChildProcess.h"
#include "Tests/Support/Samples.h"

#include <filesystem>
#include <gtest/gtest.h>

namespace BrelkEngine::Testing {
namespace {

TEST(ShaderSamples, CompileAsThePageSays) {
    const TempFolder folder;
    const std::filesystem::path shaders = (folder / "path/to/Program/Shaders").c_str();
    std::filesystem::create_directories(shaders);
    std::filesystem::create_directory_symlink((RepositoryFolder() + "/Data/Shaders/Include").c_str(),
                                              shaders / "Include");
    const std::string command = ReadSamples("Docs/Shaders.md", "sh").at(0);
    for (const std::string& code : ReadSamples("Docs/Shaders.md", "glsl")) {
        folder.Write("Blur.frag", code);
        const auto compiler =
            Platform::ChildProcess::Start("/bin/sh", {"-c", "cd '" + folder.Path() + "' && " + command});
        EXPECT_EQ(compiler->Wait(), 0) << code << compiler->output->Take();
    }
}

} // namespace
} // namespace BrelkEngine::Testing
