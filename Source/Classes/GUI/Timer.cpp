#include "Classes/GUI/Timer.h"

#include "Classes/Core/Event.h"
#include "Platform/Desktop/MessageLoop.h"

#include <algorithm>

namespace BrelkEngine {

constexpr int SHORTEST_PERIOD = 10;

Timer::Timer(int milliseconds) : interval(milliseconds) {}

Timer::~Timer() = default;

std::shared_ptr<Timer> CreateTimer(int milliseconds) {
    auto timer = std::make_shared<Timer>(milliseconds);
    timer->ticker =
        std::make_unique<Desktop::Ticker>(std::max(milliseconds, SHORTEST_PERIOD), [weak = std::weak_ptr(timer)] {
            if (auto self = weak.lock()) EmitEvent(EVENT_TIMERTICK, self, int(++self->ticks));
        });
    return timer;
}

} // namespace BrelkEngine
