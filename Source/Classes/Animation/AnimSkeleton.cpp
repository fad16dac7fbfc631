#include "Classes/Animation/AnimSkeleton.h"

#include "Classes/Animation/Skeleton.h"

#include <utility>

namespace BrelkEngine::Animation {

namespace {

constexpr size_t MAX_UNSETTLED_LAYERS = 16;

} // namespace

void AnimSkeleton::Animate(int64_t time, int animation, float speed, int blendTime, AnimationMode mode) {
    manager.Animate(time, animation, speed, blendTime, mode);

    // Passes drop the layers that no longer show, but a character that nobody sees has none.
    if (!root || manager.CountLayers() < settledLayers + MAX_UNSETTLED_LAYERS) return;
    TakeRestingPose();
    manager.Update(*root, time, 0);
    settledLayers = manager.CountLayers();
}

void AnimSkeleton::TakeRestingPose() {
    if (!manager.TakeStart()) return;
    if (const auto owner = skeleton.lock()) owner->LendPose();
}

bool AnimSkeleton::Update() {
    const double loopStep = now.steps - std::exchange(posedSteps, now.steps);
    if (!root || !manager.Update(*root, now.clock, loopStep)) return false;
    WriteBoneData();
    return true;
}

void AnimSkeleton::WriteBoneData() {
    root->UpdateMatrix(Mat4());
    boneData.resize(bones.size());
    for (size_t i = 0; i < bones.size(); ++i)
        boneData[i] = bones[i] ? BoneRecord(bones[i]->matrix * bones[i]->inverseBindMatrix) : BoneRecord();
}

} // namespace BrelkEngine::Animation
