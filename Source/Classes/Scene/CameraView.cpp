#include "Classes/Scene/Camera.h"

#include "Classes/Brushes/ConvexHull.h"
#include "Classes/Core/Report.h"
#include "Classes/Materials/Framebuffer.h"
#include "Classes/Scene/World.h"

namespace BrelkEngine {

Camera::Lens Camera::GetLens(const std::shared_ptr<Framebuffer>& framebuffer) const {
    Assert(framebuffer);
    const Vec2 corner(viewport.x, viewport.y);
    const Vec2 half = Vec2(viewport == iVec4() ? framebuffer->GetSize() : iVec2(viewport.z, viewport.w)) * 0.5f;
    return {corner + half, half.y};
}

std::array<Vec3, 8> Camera::GetFrustumCorners() const {
    const auto halfExtent = [this](float depth) {
        return projectionMode == PROJECTION_ORTHOGRAPHIC ? zoom / 2 : depth / zoom;
    };
    const float n = halfExtent(range.x), f = halfExtent(range.y);
    return {Vec3(-n, -n, range.x), Vec3(n, -n, range.x), Vec3(f, -f, range.y), Vec3(-f, -f, range.y),
            Vec3(-n, n, range.x),  Vec3(n, n, range.x),  Vec3(f, f, range.y),  Vec3(-f, f, range.y)};
}

Aabb Camera::ComputeLocalBounds() {
    const auto corners = GetFrustumCorners();
    Aabb box(corners[0], corners[0]);
    for (const Vec3& corner : corners) box.Expand(corner);
    if (pickMode == PICK_SPHERE) box.Expand(Entity::ComputeLocalBounds());
    return box;
}

const Core::ConvexHull& Camera::UpdateFrustum() {
    if (!frustumHull) frustumHull = CreateBoxHull(1, 1, 1);
    auto corners = GetFrustumCorners();
    for (Vec3& corner : corners) corner = matrix * corner;
    if (!std::ranges::equal(corners, frustumHull->vertices)) {
        frustumHull->vertices.assign(corners.begin(), corners.end());
        frustumHull->Update();

        // A mirroring scale turns the faces inside out.
        const Vec3 middle = matrix * Vec3(0, 0, (range.x + range.y) / 2);
        for (const auto& face : frustumHull->faces)
            if (face->plane.DistanceToPoint(middle) > 0) face->plane.Inverse();
    }
    return *frustumHull;
}

bool Camera::IsCulled(const std::shared_ptr<Entity>& entity) {
    if (!entity) return true;
    const Aabb box = entity->GetBounds(BOUNDS_GLOBAL);
    const Core::ConvexHull& frustum = UpdateFrustum();
    if (!frustum.ContainsPoint(box.center, box.radius) || !frustum.IntersectsAabb(box)) return true;

    const int distanceClass = entity->GetViewDistanceClass();
    if (projectionMode != PROJECTION_PERSPECTIVE || distanceClass == VIEWDISTANCE_INFINITE) return false;
    const float distance = GetDistance(box.center);
    if (distanceClass == VIEWDISTANCE_MAX) return distance > range.y + box.radius;
    const auto world = GetWorld();
    return world && distance > world->GetViewDistances()[distanceClass];
}

Vec3 Camera::Project(const Vec3& point, const std::shared_ptr<Framebuffer>& framebuffer) const {
    const Lens lens = GetLens(framebuffer);
    const Vec3 local = matrix.Inverse() * point;
    if (projectionMode == PROJECTION_NONE) return local;
    const float pixelsPerUnit = projectionMode == PROJECTION_ORTHOGRAPHIC ? zoom : lens.halfHeight * zoom / local.z;
    return {lens.center.x + local.x * pixelsPerUnit, lens.center.y - local.y * pixelsPerUnit, local.z};
}

Vec3 Camera::Unproject(const Vec3& point, const std::shared_ptr<Framebuffer>& framebuffer) const {
    if (projectionMode == PROJECTION_NONE) RuntimeError("Invalid projection mode.");
    const Lens lens = GetLens(framebuffer);
    const float unitsPerPixel =
        projectionMode == PROJECTION_ORTHOGRAPHIC ? 1 / zoom : point.z / (lens.halfHeight * zoom);
    return matrix * Vec3((point.x - lens.center.x) * unitsPerPixel, (lens.center.y - point.y) * unitsPerPixel, point.z);
}

PickInfo Camera::Pick(const std::shared_ptr<Framebuffer>& framebuffer, float x, float y, float radius, bool closest,
                      const PickFilter& filter, const std::shared_ptr<Object>& extra) {
    const auto world = GetWorld();
    if (!world) return {};
    PickInfo pick = world->Pick(Unproject(Vec3(x, y, range.x), framebuffer),
                                Unproject(Vec3(x, y, range.y), framebuffer), radius, closest, filter, extra);
    if (pick.entity) pick.CalculateTexCoords();
    return pick;
}

} // namespace BrelkEngine
