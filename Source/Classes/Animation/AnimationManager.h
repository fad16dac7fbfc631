#pragma once

#include "Classes/Animation/AnimationMode.h"

#include <cstddef>
#include <cstdint>
#include <utility>
#include <vector>

namespace BrelkEngine::Animation {

class AnimBone;

/// The animations playing on one skeleton: a stack of layers, each fading in over those beneath it. What a layer has
/// covered never shows again, also when that layer ends. Times are the world's clock in milliseconds.
class AnimationManager {
public:
    /// Pushes a layer. Asking again for the loop that is already on top only changes its speed.
    void Animate(int64_t time, int animation, float speed, int blendTime, AnimationMode mode);

    /// Poses the bones and drops the layers that no longer show. False when nothing is playing. Loops do not follow
    /// the clock but the steps of their world, as physics and scripts do: they advance by `loopStep` milliseconds.
    bool Update(AnimBone& root, int64_t time, double loopStep);

    size_t CountLayers() const { return layers.size(); }

    /// True once after an animation was started while none played.
    bool TakeStart() { return std::exchange(started, false); }

private:
    struct Layer {
        uint64_t number;
        int64_t start;
        int blendTime;
        int animation;
        float speed;
        AnimationMode mode;
        double loopClock;      // starts at random, so that a crowd does not move in step
        bool finished = false; // it has nothing more to show

        /// Steps the layer and returns the time within its animation.
        double Advance(const AnimBone& root, int64_t time, double loopStep);
        float GetWeight(int64_t time) const;
    };

    std::vector<Layer> layers; // oldest first
    uint64_t layersMade = 0;
    bool started = false;
};

} // namespace BrelkEngine::Animation
