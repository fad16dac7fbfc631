#include "Classes/Physics/Solver3D/FlatContacts.h"

#include "Classes/Physics/Solver3D/Body3D.h"
#include "Classes/Physics/Solver3D/ContactSet.h"
#include "Classes/Physics/Solver3D/FlatSides.h"
#include "Classes/Physics/Solver3D/Lanes.h"

#include <BulletCollision/CollisionDispatch/btActivatingCollisionAlgorithm.h>
#include <BulletCollision/CollisionDispatch/btBoxBoxDetector.h>
#include <BulletCollision/NarrowPhaseCollision/btGjkPairDetector.h>
#include <BulletCollision/NarrowPhaseCollision/btPointCollector.h>
#include <btBulletDynamicsCommon.h>

#include <algorithm>
#include <utility>
#include <vector>

namespace BrelkEngine::Physics {
namespace {

/// Steeper than this to the axis of a round shape lies its side.
constexpr float SIDE_COSINE = 0.7f;

/// With less of a tilt, a rim has no lowest point that is worth finding.
constexpr float LEVEL = 0.01f;

/// The cosine of the most by which Bullet errs about the direction of a face.
constexpr float SAME_FACE = 0.999f;

/// The faces of a shape with more are not tried one by one.
constexpr size_t MAX_FACES = 64;

/// Of the distance between two shapes, in metres.
constexpr float MAX_ERROR = 2e-4f;

/// Shares of the distance at which things touch: a later way out must be that much shorter than an earlier one, and one
/// that is no longer is right also for what is round.
constexpr float LEAD = 0.1f, SHALLOW = 0.25f;

/// One point, an edge of two, or a face.
using Outline = std::vector<btVector3>;

/// One of the two shapes that may touch.
struct Party {
    Party(const btCollisionObjectWrapper& wrapper, const btCollisionObjectWrapper& other, int slot)
        : body(Body3D::Of(*wrapper.getCollisionObject())),
          shape(static_cast<const btConvexShape&>(*wrapper.getCollisionShape())),
          transform(wrapper.getWorldTransform()), pose(transform),
          sides(GetFlatSides(shape, transform.invXform(other.getCollisionObject()->getWorldTransform().getOrigin()),
                             slot)) {}

    btVector3 GetCorner(int index) const { return pose * sides.corners[index]; }
    btVector3 GetCorner(const FlatSides::Face& face) const { return GetCorner(sides.outlines[face.first]); }

    btVector3 GetFarthest(const btVector3& direction) const {
        return pose * shape.localGetSupportingVertex(pose.TurnBack(direction));
    }

    /// The face that is turned most to a direction.
    const FlatSides::Face* FindFace(const btVector3& direction) const {
        const btVector3 local = pose.TurnBack(direction);
        const FlatSides::Face* found = nullptr;
        float most = -SIMD_INFINITY;
        for (const FlatSides::Face& face : sides.faces) {
            const float likeness = local.dot(face.normal);
            if (likeness <= most) continue;
            most = likeness;
            found = &face;
        }
        return found;
    }

    /// Of the part's middle.
    btVector3 GetVelocity() const { return ToBullet(body.GetPointVelocity(FromBullet(transform.getOrigin()))); }

