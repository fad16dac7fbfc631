#include "Classes/Animation/AnimationManager.h"

#include "Classes/Animation/AnimBone.h"

#include <span>

namespace BrelkEngine::Animation {

namespace {

constexpr float MAX_LOOP_OFFSET = 10000;

} // namespace

void AnimationManager::Animate(int64_t time, int animation, float speed, int blendTime, AnimationMode mode) {
    if (mode == ANIMATION_LOOP && !layers.empty() && layers.back().mode == ANIMATION_LOOP &&
        layers.back().animation == animation) {
        layers.back().speed = speed;
        return;
    }
    started |= layers.empty();
    layers.push_back({++layersMade, time, blendTime, animation, speed, mode, Random(0, MAX_LOOP_OFFSET)});
}

double AnimationManager::Layer::Advance(const AnimBone& root, int64_t time, double loopStep) {
    if (mode == ANIMATION_LOOP) return loopClock += speed * loopStep;
    if (mode != ANIMATION_ONCE) return speed;

    // One millisecond short of the length, where the track would wrap to its first key.
    const double end = Max(root.GetLength(animation) - 1, 0);
    const double elapsed = static_cast<double>(time - start) * speed;
    finished = Abs(elapsed) >= end;
    const double progress = Min(Abs(elapsed), end);
    return speed < 0 ? end - progress : progress;
}

float AnimationManager::Layer::GetWeight(int64_t time) const {
    if (finished || blendTime <= 0) return 1;
    return Clamp(static_cast<float>(time - start) / static_cast<float>(blendTime), 0, 1);
}

bool AnimationManager::Update(AnimBone& root, int64_t time, double loopStep) {
    if (layers.empty()) return false;

    size_t covered = 0; // the loops below this one have nothing more to add
    for (size_t i = 0; i < layers.size(); ++i) {
        Layer& layer = layers[i];
        const double frame = layer.Advance(root, time, loopStep);
        const float weight = layer.GetWeight(time);
        if (weight > 0 && !root.Animate(frame, weight, layer.animation, layer.number))
            layer.finished = true;
        else if (weight >= 1)
            covered = layer.finished ? i + 1 : i;
    }
    for (Layer& layer : std::span(layers).first(covered)) layer.finished |= layer.mode == ANIMATION_LOOP;
    std::erase_if(layers, [](const Layer& layer) { return layer.finished; });
    return true;
}

} // namespace BrelkEngine::Animation
