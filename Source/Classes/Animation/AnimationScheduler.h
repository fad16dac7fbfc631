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
struct WorldTime;

/// Runs one world's animation passes: a render dispatches a pass and the next update collects it. All worlds share
/// the animation threads, so at most one pass is in flight. Main thread only.
class AnimationScheduler {
public:
    static constexpr int MAX_THREADS = 64;

    AnimationScheduler();
    AnimationScheduler(const AnimationScheduler&) = delete;
    ~AnimationScheduler();

    /// Chooses the skeletons of later passes by id: those the renderer saw. Unknown ids are skipped.
    void SetVisibleSkeletons(std::vector<int> ids);

    /// The world has made an update, of which it makes `frequency` a second, in `elapsed` milliseconds of its clock.
    void AddStep(int frequency, uint64_t elapsed);
    std::shared_ptr<const WorldTime> GetWorldTime() const { return worldTime; }

    /// Starts a pass on as few threads as fit into a frame at `frequency` Hz.
    void Dispatch(int frequency);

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
    const std::shared_ptr<WorldTime> worldTime;
};

} // namespace BrelkEngine::Animation
