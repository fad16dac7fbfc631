#include "Classes/Animation/AnimSkeleton.h"

namespace BrelkEngine::Animation {

bool AnimSkeleton::Update(int64_t time, double loopStep) {
    if (!root || !manager.Update(*root, time, loopStep)) return false;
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
