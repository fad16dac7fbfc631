#include "Tests/Hub/Programs/ActiveProgram.h"

#include <gmock/gmock.h>
#include <map>

namespace BrelkEngine::Testing {

String ActiveTitle() {
    return Xdotool("getactivewindow getwindowname 2>/dev/null || true").Trim();
}

Screenshot ShowActive() {
    // Xdotool would count the window's frame twice.
    const String info = RunWhilePumping("xwininfo -id $(xdotool getactivewindow) 2>/dev/null || true");
    const auto read = [&](const String& label) {
        const std::vector<String> parts = info.Split(label);
        return parts.size() > 1 ? std::atoi(parts[1].c_str()) : 0;
    };
    const Screenshot screen = TakeScreenshot();
    const int x = read("upper-left X:"), y = read("upper-left Y:");
    const int width = std::min(read("Width:"), screen.size.x - x),
              height = std::min(read("Height:"), screen.size.y - y);
    Screenshot window{{width, height}, {}};
    for (int row = 0; row < height; ++row)
        for (int column = 0; column < width; ++column) window.pixels.push_back(screen.At(x + column, y + row));
    return window;
}

void ClickActive(iVec2 point) {
    Xdotool("getactivewindow mousemove --window %1 " + String(point.x) + " " + String(point.y) + " click 1");
}

bool HasDrawn() {
    constexpr size_t LEAST_PIXELS = 1000;
    std::map<uint32_t, size_t> counts;
    const Screenshot window = ShowActive();
    for (const uint32_t pixel : window.pixels) ++counts[pixel];
    size_t most = 0;
    for (const auto& [color, count] : counts) most = std::max(most, count);
    return counts.size() > 2 && window.pixels.size() - most > LEAST_PIXELS;
}

void ExpectPicture(Platform::ChildProcess& program, const std::function<bool()>& isShown) {
    EXPECT_TRUE(PumpUntil([&] { return program.GetExitCode() || isShown(); }, LONG_WAIT));
    EXPECT_FALSE(program.GetExitCode());
    Xdotool("key alt+F4");
    EXPECT_TRUE(PumpUntil([&] { return program.GetExitCode().has_value(); }, LONG_WAIT));
    const std::string said = program.output->Take() + program.error->Take();
    EXPECT_EQ(program.GetExitCode(), 0) << said;
    EXPECT_THAT(said, testing::Not(testing::HasSubstr("Error: ")));
}

} // namespace BrelkEngine::Testing
