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
    const Mat4 matrix = owner.GetMatrix(true);
    const Mat4 toLocal = matrix.Inverse();
    const Vec3 localStart = toLocal * start, size = matrix.GetScale();
    const float localRadius = radius == 0 ? 0 : radius / std::min({size.x, size.y, size.z});
    if (!std::isfinite(localRadius)) return false;

    Vec3 localEnd = toLocal * end;
    bool hit = false;
    for (const auto& mesh : meshes) {
        if (mesh->material && !mesh->material->GetSpareFlag()) continue;
        if (!mesh->bounds.IntersectsLine(localStart, localEnd, localRadius + PICK_BOUNDS_MARGIN)) continue;
        if (!mesh->Pick(localStart, localEnd, info, localRadius, closest)) continue;
        hit = true;
        localEnd = info.position;
        if (!closest) break;
    }
    if (!hit) return false;

    // By the inverse transpose, which keeps the normal square to the surface under an uneven scale.
    const Vec3 normal = info.normal;
    info.normal =
        Vec3(toLocal.i.xyz().Dot(normal), toLocal.j.xyz().Dot(normal), toLocal.k.xyz().Dot(normal)).Normalize();
    info.position = matrix * info.position;
    info.entity = owner.Self<Entity>();
    info.matrix = matrix;
    info.extra.reset();
    return true;
}

} // namespace BrelkEngine
