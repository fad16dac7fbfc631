#include "Classes/Physics/Collider.h"

#include "Classes/Core/Report.h"
#include "Classes/Models/PickInfo.h"
#include "Classes/Physics/MeshCollider.h"
#include "Classes/Physics/ShapeQueries.h"
#include "Classes/Physics/Sweep.h"

namespace BrelkEngine {
namespace {

using namespace Physics;

constexpr size_t MAX_CONTACTS = 1024;

/// Half the depth that a 2-D shape has for a pick.
constexpr float PICK_DEPTH_2D = 1000;

int StoreContacts(std::vector<Touch> touches, float timeStep, std::vector<Collision>& contacts) {
    std::ranges::sort(touches, {}, &Touch::distance);
    const size_t count = Min(touches.size(), Clamp(contacts.size(), 1u, MAX_CONTACTS));
    for (size_t i = 0; i < Min(count, contacts.size()); ++i) {
        contacts[i].position = touches[i].point;
        contacts[i].normal = touches[i].normal;
        contacts[i].speed = Max(-touches[i].distance, 0.0f);
        contacts[i].faces = touches[i].faces;
        contacts[i].time = touches[i].fraction * timeStep;
    }
    return count;
}

/// The outline as a wall that faces outwards, whichever way round its corners are listed.
std::shared_ptr<MeshCollider> BuildOutlineWall(const std::vector<float>& outline) {
    const size_t count = outline.size() / 2;
    const auto corner = [&](size_t i) { return Vec3(outline[i % count * 2], outline[i % count * 2 + 1], 0); };
    float turn = 0;
    for (size_t i = 0; i < count; ++i) turn += corner(i).Cross(corner(i + 1)).z;
    const Vec3 depth(0, 0, Sign(turn));

    std::vector<Vertex> vertices;
    std::vector<uint32_t> indices;
    for (size_t i = 0; i < count; ++i) {
        for (const Vec3& point : {corner(i) - depth, corner(i + 1) - depth, corner(i + 1) + depth, corner(i) + depth}) {
            indices.push_back(vertices.size());
            vertices.emplace_back(point, Vec3(), Vec2());
        }
    }
    auto wall = std::make_shared<MeshCollider>();
    return wall->Build(vertices, indices, 4) ? wall : nullptr;
}

} // namespace

const CollisionShape& Collider::GetQueryShape() {
    if (!queryShape) {
        PhysicsShape nothing;
        queryShape = CreateCollisionShape(GetKind() == ShapeKind::Heightfield ? nothing : *shape, Vec3(1), false);
    }
    return *queryShape;
}

Aabb Collider::GetBounds() {
    return shape->Is2D() ? GetBounds2D(*shape) : Physics::GetBounds(GetQueryShape());
}

bool Collider::IntersectsPoint(const Vec3& point) {
    if (shape->Is2D()) return Contains2D(*shape, point.xy());
    if (!GetBounds().IntersectsPoint(point)) return false;
    const auto nearest = FindNearest(GetQueryShape(), point);
    return nearest && nearest->distance <= TOUCH_DISTANCE;
}

Vec3 Collider::ClosestPoint(const Vec3& point) {
    if (shape->Is2D()) return Vec3(ClosestPoint2D(*shape, point.xy()), point.z);
    const auto nearest = FindNearest(GetQueryShape(), point);
    return nearest && nearest->distance > 0 ? nearest->point : point;
}

bool Collider::ClosestPoint(const std::shared_ptr<Collider>& other, const Mat4& placement, const Mat4& otherPlacement,
                            Vec3& point, Vec3& otherPoint) {
    Assert(other, "Collider must not be NULL");
    const auto nearest =
        FindNearest({GetQueryShape(), placement.Normalize()}, {other->GetQueryShape(), otherPlacement.Normalize()});
    if (!nearest || nearest->distance <= 0) return false;
    otherPoint = nearest->point;
    point = otherPoint + nearest->normal * nearest->distance;
    return true;
}

Vec3 Collider::GetRandomPoint() {
    const Aabb box = GetBounds();
    return ClosestPoint(Random(box.min.x, box.max.x), Random(box.min.y, box.max.y), Random(box.min.z, box.max.z));
}

bool Collider::Pick(const Vec3& start, const Vec3& end, float radius, PickInfo& info) {
    if (shape->Is2D()) return Pick2D(Vec3(start.xy(), 0), Vec3(end.xy(), 0), radius, info);
    const auto hit = CastRay(GetQueryShape(), start, end);
    if (!hit) return false;
    info.normal = hit->normal;
    info.face = hit->faces[1];
    info.distance = hit->fraction;
    return true;
}

bool Collider::Pick2D(const Vec3& start, const Vec3& end, float radius, PickInfo& info) {
    if (GetKind() == ShapeKind::Polygon2D) {
        if (!polygonPickMesh) polygonPickMesh = BuildOutlineWall(shape->vertices);
        if (!polygonPickMesh || !polygonPickMesh->Pick(start, end, radius, true, info)) return false;
        info.distance = start.DistanceToPoint(info.position) / start.DistanceToPoint(end);
        return true;
    }

    const Sweep sweep{start, end - start};
    const Vec2 corner = shape->offset.xy();
    const float half = shape->size.x / 2;
    SweepHit hit;
    if (GetKind() == ShapeKind::Circle2D
            ? !SweepSphere(hit, sweep, radius, Vec3(corner + half, 0), half)
            : !SweepBox(hit, sweep, radius,
                        Aabb(Vec3(corner, -PICK_DEPTH_2D), Vec3(corner + shape->size.xy(), PICK_DEPTH_2D))))
        return false;
    info.position = sweep.At(hit.t);
    info.normal = Vec3(hit.normal.xy(), 0);
    info.distance = hit.t;
    return true;
}

int Collider::Collide(const std::shared_ptr<Collider>& other, const Mat4& placement, const Mat4& otherPlacement,
                      std::vector<Collision>& contacts) {
    Assert(other, "Collider must not be NULL");
    return StoreContacts(
        FindOverlaps({GetQueryShape(), placement.Normalize()}, {other->GetQueryShape(), otherPlacement.Normalize()}), 0,
        contacts);
}

int Collider::CollideContinuous(const std::shared_ptr<Collider>& other, const Mat4& placement,
                                const Mat4& otherPlacement, const Vec3& velocity, const Vec3& otherVelocity,
                                const Vec3& omega, const Vec3& otherOmega, float timeStep,
                                std::vector<Collision>& contacts) {
    Assert(other, "Collider must not be NULL");
    auto impacts = ConvexCast(
        {GetQueryShape(), placement.Normalize(), velocity * timeStep, omega * timeStep},
        {other->GetQueryShape(), otherPlacement.Normalize(), otherVelocity * timeStep, otherOmega * timeStep});
    if (impacts.empty()) return 0;

    constexpr float SAME_MOMENT = 1e-4f;
    const float first = std::ranges::min(impacts, {}, &Touch::fraction).fraction;
    std::erase_if(impacts, [&](const Touch& impact) { return impact.fraction > first + SAME_MOMENT; });
    return StoreContacts(std::move(impacts), timeStep, contacts);
}

} // namespace BrelkEngine
