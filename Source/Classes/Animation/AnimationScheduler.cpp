#include "Classes/Animation/AnimationScheduler.h"

#include "Classes/Animation/AnimSkeleton.h"
#include "Classes/Animation/AnimationThreadManager.h"
#include "Classes/Animation/Skeleton.h"
#include "Classes/Core/GameEngine.h"

#include <algorithm>

namespace BrelkEngine::Animation {

namespace {

/// Milliseconds of each frame that animation leaves to the rest of the hand-over.
constexpr float FRAME_RESERVE = 2;
constexpr float SMOOTHING = 0.25f;

struct Workers {
    std::vector<std::shared_ptr<AnimationThreadManager>> threads;
    AnimationScheduler* inFlight = nullptr;
    std::vector<std::function<void()>> deferred;

    AnimationThreadManager& Get(size_t index) {
        while (threads.size() <= index)
            GetEngine()->AddThreadManager(threads.emplace_back(std::make_shared<AnimationThreadManager>()));
        return *threads[index];
    }
};

Workers& GetWorkers() {
    return Core::Global<Workers>();
}

} // namespace

AnimationScheduler::AnimationScheduler() : worldTime(std::make_shared<WorldTime>()) {}

AnimationScheduler::~AnimationScheduler() {
    // The poses stay in the mirrors; the world whose entities would follow them is being destroyed.
    if (busyThreads == 0) return;
    WaitForWorkers();
    RunDeferred();
}

void AnimationScheduler::SetVisibleSkeletons(std::vector<int> ids) {
    std::ranges::sort(ids);
    ids.erase(std::unique(ids.begin(), ids.end()), ids.end());
    skeletons.clear();
    for (const int id : ids)
        if (const auto skeleton = Skeleton::Find(id)) skeletons.push_back(skeleton->animSkeleton);
}

int AnimationScheduler::ChooseThreadCount(float smoothedTime, int frequency, int cores) {
    const float budget = 1000.0f / static_cast<float>(frequency) - FRAME_RESERVE;
    return Max(Min(Min(Ceil(smoothedTime / budget), cores - 1), MAX_THREADS), 1);
}

void AnimationScheduler::AddStep(int frequency, uint64_t elapsed) {
    worldTime->clock += static_cast<int64_t>(elapsed);
    worldTime->steps += 1000.0 / frequency;
}

void AnimationScheduler::Dispatch(int frequency) {
    if (skeletons.empty()) return Collect();
    FinishPass();
    for (const auto& mirror : skeletons) {
        mirror->now = mirror->home ? *mirror->home : *worldTime;
        mirror->TakeRestingPose();
    }

    static const auto cores = static_cast<int>(std::thread::hardware_concurrency());
    busyThreads = passTime > 0 ? ChooseThreadCount(smoothedTime, frequency, cores) : 1;
    GetWorkers().inFlight = this;

    const size_t share = skeletons.size() / busyThreads;
    for (int i = 0; i < busyThreads; ++i) {
        const auto first = skeletons.begin() + i * share;
        GetWorkers().Get(i).StartPass({first, i + 1 < busyThreads ? first + share : skeletons.end()});
    }
}

std::vector<std::shared_ptr<Skeleton>> AnimationScheduler::WaitForWorkers() {
    std::vector<std::shared_ptr<Skeleton>> posed;
    for (int i = 0; i < busyThreads; ++i) {
        const auto result = Cast<AnimationThreadResult>(GetWorkers().Get(i).WaitResult());
        if (!result) continue;
        passTime += result->time;
        for (const auto& entry : result->skeletons)
            if (auto skeleton = entry.lock()) posed.push_back(std::move(skeleton));
    }
    busyThreads = 0;
    GetWorkers().inFlight = nullptr;
    return posed;
}

void AnimationScheduler::Collect() {
    passThreads = busyThreads;
    passTime = 0;
    if (busyThreads == 0) return;

    const auto posed = WaitForWorkers();
    RunDeferred();
    const auto time = static_cast<float>(passTime);
    smoothedTime = smoothedTime == 0 ? time : Mix(smoothedTime, time, SMOOTHING);
    for (const auto& skeleton : posed) skeleton->TakeAnimatedPose();
}

void AnimationScheduler::Defer(std::function<void()> change) {
    if (GetWorkers().inFlight)
        GetWorkers().deferred.push_back(std::move(change));
    else
        change();
}

void AnimationScheduler::FinishPass() {
    if (AnimationScheduler* owner = GetWorkers().inFlight) owner->Collect();
}

void AnimationScheduler::RunDeferred() {
    for (const auto& change : std::exchange(GetWorkers().deferred, {})) change();
}

} // namespace BrelkEngine::Animation
