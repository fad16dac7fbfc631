#include "Classes/Physics/Solver3D/Proximity.h"

#include "Classes/Math/Transform.h"
#include "Classes/Physics/PhysicsShape.h"

#include <BulletCollision/CollisionShapes/btTriangleShape.h>
#include <BulletCollision/NarrowPhaseCollision/btGjkEpaPenetrationDepthSolver.h>
#include <BulletCollision/NarrowPhaseCollision/btGjkPairDetector.h>
#include <BulletCollision/NarrowPhaseCollision/btPointCollector.h>
#include <BulletCollision/NarrowPhaseCollision/btRaycastCallback.h>
#include <btBulletCollisionCommon.h>

#include <functional>

namespace BrelkEngine::Physics {
namespace {

constexpr int MAX_ADVANCES = 256;
constexpr float ANY_DISTANCE = 1e15f;

/// The direction between shapes that are nearer than this is mostly rounding.
constexpr float MIN_NORMAL_DISTANCE = 1e-3f;

struct Piece {
    const btConvexShape& shape;
    btTransform placement; ///< In the space of the whole.
    int face = 0;
};

using PieceVisitor = std::function<void(const Piece&)>;

struct TriangleVisitor : btTriangleCallback {
    TriangleVisitor(const CollisionShape::Part& part, const PieceVisitor& visit) : part(part), visit(visit) {}

    void processTriangle(btVector3* corners, int, int index) override {
        btTriangleShape triangle(corners[0], corners[1], corners[2]);
        triangle.setMargin(0);
        visit({triangle, part.placement, part.GetFace(index)});
    }

    const CollisionShape::Part& part;
    const PieceVisitor& visit;
};

struct RayHit : btTriangleRaycastCallback {
    using btTriangleRaycastCallback::btTriangleRaycastCallback;

    btScalar reportHit(const btVector3& hitNormal, btScalar fraction, int, int index) override {
        normal = hitNormal;
        triangle = index;
        return fraction;
    }

