#pragma once

#include "Classes/Core/ThreadManager.h"

#include <vector>

namespace BrelkEngine {
class Skeleton;
}

namespace BrelkEngine::Animation {

class AnimSkeleton;

struct AnimationThreadResult : Object {
    int time = 0;                                   ///< milliseconds that the pass took
    std::vector<std::weak_ptr<Skeleton>> skeletons; ///< those whose mirrors have a new pose
};

/// One animation worker. Its thread starts with the first pass.
class AnimationThreadManager : public Core::ThreadManager {
public:
    AnimationThreadManager() : ThreadManager(true) {}
    ~AnimationThreadManager() override { Finish(); }

    /// Has the worker pose the skeletons for the time that each of them holds. Nobody else may touch them until
    /// WaitResult() has returned this pass's AnimationThreadResult.
    void StartPass(std::vector<std::shared_ptr<AnimSkeleton>> skeletons);
};

} // namespace BrelkEngine::Animation
