#include "Classes/Math/Mat4.h"
#include "Classes/Physics/PhysicsShape.h"
#include "Classes/Physics/ShapeQueries.h"

#include <span>

namespace BrelkEngine::Physics {
namespace {

constexpr size_t TRIANGLE_FLOATS = 9;

std::vector<Vec3> GetBoxTriangles(const PhysicsShape& box) {
    // Each face's normal, then the directions in which its rows and its columns run.
    constexpr Vec3 X(1, 0, 0), Y(0, 1, 0), Z(0, 0, 1);
    constexpr Vec3 FACES[][3] = {{X, Y, Z}, {-X, Y, -Z}, {-Y, Z, -X}, {Y, Z, X}, {Z, Y, -X}, {-Z, Y, X}};

    const Mat4 placement(box.offset, Quat(box.rotation));
    std::vector<Vec3> triangles;
    for (const auto& [normal, up, across] : FACES) {
        const auto corner = [&](float row, float column) {
            return placement * ((normal + up * row + across * column) * box.size / 2);
        };
        const Vec3 a = corner(-1, -1), b = corner(-1, 1), c = corner(1, -1), d = corner(1, 1);
        triangles.insert(triangles.end(), {c, d, a, a, d, b});
    }
    return triangles;
}

/// This runs over every triangle of a level for each navigation tile, so it decides on the bare floats.
std::vector<Vec3> FindMeshTriangles(const std::vector<float>& floats, const Aabb& area) {
    std::vector<Vec3> found;
    const auto misses = [&](const float* corner, int axis) {
        const float a = corner[axis], b = corner[axis + 3], c = corner[axis + 6];
        const int above = Min(Min(a, b), c) > area.max[axis], below = Max(Max(a, b), c) < area.min[axis];
        return above | below;
    };
    for (size_t i = 0; i + TRIANGLE_FLOATS <= floats.size(); i += TRIANGLE_FLOATS) {
        const float* corner = &floats[i];
        if (misses(corner, 0) | misses(corner, 2) | misses(corner, 1)) continue;
        for (const int first : {0, 3, 6}) found.emplace_back(corner[first], corner[first + 1], corner[first + 2]);
    }
    return found;
}

Aabb GetBounds(const std::vector<float>& floats) {
    if (floats.size() < 3) return {};
    Vec3 low(floats[0], floats[1], floats[2]), high = low;
    for (size_t i = 3; i + 2 < floats.size(); i += 3) {
        const Vec3 point(floats[i], floats[i + 1], floats[i + 2]);
        low = Min(low, point);
        high = Max(high, point);
    }
    return {low, high};
}

} // namespace

std::vector<Vec3> PhysicsShape::FindTriangles(const Aabb& area) const {
    if (kind == ShapeKind::Box) return GetBoxTriangles(*this);
    if (kind == ShapeKind::ConvexHull) return FindHullTriangles(vertices);
    if (kind == ShapeKind::Mesh) return FindMeshTriangles(vertices, area);
    std::vector<Vec3> triangles;
    for (const auto& member : subShapes) {
        if (!member->GetSurfaceBounds().IntersectsAabb(area)) continue;
        const auto found = member->FindTriangles(area);
        triangles.insert(triangles.end(), found.begin(), found.end());
    }
    return triangles;
}

const Aabb& PhysicsShape::GetSurfaceBounds() const {
    std::call_once(surfaceMeasured, [this] {
        if (kind == ShapeKind::Mesh || kind == ShapeKind::ConvexHull) surfaceBounds = GetBounds(vertices);
        if (kind == ShapeKind::Box) {
            const auto triangles = GetBoxTriangles(*this);
            surfaceBounds = Aabb(triangles.front(), triangles.front());
            for (const Vec3& corner : triangles) surfaceBounds.Expand(corner);
        }
        if (!subShapes.empty()) surfaceBounds = subShapes.front()->GetSurfaceBounds();
        for (const auto& member : subShapes) surfaceBounds.Expand(member->GetSurfaceBounds());
    });
    return surfaceBounds;
}

} // namespace BrelkEngine::Physics
