#pragma once

#include "Classes/Core/CommandBatch.h"
#include "Classes/Core/Object.h"
#include "Classes/Core/Semaphore.h"

#include <atomic>
#include <deque>
#include <mutex>
#include <thread>

namespace BrelkEngine {

namespace Core {

/// A long-lived worker thread that is driven by commands. The owner adds commands to the open batch and publishes it;
/// the worker runs published commands in order and hands results back. The thread starts with the first Publish.
///
/// A subclass calls Finish in its destructor, so that the worker is gone before the members that it uses.
class ThreadManager : public Object {
public:
    ~ThreadManager() override;

    /// Queues a call. Any thread. Once the manager has stopped, the command is dropped.
    template <class Command>
    void AddCommand(Command command) {
        if (stopping) return;
        std::scoped_lock lock(commandMutex);
        openBatch.Add(std::move(command));
    }

    /// Queues `mirror->method(arguments...)` with copies of the arguments. The command keeps the mirror alive. Does
    /// nothing for a null mirror.
    template <class Method, class Mirror, class... Arguments>
    void Post(Method method, std::shared_ptr<Mirror> mirror, Arguments... arguments) {
        if (!mirror) return;
        AddCommand([method, mirror = std::move(mirror), ... arguments = std::move(arguments)]() mutable {
            (mirror.get()->*method)(std::move(arguments)...);
        });
    }

    /// Moves the caller's reference into a command, so that the mirror is destroyed on the worker.
    void Release(std::shared_ptr<void> mirror);

    /// Hands the open batch to the worker without waiting. A synchronous manager runs Update at once instead.
    void Publish();

    /// Worker side: runs the published commands between BeginUpdate and EndUpdate. With `wait` it first sleeps until
    /// there are any. False once the manager is stopping. The worker calls Update(true) until then.
    virtual bool Update(bool wait);

    /// Worker side: hands a result to the owner.
    void PostResult(std::shared_ptr<Object> result);

    /// Takes the oldest result, or with `latest` the newest and drops the others. Null when there is none.
    std::shared_ptr<Object> GetResult(bool latest = false);

    /// Appends every posted result to `results`.
    void GetResults(std::vector<std::shared_ptr<Object>>& results);

    /// Sleeps until there is a result, takes the oldest and drops the others. Null once the manager is stopping.
    std::shared_ptr<Object> WaitResult();

    /// Asks the worker to end after its current command. Any thread.
    void Stop();
    bool IsStopping() const { return stopping; }

    /// Lets the worker run what was published, joins it and drops the open batch.
    void Finish();

    /// A synchronous manager has no thread. Set before the first Publish.
    void SetSynchronous(bool value) { synchronous = value; }
    bool IsSynchronous() const { return synchronous; }

protected:
    /// A manager that is `awaited` gives its results through WaitResult, any other through GetResult.
    explicit ThreadManager(bool awaited = false) : awaited(awaited) {}

    virtual void BeginUpdate() {}
    virtual void EndUpdate() {}

    /// Runs once as the manager finishes, on the worker if there is one: the place to release what belongs to it.
    virtual void OnFinish() {}

    /// Worker side: sleeps until a Publish or Stop, at most `milliseconds` (0: without limit). False on time-out.
    bool WaitForCommands(int milliseconds = 0);

private:
    void Run();

    const bool awaited;
    bool synchronous = false;
    std::atomic<bool> stopping = false;

    std::mutex commandMutex;
    CommandBatch openBatch;
    CommandBatch published;
    bool started = false;
    bool finished = false;
    Semaphore wakeUp;
    std::thread worker;

    std::mutex resultMutex;
    std::condition_variable resultPosted;
    std::deque<std::shared_ptr<Object>> results;
};

} // namespace Core

/// Queues a call on the thread that owns the mirror, which the mirror names with `GetThreadManager()`, a static or
/// member function that returns a pointer. Does nothing for a null mirror.
template <class Method, class Mirror, class... Arguments>
void Post(Method method, const std::shared_ptr<Mirror>& mirror, Arguments... arguments) {
    if (mirror) mirror->GetThreadManager()->Post(method, mirror, std::move(arguments)...);
}

} // namespace BrelkEngine
