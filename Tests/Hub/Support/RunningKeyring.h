#pragma once

#include "Tests/Support/Folders.h"

#include <memory>

namespace BrelkEngine::Platform {
class ChildProcess;
}

namespace BrelkEngine::Testing {

/// The desktop's real keyring, unlocked and empty, on a message bus of its own for as long as this lives.
class RunningKeyring {
public:
    RunningKeyring();
    ~RunningKeyring();

    /// Ends the keyring, which keeps what it has stored.
    void Stop();
    void Restart();

    /// Ends the message bus, as when it crashes.
    void EndBus();

    void Freeze();
    void Thaw();

private:
    const TempFolder folder;
    std::unique_ptr<Platform::ChildProcess> bus, keyring;
};

} // namespace BrelkEngine::Testing
