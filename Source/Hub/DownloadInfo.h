#pragma once

#include "Classes/Core/Thread.h"

#include <atomic>

namespace BrelkEngine::Hub {

/// Fetches one URL into one file on a thread of its own, which keeps the job alive until it is done.
/// A transfer that fails or is cancelled leaves no file.
class DownloadInfo : public Object {
public:
    static std::shared_ptr<DownloadInfo> Start(const WString& url, const WString& file);

    bool Finished() const { return thread->GetState() == THREAD_FINISHED; }

    /// False while it runs.
    bool Succeeded() const { return Finished() && result; }

    /// Takes effect within a second.
    void Cancel() { cancelled = true; }
    void Wait() { thread->Wait(); }

    /// From 0 to 1.
    float GetProgress() const { return progress; }

private:
    void ThreadMain(const WString& url, const WString& file);

    std::atomic<float> progress = 0;
    std::atomic<bool> cancelled = false;
    bool result = false;
    std::shared_ptr<Thread> thread;
};

} // namespace BrelkEngine::Hub
