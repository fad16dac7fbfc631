#pragma once

#include "Classes/Animation/Sequence.h"
#include "Classes/Math/Mat4.h"

#include <cstdint>
#include <memory>
#include <vector>

namespace BrelkEngine::Animation {

/// The copy of a bone that the animation threads pose. The main thread touches it only between passes.
class AnimBone {
public:
    std::vector<std::shared_ptr<Sequence>> tracks;
    std::vector<std::shared_ptr<AnimBone>> kids;
    KeyFrame pose;
    Mat4 matrix; ///< in the model's space
    Mat4 inverseBindMatrix;
    uint64_t coveringLayer = 0; ///< The newest layer that has shown here in full.

    void AddAnimation(std::shared_ptr<Sequence> track);

    /// Blends this bone and its descendants by `weight` towards an animation's pose at `time` milliseconds.
    /// A bone keeps its pose when it has no keys for that animation, or when a newer layer than `layer` has covered it,
    /// even if that is gone. False when all bones do.
    bool Animate(double time, float weight, int animation, uint64_t layer);

    /// Recomputes the matrices of this bone and its descendants.
    void UpdateMatrix(const Mat4& parentMatrix);

    /// The length of an animation in milliseconds, from the first bone of this subtree that has a track for it.
    double GetLength(int animation) const;
};

} // namespace BrelkEngine::Animation
