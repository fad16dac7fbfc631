#pragma once

#include "Classes/Animation/AnimBone.h"
#include "Classes/Animation/AnimationManager.h"
#include "Classes/Animation/BoneRecord.h"

namespace BrelkEngine {
class Skeleton;
}

namespace BrelkEngine::Animation {

/// The copy of a skeleton that the animation threads work on. During a pass exactly one worker touches it.
class AnimSkeleton {
public:
    std::weak_ptr<Skeleton> skeleton; ///< only the main thread may lock it
    std::shared_ptr<AnimBone> root;
    std::vector<std::shared_ptr<AnimBone>> bones; ///< by bone id; a slot may be null
    std::vector<BoneRecord> boneData;
    AnimationManager manager;

    /// Applies the playing animations and refreshes the bone data. False when none plays. For the times, see
    /// AnimationManager::Update().
    bool Update(int64_t time, double loopStep);

private:
    void WriteBoneData();
};

} // namespace BrelkEngine::Animation
