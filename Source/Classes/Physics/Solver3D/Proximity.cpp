#include "Classes/Physics/Solver3D/Proximity.h"

#include "Classes/Math/Transform.h"
#include "Classes/Physics/PhysicsShape.h"
#include "Classes/Physics/Solver3D/FlatSides.h"
#include "Classes/Physics/Solver3D/TriangleTree.h"
#include "Classes/Physics/Sweep.h"

#include <BulletCollision/CollisionShapes/btTriangleShape.h>
#include <BulletCollision/CollisionShapes/btUniformScalingShape.h>
#include <BulletCollision/NarrowPhaseCollision/btGjkEpaPenetrationDepthSolver.h>
#include <BulletCollision/NarrowPhaseCollision/btGjkPairDetector.h>
#include <BulletCollision/NarrowPhaseCollision/btPointCollector.h>
#include <BulletCollision/NarrowPhaseCollision/btRaycastCallback.h>
#include <btBulletCollisionCommon.h>

namespace BrelkEngine::Physics {
namespace {

constexpr int MAX_ADVANCES = 256;
constexpr float ANY_DISTANCE = 1e15f;

/// The direction between shapes that are nearer than this is mostly rounding.
constexpr float MIN_NORMAL_DISTANCE = 1e-3f;

/// How far the two ways to find a depth may differ. Without more depth than this there is no direction to judge.
constexpr float DEPTH_TOLERANCE = 1e-3f;

constexpr float HAIR = 1e-3f; // radians

/// Tells the ends of an edge apart that lies level on a face.
constexpr float LEAN = 1e-3f;

constexpr float CORE_SHARE = 0.8f;

struct Piece {
    const btConvexShape& shape;
    btTransform placement; ///< In the space of the whole.
    int face = 0;
    const btVector3* corners = nullptr; ///< Of a triangle.
    float innerRadius = 0;
};

/// How far from an obstacle a core is held, so that there still is a direction between them.
constexpr float CORE_CLEARANCE = 0.002f;

/// The core of a thin body is hardly smaller than the whole, which must still touch what it lies on.
float GetClearance(const Piece& core) {
    return Min(CORE_CLEARANCE, core.innerRadius * (1 - CORE_SHARE) / 2);
}

using PieceVisitor = std::function<void(const Piece&)>;

struct TriangleVisitor : btTriangleCallback {
    TriangleVisitor(const CollisionShape::Part& part, const PieceVisitor& visit) : part(part), visit(visit) {}

