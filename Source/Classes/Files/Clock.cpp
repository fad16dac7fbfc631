#include "Classes/Files/Clock.h"

#include <thread>
#include <utility>

namespace BrelkEngine::Core {

void Clock::Update(int hertz) {
    Source::time_point now = Source::now();
    if (hertz > 0) {
        const Source::time_point due = lastUpdate + Source::duration(std::chrono::seconds(1)) / hertz;
        if (due > now) {
            std::this_thread::sleep_until(due);
            now = due; // so that oversleeping is made up for in the next period
        }
    }
    if (!paused) time += now - lastUpdate;
    lastUpdate = now;
}

uint64_t Clock::GetTime() const {
    return std::chrono::duration_cast<std::chrono::milliseconds>(time).count();
}

void Clock::Pause() {
    if (!std::exchange(paused, true)) runningTime = Source::now() - lastUpdate;
}

void Clock::Resume() {
    if (std::exchange(paused, false)) lastUpdate = Source::now() - runningTime;
}

} // namespace BrelkEngine::Core

namespace BrelkEngine {

std::shared_ptr<Core::Clock> CreateClock(int frequency) {
    return std::make_shared<Core::Clock>(frequency);
}

} // namespace BrelkEngine
