#include "Classes/Animation/Bone.h"

#include "Classes/Animation/AnimBone.h"
#include "Classes/Animation/AnimationScheduler.h"
#include "Classes/Animation/Skeleton.h"
#include "Classes/Core/ScopedFlag.h"
#include "Classes/Models/Model.h"

namespace BrelkEngine {

Bone::Bone(const std::shared_ptr<Bone>& parent, const std::shared_ptr<Skeleton>& skeleton, int id)
    : id(id), skeleton(skeleton), parent(parent), animBone(std::make_shared<Animation::AnimBone>()) {}

void Bone::SetMatrix(const Mat4& value, bool global) {
    const auto parentBone = global ? parent.lock() : nullptr;
    SetLocalMatrix(parentBone ? parentBone->matrix.Inverse() * value : value);
    LocalPoseChanged();
}

void Bone::SetPosition(const Vec3& position, bool global) {
    const auto parentBone = global ? parent.lock() : nullptr;
    pose.position = parentBone ? parentBone->matrix.Inverse() * position : position;
    LocalPoseChanged();
}

void Bone::SetPosition(float x, float y, float z, bool global) {
    SetPosition(Vec3(x, y, z), global);
}

void Bone::SetQuaternion(const Quat& quaternion, bool global) {
    const auto parentBone = global ? parent.lock() : nullptr;
    pose.rotation = parentBone ? quaternion * parentBone->GetQuaternion(true).Inverse() : quaternion;
    eulerAngles.reset();
    LocalPoseChanged();
}

void Bone::SetRotation(const Vec3& rotation, bool global) {
    SetQuaternion(Quat(rotation), global);
    if (!global) eulerAngles = rotation;
}

void Bone::SetRotation(float pitch, float yaw, float roll, bool global) {
    SetRotation(Vec3(pitch, yaw, roll), global);
}

void Bone::SetScale(float scale) {
    pose.scale = scale;
    LocalPoseChanged();
}

void Bone::Turn(const Vec3& rotation, bool global) {
    if (rotation == Vec3()) return;
    const Quat turn(rotation);
    SetQuaternion((global ? GetQuaternion(true) * turn : turn * pose.rotation).Normalize(), global);
}

void Bone::Turn(float pitch, float yaw, float roll, bool global) {
    Turn(Vec3(pitch, yaw, roll), global);
}

Mat4 Bone::GetMatrix(bool global) const {
    return global ? matrix : pose.ToMatrix();
}

Vec3 Bone::GetPosition(bool global) const {
    return global ? matrix.GetPosition() : pose.position;
}

Quat Bone::GetQuaternion(bool global) const {
    return global ? matrix.GetQuaternion() : pose.rotation;
}

Vec3 Bone::GetRotation(bool global) const {
    return !global && eulerAngles ? *eulerAngles : GetQuaternion(global).ToEuler();
}

void Bone::AddAnimation(std::shared_ptr<Sequence> sequence) {
    tracks.push_back(sequence);
    Animation::AnimationScheduler::Defer([mirror = animBone, sequence] { mirror->AddAnimation(sequence); });
}

void Bone::Animate(double frame, float weight, int animation, bool recursive) {
    const auto track = static_cast<size_t>(animation) < tracks.size() ? tracks[animation] : nullptr;
    if (track && !track->keyframes.empty() && weight > 0) {
        KeyFrame keyed = track->SampleFrame(frame);
        keyed.scale = pose.scale;
        SetPose(pose.Blend(keyed, weight));
    }
    if (recursive)
        for (const auto& kid : kids) kid->Animate(frame, weight, animation, true);
}

void Bone::InitPose(const KeyFrame& localPose) {
    SetPose(localPose);
    ComputeGlobal(false);
    animBone->pose = pose;
    animBone->matrix = matrix;
}

void Bone::InitInverseBindMatrix(const Mat4& value) {
    inverseBindMatrix = animBone->inverseBindMatrix = value;
}

void Bone::InitAnimation(std::shared_ptr<Sequence> sequence) {
    tracks.push_back(sequence);
    animBone->AddAnimation(std::move(sequence));
}

void Bone::UpdateGlobal(bool recursive) {
    ComputeGlobal(recursive);
    if (const auto owner = skeleton.lock()) owner->NotifyUsers();
}

void Bone::UpdateLocal() {
    const auto parentBone = parent.lock();
    SetLocalMatrix(parentBone ? parentBone->matrix.Inverse() * matrix : matrix);
    if (const auto owner = skeleton.lock()) owner->NotifyUsers();
}

void Bone::UpdateAttachments() {
    if (carrying) return;
    const ScopedFlag guard(carrying);
    std::erase_if(attachments,
                  [](const BoneAttachment& link) { return link.model.expired() || link.entity.expired(); });
    for (const BoneAttachment& link : attachments)
        link.entity.lock()->SetMatrix((link.model.lock()->GetMatrix(true) * matrix).Normalize() * link.offset, true);
}

void Bone::WriteBoneData() {
    UpdateAttachments();
    if (const auto owner = skeleton.lock(); owner && id >= 0)
        owner->SetBoneRecord(id, BoneRecord(matrix * inverseBindMatrix));
}

void Bone::SetLocalMatrix(const Mat4& local) {
    SetPose({local.GetPosition(), GetUniformScale(local), local.GetQuaternion()});
}

void Bone::SetPose(const KeyFrame& localPose) {
    pose = localPose;
    eulerAngles.reset();
}

void Bone::ComputeGlobal(bool recursive) {
    const auto parentBone = parent.lock();
    matrix = parentBone ? parentBone->matrix * pose.ToMatrix() : pose.ToMatrix();
    if (recursive)
        for (const auto& kid : kids) kid->ComputeGlobal(true);
}

void Bone::LocalPoseChanged() {
    UpdateGlobal(true);
    WriteBoneData();
    UpdateKids();
}

void Bone::UpdateKids() {
    for (const auto& kid : kids) {
        kid->WriteBoneData();
        kid->UpdateKids();
    }
}

void Bone::LendPose() const {
    animBone->pose = pose;
    for (const auto& kid : kids) kid->LendPose();
}

void Bone::TakeAnimatedPose() {
    SetPose(animBone->pose);
    matrix = animBone->matrix;
    UpdateAttachments();
    for (const auto& kid : kids) kid->TakeAnimatedPose();
}

} // namespace BrelkEngine
