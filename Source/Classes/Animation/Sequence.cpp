#include "Classes/Animation/Sequence.h"

namespace BrelkEngine {

namespace {

/// Into [0, period); 0 for anything that has no place there.
double Wrap(double value, double period) {
    const double wrapped = Mod(value, period);
    return wrapped >= 0 && wrapped < period ? wrapped : 0;
}

} // namespace

KeyFrame KeyFrame::Blend(const KeyFrame& target, float amount) const {
    if (amount <= 0) return *this;
    if (amount >= 1) return target;
    return {Mix(position, target.position, amount), Mix(scale, target.scale, amount),
            rotation.Slerp(target.rotation, amount)};
}

KeyFrame Sequence::SampleTime(double time) const {
    const double intervals = static_cast<double>(keyframes.size() - 1);
    return SampleFrame(duration > 0 ? Wrap(time / (1000.0 * duration) * intervals, intervals) : 0);
}

KeyFrame Sequence::SampleFrame(double frame) const {
    const double place = Wrap(frame, static_cast<double>(keyframes.size()));
    const auto key = static_cast<size_t>(place);
    return keyframes[key].Blend(keyframes[(key + 1) % keyframes.size()], static_cast<float>(place - key));
}

} // namespace BrelkEngine
