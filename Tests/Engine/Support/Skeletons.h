#pragma once

#include "Classes/Animation/Skeleton.h"

namespace BrelkEngine::Testing {

inline std::shared_ptr<Sequence> MakeTrack(const WString& name, float duration, std::vector<KeyFrame> keyframes) {
    auto track = std::make_shared<Sequence>();
    track->name = name;
    track->duration = duration;
    track->keyframes = std::move(keyframes);
    return track;
}

inline constexpr int ARM_SLIDE = 0, ARM_SWING = 1;

/// "Shoulder" (id 0) at the origin and "Hand" (id 2) one unit ahead of it. Over one second, "Slide" moves the shoulder
/// to x = 10, and "Swing" lifts it by 4, turns it 90 degrees to the right and triples its scale.
inline std::shared_ptr<Skeleton> CreateArm() {
    auto skeleton = CreateSkeleton();
    const auto shoulder = skeleton->AddBone(nullptr, 0), hand = skeleton->AddBone(shoulder, 2);
    shoulder->name = "Shoulder";
    hand->name = "Hand";
    hand->InitPose({Vec3(0, 0, 1), 1, Quat()});
    shoulder->InitAnimation(MakeTrack("Slide", 1, {{}, {Vec3(10, 0, 0), 1, Quat()}}));
    shoulder->InitAnimation(MakeTrack("Swing", 1, {{}, {Vec3(0, 4, 0), 3, Quat(Vec3(0, 90, 0))}}));
    skeleton->CaptureBindPose();
    return skeleton;
}

} // namespace BrelkEngine::Testing