    const Body3D& body;
    const btConvexShape& shape;
    const btTransform& transform;
    const LanePose pose;
    const FlatSides& sides;
};

/// A cylinder or a cone stands on its rim, or lies on its side along a line.
void ListRoundCorners(Outline& outline, float lowRadius, float highRadius, float halfHeight,
                      const btVector3& direction) {
    const btVector3 across(direction.x(), 0, direction.z());
    const btVector3 outwards = across.length() > LEVEL ? across.normalized() : btVector3(1, 0, 0);
    const btVector3 low = outwards * lowRadius - btVector3(0, halfHeight, 0),
                    high = outwards * highRadius + btVector3(0, halfHeight, 0);
    if (std::abs(direction.y()) < SIDE_COSINE) return outline.assign({low, high});
    const btVector3& lowest = direction.y() < 0 ? low : high;
    const btVector3 middle(0, lowest.y(), 0), arm = lowest - middle, turned(arm.z(), 0, -arm.x());
    outline.assign({middle + arm, middle + turned, middle - arm, middle - turned});
}

/// What a shape turns to a direction.
void FindOutline(Outline& outline, const Party& party, const btVector3& direction) {
    const btVector3 local = party.pose.TurnBack(direction);
    if (party.shape.getShapeType() == CYLINDER_SHAPE_PROXYTYPE) {
        const btVector3 half = static_cast<const btCylinderShape&>(party.shape).getHalfExtentsWithMargin();
        ListRoundCorners(outline, half.x(), half.x(), half.y(), local);
    } else if (party.shape.getShapeType() == CONE_SHAPE_PROXYTYPE) {
        const auto& cone = static_cast<const btConeShape&>(party.shape);
        ListRoundCorners(outline, cone.getRadius(), 0, cone.getHeight() / 2, local);
    } else if (const FlatSides::Face* face = party.FindFace(direction)) {
        outline.clear();
        for (const int corner : party.sides.GetOutline(*face)) outline.push_back(party.GetCorner(corner));
        return;
    } else {
        return outline.assign(1, party.GetFarthest(direction));
    }

    // The margin rounds off its edges.
    float top = -SIMD_INFINITY;
    for (btVector3& corner : outline) top = std::max(top, direction.dot(corner = party.pose * corner));
    for (btVector3& corner : outline) corner += direction * (direction.dot(party.GetFarthest(direction)) - top);
}

/// Leaves the part of an outline that lies above a face.
void Clip(Outline& subject, const Party& party, const FlatSides::Face& face) {
    static thread_local Outline inside;
    const btVector3 normal = party.pose.Turn(face.normal);
    const auto outline = party.sides.GetOutline(face);
    btVector3 from = party.GetCorner(outline.back());
    for (const int corner : outline) {
        const btVector3 to = party.GetCorner(corner), inwards = normal.cross(to - from);
        bool isInside = true;
        for (btVector3& point : subject) {
            point.setW(inwards.dot(point - from));
            isInside &= point.w() >= 0;
        }
        from = to;
        if (isInside) continue;
        inside.clear();
        for (size_t i = 0; i < subject.size(); ++i) {
            const btVector3 &point = subject[i], &next = subject[(i + 1) % subject.size()];
            if (point.w() >= 0) inside.push_back(point);
            if ((point.w() >= 0) != (next.w() >= 0))
                inside.push_back(point.lerp(next, point.w() / (point.w() - next.w())));
        }
        std::swap(subject, inside);
    }
}

/// Finds the points at which two shapes touch.
class Meeting {
public:
    Meeting(const Party& a, const Party& b, btManifoldResult& result)
        : a(a), b(b), result(result), reach(result.getPersistentManifold()->getContactBreakingThreshold()) {}

    void Find(btConvexPenetrationDepthSolver* depthSolver) {
        Parting best;
        TryFaces(best, b);
        if (best.gap <= reach) TryFaces(best, a);
        if (best.gap > reach) return;

        const bool isCertain = best.gap > -SHALLOW * reach || (best.face && best.owner->shape.isPolyhedral());
        if (best.face && isCertain && AddFace(best, true)) return;
        FindNearestPoints(depthSolver);
    }

private:
    /// A way in which one of the two might leave the other.
    struct Parting {
        float gap = -SIMD_INFINITY; ///< Negative in an overlap.
        btVector3 normal;           ///< Towards the first of the two.
        btVector3 way;              ///< Between points of them. No direction has a wider gap than this spans.
        const Party* owner = nullptr;
        const FlatSides::Face* face = nullptr; ///< Of the owner.
    };

    void TryFaces(Parting& best, const Party& owner) {
        if (owner.sides.faces.size() > MAX_FACES) return;
        const Party& other = &owner == &a ? b : a;
        if (other.shape.isPolyhedral() && !owner.shape.isPolyhedral()) return; // the ends of something round
        const float lead = best.face ? LEAD * reach : 0, side = &owner == &b ? 1 : -1;
        for (const FlatSides::Face& face : owner.sides.faces) {
            const btVector3 outwards = owner.pose.Turn(face.normal), normal = outwards * side;
            if (best.face && normal.dot(best.way) <= best.gap + lead) continue;
            const btVector3 corner = owner.GetCorner(face);
            const btVector3 farthest = other.GetFarthest(-outwards), way = (farthest - corner) * side;
            if (normal.dot(way) > best.gap + lead && !LeadsThrough(normal))
                best = {normal.dot(way), normal, way, &owner, &face};
            if (best.gap > reach) return;
        }
    }

