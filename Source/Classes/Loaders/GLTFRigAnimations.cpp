#include "Classes/Loaders/GLTFRig.h"

#include "Classes/Animation/Skeleton.h"
#include "Classes/Core/Report.h"

namespace BrelkEngine::Core {

namespace {

/// Roughly what one entry of a std::map costs.
constexpr size_t BYTES_PER_KEY = 64;

struct KeyPair {
    Vec4 before, after;
    float amount;
};

/// The keys around a time; the first or the last one twice outside their range.
KeyPair FindKeys(const std::map<float, Vec4>& keys, float time) {
    const auto after = keys.lower_bound(time);
    if (after == keys.end()) return {keys.rbegin()->second, keys.rbegin()->second, 1};
    if (after == keys.begin()) return {after->second, after->second, 1};
    const auto before = std::prev(after);
    return {before->second, after->second, (time - before->first) / (after->first - before->first)};
}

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

} // namespace

void GLTFRig::ReadChannel(const GLTFChannel& channel, Clip& clip) {
    if (!IsPlaced(channel.node)) return;
    if (channel.path != "rotation" && channel.path != "translation" && channel.path != "scale")
        return Warn("Unsupported animation type \"" + channel.path + "\"");
    const String error = FindTypeError(channel.path, GLTFAt(document.accessors, channel.input),
                                       GLTFAt(document.accessors, channel.output));
    if (!error.empty()) return Print("Error: " + error);

    const GLTFElements times = document.GetElements(channel.input), values = document.GetElements(channel.output);
    document.Claim(times.count * BYTES_PER_KEY);
    clip.frameCount = Max(clip.frameCount, times.count);
    for (size_t i = 0; i < times.count; ++i) {
        if (!std::isfinite(times.GetFloat(i, 0))) throw FormatError("a key time is not a number");
        clip.duration = Max(clip.duration, times.GetFloat(i, 0));
    }
    if (values.count != times.count) return Print("Error: Keyframe time and frame count do not match.");
    if (channel.path == "scale" || times.count == 0) return;

    Keys& keys = (channel.path == "rotation" ? clip.rotations : clip.translations)[channel.node];
    for (size_t i = 0; i < times.count; ++i)
        keys.insert_or_assign(keys.end(), times.GetFloat(i, 0), values.GetFloats(i));
    if (!hasContainer && channel.node == placements[0].node) rootIsAnimated = true;
}

std::vector<KeyFrame> GLTFRig::Resample(const Clip& clip, int placement) const {
    const Bone& bone = *bones[placement];
    const auto rotations = clip.rotations.find(bone.id), translations = clip.translations.find(bone.id);

    // The root entity has its node's transform already, so its bone holds only the difference from that.
    const bool isRoot = IsRootEntity(placement);
    const Mat4 toSpace = isRoot ? toRoot : Mat4();
    const Quat turnToSpace = isRoot ? document.nodes[bone.id].rotation.Inverse() : Quat();

    std::vector<KeyFrame> frames(clip.frameCount + 1, {bone.GetPosition(), bone.GetScale(), bone.GetQuaternion()});
    for (size_t frame = 0; frame < frames.size(); ++frame) {
        const float time = frame == 0 ? 0 : float(frame) / float(clip.frameCount) * clip.duration;
        if (rotations != clip.rotations.end()) {
            const auto [before, after, amount] = FindKeys(rotations->second, time);
            frames[frame].rotation = RotationFromGLTF(before).Slerp(RotationFromGLTF(after), amount) * turnToSpace;
        }
        if (translations != clip.translations.end()) {
            const auto [before, after, amount] = FindKeys(translations->second, time);
            frames[frame].position = toSpace * FromGLTF(Mix(before, after, amount).xyz());
        }
    }
    return frames;
}

void GLTFRig::BuildAnimation(const GLTFAnimation& animation) {
    Clip clip;
    for (const GLTFChannel& channel : animation.channels) ReadChannel(channel, clip);
    document.Claim(bones.size() * ((clip.frameCount + 1) * sizeof(KeyFrame) + sizeof(Sequence) +
                                   animation.name.size() * sizeof(char16_t)));

    const auto addTrack = [&, name = WString(animation.name)](Bone& bone, std::vector<KeyFrame> frames) {
        auto track = std::make_shared<Sequence>();
        track->name = name;
        track->duration = clip.duration;
        track->keyframes = std::move(frames);
        bone.InitAnimation(std::move(track));
    };
    for (int i = 0; i < std::ssize(bones); ++i) addTrack(*bones[i], Resample(clip, i));
    if (hasContainer) addTrack(*skeleton->root, std::vector<KeyFrame>(clip.frameCount));
}

} // namespace BrelkEngine::Core
