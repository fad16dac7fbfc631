#pragma once

#include "Classes/Core/Object.h"

#include <functional>
#include <thread>

namespace BrelkEngine {

enum ThreadState { THREAD_FINISHED = 0, THREAD_RUNNING = 1, THREAD_READY = 3 };

/// Runs one function in the background. Releasing a running thread waits for it. An exception that leaves the function
/// is printed as an error and gives a null result.
class Thread : public Object {
public:
    using Body = std::function<std::shared_ptr<Object>()>;

    explicit Thread(Body body);
    ~Thread() override;

    /// True when this call started the thread.
    bool Start();

    /// Starts the thread if need be and waits for its end; 0 waits without limit. True when it has finished.
    bool Wait(int milliseconds = 0);

    ThreadState GetState() const;

    /// -1 gives other threads the way, 0 is normal and 1 takes it from them. False, with nothing changed, for any other
    /// value and where the system refuses: as a rule it lets only root raise a thread, even back to normal.
    bool SetPriority(int priority);

    /// What the function returned; null until the thread has finished.
    std::shared_ptr<Object> GetResult() const;

private:
    struct Shared;
    Body body;
    std::shared_ptr<Shared> shared;
    std::thread thread;
};

using ThreadEntry = std::function<std::shared_ptr<Object>(std::shared_ptr<Object> extra)>;

std::shared_ptr<Thread> CreateThread(ThreadEntry entry, std::shared_ptr<Object> extra, bool start = true);
std::shared_ptr<Thread> CreateThread(std::function<void()> body, bool start = true);

/// The number of hardware threads, at least 1.
int CountCores();

} // namespace BrelkEngine
