#pragma once

#include "Classes/Core/Object.h"

#include <condition_variable>
#include <mutex>

namespace BrelkEngine {

/// A flag that one thread raises and another sleeps on. Several signals before a wait release that wait once.
class Semaphore : public Object {
public:
    void Signal();

    /// Sleeps until the flag is raised, then lowers it. False when the time ran out; 0 waits without limit.
    bool Wait(int milliseconds = 0);

private:
    std::mutex mutex;
    std::condition_variable condition;
    bool signalled = false;
};

std::shared_ptr<Semaphore> CreateSemaphore();

} // namespace BrelkEngine
