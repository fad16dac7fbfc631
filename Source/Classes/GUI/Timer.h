#pragma once

#include "Classes/Core/Object.h"

#include <cstdint>
#include <memory>

namespace BrelkEngine {

namespace Desktop {
class Ticker;
}

/// Emits EVENT_TIMERTICK, with itself as source and the tick count as data, until it is released.
/// Ticks arrive on the thread that pumps events, and only while it does.
class Timer : public Object {
public:
    explicit Timer(int milliseconds);
    ~Timer() override;

    /// The period in milliseconds, as requested.
    const int interval;

private:
    friend std::shared_ptr<Timer> CreateTimer(int milliseconds);

    uint64_t ticks = 0;
    std::unique_ptr<Desktop::Ticker> ticker;
};

/// Starts a timer. Periods below 10 milliseconds tick every 10. Needs no display.
std::shared_ptr<Timer> CreateTimer(int milliseconds);

} // namespace BrelkEngine