    btVector3 normal;
    int triangle = -1;
};

Aabb BoundsOf(const btCollisionShape& shape, const btTransform& pose) {
    btVector3 low, high;
    shape.getAabb(pose, low, high);
    return {FromBullet(low), FromBullet(high)};
}

Aabb Widen(const Aabb& box, float margin) {
    return {box.min - margin, box.max + margin};
}

/// The farthest that the turn can move a point of the shape.
float TurnReach(const PlacedShape& placed) {
    const Aabb& bounds = placed.shape.GetBounds();
    return placed.turn.Length() * Max(Abs(bounds.min), Abs(bounds.max)).Length();
}

btTransform PoseAt(const PlacedShape& placed, float fraction) {
    btTransform pose(placed.pose.getBasis(), placed.pose.getOrigin() + ToBullet(placed.travel * fraction));
    if (const float angle = placed.turn.Length(); angle > 0)
        pose.setBasis(btMatrix3x3(btQuaternion(ToBullet(placed.turn), angle * fraction)) * pose.getBasis());
    return pose;
}

/// Visits the pieces that may lie in a global area.
void ForEachPiece(const PlacedShape& placed, const Aabb& area, const PieceVisitor& visit) {
    for (const auto& part : placed.shape.GetParts()) {
        const btTransform pose = placed.pose * part.placement;
        if (!BoundsOf(*part.shape, pose).IntersectsAabb(area)) continue;
        if (part.shape->isConvex()) {
            visit({static_cast<const btConvexShape&>(*part.shape), part.placement});
            continue;
        }

        Aabb local = TransformAABB(area, FromBullet(pose.inverse()));
        const Aabb whole = BoundsOf(*part.shape, btTransform::getIdentity());
        TriangleVisitor triangles(part, visit);
        static_cast<const btConcaveShape&>(*part.shape)
            .processAllTriangles(&triangles, ToBullet(Max(local.min, whole.min)), ToBullet(Min(local.max, whole.max)));
    }
}

/// Visits the pairs of pieces that may come within `range` of each other.
template <class Visit>
void ForEachPair(const PlacedShape& a, const PlacedShape& b, float range, Visit visit) {
    range += TurnReach(a) + TurnReach(b);
    const auto swept = [&](Aabb box, const Vec3& travel) {
        box.Expand(Aabb(box.min + travel, box.max + travel));
        return Widen(box, range);
    };

    const Aabb aroundB = swept(TransformAABB(b.shape.GetBounds(), FromBullet(b.pose)), b.travel - a.travel);
    ForEachPiece(a, aroundB, [&](const Piece& first) {
        const Aabb aroundFirst = swept(BoundsOf(first.shape, a.pose * first.placement), a.travel - b.travel);
        ForEachPiece(b, aroundFirst, [&](const Piece& second) { visit(first, second); });
    });
}

/// Nothing when the pieces touch so exactly that there is no direction between them.
std::optional<Touch> Measure(const Piece& a, const btTransform& poseA, const Piece& b, const btTransform& poseB) {
    btVoronoiSimplexSolver simplex;
    simplex.setEqualVertexThreshold(TOUCH_DISTANCE * TOUCH_DISTANCE);
    btGjkEpaPenetrationDepthSolver depthSolver;
    btGjkPairDetector::ClosestPointInput input;
    input.m_transformA = poseA * a.placement;
    input.m_transformB = poseB * b.placement;
    btPointCollector found;
    btGjkPairDetector(&a.shape, &b.shape, &simplex, &depthSolver).getClosestPoints(input, found, nullptr);
    if (!found.m_hasResult) return std::nullopt;
    return Touch{
        FromBullet(found.m_pointInWorld), FromBullet(found.m_normalOnBInWorld), found.m_distance, 0, {a.face, b.face}};
}

/// Conservative advancement: moves on, again and again, by as much as cannot close the gap.
std::optional<Touch> FindImpact(const PlacedShape& a, const Piece& first, const PlacedShape& b, const Piece& second) {
    const float turnReach = TurnReach(a) + TurnReach(b);
    auto touch = Measure(first, a.pose, second, b.pose);
    for (int advance = 0; touch && touch->distance > TOUCH_DISTANCE; ++advance) {
        const float closing = touch->normal.Dot(b.travel - a.travel) + turnReach;
        if (closing <= 0 || advance == MAX_ADVANCES) return std::nullopt;
        const float delay = touch->distance / closing, fraction = touch->fraction + delay;
        if (fraction > 1) return std::nullopt;

        auto next = Measure(first, PoseAt(a, fraction), second, PoseAt(b, fraction));
        if (!next) {
            const Vec3 pointOnA = touch->point + touch->normal * touch->distance;
            next = Touch{pointOnA + a.travel * delay, touch->normal, 0, 0, touch->faces};
        }
        if (next->distance < MIN_NORMAL_DISTANCE) next->normal = touch->normal;
        next->fraction = fraction;
        touch = next;
    }
    return touch;
}

const CollisionShape& GetPointShape() {
    static const CollisionShape point = [] {
        PhysicsShape sphere(ShapeKind::Sphere);
        return CollisionShape(sphere, Vec3(1), 0);
    }();
    return point;
}

} // namespace

std::vector<Touch> FindOverlaps(const PlacedShape& a, const PlacedShape& b) {
    std::vector<Touch> touches;
    ForEachPair(a, b, 0, [&](const Piece& first, const Piece& second) {
        if (const auto touch = Measure(first, a.pose, second, b.pose); touch && touch->distance < 0)
            touches.push_back(*touch);
    });
    return touches;
}

std::vector<Touch> ConvexCast(const PlacedShape& a, const PlacedShape& b) {
    std::vector<Touch> touches;
    ForEachPair(a, b, TOUCH_DISTANCE, [&](const Piece& first, const Piece& second) {
        if (const auto touch = FindImpact(a, first, b, second)) touches.push_back(*touch);
    });
    return touches;
}

std::optional<Touch> FindNearest(const PlacedShape& a, const PlacedShape& b) {
    std::optional<Touch> nearest;
    ForEachPair(a, b, ANY_DISTANCE, [&](const Piece& first, const Piece& second) {
        const Touch touch = Measure(first, a.pose, second, b.pose).value_or(Touch{});
        if (!nearest || touch.distance < nearest->distance) nearest = touch;
    });
    return nearest;
}

std::optional<Touch> FindNearest(const CollisionShape& shape, const Vec3& point) {
    return FindNearest({GetPointShape(), Translation(point)}, {shape, btTransform::getIdentity()});
}

std::optional<Touch> CastRay(const CollisionShape& shape, const Vec3& start, const Vec3& end) {
    const PlacedShape ray{GetPointShape(), Translation(start), end - start}, target{shape, btTransform::getIdentity()};
    const Piece tip{static_cast<const btConvexShape&>(ray.shape.GetRoot()), btTransform::getIdentity()};

    std::optional<Touch> first;
    for (const auto& part : shape.GetParts()) {
        std::optional<Touch> hit;
        if (part.shape->isConvex()) {
            hit = FindImpact(ray, tip, target, {static_cast<const btConvexShape&>(*part.shape), part.placement});
        } else if (part.triangles) {
            RayHit found(ToBullet(start), ToBullet(end));
            static_cast<btBvhTriangleMeshShape&>(*part.shape).performRaycast(&found, found.m_from, found.m_to);
            if (found.triangle >= 0)
                hit = Touch{Mix(start, end, found.m_hitFraction),
                            FromBullet(found.normal),
                            0,
                            found.m_hitFraction,
                            {0, part.GetFace(found.triangle)}};
        }
        if (hit && hit->fraction > 0 && (!first || hit->fraction < first->fraction)) first = hit;
    }
    return first;
}

} // namespace BrelkEngine::Physics
