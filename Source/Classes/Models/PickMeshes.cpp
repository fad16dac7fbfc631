#include "Classes/Models/PickMeshes.h"

#include "Classes/Materials/Material.h"
#include "Classes/Models/Mesh.h"
#include "Classes/Scene/Entity.h"

namespace BrelkEngine {

namespace {

/// Keeps rounding from hiding a mesh whose bounds are flat.
constexpr float PICK_BOUNDS_MARGIN = 0.001f;

/// How far a unit sphere reaches along any axis once `matrix` has scaled, and perhaps sheared, it.
float GetLargestReach(const Mat4& matrix) {
    const auto [i, j, k] = std::tuple(matrix.i.xyz(), matrix.j.xyz(), matrix.k.xyz());
    return std::max({Vec3(i.x, j.x, k.x).Length(), Vec3(i.y, j.y, k.y).Length(), Vec3(i.z, j.z, k.z).Length()});
}

} // namespace

bool PickMeshes(Entity& owner, std::span<const std::shared_ptr<Mesh>> meshes, const Vec3& start, const Vec3& end,
                PickInfo& info, float radius, bool closest) {
    // Seen from the owner's place, so that a model far from the origin loses no precision.
    Mat4 placement = owner.GetMatrix(true);
    const Vec3 origin = placement.GetPosition(), from = start - origin;
    Vec3 to = end - origin;
    placement.SetPosition(Vec3());
    const Mat4 toLocal = placement.Inverse();
    const float localRadius = radius == 0 ? 0 : radius * GetLargestReach(toLocal);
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
