#pragma once

#include "Classes/Core/Object.h"

#include <chrono>
#include <cstdint>
#include <memory>

namespace BrelkEngine::Core {

/// Paces a loop and tells its time, which starts at 0 and stands still while paused. One thread only.
class Clock : public Object {
public:
    explicit Clock(int frequency = 60) : frequency(frequency) {}

    /// Sleeps out what is left of the period since the last update, then advances the time unless paused.
    /// `frequency` is in hertz; at 0 it does not sleep.
    void Update(int frequency);
    void Update() { Update(frequency); }
    int GetFrequency() const { return frequency; }

    /// Milliseconds at the last update.
    uint64_t GetTime() const;

    void Pause();
    void Resume();
    bool GetPaused() const { return paused; }

private:
    using Source = std::chrono::steady_clock;

    int frequency;
    bool paused = false;
    Source::time_point lastUpdate = Source::now();
    Source::duration runningTime{}; ///< From the last update that counted to the pause.
    Source::duration time{};
};

} // namespace BrelkEngine::Core

namespace BrelkEngine {

std::shared_ptr<Core::Clock> CreateClock(int frequency = 60);

} // namespace BrelkEngine
