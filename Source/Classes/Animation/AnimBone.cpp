#include "Classes/Animation/AnimBone.h"

namespace BrelkEngine::Animation {

namespace {

/// Null unless the bone has keys for that animation.
const Sequence* FindTrack(const AnimBone& bone, int animation) {
    if (static_cast<size_t>(animation) >= bone.tracks.size()) return nullptr;
    const Sequence* track = bone.tracks[animation].get();
    return track && !track->keyframes.empty() ? track : nullptr;
}

} // namespace

void AnimBone::AddAnimation(std::shared_ptr<Sequence> track) {
    tracks.push_back(std::move(track));
}

bool AnimBone::Animate(double time, float weight, int animation, uint64_t layer) {
    const Sequence* track = layer >= coveringLayer ? FindTrack(*this, animation) : nullptr;
    if (track) pose = pose.Blend(track->SampleTime(time), weight);
    if (track && weight >= 1) coveringLayer = layer;

    bool shows = track != nullptr;
    for (const auto& kid : kids) shows |= kid->Animate(time, weight, animation, layer);
    return shows;
}

void AnimBone::UpdateMatrix(const Mat4& parentMatrix) {
    matrix = parentMatrix * pose.ToMatrix();
    for (const auto& kid : kids) kid->UpdateMatrix(matrix);
}

double AnimBone::GetLength(int animation) const {
    if (const Sequence* track = FindTrack(*this, animation); track && track->duration > 0)
        return 1000.0 * track->duration;
    for (const auto& kid : kids)
        if (const double length = kid->GetLength(animation); length > 0) return length;
    return 0;
}

} // namespace BrelkEngine::Animation
