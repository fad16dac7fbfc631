#include "Classes/Terrain/TerrainPatch.h"

#include "Classes/Math/Transform.h"
#include "Classes/Terrain/PatchMesh.h"

namespace BrelkEngine {

TerrainPatch::TerrainPatch() {
    pickMode = PICK_NONE;
    SetCollisionType(COLLISION_NONE);
    navigationMode = false;
    localBounds = TerrainPatch::ComputeLocalBounds();
}

Aabb TerrainPatch::ComputeLocalBounds() {
    return {Vec3(0, heightRange.x, 0), Vec3(PATCH_SIZE, heightRange.y, PATCH_SIZE)};
}

void TerrainPatch::SetHeightRange(const Vec2& range) {
    if (std::exchange(heightRange, range) == range) return;
    if (!kids.empty()) return UpdateBounds();

    // The terrain's recursive bounds stay as they are, which spares it a walk over all its patches for every edit.
    localBounds = ComputeLocalBounds();
    recursiveBounds = bounds = TransformAABB(localBounds, matrix);
    QueueBoundsSync(BOUNDS_ALL);
}

void TerrainPatch::CountHole(bool cut) {
    holeCount += cut ? 1 : -1;
    SetHidden(holeCount == PATCH_SIZE * PATCH_SIZE);
}

} // namespace BrelkEngine
