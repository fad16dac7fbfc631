#include "Platform/System/ChildProcess.h"
#include "Tests/Hub/Programs/ActiveProgram.h"
#include "Tests/Support/Folders.h"

#include <gmock/gmock.h>

namespace BrelkEngine::Testing {
namespace {

using Platform::ChildProcess;

TEST(LauncherStart, SeveralAtTheSameMomentOpenOneWindow) {
    StartDesktop();
    constexpr size_t STARTS = 3;
    for (int round = 0; round < 3; ++round) {
        std::vector<std::unique_ptr<ChildProcess>> launchers;
        for (size_t start = 0; start < STARTS; ++start)
            launchers.push_back(ChildProcess::Start(BinFolder() + "/Launcher", {}));
        const auto countEnded = [&](int code) {
            return std::ranges::count_if(launchers,
                                         [&](const auto& launcher) { return launcher->GetExitCode() == code; });
        };
        ASSERT_TRUE(PumpUntil([&] { return countEnded(1) == STARTS - 1 && ActiveTitle() == "Brelk Engine Client"; }));

        // A key is lost while the window manager still brings the window to the front for the others.
        ASSERT_TRUE(PumpUntil([&] { return Xdotool("key alt+F4"), countEnded(0) == 1; }));
    }
}

} // namespace
} // namespace BrelkEngine::Testing
