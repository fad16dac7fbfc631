#pragma once

#include <chrono>
#include <functional>
#include <memory>
#include <thread>

using GCancellable = struct _GCancellable;
using GDBusConnection = struct _GDBusConnection;

// How to ask other programs of the user's session without waiting for ever. Any thread.

namespace BrelkEngine::Desktop {

/// Breaks off the calls that it is given to once they take too long, or once `isEnough` says so.
class Patience {
public:
    explicit Patience(std::chrono::milliseconds limit, std::function<bool()> isEnough = [] { return false; });

    operator GCancellable*() const { return cancellable.get(); }

private:
    const std::shared_ptr<GCancellable> cancellable;
    const std::jthread watch;
};

/// Null when the session has no message bus, or one that does not answer. The process outlives the bus.
std::shared_ptr<GDBusConnection> ConnectToSessionBus(const Patience& patience);

} // namespace BrelkEngine::Desktop
