#include "Tests/Fuzz/FuzzTarget.h"
#include "Tests/Support/Folders.h"

#include <filesystem>
#include <gtest/gtest.h>

namespace BrelkEngine::Testing {
namespace {

std::vector<std::string> ListTargets() {
    std::vector<std::string> names;
    for (const auto& entry : GetFuzzTargets()) names.push_back(entry.first);
    return names;
}

class Fuzzing : public testing::TestWithParam<std::string> {};

TEST_P(Fuzzing, SeedsAreReadAndPastFailuresDoNoHarm) {
    PrepareFuzzing();
    const FuzzTarget& target = GetFuzzTargets().at(GetParam());
    EXPECT_GT(std::ranges::count_if(target.makeSeeds(), target.read), 0) << "the target does not reach its reader";

    std::error_code noFailures;
    const std::string folder = RepositoryFolder() + "/Tests/Fuzz/Failures/" + GetParam();
    for (const auto& entry : std::filesystem::directory_iterator(folder, noFailures))
        EXPECT_NO_THROW(target.read(ReadBytes(entry.path().string()))) << entry.path();
}

// The list is made when the tests start, after every target has registered.
INSTANTIATE_TEST_SUITE_P(, Fuzzing, testing::ValuesIn(ListTargets()), [](const auto& info) { return info.param; });

} // namespace
} // namespace BrelkEngine::Testing
