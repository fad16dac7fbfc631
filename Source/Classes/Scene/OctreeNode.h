#pragma once

#include "Classes/Math/Aabb.h"
#include "Classes/Models/PickInfo.h"
#include "Classes/Scene/EntityTypes.h"

#include <array>
#include <functional>
#include <memory>
#include <vector>

namespace BrelkEngine {
class Camera;
class World;
struct EntityPlacement;
namespace Render {
class RenderOctreeNode;
}
} // namespace BrelkEngine

namespace BrelkEngine::Core {

/// A cell of a world's octree. A root entity sits in the deepest cell that holds its recursive bounds whole; cells are
/// made when first needed. The culling thread walks a mirror of the tree. Main thread only.
class OctreeNode : public std::enable_shared_from_this<OctreeNode> {
public:
    using CameraCallback = std::function<void(std::shared_ptr<Camera> camera, std::shared_ptr<Entity> entity,
                                              std::shared_ptr<Object> extra)>;

    /// `depth` is the number of levels allowed below this cell.
    OctreeNode(std::weak_ptr<World> world, const Aabb& bounds, int depth);
    ~OctreeNode();

    const Aabb& GetBounds() const { return bounds; }
    int GetDepth() const { return depth; }
    std::shared_ptr<OctreeNode> GetParent() const { return parent ? parent->shared_from_this() : nullptr; }
    const std::shared_ptr<Render::RenderOctreeNode>& GetMirror() const { return mirror; }

    /// Entities of each view-distance class in this cell and below. The last also counts those that hold lights:
    /// culling must visit both kinds at any distance.
    const std::array<int, VIEWDISTANCE_CLASSES>& GetCounts() const { return counts; }

    /// The deepest cell, from this one down, that contains `box`.
    std::shared_ptr<OctreeNode> FindNode(const Aabb& box);

    void AddEntity(Entity& entity);
    void RemoveEntity(Entity& entity);

    /// For an entity of this cell that has moved within it.
    void UpdateBounds(Entity& entity);

    /// Has the contents sent to the mirror by the world's next flush.
    void SetChanged();
    void SendContents();

    /// Appends the entities of this cell and below, of every class.
    void CollectEntities(std::vector<std::shared_ptr<Entity>>& results) const;

    /// Appends the entities whose recursive bounds touch `area`, except those of VIEWDISTANCE_INFINITE.
    void GetEntitiesInArea(const Aabb& area, std::vector<std::shared_ptr<Entity>>& results) const;

    /// Visits the entities that hold lights and whose recursive bounds touch `area`. `visit` must not change the tree.
    void ForEachLightInArea(const Aabb& area, const std::function<void(Entity&)>& visit) const;

    /// Visits the entities of this cell alone that the camera can see: those in its frustum and within their own view
    /// distance. Cells have no order of their own; GetParent() leads up, and FindNode() down.
    void Walk(const std::shared_ptr<Camera>& camera, const CameraCallback& visit,
              const std::shared_ptr<Object>& extra = {}) const;

    /// See Entity::Pick().
    bool Pick(const Vec3& start, const Vec3& end, PickInfo& info, float radius, bool closest, const PickFilter& filter,
              const std::shared_ptr<Object>& extra) const;

private:
    struct Segment;

    struct Candidate {
        float entry; ///< The share of a segment that lies before the entity's bounds.
        std::shared_ptr<Entity> entity;
    };

    /// An entity with a copy of its recursive bounds, so that a search reads no memory but that of the cells.
    struct Resident {
        Entity* entity; ///< Not owning: an entity leaves its cell before it dies.
        Vec3 min, max;

        bool Touches(const Aabb& area) const {
            return max.x >= area.min.x && max.y >= area.min.y && max.z >= area.min.z && min.x <= area.max.x &&
                   min.y <= area.max.y && min.z <= area.max.z;
        }
    };
    using EntityList = std::vector<Resident>;

    /// Each entity remembers its place in a list, in the member `slot`, so that it leaves in constant time.
    static void Link(EntityList& list, Entity& entity, int EntityPlacement::* slot);
    static void Unlink(EntityList& list, Entity& entity, int EntityPlacement::* slot);

    /// Appends those that are alive and whose box passes the test.
    template <class Test>
    static void AppendIf(const EntityList& list, std::vector<std::shared_ptr<Entity>>& results, Test test);

    Aabb GetChildBounds(int index) const;
    OctreeNode& GetChild(int index);
    void AdjustCounts(const Entity& entity, int delta);
    void FindCandidates(const Segment& segment, std::vector<Candidate>& results) const;

    std::weak_ptr<World> world;
    OctreeNode* parent = nullptr;                        ///< It owns this cell, and takes itself out as it ends.
    std::array<std::shared_ptr<OctreeNode>, 8> children; ///< At x * 4 + y * 2 + z, where 1 is the upper half.
    Aabb bounds;
    int depth;
    std::array<EntityList, VIEWDISTANCE_CLASSES> entities;
    EntityList lights;
    std::array<int, VIEWDISTANCE_CLASSES> counts{};
    bool changed = false;
    std::shared_ptr<Render::RenderOctreeNode> mirror;
};

} // namespace BrelkEngine::Core