    /// Whether a push leads out at the far side. That is the shortest way for what has been pressed deep into something
    /// thin, but the points at which the two already touch tell where it has come from.
    bool LeadsThrough(const btVector3& normal) const {
        // The face of a triangle is on the side where the other body's middle is.
        const bool isTriangle = b.shape.getShapeType() == TRIANGLE_SHAPE_PROXYTYPE;
        if (isTriangle && normal.dot(b.pose.Turn(b.sides.faces.front().normal)) >= 0) return false;

        // A bar that has shot into a triangle within one substep still moves away from where it has come from.
        const btPersistentManifold& touch = *result.getPersistentManifold();
        const bool leadsThrough = isTriangle && touch.getNumContacts() == 0
                                      ? normal.dot(a.GetVelocity() - b.GetVelocity()) > 0
                                      : ContactSet::Compare(touch, normal) == ContactSet::REVERSED;
        return leadsThrough && !a.body.WasPlaced() && !b.body.WasPlaced();
    }

    /// The corners of what lies on a face. False if nothing does, or with `isDeepest` if it is not what lies lowest.
    bool AddFace(const Parting& parting, bool isDeepest = false) {
        static thread_local Outline points;
        const Party &owner = *parting.owner, &other = &owner == &a ? b : a;
        const btVector3 normal = &owner == &a ? -parting.normal : parting.normal;
        FindOutline(points, other, -normal);
        Clip(points, owner, *parting.face);
        const float level = normal.dot(owner.GetCorner(*parting.face));
        for (btVector3& point : points) point.setW(normal.dot(point) - level);
        std::erase_if(points, [&](const btVector3& point) { return point.w() > reach; });
        if (points.empty()) return false;
        if (isDeepest && std::ranges::min(points, {}, &btVector3::w).w() > parting.gap + LEAD * reach) return false;
        for (const btVector3& point : points)
            result.addContactPoint(parting.normal, &other == &a ? point - normal * point.w() : point, point.w());
        return true;
    }

    /// For what touches with an edge or is round.
    void FindNearestPoints(btConvexPenetrationDepthSolver* depthSolver) {
        btVoronoiSimplexSolver simplex;
        btGjkPairDetector::ClosestPointInput input;
        input.m_transformA = a.transform;
        input.m_transformB = b.transform;
        const float range = a.shape.getMargin() + b.shape.getMargin() + reach;
        input.m_maximumDistanceSquared = range * range;
        btPointCollector found;
        if (a.shape.getShapeType() == BOX_SHAPE_PROXYTYPE && b.shape.getShapeType() == BOX_SHAPE_PROXYTYPE)
            btBoxBoxDetector(static_cast<const btBoxShape*>(&a.shape), static_cast<const btBoxShape*>(&b.shape))
                .getClosestPoints(input, found, nullptr);
        else
            btGjkPairDetector(&a.shape, &b.shape, &simplex, depthSolver).getClosestPoints(input, found, nullptr);
        if (!found.m_hasResult || found.m_distance > reach) return;

        const btVector3& normal = found.m_normalOnBInWorld;
        if (LeadsThrough(normal)) return;

        // Now and then Bullet gives a direction in which the two are not that far apart.
        if (found.m_distance > 0 &&
            normal.dot(a.GetFarthest(-normal) - b.GetFarthest(normal)) < found.m_distance - MAX_ERROR)
            return;
        for (const Party* owner : {&b, &a}) {
            const float side = owner == &b ? 1 : -1;
            const FlatSides::Face* const face = owner->FindFace(normal * side);
            if (!face) continue;
            const btVector3 exact = owner->pose.Turn(face->normal) * side;
            if (exact.dot(normal) < SAME_FACE) continue;
            if (AddFace({found.m_distance, exact, {}, owner, face})) return;
            if (owner == &b && b.shape.getShapeType() == TRIANGLE_SHAPE_PROXYTYPE && AddLine(exact, *face)) return;
        }

        // A ball passes the edge of a ramp before it would touch it.
        const bool isBall =
            a.shape.getShapeType() == SPHERE_SHAPE_PROXYTYPE || b.shape.getShapeType() == SPHERE_SHAPE_PROXYTYPE;
        if (isBall && found.m_distance > 0) return;
        result.addContactPoint(normal, found.m_pointInWorld, found.m_distance);
    }

