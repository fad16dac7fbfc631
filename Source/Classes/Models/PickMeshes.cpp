#include "Classes/Models/PickMeshes.h"

#include "Classes/Materials/Material.h"
#include "Classes/Models/Mesh.h"
#include "Classes/Scene/Entity.h"

namespace BrelkEngine {

namespace {

/// Keeps rounding from hiding a mesh whose bounds are flat.
constexpr float PICK_BOUNDS_MARGIN = 0.001f;

} // namespace

bool PickMeshes(Entity& owner, std::span<const std::shared_ptr<Mesh>> meshes, const Vec3& start, const Vec3& end,
                PickInfo& info, float radius, bool closest) {
    // Seen from the owner's place, so that a model far from the origin loses no precision.
    Mat4 placement = owner.GetMatrix(true);
    const Vec3 origin = placement.GetPosition(), size = placement.GetScale(), from = start - origin;
    Vec3 to = end - origin;
    placement.SetPosition(Vec3());
    const Mat4 toLocal = placement.Inverse();
    const float localRadius = radius == 0 ? 0 : radius / std::min({size.x, size.y, size.z});
    if (!std::isfinite(localRadius)) return false;

    PickInfo found;
    for (const auto& mesh : meshes) {
        if (mesh->material && !mesh->material->GetSpareFlag()) continue;
        if (!mesh->bounds.IntersectsLine(toLocal * from, toLocal * to, localRadius + PICK_BOUNDS_MARGIN)) continue;
        if (!mesh->Pick(from, to, found, radius, closest, placement)) continue;
        to = found.position;
        if (!closest) break;
    }
    if (!found.mesh) return false;
    info.Set(owner.Self<Entity>(), start, found.position + origin, found.normal, found.mesh, found.face);
    return true;
}

} // namespace BrelkEngine
