#include "Classes/Scene/Entity.h"

#include "Classes/Core/Report.h"
#include "Classes/Math/Transform.h"
#include "Classes/Scene/EntityPlacement.h"
#include "Classes/Scene/OctreeNode.h"
#include "Classes/Scene/World.h"

namespace BrelkEngine {

Aabb Entity::GetBounds(int kind) {
    switch (kind) {
    case BOUNDS_LOCAL: return localBounds;
    case BOUNDS_GLOBAL:
        if (boundsStale) UpdateBounds(BOUNDS_GLOBAL);
        return bounds;
    case BOUNDS_RECURSIVE:
        if (recursiveBoundsStale) UpdateBounds(BOUNDS_RECURSIVE);
        return recursiveBounds;
    default: RuntimeError("Invalid parameter.");
    }
}

void Entity::UpdateBounds(int flags) {
    if (flags & BOUNDS_LOCAL) localBounds = ComputeLocalBounds();
    if (flags & BOUNDS_GLOBAL) UpdateGlobalBounds();
    if (flags & BOUNDS_RECURSIVE) UpdateRecursiveBounds();
    QueueBoundsSync(flags);
    if (flags & (BOUNDS_LOCAL | BOUNDS_GLOBAL)) UpdateNavigation();
}

Aabb Entity::ComputeLocalBounds() {
    if (pickMode == PICK_BOX) return placement.pickBox;
    if (pickMode != PICK_SPHERE) return {};
    Aabb box(Vec3(-placement.pickRadius), Vec3(placement.pickRadius));
    box.radius = placement.pickRadius;
    return box;
}

void Entity::UpdateGlobalBounds() {
    boundsStale = false;
    InvalidateRecursiveBounds();
    const Vec3 origin = ownMatrix.GetPosition();
    if (localBounds.radius > 0) {
        bounds = TransformAABB(localBounds, ownMatrix);
    } else {
        bounds = {};
        bounds.min = bounds.max = bounds.center = origin;
    }
    if (pickMode == PICK_SPHERE) bounds.Expand(Aabb(origin - placement.pickRadius, origin + placement.pickRadius));
}

void Entity::UpdateRecursiveBounds() {
    if (!recursiveBoundsStale) return;
    recursiveBoundsStale = false;
    recursiveBounds = GetBounds(BOUNDS_GLOBAL);
    const Vec3 size = drawnReach > 0 ? ownMatrix.GetScale() : Vec3();
    recursiveReach = drawnReach * std::max({size.x, size.y, size.z});
    for (const auto& kid : ownKids) {
        recursiveBounds.Expand(kid->GetBounds(BOUNDS_RECURSIVE));
        recursiveReach = std::max(recursiveReach, kid->recursiveReach);
    }
}

Aabb Entity::AddReach(const Aabb& box) const {
    return recursiveReach > 0 ? Aabb(box.min - recursiveReach, box.max + recursiveReach) : box;
}

void Entity::PassOnStaleBounds() {
    recursiveBoundsStale = true;
    if (parent)
        parent->InvalidateRecursiveBounds();
    else
        UpdateOctree();
}

void Entity::UpdateOctree(bool immediate) {
    if (parent) return RemoveFromOctree();
    if (!immediate) return QueuePlacement();
    if (const auto home = GetWorld()) PlaceInOctree(*home);
}

const std::shared_ptr<Core::OctreeNode>& Entity::GetOctreeNode() const {
    return placement.octreeNode;
}

void Entity::AddToUnplaced() {
    if (const auto home = GetWorld()) home->unplacedEntities.Add(*this);
}

void Entity::PlaceInOctree(World& home) {
    const Aabb box = AddReach(GetBounds(BOUNDS_RECURSIVE));
    if (hidden) return RemoveFromOctree();

    const auto& start =
        placement.octreeNode && placement.octreeNode->GetBounds().Contains(box) ? placement.octreeNode : home.octree;
    const auto target = staysInOctreeRoot ? home.octree : start->FindNode(box);
    const bool listedAsLight = placement.octreeLightSlot >= 0;
    if (target == placement.octreeNode && listedAsLight == (lightCount > 0)) return target->UpdateBounds(*this);
    RemoveFromOctree();
    target->AddEntity(*this);
}

void Entity::RemoveFromOctree() {
    if (const auto node = placement.octreeNode) node->RemoveEntity(*this);
}

bool Entity::HoldsShadowCaster() const {
    if (renderableCount == 0) return false;
    const bool isLight = lightCount == 1 && ownKids.empty(); // its flag says that it has shadows, not that it casts one
    return (shadows && !isLight) ||
           std::ranges::any_of(ownKids, [](const auto& kid) { return kid->HoldsShadowCaster(); });
}

void Entity::RecordShadowBounds() {
    if (HoldsShadowCaster()) QueueRenderChanges(CHANGE_SHADOW);
}

} // namespace BrelkEngine
