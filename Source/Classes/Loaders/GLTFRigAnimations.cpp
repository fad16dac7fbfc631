#include "Classes/Loaders/GLTFRig.h"

#include "Classes/Animation/Skeleton.h"
#include "Classes/Core/Report.h"

#include <numeric>

namespace BrelkEngine::Core {

namespace {

/// A clip whose keys fit no coarse grid gets more frames, up to these limits, until it passes its keys within this
/// fraction of their range.
constexpr size_t FRAMES_PER_KEY = 8, MAX_EXTRA_FRAMES = 4096, MAX_CLIP_BYTES = 8 << 20;
constexpr float KEY_TOLERANCE = 0.01f;

/// How far rounding may shift a key, as a fraction of the clip.
constexpr double GRID_TOLERANCE = 2e-6;

/// A difference of scale that nobody sees, and that exporters write by rounding.
constexpr float SCALE_TOLERANCE = 0.001f;

/// Empty when a channel's accessors are of the kinds that it needs.
String FindTypeError(const std::string& path, const GLTFAccessor& input, const GLTFAccessor& output) {
    if (input.type != "SCALAR") return "Keyframe times should be stored as scalar values.";
    if (input.componentType != GLTF_FLOAT)
        return "Invalid keyframe time component type (" + String(int(input.componentType)) + ")";
    if (output.type != (path == "rotation" ? "VEC4" : "VEC3"))
        return "Invalid accessor type for " + path + " \"" + output.type + "\"";
    if (output.componentType != GLTF_FLOAT && (output.componentType < GLTF_BYTE || output.componentType >= GLTF_INT))
        return "Invalid key time component type (" + String(int(output.componentType)) + ")";
    return {};
}

Vec4 Blend(const Vec4& a, const Vec4& b, float amount, bool isRotation) {
    if (!isRotation) return Mix(a, b, amount);
    const Quat turn = Quat(a.x, a.y, a.z, a.w).Slerp(Quat(b.x, b.y, b.z, b.w), amount);
    return {turn.x, turn.y, turn.z, turn.w};
}

/// A quaternion and its negative are the same rotation.
float Distance(const Vec4& a, const Vec4& b, bool isRotation) {
    const float distance = (a - b).Length();
    return isRotation ? std::min(distance, (a + b).Length()) : distance;
}

/// The longest step of which both are multiples, give or take the tolerance.
double FindCommonStep(double a, double b, double tolerance) {
    while (b > tolerance) a = std::exchange(b, std::abs(std::remainder(a, b)));
    return a;
}

} // namespace

GLTFRig::Keys::Keys(const GLTFElements& keyTimes, const GLTFElements& keyValues) {
    std::vector<size_t> order(keyTimes.count);
    std::iota(order.begin(), order.end(), 0);
    const auto timeOf = [&](size_t key) { return keyTimes.GetFloat(key, 0); };
    if (!std::ranges::is_sorted(order, {}, timeOf)) std::ranges::stable_sort(order, {}, timeOf);
    for (const size_t key : order) {
        if (times.empty() || times.back() != timeOf(key)) {
            times.push_back(timeOf(key));
            values.emplace_back();
        }
        values.back() = keyValues.GetFloats(key);
    }
}

Vec4 GLTFRig::Keys::Sample(float time, bool isRotation) const {
    const auto after = std::lower_bound(times.begin(), times.end(), time) - times.begin();
    if (after == std::ssize(times)) return values.back();
    if (after == 0) return values.front();
    const float amount = (time - times[after - 1]) / (times[after] - times[after - 1]);
    return Blend(values[after - 1], values[after], amount, isRotation);
}

bool GLTFRig::Keys::ArePassed(size_t intervals, float duration, bool isRotation) const {
    float range = 0, deviation = 0;
    for (size_t i = 0; i < times.size(); ++i) {
        const float place = times[i] / duration * intervals, before = std::floor(place);
        const Vec4 low = Sample(before / intervals * duration, isRotation),
                   high = Sample((before + 1) / intervals * duration, isRotation);
        range = std::max(range, Distance(values[i], values[0], isRotation));
        deviation = std::max(deviation, Distance(Blend(low, high, place - before, isRotation), values[i], isRotation));
    }
    return deviation <= range * KEY_TOLERANCE;
}

void GLTFRig::ReadChannel(const GLTFChannel& channel, Clip& clip) {
    if (!IsPlaced(channel.node)) return;
    if (channel.path == "weights") return document.Omit("morph targets");
    if (channel.path != "rotation" && channel.path != "translation" && channel.path != "scale")
        return Warn("Unsupported animation type \"" + channel.path + "\"");
    const String error = FindTypeError(channel.path, GLTFAt(document.accessors, channel.input),
                                       GLTFAt(document.accessors, channel.output));
    if (!error.empty()) return Print("Error: " + error);

    const GLTFElements times = document.GetElements(channel.input), values = document.GetElements(channel.output);
    for (size_t i = 0; i < times.count; ++i)
        if (!std::isfinite(times.GetFloat(i, 0))) return Print("Error: A key time is not a number.");
    for (size_t i = 0; i < times.count; ++i) clip.duration = Max(clip.duration, times.GetFloat(i, 0));
    if (channel.interpolation == "CUBICSPLINE") return document.Omit("cubic-spline animation");
    if (values.count != times.count) return Print("Error: Keyframe time and frame count do not match.");
    if (times.count == 0) return;

    const auto differsFrom = [&](const Vec4& value, float tolerance) {
        for (size_t i = 0; i < values.count; ++i)
            if ((values.GetFloats(i) - value).Length() > tolerance) return true;
        return false;
    };
    if (channel.path == "scale") {
        if (differsFrom(Vec4(document.nodes[channel.node].scale, 0), SCALE_TOLERANCE)) document.Omit("scale animation");
        return;
    }
    if (channel.interpolation == "STEP" && differsFrom(values.GetFloats(0), 0)) document.Omit("stepped animation");

    document.Claim(times.count * (sizeof(float) + sizeof(Vec4)));
    Keys& keys = (channel.path == "rotation" ? clip.rotations : clip.translations)[channel.node];
    keys = Keys(times, values);
    if (clip.timeAccessors.insert(channel.input).second)
        clip.times.insert(clip.times.end(), keys.times.begin(), keys.times.end());
    if (!hasContainer && channel.node == placements[0].node) rootIsAnimated = true;
}

size_t GLTFRig::CountIntervals(const Clip& clip) const {
    if (clip.duration <= 0 || clip.times.empty()) return 0;
    const size_t limit =
        Max(clip.times.size(), Min(MAX_EXTRA_FRAMES, MAX_CLIP_BYTES / (bones.size() * sizeof(KeyFrame))));

    // Most clips have a key at each frame of some rate, or at a few of them.
    double step = clip.duration;
    for (const float time : clip.times) step = FindCommonStep(step, std::abs(time), clip.duration * GRID_TOLERANCE);
    const auto exact = static_cast<size_t>(std::round(clip.duration / step));
    if (exact <= FRAMES_PER_KEY * clip.times.size()) return exact;

    const auto passesKeys = [&](size_t intervals) {
        const auto passes = [&](const std::map<int, Keys>& tracks, bool areRotations) {
            return std::ranges::all_of(tracks, [&](const auto& track) {
                return track.second.ArePassed(intervals, clip.duration, areRotations);
            });
        };
        return passes(clip.translations, false) && passes(clip.rotations, true);
    };
    const size_t most = Min(exact, limit);
    size_t intervals = Min(clip.times.size(), most);
    while (intervals < most && !passesKeys(intervals)) intervals = Min(2 * intervals, most);
    return intervals;
}

std::vector<KeyFrame> GLTFRig::Resample(const Clip& clip, int placement, size_t intervals) const {
    const Bone& bone = *bones[placement];
    const auto rotations = clip.rotations.find(bone.id), translations = clip.translations.find(bone.id);

    // The root entity has its node's transform already, so its bone holds only the difference from that.
    const bool isRoot = IsRootEntity(placement);
    const Quat turnToSpace = isRoot ? document.nodes[bone.id].rotation.Inverse() : Quat();

    std::vector<KeyFrame> frames(intervals + 1, {bone.GetPosition(), bone.GetScale(), bone.GetQuaternion()});
    for (size_t frame = 0; frame < frames.size(); ++frame) {
        const float time = frame == 0 ? 0 : float(frame) / float(intervals) * clip.duration;
        if (rotations != clip.rotations.end())
            frames[frame].rotation =
                MirrorTurn(RotationFromGLTF(rotations->second.Sample(time, true)) * turnToSpace, signs[placement]);
        if (translations != clip.translations.end()) {
            const Vec3 position = FromGLTF(translations->second.Sample(time, false).xyz());
            frames[frame].position = isRoot ? toRoot * position : position * signs[placement];
        }
    }
    return frames;
}

void GLTFRig::BuildAnimation(const GLTFAnimation& animation) {
    Clip clip;
    for (const GLTFChannel& channel : animation.channels) ReadChannel(channel, clip);
    std::ranges::sort(clip.times);
    clip.times.erase(std::ranges::unique(clip.times).begin(), clip.times.end());
    const size_t intervals = CountIntervals(clip);
    document.Claim(bones.size() *
                   ((intervals + 1) * sizeof(KeyFrame) + sizeof(Sequence) + animation.name.size() * sizeof(char16_t)));

    const auto addTrack = [&, name = WString(animation.name)](Bone& bone, std::vector<KeyFrame> frames) {
        auto track = std::make_shared<Sequence>();
        track->name = name;
        track->duration = clip.duration;
        track->keyframes = std::move(frames);
        bone.InitAnimation(std::move(track));
    };
    for (int i = 0; i < std::ssize(bones); ++i) addTrack(*bones[i], Resample(clip, i, intervals));
    if (hasContainer) addTrack(*skeleton->root, std::vector<KeyFrame>(intervals + 1));
}

} // namespace BrelkEngine::Core
