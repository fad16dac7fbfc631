#include "Classes/Scene/Entity.h"

#include "Classes/Physics/Sweep.h"
#include "Classes/Scene/EntityPlacement.h"

namespace BrelkEngine {

bool Entity::Pick(const Vec3& start, const Vec3& end, PickInfo& info, float radius, bool closest, bool recursive,
                  const PickFilter& filter, const std::shared_ptr<Object>& extra) {
    if (filter && !filter(Self<Entity>(), extra)) return false;

    const bool hit = pickMode == PICK_BOX && PickOwnBox(start, end, info, radius, closest);
    if (!recursive || (hit && !closest)) return hit;
    return PickChildren(start, hit ? info.position : end, info, radius, closest, filter, extra) || hit;
}

bool Entity::PickOwnBox(const Vec3& start, const Vec3& end, PickInfo& info, float radius, bool closest) {
    if (placement.pickBox.size.x <= 0) return false;
    const Sweep sweep{start, end - start};
    SweepHit hit;
    if (!SweepBox(hit, sweep, radius, placement.pickBox, matrix)) {
        // From inside the box there is no surface to hit, and the box itself will do.
        if (closest || !placement.pickBox.IntersectsPoint(matrix.Inverse() * start)) return false;
        hit.t = 0;
    }
    info.Set(Self<Entity>(), start, sweep.At(hit.t), hit.normal, nullptr, 0);
    return true;
}

bool Entity::PickChildren(const Vec3& start, Vec3 end, PickInfo& info, float radius, bool closest,
                          const PickFilter& filter, const std::shared_ptr<Object>& extra) {
    bool hit = false;
    for (size_t i = 0; i < ownKids.size(); ++i) { // by index: the filter may change the list
        const auto kid = ownKids[i];
        if (kid->hidden || !kid->GetBounds(BOUNDS_RECURSIVE).IntersectsLine(start, end, radius)) continue;
        if (!kid->Pick(start, end, info, radius, closest, true, filter, extra)) continue;
        if (!closest || info.position == start) return true;
        hit = true;
        end = info.position;
    }
    return hit;
}

void Entity::SetPickMode(PickMode mode, bool recursive) {
    if (mode != pickMode) {
        pickMode = mode;
        UpdateBounds(BOUNDS_LOCAL | BOUNDS_GLOBAL);
    }
    if (recursive)
        for (const auto& kid : ownKids) kid->SetPickMode(mode, true);
}

void Entity::SetPickRadius(float radius) {
    if (radius == placement.pickRadius) return;
    placement.pickRadius = radius;
    UpdateBounds(BOUNDS_LOCAL | BOUNDS_GLOBAL);
}

float Entity::GetPickRadius() const {
    return placement.pickRadius;
}

void Entity::SetPickBox(float minX, float minY, float minZ, float maxX, float maxY, float maxZ) {
    const Aabb box(minX, minY, minZ, maxX, maxY, maxZ);
    if (box == placement.pickBox) return;
    placement.pickBox = box;
    UpdateBounds(BOUNDS_LOCAL | BOUNDS_GLOBAL);
}

Aabb Entity::GetPickBox() const {
    return placement.pickBox;
}

} // namespace BrelkEngine
