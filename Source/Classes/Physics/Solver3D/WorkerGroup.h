#pragma once

#include <condition_variable>
#include <functional>
#include <mutex>
#include <thread>
#include <vector>

namespace BrelkEngine::Physics {

/// Threads that share the parts of a job with the caller, and sleep in between.
class WorkerGroup {
public:
    /// Called for each part, with the number of the thread that does it.
    using Work = std::function<void(int part, int thread)>;

    static constexpr int MAX_THREADS = 64;

    /// A quarter of the machine's threads. A job waits for its slowest part, so more of them cost time when the machine
    /// is busy with drawing as well.
    WorkerGroup();
    ~WorkerGroup();

    /// Counts the caller. Between jobs only.
    void SetThreadCount(int value);
    int GetThreadCount() const { return threadCount; }

    /// Does all parts, in any order, and returns when the last is done.
    void Run(int parts, const Work& work);

private:
    void Stop();
    void Serve(int thread);
    void TakeParts(std::unique_lock<std::mutex>& lock, int thread);

    int threadCount;
    std::vector<std::thread> threads; ///< They start with the first job.
    std::mutex mutex;
    std::condition_variable wake, done;

    // The present job. The threads take its parts under the mutex.
    const Work* job = nullptr;
    int nextPart = 0;
    int partCount = 0;
    int busyThreads = 0;
    bool stopping = false;
};

} // namespace BrelkEngine::Physics
