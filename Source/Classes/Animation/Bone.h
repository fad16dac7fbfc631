#pragma once

#include "Classes/Animation/BoneAttachment.h"
#include "Classes/Animation/Sequence.h"
#include "Classes/Math/Mat4.h"

#include <memory>
#include <optional>
#include <vector>

namespace BrelkEngine {

class Skeleton;
namespace Animation {
class AnimBone;
}

/// One joint of a skeleton. With `global` a value is in the model's space, otherwise relative to the parent bone.
/// Angles are degrees. Main thread only.
class Bone : public Object {
    friend class Skeleton;
    std::vector<std::shared_ptr<Bone>> kidList;
    std::vector<std::shared_ptr<Sequence>> tracks;

public:
    /// Use Skeleton::AddBone().
    Bone(const std::shared_ptr<Bone>& parent, const std::shared_ptr<Skeleton>& skeleton, int id);
    Bone(const Bone&) = delete;

    WString name;
    /// The bone's slot in its skeleton, which vertices refer to; -1 for a bone that only groups others.
    const int id;
    const std::vector<std::shared_ptr<Bone>>& kids = kidList;
    /// One track per animation of the model.
    const std::vector<std::shared_ptr<Sequence>>& animations = tracks;
    /// Entity::Attach() and Entity::Detach() add and remove these.
    std::vector<BoneAttachment> attachments;

    std::shared_ptr<Bone> GetParent() const { return parent.lock(); }
    std::shared_ptr<Skeleton> GetSkeleton() const { return skeleton.lock(); }

    void SetMatrix(const Mat4& matrix, bool global = true);
    void SetPosition(const Vec3& position, bool global = false);
    void SetPosition(float x, float y, float z, bool global = false);
    void SetQuaternion(const Quat& quaternion, bool global = false);
    void SetRotation(const Vec3& rotation, bool global = false);
    void SetRotation(float pitch, float yaw, float roll, bool global = false);
    void SetScale(float scale);
    /// Turns about the bone's own axes, or with `global` about the model's.
    void Turn(const Vec3& rotation, bool global = false);
    void Turn(float pitch, float yaw, float roll, bool global = false);

    Mat4 GetMatrix(bool global = true) const;
    Vec3 GetPosition(bool global = false) const;
    Quat GetQuaternion(bool global = false) const;
    Vec3 GetRotation(bool global = false) const;
    float GetScale() const { return pose.scale; }
    const Mat4& GetInverseBindMatrix() const { return inverseBindMatrix; }

    /// Appends a track. The animation threads have it from their next pass on.
    void AddAnimation(std::shared_ptr<Sequence> sequence);
    /// Blends the local position and rotation towards a fractional keyframe of a track. Follow with UpdateGlobal().
    void Animate(double frame, float weight, int animation, bool recursive);

    /// For loaders: these also write the animation mirror, so they are only for a skeleton that has never played.
    /// Finish with Skeleton::UpdateBoneData().
    void InitPose(const KeyFrame& localPose);
    void InitInverseBindMatrix(const Mat4& matrix);
    void InitAnimation(std::shared_ptr<Sequence> sequence);

    /// Recomputes the global matrix from the local pose.
    void UpdateGlobal(bool recursive);
    /// Recomputes the local pose from the global matrix.
    void UpdateLocal();
    /// Moves the attached entities to the bone, and forgets those that are gone.
    void UpdateAttachments();
    /// Updates the attachments and this bone's record in the skeleton's bone data.
    void WriteBoneData();

private:
    void ComputeGlobal(bool recursive);
    void SetPose(const KeyFrame& localPose);
    void SetLocalMatrix(const Mat4& local);
    void LocalPoseChanged();
    /// Writes the bone data of all descendants, whose global matrices must be up to date.
    void UpdateKids();
    /// Takes over what the last animation pass left in the mirrors of this bone and its descendants.
    void TakeAnimatedPose();
    /// The other way round.
    void LendPose() const;

    std::weak_ptr<Skeleton> skeleton;
    std::weak_ptr<Bone> parent;
    std::shared_ptr<Animation::AnimBone> animBone;
    KeyFrame pose;
    std::optional<Vec3> eulerAngles; // as last set, so that angles past 180 degrees read back unchanged
    Mat4 matrix;
    Mat4 inverseBindMatrix;
    bool carrying = false; // an attached entity may carry the model itself
};

} // namespace BrelkEngine
