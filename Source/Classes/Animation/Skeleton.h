#pragma once

#include "Classes/Animation/Bone.h"
#include "Classes/Animation/BoneRecord.h"
#include "Classes/Core/WeakList.h"

#include <memory>
#include <vector>

namespace BrelkEngine {

namespace Animation {
class AnimSkeleton;
}
namespace Render {
class RenderSkeleton;
}

/// The tree of bones that deforms a skinned model. Main thread only.
class Skeleton : public Object {
    friend class Bone;
    friend std::shared_ptr<Skeleton> CreateSkeleton();
    std::shared_ptr<Bone> rootBone;
    std::vector<std::shared_ptr<Bone>> slots;

public:
    /// Use CreateSkeleton().
    Skeleton();
    Skeleton(const Skeleton&) = delete;
    ~Skeleton() override;

    /// Null until a bone is added.
    const std::shared_ptr<Bone>& root = rootBone;
    /// By bone id; a slot may be null.
    const std::vector<std::shared_ptr<Bone>>& bones = slots;

    /// The mirrors, for their own threads.
    const std::shared_ptr<Animation::AnimSkeleton> animSkeleton;
    const std::shared_ptr<Render::RenderSkeleton> renderSkeleton;

    /// Names the skeleton's block in the SkeletonBuffer. The ids of destroyed skeletons are reused, oldest first.
    int GetId() const { return id; }
    /// The living skeleton with that id, or null.
    static std::shared_ptr<Skeleton> Find(int id);

    /// For loaders, on a skeleton that has never played. Adds a bone under `parent`, or makes it the root when that
    /// is null. A bone with a negative id gets no slot, and only the first MAX_SKELETON_BONES slots deform vertices.
    std::shared_ptr<Bone> AddBone(const std::shared_ptr<Bone>& parent, int boneId);
    /// For loaders: makes the current pose the one in which the vertices are not deformed.
    void CaptureBindPose();

    /// The number of slots, empty ones included.
    int CountBones() const { return static_cast<int>(slots.size()); }
    /// Null for an empty or missing slot; an index outside 0 to 255 is an error.
    std::shared_ptr<Bone> GetBone(int index) const;
    /// In the model's space. A slot without a bone is an error.
    Mat4 GetBoneMatrix(int index) const;
    std::shared_ptr<Bone> FindBone(const WString& name, bool caseSensitive = false) const;

    /// A skeleton in the same pose that shares the tracks and plays nothing.
    std::shared_ptr<Skeleton> Copy() const;

    /// Rebuilds every global matrix and record from the local poses, and writes them to the SkeletonBuffer.
    void UpdateBoneData();
    /// One record per slot.
    const std::vector<BoneRecord>& GetBoneData() const { return boneData; }
    /// Has what is attached to the bones follow a model that has moved.
    void CarryAttachments() const;
    /// Takes over the poses and records of a finished animation pass.
    void TakeAnimatedPose();
    /// Gives the mirrors the current pose, for an animation to start from. Only between passes.
    void LendPose() const;
    /// Writes every skeleton whose bones were moved by hand to the SkeletonBuffer. Part of each world render.
    static void WriteChanged();

    /// Users have their shadows redrawn whenever a bone moves.
    void AddUser(const std::shared_ptr<Entity>& entity) { users.AddOnce(entity); }
    void RemoveUser(const std::shared_ptr<Entity>& entity) { users.Remove(entity); }

private:
    void AcquireId();
    void ResizeSlots(size_t count);
    void CopyBone(const Bone& source, const std::shared_ptr<Bone>& parent);
    void SetBoneRecord(int boneId, const BoneRecord& record);
    void NotifyUsers() const;

    WeakList<Entity> users;
    std::vector<BoneRecord> boneData;
    int id = -1;
    bool changed = false;
};

/// A skeleton without bones.
std::shared_ptr<Skeleton> CreateSkeleton();

} // namespace BrelkEngine