    /// The middle of what the first rolls on, for one that has just left a triangle or is about to reach it: Bullet's
    /// direction is too rough to tell how far it leans over the edge. False if it does not roll.
    bool AddLine(const btVector3& up, const FlatSides::Face& face) {
        static thread_local Outline line;
        FindOutline(line, a, -up);
        if (line.size() > 2) return false;
        const btVector3 lowest = (line.front() + line.back()) / 2;
        const float gap = up.dot(lowest - b.GetCorner(face));
        result.addContactPoint(up, lowest - up * gap, gap);
        return true;
    }

    const Party &a, &b;
    btManifoldResult& result;
    const float reach;
};

/// Bullet keeps pairs for a while after their bounds have parted.
bool MayTouch(const btPersistentManifold& manifold) {
    const btBroadphaseProxy &a = *manifold.getBody0()->getBroadphaseHandle(),
                            &b = *manifold.getBody1()->getBroadphaseHandle();
    const float reach = manifold.getContactBreakingThreshold();
    const btVector3 range(reach, reach, reach);
    return TestAabbAgainstAabb2(a.m_aabbMin - range, a.m_aabbMax + range, b.m_aabbMin, b.m_aabbMax);
}

} // namespace

struct FlatContacts::Algorithm : btActivatingCollisionAlgorithm {
    Algorithm(const btCollisionAlgorithmConstructionInfo& info, const btCollisionObjectWrapper* a,
              const btCollisionObjectWrapper* b, btConvexPenetrationDepthSolver* depthSolver)
        : btActivatingCollisionAlgorithm(info, a, b), depthSolver(depthSolver), isOwner(!info.m_manifold),
          manifold(isOwner ? m_dispatcher->getNewManifold(a->getCollisionObject(), b->getCollisionObject())
                           : info.m_manifold) {}

    ~Algorithm() override {
        if (isOwner) m_dispatcher->releaseManifold(manifold);
    }

    void processCollision(const btCollisionObjectWrapper* a, const btCollisionObjectWrapper* b, const btDispatcherInfo&,
                          btManifoldResult* result) override {
        result->setPersistentManifold(manifold);
        if (MayTouch(*manifold)) Meeting(Party(*a, *b, 0), Party(*b, *a, 1), *result).Find(depthSolver);
        if (isOwner) result->refreshContactPoints();
    }

    btScalar calculateTimeOfImpact(btCollisionObject*, btCollisionObject*, const btDispatcherInfo&,
                                   btManifoldResult*) override {
        return 1;
    }

    void getAllContactManifolds(btManifoldArray& manifolds) override {
        if (isOwner) manifolds.push_back(manifold);
    }

    btConvexPenetrationDepthSolver* const depthSolver;
    const bool isOwner;
    btPersistentManifold* const manifold;
};

btCollisionAlgorithm* FlatContacts::Factory::CreateCollisionAlgorithm(btCollisionAlgorithmConstructionInfo& info,
                                                                      const btCollisionObjectWrapper* a,
                                                                      const btCollisionObjectWrapper* b) {
    // A ball by itself has no other parts to agree with about the side of a triangle that it is on.
    const bool isBall = a->getCollisionShape() == a->getCollisionObject()->getCollisionShape() &&
                        a->getCollisionShape()->getShapeType() == SPHERE_SHAPE_PROXYTYPE;
    if (isBall && b->getCollisionShape()->getShapeType() == TRIANGLE_SHAPE_PROXYTYPE)
        return ballFactory.CreateCollisionAlgorithm(info, a, b);
    void* memory = info.m_dispatcher1->allocateCollisionAlgorithm(sizeof(Algorithm));
    return new (memory) Algorithm(info, a, b, depthSolver);
}

btCollisionAlgorithmCreateFunc* FlatContacts::getCollisionAlgorithmCreateFunc(int typeA, int typeB) {
    auto* usual = btDefaultCollisionConfiguration::getCollisionAlgorithmCreateFunc(typeA, typeB);
    return usual == m_convexConvexCreateFunc || usual == m_boxBoxCF || usual == m_sphereTriangleCF ? &factory : usual;
}

} // namespace BrelkEngine::Physics