    void processTriangle(btVector3* corners, int, int index) override {
        btTriangleShape triangle(corners[0], corners[1], corners[2]);
        triangle.setMargin(0);
        visit({triangle, part.placement, part.GetFace(index), corners});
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
    if (placed.turn == Vec3()) return 0;
    const Aabb& bounds = placed.shape.GetBounds();
    return placed.turn.Length() * Max(Abs(bounds.min), Abs(bounds.max)).Length();
}

btTransform PoseAt(const PlacedShape& placed, float fraction) {
    btTransform pose(placed.pose.getBasis(), placed.pose.getOrigin() + ToBullet(placed.travel * fraction));
    if (const float angle = placed.turn.Length(); angle > 0)
        pose.setBasis(btMatrix3x3(btQuaternion(ToBullet(placed.turn), angle * fraction)) * pose.getBasis());
    return pose;
}

void VisitConvex(const PlacedShape& placed, const CollisionShape::Part& part, const PieceVisitor& visit) {
    auto& convex = static_cast<btConvexShape&>(*part.shape);
    if (placed.core == 1)
        visit({convex, part.placement});
    else
        visit({btUniformScalingShape(&convex, placed.core), part.placement, 0, nullptr, part.innerRadius});
}

/// Visits the pieces that may lie in a global area.
void ForEachPiece(const PlacedShape& placed, const Aabb& area, const PieceVisitor& visit) {
    for (const auto& part : placed.shape.GetParts()) {
        const btTransform pose = placed.pose * part.placement;
        if (!BoundsOf(*part.shape, pose).IntersectsAabb(area)) continue;
        if (part.shape->isConvex()) {
            VisitConvex(placed, part, visit);
            continue;
        }
        if (placed.core != 1) continue; // a surface has no middle

        Aabb local = TransformAABB(area, FromBullet(pose.inverse()));
        const Aabb whole = BoundsOf(*part.shape, btTransform::getIdentity());
        TriangleVisitor triangles(part, visit);
        static_cast<const btConcaveShape&>(*part.shape)
            .processAllTriangles(&triangles, ToBullet(Max(local.min, whole.min)), ToBullet(Min(local.max, whole.max)));
    }
}

/// Visits the pieces that may lie within `reach` of a shape. `visit` may shorten that meanwhile.
void ForEachPieceNear(const PlacedShape& placed, const btConvexShape& shape, const btTransform& pose,
                      const float& reach, const PieceVisitor& visit) {
    for (const auto& part : placed.shape.GetParts()) {
        const Aabb box = BoundsOf(shape, (placed.pose * part.placement).inverseTimes(pose));
        if (part.shape->getShapeType() == TriangleTree::TYPE) {
            TriangleVisitor triangles(part, visit);
            static_cast<const TriangleTree&>(*part.shape)
                .FindNear(triangles, ToBullet(box.min), ToBullet(box.max), reach);
        } else if (part.shape->isConvex()) {
            const Aabb own = BoundsOf(*part.shape, btTransform::getIdentity());
            if (Max(Max(own.min - box.max, box.min - own.max), Vec3()).Length() <= reach)
                VisitConvex(placed, part, visit);
        }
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

    const auto visitFirst = [&](const Piece& first) {
        const Aabb aroundFirst = swept(BoundsOf(first.shape, a.pose * first.placement), a.travel - b.travel);
        ForEachPiece(b, aroundFirst, [&](const Piece& second) { visit(first, second); });
    };

    // Each piece of the other is tested against a single one anyway.
    const auto& parts = a.shape.GetParts();
    if (parts.size() == 1 && parts.front().shape->isConvex()) return VisitConvex(a, parts.front(), visitFirst);
    ForEachPiece(a, swept(TransformAABB(b.shape.GetBounds(), FromBullet(b.pose)), b.travel - a.travel), visitFirst);
}

/// Nothing when the pieces touch so exactly that there is no direction between them.
std::optional<Touch> RunGJK(const Piece& a, const btTransform& placeA, const Piece& b, const btTransform& placeB) {
    btVoronoiSimplexSolver simplex;
    simplex.setEqualVertexThreshold(TOUCH_DISTANCE * TOUCH_DISTANCE);
    btGjkEpaPenetrationDepthSolver depthSolver;
    btGjkPairDetector::ClosestPointInput input;
    input.m_transformA = placeA;
    input.m_transformB = placeB;
    btPointCollector found;
    btGjkPairDetector(&a.shape, &b.shape, &simplex, &depthSolver).getClosestPoints(input, found, nullptr);
    if (!found.m_hasResult) return std::nullopt;
    return Touch{
        FromBullet(found.m_pointInWorld), FromBullet(found.m_normalOnBInWorld), found.m_distance, 0, {a.face, b.face}};
}

/// The way that `a` would have to go along the normal to come free, as a negative distance.
float MeasureAlong(const btVector3& normal, const Piece& a, const btTransform& placeA, const Piece& b,
                   const btTransform& placeB) {
    const btVector3 low = placeA * a.shape.localGetSupportingVertex(-normal * placeA.getBasis());
    const btVector3 high = placeB * b.shape.localGetSupportingVertex(normal * placeB.getBasis());
    return normal.dot(low - high);
}

/// Of a box or a hull.
const FlatSides& GetSides(const Piece& piece) {
    return *static_cast<const FlatSides*>(piece.shape.getUserPointer());
}

/// A side of a box, a hull or a triangle, in its own space.
struct Side {
    btVector3 normal;
    float height;
    bool isRim = false;                    ///< Out of an edge of a triangle, in its plane.
    const FlatSides::Face* face = nullptr; ///< Of a box or a hull.
};

/// Whether the test holds for one of the sides that may part a piece from something at `center`.
template <class Test>
bool AnySide(const Piece& piece, const btVector3& center, Test test) {
    if (const btVector3* corners = piece.corners) {
        const btVector3 edges[] = {corners[1] - corners[0], corners[2] - corners[1], corners[0] - corners[2]};
        const btVector3 normal = edges[0].cross(edges[1]).safeNormalize();
        const btVector3 front = normal.dot(center - corners[0]) < 0 ? -normal : normal;
        for (const btVector3& face : {front, -front})
            if (test(Side{face, face.dot(corners[0])})) return true;
        for (int i = 0; i < 3; ++i) {
            const btVector3 rim = edges[i].cross(normal).safeNormalize();
            if (test(Side{rim, rim.dot(corners[i]), true})) return true;
        }
    } else if (piece.shape.isPolyhedral()) {
        for (const FlatSides::Face& face : GetSides(piece).faces)
            if (test(Side{face.normal, face.height, false, &face})) return true;
    }
    return false;
}

/// Whether the test holds for one of the planes that end a face. A flat hull has no other sides there.
template <class Test>
bool AnyEnd(const FlatSides& sides, const FlatSides::Face& face, Test test) {
    const auto outline = sides.GetOutline(face);
    btVector3 from = sides.corners[outline.back()];
    for (const int corner : outline) {
        const btVector3 to = sides.corners[corner], out = (to - from).cross(face.normal).safeNormalize();
        if (test(Side{out, out.dot(to)})) return true;
        from = to;
    }
    return false;
}

/// A piece in the space of another.
struct Visitor {
    Visitor(const Piece& piece, const btTransform& place, const btTransform& otherPlace)
        : shape(piece.shape), pose(otherPlace.inverseTimes(place)),
          center(piece.corners ? pose * piece.corners[0] : pose.getOrigin()) {}

    btVector3 GetNearest(const btVector3& normal) const {
        return pose * shape.localGetSupportingVertex(-normal * pose.getBasis());
    }

    /// The distance from a side of the other, if that is more than `least`.
    float GetGap(const Side& side, float least) const {
        if (side.normal.dot(center) - side.height <= least) return least;
        return Max(side.normal.dot(GetNearest(side.normal)) - side.height, least);
    }

    const btConvexShape& shape;
    btTransform pose;
    btVector3 center;
};

/// Whether a side of the second piece lies between the two, which spares the search for their distance.
bool AreApart(const Piece& a, const btTransform& poseA, const Piece& b, const btTransform& poseB,
              const btVector3& likelyWay) {
    const btTransform placeA = poseA * a.placement, placeB = poseB * b.placement;
    if (!likelyWay.isZero() && MeasureAlong(likelyWay, a, placeA, b, placeB) >= 0) return true;
    const Visitor visitor(a, placeA, placeB);
    return AnySide(b, visitor.center, [&](const Side& side) { return visitor.GetGap(side, -TOUCH_DISTANCE) >= 0; });
}

/// Takes the way out of a face of one of the pieces if that is shorter. Over tens of metres, the least error of
/// Bullet's direction makes centimetres.
void Shorten(Touch& touch, const Piece& a, const btTransform& placeA, const Piece& b, const btTransform& placeB) {
    const auto tryFaces = [&](const Piece& owner, const btTransform& place, const Visitor& visitor, float sign) {
        AnySide(owner, visitor.center, [&](const Side& side) {
            const float gap = side.isRim ? touch.distance : visitor.GetGap(side, touch.distance);
            if (gap <= touch.distance) return false;
            const float level = side.height + (sign < 0 ? gap : 0); // of the surface of the second piece
            const btVector3 out = place.getBasis() * side.normal, point = place.invXform(ToBullet(touch.point));
            touch.point += FromBullet(out * (level - side.normal.dot(point)));
            touch.normal = FromBullet(out * sign);
            touch.distance = gap;
            return false;
        });
    };
    tryFaces(b, placeB, Visitor(a, placeA, placeB), 1);
    tryFaces(a, placeA, Visitor(b, placeB, placeA), -1);
}

std::optional<Touch> Measure(const Piece& a, const btTransform& poseA, const Piece& b, const btTransform& poseB) {
    const btTransform placeA = poseA * a.placement, placeB = poseB * b.placement;
    auto touch = RunGJK(a, placeA, b, placeB);
    if (!touch || touch->distance >= -DEPTH_TOLERANCE) return touch;

    // Faces that line up exactly can send Bullet astray. Its depth then doesn't fit its normal, and the same shapes,
    // turned by a hair, give the right answer.
    const auto correct = [&](Touch& found) {
        const float claimed = std::exchange(found.distance, MeasureAlong(ToBullet(found.normal), a, placeA, b, placeB));
        return Abs(found.distance - claimed) <= DEPTH_TOLERANCE;
    };
    bool plausible = correct(*touch);
    for (const Vec3& axis : {Vec3(0.48f, 0.6f, 0.64f), Vec3(-0.64f, 0.48f, 0.6f), Vec3(0.6f, -0.64f, 0.48f)}) {
        if (plausible) break;
        btTransform turned = placeA;
        turned.setBasis(btMatrix3x3(btQuaternion(ToBullet(axis), HAIR)) * placeA.getBasis());
        auto retry = RunGJK(a, turned, b, placeB);
        if (!retry || retry->distance >= -DEPTH_TOLERANCE) continue;
        plausible = correct(*retry);
        if (retry->distance > touch->distance) touch = retry;
    }
    Shorten(*touch, a, placeA, b, placeB);
    return touch;
}

/// Where a piece lies on a side of another after some travel. Nothing if it lies beside that.
std::optional<btVector3> FindPointOnSide(const Visitor& visitor, const btVector3& travel, const Piece& owner,
                                         const Side& side) {
    const auto anyEnd = [&](const auto& test) {
        if (side.face) return AnyEnd(GetSides(owner), *side.face, test);
        return AnySide(owner, visitor.center, [&](const Side& other) {
            return other.normal != side.normal && other.normal != -side.normal && test(other);
        });
    };

    // It may lie there with a whole edge, such as the side of a cylinder. Where one end of that is beside the face, the
    // other is the farthest from there.
    const btVector3 start = visitor.GetNearest(side.normal) + travel;
    btVector3 end = start;
    anyEnd([&](const Side& passed) {
        if (passed.normal.dot(start) <= passed.height) return false;
        end = visitor.GetNearest(side.normal + passed.normal * LEAN) + travel;
        return true;
    });
    if (side.normal.dot(end - start) > TOUCH_DISTANCE) return std::nullopt;

    float from = 0, to = 1; // the share of the edge that is on the face
    const bool isBeside = anyEnd([&](const Side& limit) {
        const float atStart = limit.normal.dot(start) - limit.height, atEnd = limit.normal.dot(end) - limit.height;
        if (atStart > 0 && atEnd > 0) return true;
        if (atStart > 0) from = Max(from, atStart / (atStart - atEnd));
        if (atEnd > 0) to = Min(to, atStart / (atStart - atEnd));
        return from > to;
    });
    if (isBeside) return std::nullopt;
    return start.lerp(end, (from + to) / 2);
}

struct FaceImpact {
    bool isMiss = false;
    std::optional<Touch> touch; ///< When neither is set, the faces alone do not tell.
};

/// Most sweeps without a turn start or end on a face, or stay on its outside.
FaceImpact FindFaceImpact(const PlacedShape& a, const Piece& first, const PlacedShape& b, const Piece& second,
                          float limit) {
    const btTransform placeB = b.pose * second.placement;
    const Visitor visitor(first, a.pose * first.placement, placeB);
    const btVector3 way = ToBullet(a.travel - b.travel) * placeB.getBasis();

    const bool isCore = first.innerRadius > 0;

    Side last{{0, 0, 0}, 0}; // to keep them apart
    float delay = 0, distance = -DEPTH_TOLERANCE;
    const bool isMiss = AnySide(second, visitor.center, [&](const Side& side) {
        const float gap = visitor.GetGap(side, -DEPTH_TOLERANCE), closing = -side.normal.dot(way);
        const bool isFree = gap > TOUCH_DISTANCE;
        if (isFree && closing * limit < gap) return true;

        // A core may sink that far, or thin things would stumble where the pieces of a floor meet.
        if (isCore && gap > -TOUCH_DISTANCE && closing * limit < gap + TOUCH_DISTANCE) return true;
        if (side.isRim && !last.isRim && !last.normal.isZero()) return false; // it comes to the face of the triangle
        const float own = isFree ? gap / closing : 0;
        if (own > delay || (delay == 0 && gap > distance)) {
            delay = own;
            distance = gap;
            last = side;
        }
        return false;
    });
    if (isMiss || last.normal.isZero()) return {isMiss, std::nullopt};
    const auto point = FindPointOnSide(visitor, way * delay, second, last);
    if (!point) return {};
    return {false, Touch{FromBullet(placeB * *point) + b.travel * delay,
                         FromBullet(placeB.getBasis() * last.normal),
                         delay > 0 ? 0 : distance,
                         delay,
                         {first.face, second.face}}};
}

/// Conservative advancement: moves on, again and again, by as much as cannot close the gap. The sweep ends at `limit`.
std::optional<Touch> FindImpact(const PlacedShape& a, const Piece& first, const PlacedShape& b, const Piece& second,
                                float limit = 1) {
    const float turnReach = TurnReach(a) + TurnReach(b), speed = (b.travel - a.travel).Length();
    if (turnReach == 0) {
        const auto [isMiss, touch] = FindFaceImpact(a, first, b, second, limit);
        if (isMiss || touch) return touch;
    }
    auto touch = Measure(first, a.pose, second, b.pose);
    for (int advance = 0; touch && touch->distance > TOUCH_DISTANCE; ++advance) {
        const float closing = touch->normal.Dot(b.travel - a.travel) + turnReach;
        if (closing <= 0 || advance == MAX_ADVANCES) return std::nullopt;
        const float delay = touch->distance / closing, fraction = touch->fraction + delay;
        if (fraction > limit) return std::nullopt;

        // Now and then Bullet gives a distance that cannot be, once the shapes all but touch.
        const float farthest = touch->distance + (speed + turnReach) * delay + DEPTH_TOLERANCE;
        auto next = Measure(first, PoseAt(a, fraction), second, PoseAt(b, fraction));
        if (!next || next->distance > farthest) {
            const Vec3 pointOnA = touch->point + touch->normal * touch->distance;
            next = Touch{pointOnA + a.travel * delay, touch->normal, 0, 0, touch->faces};
        }
        if (next->distance < MIN_NORMAL_DISTANCE) next->normal = touch->normal;
        next->fraction = fraction;
        touch = next;
    }
    return touch;
}

/// Remembers a touch that comes before the others and that the way leads to.
void HoldBefore(Hold& hold, float fraction, const Vec3& normal, const Vec3& way, float clearance) {
    const float closing = -normal.Dot(way);
    if (closing <= 0) return;
    fraction = Max(fraction - clearance / closing, 0.0f);
    if (fraction < hold.fraction) hold = {fraction, normal};
}

/// Bullet loses small shapes on large triangles. So a core is tried by the point of it that comes first, and by its
/// middle and that of the whole body for the triangles that this point misses.
void CastCoreAtTriangle(Hold& hold, const PlacedShape& a, const Piece& core, const PlacedShape& b,
                        const Piece& triangle) {
    const btTransform placeA = a.pose * core.placement, placeB = b.pose * triangle.placement;
    Vec3 corners[] = {FromBullet(placeB * triangle.corners[0]), FromBullet(placeB * triangle.corners[1]),
                      FromBullet(placeB * triangle.corners[2])};

    // The body belongs where its centre of mass is, and may return there from the other side.
    const btVector3 center = a.pose * a.shape.GetMassFrame().getOrigin();
    btVector3 normal = ToBullet((corners[1] - corners[0]).Cross(corners[2] - corners[0]));
    if (normal.dot(center - ToBullet(corners[0])) < 0) {
        std::swap(corners[1], corners[2]);
        normal = -normal;
    }

    const Vec3 way = a.travel - b.travel;
    const auto probe = [&](const btVector3& point, float radius) {
        SweepHit hit;
        if (SweepTriangle(hit, {FromBullet(point), way}, radius, corners[0], corners[1], corners[2]))
            HoldBefore(hold, hit.t, hit.normal, way, GetClearance(core));
    };
    probe(placeA * core.shape.localGetSupportingVertex(-normal * placeA.getBasis()), 0);
    probe(placeA.getOrigin(), core.innerRadius);
    probe(center, 0);
}

/// Where a segment enters a hull. One that starts inside does so at fraction 0, by the nearest face. Bullet can miss
/// the surface by far when the segment leads through its middle.
std::optional<Touch> CastRayAtHull(const FlatSides& hull, const Vec3& start, const Vec3& end) {
    Touch entry;
    entry.distance = -INFINITY;
    const FlatSides::Face* entered = nullptr;
    float leave = 1;
    for (const FlatSides::Face& face : hull.faces) {
        const Vec3 normal = FromBullet(face.normal);
        const float from = normal.Dot(start) - face.height, to = normal.Dot(end) - face.height;
        if (from > 0 && to >= 0) return std::nullopt;
        const float crossing = from / (from - to);
        if (to > 0) leave = Min(leave, crossing);
        if (from > 0 ? crossing > entry.fraction : entry.fraction == 0 && from > entry.distance) {
            entry = {{}, normal, Min(from, 0.0f), from > 0 ? crossing : 0};
            entered = &face;
        }
    }
    if (!entered || entry.fraction > leave) return std::nullopt;
    entry.point = Mix(start, end, entry.fraction);
    const bool isFlat = hull.faces.size() == 2; // the front and the back, which no other face ends
    const auto isBeside = [point = ToBullet(entry.point)](const Side& end) {
        return end.normal.dot(point) > end.height + TOUCH_DISTANCE;
    };
    return isFlat && AnyEnd(hull, *entered, isBeside) ? std::nullopt : std::optional(entry);
}

/// Exact at boxes and hulls, so that nothing slips through where two of them meet.
std::optional<Touch> CastMassCenter(const PlacedShape& a, const PlacedShape& b, const Piece& obstacle) {
    if (!obstacle.shape.isPolyhedral()) {
        const btSphereShape point(0);
        return FindImpact(a, {point, a.shape.GetMassFrame()}, b, obstacle);
    }
    const btTransform placeB = b.pose * obstacle.placement;
    const btVector3 start = placeB.invXform(a.pose * a.shape.GetMassFrame().getOrigin());
    const btVector3 end = start + ToBullet(a.travel - b.travel) * placeB.getBasis();
    auto touch = CastRayAtHull(GetSides(obstacle), FromBullet(start), FromBullet(end));
    if (touch) touch->normal = FromBullet(placeB.getBasis() * ToBullet(touch->normal));
    return touch;
}

/// A core that has turned into the obstacle is tried by the sphere inside it, and then by the body's centre of mass.
void CastCoreAtConvex(Hold& hold, const PlacedShape& a, const Piece& core, const PlacedShape& b,
                      const Piece& obstacle) {
    const btSphereShape sphere(core.innerRadius);
    for (const auto& touch : {FindImpact(a, core, b, obstacle),
                              FindImpact(a, {sphere, core.placement, 0, nullptr, core.innerRadius}, b, obstacle),
                              CastMassCenter(a, b, obstacle)}) {
        const bool isInside = touch && touch->fraction == 0 && touch->distance < -CORE_CLEARANCE;
        if (touch && !isInside)
            HoldBefore(hold, touch->fraction, touch->normal, a.travel - b.travel, GetClearance(core));
    }
}

PlacedShape Place(const MovingShape& moving) {
    return {moving.shape, ToBullet(moving.pose), moving.travel, moving.turn};
}

const CollisionShape& GetPointShape() {
    static const CollisionShape point = [] {
        PhysicsShape sphere(ShapeKind::Sphere);
        return CollisionShape(sphere, Vec3(1), 0);
    }();
    return point;
}

} // namespace

std::vector<Touch> FindOverlaps(const MovingShape& movingA, const MovingShape& movingB, const Vec3& likelyWay) {
    const PlacedShape a = Place(movingA), b = Place(movingB);
    std::vector<Touch> touches;
    ForEachPair(a, b, 0, [&](const Piece& first, const Piece& second) {
        if (AreApart(first, a.pose, second, b.pose, ToBullet(likelyWay))) return;
        if (const auto touch = Measure(first, a.pose, second, b.pose); touch && touch->distance < 0)
            touches.push_back(*touch);
    });
    return touches;
}

std::vector<Touch> ConvexCast(const MovingShape& movingA, const MovingShape& movingB) {
    const PlacedShape a = Place(movingA), b = Place(movingB);
    std::vector<Touch> touches;
    ForEachPair(a, b, TOUCH_DISTANCE, [&](const Piece& first, const Piece& second) {
        if (const auto touch = FindImpact(a, first, b, second)) touches.push_back(*touch);
    });
    return touches;
}

std::optional<Touch> FindFirstTouch(const MovingShape& movingA, const MovingShape& movingB, float limit,
                                    const TouchFilter& filter) {
    const PlacedShape a = Place(movingA), b = Place(movingB);
    std::optional<Touch> earliest;
    ForEachPair(a, b, TOUCH_DISTANCE, [&](const Piece& first, const Piece& second) {
        if (earliest && limit == 0) return;
        auto touch = FindImpact(a, first, b, second, limit);
        if (!touch || (earliest && touch->fraction >= limit)) return;
        if (const btVector3* corners = second.corners) {
            const btVector3 normal = (corners[1] - corners[0]).cross(corners[2] - corners[0]).safeNormalize();
            touch->facing = FromBullet((b.pose * second.placement).getBasis() * normal);
            if (touch->facing.y < 0) touch->facing = -touch->facing;
        }
        if (!filter(*touch)) return;
        earliest = touch;
        limit = touch->fraction;
    });
    return earliest;
}

Hold CastCores(PlacedShape body, const PlacedShape& obstacle) {
    body.core = CORE_SHARE;
    Hold hold;
    ForEachPair(body, obstacle, 0, [&](const Piece& core, const Piece& other) {
        if (other.corners)
            CastCoreAtTriangle(hold, body, core, obstacle, other);
        else
            CastCoreAtConvex(hold, body, core, obstacle, other);
    });
    return hold;
}

std::optional<Touch> FindNearest(const MovingShape& movingA, const MovingShape& movingB) {
    const PlacedShape a = Place(movingA), b = Place(movingB);
    std::optional<Touch> nearest;
    float reach = ANY_DISTANCE;
    ForEachPiece(a, Aabb(Vec3(-ANY_DISTANCE), Vec3(ANY_DISTANCE)), [&](const Piece& first) {
        ForEachPieceNear(b, first.shape, a.pose * first.placement, reach, [&](const Piece& second) {
            const Touch touch = Measure(first, a.pose, second, b.pose).value_or(Touch{});
            if (nearest && touch.distance >= nearest->distance) return;
            nearest = touch;
            reach = Max(touch.distance, 0.0f);
        });
    });
    return nearest;
}

std::optional<Touch> FindNearest(const CollisionShape& shape, const Vec3& point) {
    return FindNearest({GetPointShape(), Mat4(point, Quat())}, {shape, Mat4()});
}

std::optional<Touch> CastRay(const CollisionShape& shape, const Vec3& start, const Vec3& end) {
    const PlacedShape ray{GetPointShape(), Translation(start), end - start}, target{shape, btTransform::getIdentity()};
    const Piece tip{static_cast<const btConvexShape&>(ray.shape.GetRoot()), btTransform::getIdentity()};

    std::optional<Touch> first;
    for (const auto& part : shape.GetParts()) {
        std::optional<Touch> hit;
        if (part.shape->getShapeType() == BOX_SHAPE_PROXYTYPE) {
            const Vec3 half = FromBullet(static_cast<const btBoxShape&>(*part.shape).getHalfExtentsWithMargin());
            if (SweepHit found; SweepBox(found, {start, end - start}, 0, Aabb(-half, half), FromBullet(part.placement)))
                hit = Touch{Mix(start, end, found.t), found.normal, 0, found.t};
        } else if (part.shape->getShapeType() == CONVEX_HULL_SHAPE_PROXYTYPE) {
            const Vec3 center = FromBullet(part.placement.getOrigin());
            hit = CastRayAtHull(*part.sides, start - center, end - center);
            if (hit) hit->point += center;
        } else if (part.shape->isConvex()) {
            hit = FindImpact(ray, tip, target, {static_cast<const btConvexShape&>(*part.shape), part.placement});
        } else if (part.shape->getShapeType() == TriangleTree::TYPE) {
            RayHit found(ToBullet(start), ToBullet(end));
            static_cast<const TriangleTree&>(*part.shape).CastRay(found, found.m_from, found.m_to);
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
