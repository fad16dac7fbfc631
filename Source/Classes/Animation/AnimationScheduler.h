#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <vector>

namespace BrelkEngine {
class Skeleton;
}

namespace BrelkEngine::Animation {

class AnimSkeleton;

/// Runs one world's animation passes: a render dispatches a pass and the next update collects it. All worlds share
/// the animation threads, so at most one pass is in flight. Main thread only.
class AnimationScheduler {
public:
    static constexpr int MAX_THREADS = 64;

    AnimationScheduler() = default;
    AnimationScheduler(const AnimationScheduler&) = delete;
    ~AnimationScheduler();

    /// Chooses the skeletons of later passes by id: those the renderer saw. Unknown ids are skipped.
    void SetVisibleSkeletons(std::vector<int> ids);

    /// Has the next pass take the loops on by one more step of the world, which makes `frequency` of them a second.
    void AddStep(int frequency) { loopTime += 1000.0 / frequency; }

    /// Starts a pass at the world's `time` in milliseconds, on as few threads as fit into a frame at `frequency` Hz.
    void Dispatch(uint64_t time, int frequency);

    /// Waits for this world's pass, if one is in flight, and copies its poses into the skeletons.
    void Collect();

    /// Of the last Collect(): the milliseconds spent, summed over the threads, and the number of threads.
    int GetTime() const { return passTime; }
    int CountThreads() const { return passThreads; }

    /// How many threads `smoothedTime` milliseconds of work need to fit into a frame.
    static int ChooseThreadCount(float smoothedTime, int frequency, int cores);

    /// Makes a change to animation mirrors: at once, or after the pass in flight. Changes keep their order.
    static void Defer(std::function<void()> change);
    /// Collects whichever world's pass is in flight, after which mirrors and tracks may be changed directly.
    static void FinishPass();

private:
    /// Ends the pass in flight and returns the skeletons whose mirrors it posed.
    std::vector<std::shared_ptr<Skeleton>> WaitForWorkers();
    static void RunDeferred();

    std::vector<std::shared_ptr<AnimSkeleton>> skeletons;
    int busyThreads = 0;
    int passThreads = 0;
    int passTime = 0;
    float smoothedTime = 0;
    double loopTime = 0; ///< Milliseconds that the world has made since the last pass.
};

} // namespace BrelkEngine::Animation
