#pragma once

#include "Classes/Culling/RenderTypes.h"
#include "Classes/Math/Aabb.h"
#include "Classes/Rendering/GPURecords.h"
#include "Classes/Rendering/Mirror.h"

#include <memory>
#include <optional>
#include <vector>

namespace BrelkEngine::Core {
class IDHandle;
}

namespace BrelkEngine::Culling {
class CullingNode;
}

namespace BrelkEngine::Render {

class RenderSkeleton;
class RenderWorld;

/// The rendering thread's mirror of an entity. It interpolates the transform between game updates, keeps the node's
/// GPU record current and passes on to the culling thread what visibility depends on.
///
/// Made on the main thread, which afterwards only posts to it and calls GetCullingNode(). Post Release() to end it.
class RenderNode : public Mirror {
public:
    RenderNode();
    ~RenderNode() override;

    /// Joins a world. Nodes that are drawn take their node ids here.
    virtual void Initialize(const std::shared_ptr<RenderWorld>& world);

    /// Hides the node for good and detaches it from its parent.
    virtual void Release();

    /// `matrix` is global; position, rotation and scale are relative to the parent.
    void SetTransform(const Mat4& matrix, const Vec3& position, const Quat& rotation, const Vec3& scale,
                      const Vec4& color);

    /// Jumps to the latest transform instead of gliding there.
    void SnapTransform();

    /// Null makes the node a root.
    void SetParent(const std::shared_ptr<RenderNode>& newParent);

    /// `slot` is a BoundsSlot.
    void SetBounds(const Aabb& box, int slot);
    void SetHidden(bool value);
    virtual void SetShadows(bool value);

    /// A static node ignores further changes of its transform, though not of its colour.
    virtual void SetStatic(bool value);

    /// A camera sees the node when their masks share a bit.
    void SetRenderMask(uint32_t mask);

    /// See CullingNode.
    void InvalidateShadow();

    /// Models and lights in the node's subtree; 1 at first for those two, else 0. Culling skips a node with none.
    void SetRenderableCount(int count);
    void SetVisibleToProbes(bool value);

    /// The draw order of the node's transparent surfaces, lowest first. It outranks their distance.
    void SetUserValue(int64_t value);

    void SetSkeleton(const std::shared_ptr<RenderSkeleton>& value);
    void SetTextureMapping(float offsetU, float offsetV, float scaleU, float scaleV);

    /// `region` is x, y, width and height in pixels of the target.
    void SetClipRegion(bool enabled, const iVec4& region);

    /// Sets NODE_MARKED in the record.
    void SetRecordFlag(bool value);

    /// Makes the record carry another node's id in place of a skeleton's, and `data` in place of the colour words.
    /// Terrain patches find their terrain, column and row this way.
    void SetRecordParent(const std::shared_ptr<RenderNode>& node, const iVec2& data);

    /// Has the record rewritten before the next frame.
    void RequestRefresh();

    /// The first node id, or -1 for a node that has none.
    int GetID() const;
    std::shared_ptr<RenderWorld> GetWorld() const { return world.lock(); }

    /// The global matrix of the frame being drawn.
    const Mat4& GetMatrix() const { return matrix; }

    /// The global matrix that the node is gliding towards.
    const Mat4& GetTargetMatrix() const { return targetMatrix; }

    /// Itself or through an ancestor.
    bool IsHidden() const;
    bool IsStatic() const { return isStatic; }

    /// Never null and never replaced, so any thread may ask.
    const std::shared_ptr<Culling::CullingNode>& GetCullingNode() const { return cullingNode; }

    NodeRecord GetNodeRecord() const;

protected:
    explicit RenderNode(std::shared_ptr<Culling::CullingNode> twin);

    /// Takes `count` consecutive node ids. When none are left it reports an error, and the node is not drawn until
    /// there are. Cameras and lights have ids in reserve, so that too many models never darken the picture.
    void AllocateId(int count, bool fromReserve = false);

    /// What shaders get to see of the global matrix.
    virtual Mat4 GetRecordMatrix() const { return matrix; }

    /// Sends the node's record to the device. Only called while the node has an id.
    virtual void UpdateRecord();

    /// Copies bytes into the node's slots, starting `slot` slots after its first.
    void WriteRecord(const void* data, size_t size, int slot = 0) const;

private:
    friend class RenderWorld;

    struct Pose {
        Vec3 position;
        Quat rotation;
        Vec3 scale{1, 1, 1};
        Vec4 color{1, 1, 1, 1};
    };

    /// Shows the node at the fraction `t` of the way from the previous pose to the latest. `round` tells the calls
    /// for one frame from those for the frame before.
    void UpdateInterpolation(float t, uint64_t round);
    void AddToMovingList();
    void FinishInterpolation();
    void Refresh();

    /// Gives a Z axis that the other two do not tell a slot of its own.
    void WriteZAxis();

    const std::shared_ptr<Culling::CullingNode> cullingNode;
    std::weak_ptr<RenderWorld> world;
    std::shared_ptr<Core::IDHandle> idHandle;
    std::shared_ptr<Core::IDHandle> zAxisSlot;
    int missingIds = 0; ///< still to be allocated
    bool hasIdReserve = false;

    std::weak_ptr<RenderNode> parent;

    Mat4 matrix, targetMatrix;
    Pose previous, latest;
    uint64_t interpolatedRound = 0;
    Vec4 color{1, 1, 1, 1};

    std::shared_ptr<RenderSkeleton> skeleton;
    std::weak_ptr<RenderNode> recordParent;
    iVec2 linkData;
    Vec4 textureMapping{0, 0, 1, 1};
    std::optional<iVec4> clipRegion;

    bool hidden = false;
    bool isStatic = false;
    bool recordFlag = false;
    bool placed = false; // a frame has shown the latest pose, so the next one can be glided to
    bool moving = false;
    bool refreshRequested = false;
};

} // namespace BrelkEngine::Render
