#pragma once

#include "Classes/Core/Object.h"
#include "Classes/Core/String.h"
#include "Classes/Math/Mat4.h"

#include <vector>

namespace BrelkEngine {

/// The pose of a bone relative to its parent.
struct KeyFrame {
    Vec3 position;
    float scale = 1;
    Quat rotation;

    /// The pose `amount` (0 to 1) of the way towards `target`.
    KeyFrame Blend(const KeyFrame& target, float amount) const;
    Mat4 ToMatrix() const { return Mat4(position, rotation, Vec3(scale)); }
};

/// One bone's track of one animation: keyframes at even intervals. Copies of a skeleton share their tracks, and the
/// animation threads read them, so call AnimationScheduler::FinishPass() before changing the keys of one in use.
class Sequence : public Object {
public:
    std::vector<KeyFrame> keyframes;
    WString name;
    float speed = 1;    ///< multiplies the speed that Model::Animate() is asked for
    float duration = 0; ///< seconds from the first keyframe to the last

    /// The pose at `time` milliseconds, which wraps in both directions. The track must have a keyframe.
    KeyFrame SampleTime(double time) const;
    /// The pose at a fractional keyframe index, which wraps; the last key blends into the first.
    KeyFrame SampleFrame(double frame) const;
};

} // namespace BrelkEngine
