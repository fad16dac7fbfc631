#include "Classes/Core/ThreadManager.h"

#include "Classes/Core/GameEngine.h"
#include "Classes/Core/Report.h"

#include <utility>

namespace BrelkEngine::Core {

ThreadManager::~ThreadManager() {
    Finish();
}

void ThreadManager::Release(std::shared_ptr<void> mirror) {
    if (mirror) AddCommand([mirror = std::move(mirror)] {});
}

void ThreadManager::Publish() {
    {
        std::scoped_lock lock(commandMutex);
        if (stopping || finished) return;
        published.Append(std::move(openBatch));
        if (!std::exchange(started, true)) {
            GetEngine()->AddThreadManager(std::static_pointer_cast<ThreadManager>(weak_from_this().lock()));
            if (!synchronous) worker = std::thread(&ThreadManager::Run, this);
        }
    }
    if (synchronous)
        Update(false);
    else
        wakeUp.Signal();
}

void ThreadManager::Run() {
    while (!stopping) {
        ReportExceptions([this] {
            if (!Update(true)) Stop();
        });
    }
    ReportExceptions([this] { OnFinish(); });
}

bool ThreadManager::WaitForCommands(int milliseconds) {
    return stopping || wakeUp.Wait(milliseconds);
}

bool ThreadManager::Update(bool wait) {
    if (wait && !synchronous) WaitForCommands();
    if (stopping) return false;

    CommandBatch commands;
    {
        std::scoped_lock lock(commandMutex);
        commands.Swap(published);
    }
    if (commands.IsEmpty() && !wait) return true;

    BeginUpdate();
    commands.Consume([this](CommandBatch::Command& command) {
        if (!stopping) ReportExceptions([&command] { command.Run(); });
        return !stopping;
    });
    if (stopping) return false;
    EndUpdate();
    return !stopping;
}

void ThreadManager::PostResult(std::shared_ptr<Object> result) {
    std::scoped_lock lock(resultMutex);
    results.push_back(std::move(result));
    resultPosted.notify_one();
}

std::shared_ptr<Object> ThreadManager::GetResult(bool latest) {
    if (awaited) RuntimeError("Wrong mode");
    decltype(results) dropped;
    std::scoped_lock lock(resultMutex);
    if (results.empty()) return nullptr;
    if (latest) {
        dropped.swap(results);
        return dropped.back();
    }
    auto oldest = std::move(results.front());
    results.pop_front();
    return oldest;
}

void ThreadManager::GetResults(std::vector<std::shared_ptr<Object>>& taken) {
    std::scoped_lock lock(resultMutex);
    std::ranges::move(results, std::back_inserter(taken));
    results.clear();
}

std::shared_ptr<Object> ThreadManager::WaitResult() {
    if (!awaited) RuntimeError("Wrong mode");
    decltype(results) taken;
    std::unique_lock lock(resultMutex);
    resultPosted.wait(lock, [this] { return stopping || synchronous || !results.empty(); });
    taken.swap(results);
    return taken.empty() ? nullptr : taken.front();
}

void ThreadManager::Stop() {
    {
        std::scoped_lock lock(resultMutex);
        stopping = true;
        resultPosted.notify_all();
    }
    wakeUp.Signal();
}

void ThreadManager::Finish() {
    CommandBatch dropped;
    {
        std::scoped_lock lock(commandMutex);
        if (std::exchange(finished, true)) return;
        // The open batch is not run, but what it holds belongs to the worker and is released there.
        published.Add([this, unpublished = std::move(openBatch)]() mutable {
            CommandBatch().Swap(unpublished);
            Stop();
        });
        if (!worker.joinable()) dropped.Swap(published);
    }
    if (worker.joinable()) {
        wakeUp.Signal();
        worker.join();
    } else {
        Stop();
        CommandBatch().Swap(dropped);
        OnFinish();
    }
    CommandBatch unrun, unpublished;
    std::scoped_lock lock(commandMutex);
    unrun.Swap(published);
    unpublished.Swap(openBatch);
}

} // namespace BrelkEngine::Core
