#pragma once

#include "Classes/Culling/RenderTypes.h"
#include "Classes/Culling/ShadowState.h"
#include "Classes/Math/Aabb.h"
#include "Classes/Math/Mat4.h"

#include <array>
#include <memory>
#include <vector>

namespace BrelkEngine::Core {
class IDHandle;
}

namespace BrelkEngine::Culling {

class CullingView;
class CullingWorld;

/// The culling thread's mirror of a render node. Roots are listed in the cells of the octree, and own their kids.
class CullingNode : public Mirror, public std::enable_shared_from_this<CullingNode> {
public:
    /// A `renderable` node starts with a renderable count of 1 and with shadows on.
    explicit CullingNode(bool renderable = false) : castShadows(renderable), renderableCount(renderable ? 1 : 0) {}
    virtual ~CullingNode() = default;

    virtual void SetWorld(const std::shared_ptr<CullingWorld>& value) { world = value; }

    /// Hides the node for good and takes it from its parent.
    virtual void Release();

    void SetParent(const std::shared_ptr<CullingNode>& newParent);
    void SetHidden(bool value);
    void SetMatrix(const Mat4& value);
    void SetBounds(const Aabb& box, Render::BoundsSlot slot);
    void SetIdHandle(std::shared_ptr<Core::IDHandle> handle) { idHandle = std::move(handle); }
    void SetRenderMask(uint32_t mask);
    void SetRenderableCount(int count) { renderableCount = count; }
    void SetShadows(bool value);
    /// True files the node with the static casters, whose shadows a static light caches.
    void SetShadowGroup(bool value);
    void SetVisibleToProbes(bool value);
    void SetUserValue(int64_t value) { userValue = value; }
    void SetSkeletonId(int id) { skeletonId = id; }
    /// Whether a clip region cuts off parts of the node.
    void SetClipped(bool value) { isClipped = value; }

    /// The node and its kids look different from a light, though neither matrices nor meshes say so.
    void InvalidateShadow();

    /// The same, of the node alone and only where its material is masked.
    void InvalidateMask() { maskStamp.Renew(); }

    /// The node has another colour, which only probes see.
    void InvalidateColor() { colorStamp.Renew(); }

    /// Itself or through an ancestor.
    bool IsHidden() const;
    const Mat4& GetMatrix() const { return matrix; }
    uint32_t GetRenderMask() const { return renderMask; }

    /// Null for a node without a record on the device.
    const std::shared_ptr<Core::IDHandle>& GetIdHandle() const { return idHandle; }

    /// Offers the node and its kids to a view. Without `test` they are known to lie inside it.
    void Walk(CullingView& view, bool test);

protected:
    /// Adds the node itself to a view that may see it. Only called for nodes with an id.
    virtual void Visit(CullingView&) {}

    std::weak_ptr<CullingWorld> world;
    std::shared_ptr<Core::IDHandle> idHandle;
    Mat4 matrix;
    Aabb bounds; ///< global, without the kids
    int64_t userValue = 0;
    int skeletonId = -1;
    CasterStamp stamp, maskStamp;
    ColorStamp colorStamp;
    bool castShadows;
    bool isStatic = false;
    bool isClipped = false;

private:
    void ReportCasterChange();
    bool IsWantedBy(const CullingView& view) const;

    Aabb recursiveBounds;
    uint32_t renderMask = 1;
    int renderableCount;
    bool hidden = false;
    bool visibleToProbes = true;

    std::weak_ptr<CullingNode> parent;
    std::vector<std::shared_ptr<CullingNode>> kids;
    size_t indexInParent = 0;
};

} // namespace BrelkEngine::Culling
