#include "Hub/Background.h"

#include "Classes/Core/Event.h"
#include "Classes/Core/Report.h"
#include "Classes/Core/Thread.h"

#include <set>

namespace BrelkEngine::Hub {

namespace {

/// Emitted by the thread of a job, with the job as its source.
constexpr int EVENT_WORKDONE = 1002;

struct Job : Object {
    std::weak_ptr<Object> owner;
    std::function<void()> finish;
    std::shared_ptr<Thread> thread; // last, as it uses the others until it ends
};

std::set<std::shared_ptr<Job>> jobs;

void Finish(const std::shared_ptr<Job>& job) {
    if (jobs.erase(job) == 0) return; // EndBackgroundWork() came first
    job->thread->Wait();
    if (const auto owner = job->owner.lock(); owner && job->finish) job->finish();
}

} // namespace

void RunInBackground(const std::shared_ptr<Object>& owner, std::function<std::function<void()>()> work) {
    const auto job = std::make_shared<Job>();
    job->owner = owner;
    jobs.insert(job);
    ListenEvent(EVENT_WORKDONE, job, [job = job.get()](const Event&) {
        Finish(job->Self<Job>());
        return false;
    });
    job->thread = CreateThread([job = job.get(), work = std::move(work)] {
        Core::ReportExceptions([&] { job->finish = work(); });
        EmitEvent(Event(EVENT_WORKDONE, job->Self()), false);
    });
}

void EndBackgroundWork() {
    for (const auto& job : std::exchange(jobs, {})) job->thread->Wait();
}

} // namespace BrelkEngine::Hub
