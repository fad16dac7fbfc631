#include "Classes/Animation/Skeleton.h"

#include "Classes/Animation/AnimSkeleton.h"
#include "Classes/Animation/SkeletonBuffer.h"
#include "Classes/Core/GameEngine.h"
#include "Classes/Core/Report.h"
#include "Classes/Core/ThreadManager.h"
#include "Classes/Rendering/RenderSkeleton.h"
#include "Classes/Scene/Entity.h"

#include <deque>

namespace BrelkEngine {

namespace {

struct Registry {
    std::vector<std::weak_ptr<Skeleton>> byId;
    std::deque<int> releasedIds;
    WeakList<Skeleton> changed;
};

Registry& GetRegistry() {
    return Core::Global<Registry>();
}

} // namespace

std::shared_ptr<Skeleton> CreateSkeleton() {
    auto skeleton = std::make_shared<Skeleton>();
    skeleton->animSkeleton->skeleton = skeleton;
    skeleton->AcquireId();
    return skeleton;
}

Skeleton::Skeleton()
    : animSkeleton(std::make_shared<Animation::AnimSkeleton>()),
      renderSkeleton(std::make_shared<Render::RenderSkeleton>()) {}

Skeleton::~Skeleton() {
    if (id < 0) return;
    GetRegistry().byId[id].reset();
    GetRegistry().releasedIds.push_back(id);
}

void Skeleton::AcquireId() {
    Registry& registry = GetRegistry();
    if (registry.releasedIds.empty()) {
        id = static_cast<int>(registry.byId.size());
        registry.byId.emplace_back();
    } else {
        id = registry.releasedIds.front();
        registry.releasedIds.pop_front();
    }
    registry.byId[id] = Self<Skeleton>();
    Post(&Render::RenderSkeleton::SetID, renderSkeleton, id);
}

std::shared_ptr<Skeleton> Skeleton::Find(int id) {
    const auto& byId = GetRegistry().byId;
    return static_cast<size_t>(id) < byId.size() ? byId[id].lock() : nullptr;
}

std::shared_ptr<Bone> Skeleton::AddBone(const std::shared_ptr<Bone>& parent, int boneId) {
    auto bone = std::make_shared<Bone>(parent, Self<Skeleton>(), boneId);
    if (parent) {
        parent->kidList.push_back(bone);
        parent->animBone->kids.push_back(bone->animBone);
        bone->ComputeGlobal(false);
    } else {
        rootBone = bone;
        animSkeleton->root = bone->animBone;
    }

    if (boneId < 0) return bone;
    if (boneId >= CountBones()) ResizeSlots(size_t(boneId) + 1);
    slots[boneId] = bone;
    animSkeleton->bones[boneId] = bone->animBone;
    return bone;
}

void Skeleton::ResizeSlots(size_t count) {
    slots.resize(count);
    animSkeleton->bones.resize(count);
    boneData.resize(count);
}

void Skeleton::CaptureBindPose() {
    if (root) root->ComputeGlobal(true);
    for (const auto& bone : bones)
        if (bone) bone->InitInverseBindMatrix(bone->matrix.Inverse());
    UpdateBoneData();
}

std::shared_ptr<Bone> Skeleton::GetBone(int index) const {
    if (index < 0 || index >= MAX_SKELETON_BONES) RuntimeError("Index out of range.");
    return index < CountBones() ? bones[index] : nullptr;
}

Mat4 Skeleton::GetBoneMatrix(int index) const {
    if (index < 0 || index >= CountBones()) RuntimeError("Index out of range.");
    if (!bones[index]) RuntimeError("Bone does not exist.");
    return bones[index]->matrix;
}

std::shared_ptr<Bone> Skeleton::FindBone(const WString& name, bool caseSensitive) const {
    const WString wanted = caseSensitive ? name : name.Lower();
    for (const auto& bone : bones)
        if (bone && (caseSensitive ? bone->name : bone->name.Lower()) == wanted) return bone;
    return nullptr;
}

std::shared_ptr<Skeleton> Skeleton::Copy() const {
    auto copy = CreateSkeleton();
    copy->ResizeSlots(bones.size());
    if (root) copy->CopyBone(*root, nullptr);
    copy->boneData = boneData;
    SkeletonBuffer::Get().WriteSkeletonData(copy->id, boneData);
    return copy;
}

void Skeleton::CopyBone(const Bone& source, const std::shared_ptr<Bone>& parent) {
    const auto bone = AddBone(parent, source.id);
    bone->name = source.name;
    bone->InitPose(source.pose);
    bone->eulerAngles = source.eulerAngles;
    bone->InitInverseBindMatrix(source.inverseBindMatrix);
    bone->tracks = bone->animBone->tracks = source.tracks;
    for (const auto& kid : source.kids) CopyBone(*kid, bone);
}

void Skeleton::UpdateBoneData() {
    if (root) root->UpdateGlobal(true);
    for (size_t i = 0; i < bones.size(); ++i)
        boneData[i] = bones[i] ? BoneRecord(bones[i]->matrix * bones[i]->inverseBindMatrix) : BoneRecord();
    SkeletonBuffer::Get().WriteSkeletonData(id, boneData);
}

void Skeleton::SetBoneRecord(int boneId, const BoneRecord& record) {
    boneData.at(boneId) = record;
    if (!std::exchange(changed, true)) GetRegistry().changed.Add(Self<Skeleton>());
}

void Skeleton::WriteChanged() {
    for (const auto& skeleton : GetRegistry().changed.Take()) {
        skeleton->changed = false;
        SkeletonBuffer::Get().WriteSkeletonData(skeleton->id, skeleton->boneData);
    }
}

void Skeleton::CarryAttachments() const {
    for (const auto& bone : bones)
        if (bone && !bone->attachments.empty()) bone->UpdateAttachments();
}

void Skeleton::TakeAnimatedPose() {
    root->TakeAnimatedPose();
    boneData = animSkeleton->boneData;
    SkeletonBuffer::Get().WriteSkeletonData(id, boneData);
    NotifyUsers();
}

void Skeleton::LendPose() const {
    if (root) root->LendPose();
}

void Skeleton::NotifyUsers() const {
    for (const auto& user : users.Lock()) user->RecordShadowBounds();
}

} // namespace BrelkEngine
