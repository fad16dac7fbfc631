#include "Classes/Animation/AnimationScheduler.h"
#include "Classes/Animation/Skeleton.h"
#include "Classes/Scripting/Binding.h"

namespace BrelkEngine::Lua {
namespace {

/// Scripts count bones from 1.
int ToSlot(int index) {
    return Max(index, 0) - 1;
}

void SetKeyFrames(Sequence& sequence, std::vector<KeyFrame> keyframes) {
    Animation::AnimationScheduler::FinishPass(); // a worker may be reading them
    sequence.keyframes = std::move(keyframes);
}

void BindSequences() {
    Class<KeyFrame>("KeyFrame").Debug([](KeyFrame& key, const Table& table) {
        table.Set("position", key.position).Set("rotation", key.rotation).Set("scale", key.scale);
    });

    Class<Sequence>("Sequence")
        .Field("speed", &Sequence::speed)
        .Property(
            "keyframes", [](Sequence& sequence) { return sequence.keyframes; }, &SetKeyFrames)
        .Debug([](Sequence& sequence, const Table& table) {
            table.Set("keyframes", sequence.keyframes).Set("name", sequence.name).Set("speed", sequence.speed);
        });
}

void BindBones() {
    Class<Bone>("BoneClass")
        .Method("GetPosition", &Bone::GetPosition, false)
        .Method("GetRotation", &Bone::GetRotation, false)
        .Method("GetQuaternion", &Bone::GetQuaternion, false)
        .Method("GetMatrix", &Bone::GetMatrix, true)
        .Method("GetScale", &Bone::GetScale)
        .Method("SetPosition", Overload<float, float, float, bool>(&Bone::SetPosition), false)
        .Method("SetPosition", Overload<const Vec3&, bool>(&Bone::SetPosition), false)
        .Method("SetRotation", Overload<float, float, float, bool>(&Bone::SetRotation), false)
        .Method("SetRotation", Overload<const Vec3&, bool>(&Bone::SetRotation), false)
        .Method("Turn", Overload<float, float, float, bool>(&Bone::Turn), false)
        .Method("Turn", Overload<const Vec3&, bool>(&Bone::Turn), false)
        .Method("SetQuaternion", &Bone::SetQuaternion, false)
        .Method("SetMatrix", &Bone::SetMatrix, true)
        .Method("SetScale", &Bone::SetScale)
        .Property(
            "position", [](Bone& bone) { return bone.GetPosition(); },
            [](Bone& bone, const Vec3& value) { bone.SetPosition(value); })
        .Property(
            "rotation", [](Bone& bone) { return bone.GetRotation(); },
            [](Bone& bone, const Vec3& value) { bone.SetRotation(value); })
        .Property(
            "quaternion", [](Bone& bone) { return bone.GetQuaternion(); },
            [](Bone& bone, const Quat& value) { bone.SetQuaternion(value); })
        .Property(
            "matrix", [](Bone& bone) { return bone.GetMatrix(); },
            [](Bone& bone, const Mat4& value) { bone.SetMatrix(value); })
        .Property("scale", &Bone::GetScale, &Bone::SetScale)
        .Property("animations", [](Bone& bone) { return bone.animations; })
        .Property("kids", [](Bone& bone) { return bone.kids; })
        .Debug([](Bone& bone, const Table& table) {
            table.Set("matrix", bone.GetMatrix()).Set("position", bone.GetPosition()).Set("scale", bone.GetScale());
            table.Set("rotation", bone.GetRotation()).Set("quaternion", bone.GetQuaternion());
            table.Set("kids", bone.kids).Set("id", bone.id).Set("animations", bone.animations);
        });
}

} // namespace

void BindSkeletons() {
    BindSequences();
    BindBones();
    Constants({BRELK_CONSTANT(MAX_SKELETON_BONES)});

    Class<Skeleton>("SkeletonClass")
        .Method("GetBone", [](Skeleton& skeleton, int index) { return skeleton.GetBone(ToSlot(index)); })
        .Method("GetBoneMatrix", [](Skeleton& skeleton, int index) { return skeleton.GetBoneMatrix(ToSlot(index)); })
        .Method("CountBones", &Skeleton::CountBones)
        .Method("FindBone", [](Skeleton& skeleton, const WString& name) { return skeleton.FindBone(name); })
        .Property("root", [](Skeleton& skeleton) { return skeleton.root; })
        .Property("bones", [](Skeleton& skeleton) { return skeleton.bones; })
        .Debug([](Skeleton& skeleton, const Table& table) { table.Set("root", skeleton.root); });
}

} // namespace BrelkEngine::Lua
