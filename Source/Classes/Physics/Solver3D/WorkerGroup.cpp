#include "Classes/Physics/Solver3D/WorkerGroup.h"

#include "Classes/Core/Thread.h"
#include "Classes/Math/Scalar.h"

#include <utility>

namespace BrelkEngine::Physics {

WorkerGroup::WorkerGroup() : threadCount(Clamp(CountCores() / 4, 1, MAX_THREADS)) {}

WorkerGroup::~WorkerGroup() {
    Stop();
}

void WorkerGroup::SetThreadCount(int value) {
    value = Clamp(value, 1, MAX_THREADS);
    if (std::exchange(threadCount, value) != value) Stop();
}

void WorkerGroup::Stop() {
    {
        std::scoped_lock lock(mutex);
        stopping = true;
    }
    wake.notify_all();
    for (std::thread& thread : threads) thread.join();
    threads.clear();
    stopping = false;
}

void WorkerGroup::Run(int parts, const Work& work) {
    if (threadCount == 1 || parts <= 1) {
        for (int part = 0; part < parts; ++part) work(part, 0);
        return;
    }
    while (std::ssize(threads) < threadCount - 1)
        threads.emplace_back(&WorkerGroup::Serve, this, static_cast<int>(threads.size()) + 1);

    std::unique_lock lock(mutex);
    job = &work;
    nextPart = 0;
    partCount = parts;
    wake.notify_all();
    TakeParts(lock, 0);
    done.wait(lock, [&] { return busyThreads == 0; });
    job = nullptr;
}

void WorkerGroup::Serve(int thread) {
    std::unique_lock lock(mutex);
    while (!stopping) {
        if (job && nextPart < partCount)
            TakeParts(lock, thread);
        else
            wake.wait(lock);
    }
}

void WorkerGroup::TakeParts(std::unique_lock<std::mutex>& lock, int thread) {
    ++busyThreads;
    while (nextPart < partCount) {
        const int part = nextPart++;
        lock.unlock();
        (*job)(part, thread);
        lock.lock();
    }
    if (--busyThreads == 0) done.notify_all();
}

} // namespace BrelkEngine::Physics
