#pragma once

#include "Classes/Animation/AnimBone.h"
#include "Classes/Animation/AnimationManager.h"
#include "Classes/Animation/BoneRecord.h"

namespace BrelkEngine {
class Skeleton;
}

namespace BrelkEngine::Animation {

/// What a world's updates have added up to, in milliseconds. Loops go by the steps, as physics and scripts do, and all
/// else by the clock.
struct WorldTime {
    int64_t clock = 0;
    double steps = 0;
};

/// The copy of a skeleton that the animation threads work on. During a pass exactly one worker touches it.
class AnimSkeleton {
public:
    std::weak_ptr<Skeleton> skeleton; ///< only the main thread may lock it
    std::shared_ptr<AnimBone> root;
    std::vector<std::shared_ptr<AnimBone>> bones; ///< by bone id; a slot may be null
    std::vector<BoneRecord> boneData;
    AnimationManager manager;

    /// Of the world that the skeleton lives in, whichever world's picture shows it. Null takes that of the picture's.
    std::shared_ptr<const WorldTime> home;
    WorldTime now; ///< for the next pass

    /// See AnimationManager::Animate(). Main thread only.
    void Animate(int64_t time, int animation, float speed, int blendTime, AnimationMode mode);

    /// Has the first animation after a rest start from the pose that the skeleton was left in. Main thread only.
    void TakeRestingPose();

    /// Applies the playing animations and refreshes the bone data. False when none plays.
    bool Update();

private:
    void WriteBoneData();

    double posedSteps = 0; ///< as of the last pass
    size_t settledLayers = 0;
};

} // namespace BrelkEngine::Animation
