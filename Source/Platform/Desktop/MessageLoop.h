#pragma once

#include <functional>
#include <memory>

namespace BrelkEngine::Desktop {

/// Handles pending input, timers, paints and the events of other threads. Throws what a handler throws.
void PumpMessages();

/// Sleeps until there is something to handle or WakeMessageLoop() is called, then handles it.
void WaitForMessage();

/// Has the loop hand over the events of other threads, which ends the present or next WaitForMessage(). Any thread.
void WakeMessageLoop();

/// Runs a handler that C code called. An exception cannot pass through that, so the pump throws it afterwards.
void RunHandler(const std::function<void()>& handler);

/// Calls a function from the message loop until it is destroyed, which the function itself may do.
class Ticker {
public:
    /// A period of 0 means whenever no input is waiting.
    Ticker(int milliseconds, std::function<void()> callback);
    ~Ticker();

    Ticker(const Ticker&) = delete;
    Ticker& operator=(const Ticker&) = delete;

private:
    unsigned source;
};

} // namespace BrelkEngine::Desktop
