#include "Classes/Core/Thread.h"

#include "Classes/Core/Report.h"
#include "Platform/System/Scheduling.h"

#include <condition_variable>
#include <mutex>

namespace BrelkEngine {

/// Outlives the Thread, whose last owner may be the running function itself.
struct Thread::Shared {
    std::mutex mutex;
    std::condition_variable finished;
    ThreadState state = THREAD_READY;
    int systemId = 0; // while it runs
    int priority = 0; // asked for before that
    std::shared_ptr<Object> result;
};

Thread::Thread(Body body) : body(std::move(body)), shared(std::make_shared<Shared>()) {}

Thread::~Thread() {
    if (thread.get_id() == std::this_thread::get_id())
        thread.detach();
    else if (thread.joinable())
        thread.join();
}

bool Thread::Start() {
    std::scoped_lock lock(shared->mutex);
    if (shared->state != THREAD_READY) return false;
    shared->state = THREAD_RUNNING;
    thread = std::thread([shared = shared, body = std::move(body)]() mutable {
        std::unique_lock lock(shared->mutex);
        shared->systemId = Platform::GetThreadId();
        if (shared->priority != 0) Platform::SetThreadPriority(shared->systemId, shared->priority);
        lock.unlock();

        std::shared_ptr<Object> result;
        Core::ReportExceptions([&] { result = body(); });
        body = nullptr;
        lock.lock();
        shared->result = std::move(result);
        shared->state = THREAD_FINISHED;
        shared->finished.notify_all();
    });
    return true;
}

bool Thread::Wait(int milliseconds) {
    Start();
    std::unique_lock lock(shared->mutex);
    const auto finished = [this] { return shared->state == THREAD_FINISHED; };
    if (milliseconds > 0) return shared->finished.wait_for(lock, std::chrono::milliseconds(milliseconds), finished);
    shared->finished.wait(lock, finished);
    return true;
}

ThreadState Thread::GetState() const {
    std::scoped_lock lock(shared->mutex);
    return shared->state;
}

bool Thread::SetPriority(int priority) {
    if (priority < -1 || priority > 1) return false;
    std::scoped_lock lock(shared->mutex);
    if (shared->state == THREAD_FINISHED) return false;
    if (shared->systemId != 0) return Platform::SetThreadPriority(shared->systemId, priority);
    shared->priority = priority;
    return true;
}

std::shared_ptr<Object> Thread::GetResult() const {
    std::scoped_lock lock(shared->mutex);
    return shared->result;
}

std::shared_ptr<Thread> CreateThread(ThreadEntry entry, std::shared_ptr<Object> extra, bool start) {
    auto thread =
        std::make_shared<Thread>([entry = std::move(entry), extra = std::move(extra)] { return entry(extra); });
    if (start) thread->Start();
    return thread;
}

std::shared_ptr<Thread> CreateThread(std::function<void()> body, bool start) {
    const auto entry = [body = std::move(body)](std::shared_ptr<Object>) {
        body();
        return std::shared_ptr<Object>();
    };
    return CreateThread(entry, nullptr, start);
}

int CountCores() {
    static const int count = std::max(1u, std::thread::hardware_concurrency()); // which reads a file
    return count;
}

} // namespace BrelkEngine
