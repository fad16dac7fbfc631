#include "Classes/Physics/Solver3D/FlatContacts.h"

#include "Classes/Physics/Solver3D/FlatSides.h"

#include <BulletCollision/CollisionDispatch/btActivatingCollisionAlgorithm.h>
#include <BulletCollision/NarrowPhaseCollision/btGjkPairDetector.h>
#include <BulletCollision/NarrowPhaseCollision/btPointCollector.h>
#include <btBulletDynamicsCommon.h>

#include <algorithm>
#include <utility>
#include <vector>

extern bool gContactCalcArea3Points;

namespace BrelkEngine::Physics {
namespace {

/// Steeper than this to the axis of a round shape lies its side.
constexpr float SIDE_COSINE = 0.7f;

/// With less of a tilt, a rim has no lowest point that is worth finding.
constexpr float LEVEL = 0.01f;

/// The cosine of the most by which Bullet errs about the direction of a face.
constexpr float SAME_FACE = 0.999f;

/// Faces beyond this number are not tried one by one.
constexpr int MAX_FACES = 64;

/// Shares of the distance at which things touch: an edge must lie that much nearer than a face to count instead, and a
/// body that has gone in no deeper has not come through.
constexpr float EDGE_LEAD = 0.1f, SHALLOW = 0.25f;

/// Bullet keeps the deepest of its points, and of the others those that are farthest apart. So one must not count as
/// the deepest by a rounding error.
constexpr float DEPTH_STEP = 1e-4f;

/// Beside Bullet's own flags of a contact point: it was there in the last substep, and has not been found again.
constexpr int FORMER = 1 << 16;

/// One point, an edge of two, or a face.
using Outline = std::vector<btVector3>;

/// One of the two shapes that may touch.
struct Party {
    Party(const btCollisionObjectWrapper& wrapper, const btCollisionObjectWrapper& other, int slot)
        : shape(static_cast<const btConvexShape&>(*wrapper.getCollisionShape())), pose(wrapper.getWorldTransform()),
          sides(GetFlatSides(shape, pose.invXform(other.getCollisionObject()->getWorldTransform().getOrigin()), slot)) {
    }

    /// Otherwise its faces do not say how far it reaches.
    bool IsFlatAllRound() const { return shape.isPolyhedral(); }
    bool IsTriangle() const { return shape.getShapeType() == TRIANGLE_SHAPE_PROXYTYPE; }

    btVector3 GetFarthest(const btVector3& direction) const {
        return pose * shape.localGetSupportingVertex(direction * pose.getBasis());
    }

    btVector3 GetNormal(int face) const {
        const btScalar* const plane = sides.m_faces[face].m_plane;
        return pose.getBasis() * btVector3(plane[0], plane[1], plane[2]);
    }

    btVector3 GetCorner(int face, int corner) const {
        const auto& outline = sides.m_faces[face].m_indices;
        return pose * sides.m_vertices[outline[corner % outline.size()]];
    }

    /// The face that is turned most to a direction.
    int FindFace(const btVector3& direction) const {
        const btVector3 local = direction * pose.getBasis();
        int best = -1;
        float most = -SIMD_INFINITY;
        for (int i = 0; i < sides.m_faces.size(); ++i) {
            const btScalar* const plane = sides.m_faces[i].m_plane;
            const float likeness = local.dot({plane[0], plane[1], plane[2]});
            if (likeness > most) most = likeness, best = i;
        }
        return best;
    }

    const btConvexShape& shape;
    const btTransform& pose;
    const btConvexPolyhedron& sides;
};

/// A cylinder or a cone stands on its rim, or lies on its side along a line.
Outline ListRoundCorners(float lowRadius, float highRadius, float halfHeight, const btVector3& direction) {
    const btVector3 across(direction.x(), 0, direction.z());
    const btVector3 outwards = across.length() > LEVEL ? across.normalized() : btVector3(1, 0, 0);
    const btVector3 low = outwards * lowRadius - btVector3(0, halfHeight, 0),
                    high = outwards * highRadius + btVector3(0, halfHeight, 0);
    if (std::abs(direction.y()) < SIDE_COSINE) return {low, high};
    const btVector3& lowest = direction.y() < 0 ? low : high;
    const btVector3 middle(0, lowest.y(), 0), arm = lowest - middle, turned(arm.z(), 0, -arm.x());
    return {middle + arm, middle + turned, middle - arm, middle - turned};
}

/// What a shape turns to a direction.
Outline FindOutline(const Party& party, const btVector3& direction) {
    Outline outline;
    const btVector3 local = direction * party.pose.getBasis();
    if (party.shape.getShapeType() == CYLINDER_SHAPE_PROXYTYPE) {
        const btVector3 half = static_cast<const btCylinderShape&>(party.shape).getHalfExtentsWithMargin();
        outline = ListRoundCorners(half.x(), half.x(), half.y(), local);
    } else if (party.shape.getShapeType() == CONE_SHAPE_PROXYTYPE) {
        const auto& cone = static_cast<const btConeShape&>(party.shape);
        outline = ListRoundCorners(cone.getRadius(), 0, cone.getHeight() / 2, local);
    } else if (const int face = party.FindFace(direction); face >= 0) {
        for (int i = 0; i < party.sides.m_faces[face].m_indices.size(); ++i)
            outline.push_back(party.GetCorner(face, i));
        return outline;
    } else {
        return {party.GetFarthest(direction)};
    }

    // The margin rounds off its edges.
    float top = -SIMD_INFINITY;
    for (btVector3& corner : outline) top = std::max(top, direction.dot(corner = party.pose * corner));
    for (btVector3& corner : outline) corner += direction * (direction.dot(party.GetFarthest(direction)) - top);
    return outline;
}

/// A way in which one of the two might leave the other.
struct Parting {
    float gap = -SIMD_INFINITY; ///< Negative in an overlap.
    btVector3 normal;           ///< Towards the first of the two.
    const Party* owner = nullptr;
    int face = -1;          ///< Of the owner.
    btVector3 edgeA, edgeB; ///< When it is none of a face.
};

/// `side` is 1 for the second of the two and -1 for the first.
Parting FindFaceParting(const Party& owner, const Party& other, float side) {
    Parting best;
    for (int face = 0; face < owner.sides.m_faces.size(); ++face) {
        const btVector3 normal = owner.GetNormal(face);
        const float gap = normal.dot(other.GetFarthest(-normal) - owner.GetCorner(face, 0));
        if (gap > best.gap) best = {gap, normal * side, &owner, face, {}, {}};
    }
    return best;
}

Parting FindEdgeParting(const Party& a, const Party& b) {
    Parting best;
    for (int i = 0; i < a.sides.m_uniqueEdges.size(); ++i) {
        const btVector3 edgeA = a.pose.getBasis() * a.sides.m_uniqueEdges[i];
        for (int k = 0; k < b.sides.m_uniqueEdges.size(); ++k) {
            const btVector3 edgeB = b.pose.getBasis() * b.sides.m_uniqueEdges[k];
            btVector3 normal = edgeA.cross(edgeB);
            if (normal.length() < LEVEL) continue;
            normal.normalize();
            for (int side = 0; side < 2; ++side, normal = -normal) {
                const float gap = normal.dot(a.GetFarthest(-normal) - b.GetFarthest(normal));
                if (gap > best.gap) best = {gap, normal, nullptr, -1, edgeA, edgeB};
            }
        }
    }
    return best;
}

/// The part of an outline that lies above a face.
Outline Clip(Outline subject, const Party& party, int face) {
    const btVector3 normal = party.GetNormal(face);
    btVector3 from = party.GetCorner(face, 0);
    for (int i = 1; i <= party.sides.m_faces[face].m_indices.size(); ++i) {
        const btVector3 to = party.GetCorner(face, i), inwards = normal.cross(to - from);
        Outline inside;
        for (size_t k = 0; k < subject.size(); ++k) {
            const btVector3 &a = subject[k], &b = subject[(k + 1) % subject.size()];
            const float atA = inwards.dot(a - from), atB = inwards.dot(b - from);
            if (atA >= 0) inside.push_back(a);
            if ((atA >= 0) != (atB >= 0)) inside.push_back(a.lerp(b, atA / (atA - atB)));
        }
        subject = std::move(inside);
        from = to;
    }
    return subject;
}

/// The lowest point, the one farthest from it, and those farthest from the line between them on either side.
template <class HeightOf>
Outline ChooseFour(const Outline& points, const btVector3& normal, HeightOf heightOf) {
    if (points.size() <= 4) return points;
    const btVector3 lowest =
        std::ranges::min(points, {}, [&](const btVector3& point) { return std::round(heightOf(point) / DEPTH_STEP); });
    const btVector3 farthest =
        std::ranges::max(points, {}, [&](const btVector3& point) { return point.distance2(lowest); });
    const btVector3 across = normal.cross(farthest - lowest);
    const auto [left, right] =
        std::ranges::minmax(points, {}, [&](const btVector3& point) { return across.dot(point); });
    return {lowest, farthest, left, right};
}

/// Finds the points at which two shapes touch.
class Meeting {
public:
    Meeting(const Party& a, const Party& b, btManifoldResult& result)
        : a(a), b(b), result(result), reach(result.getPersistentManifold()->getContactBreakingThreshold()) {}

    /// `fall` is how far they have come towards each other in this substep, and `depthSolver` Bullet's.
    void Find(const btVector3& approach, btConvexPenetrationDepthSolver* depthSolver) {
        const bool isFine = std::max(a.sides.m_faces.size(), b.sides.m_faces.size()) > MAX_FACES;
        Parting best;
        if (!isFine) {
            best = FindFaceParting(b, a, 1);
            const Parting other = FindFaceParting(a, b, -1);
            if (std::max(best.gap, other.gap) > reach) return;

            // A body that was above a triangle a moment ago has come through its face.
            for (const Parting& face : {best, other}) {
                if (!face.owner || !face.owner->IsTriangle()) continue;
                const float fall = std::max(-approach.dot(face.normal), 0.0f);
                if (face.gap > -fall - reach && std::max(best.gap, other.gap) < -SHALLOW * reach && AddFace(face))
                    return;
            }
            if (other.gap > best.gap + EDGE_LEAD * reach) best = other;
        }

        if (a.sides.m_uniqueEdges.size() > 0 && b.sides.m_uniqueEdges.size() > 0) {
            const Parting edge = FindEdgeParting(a, b);
            if (edge.gap > reach) return;
            if (edge.gap <= best.gap + EDGE_LEAD * reach && AddFace(best)) return;
            if (edge.gap > -SIMD_INFINITY) AddEdge(edge);
            return;
        }
        if (best.owner && best.owner->IsFlatAllRound() && AddFace(best, true)) return;
        FindRoundTouch(depthSolver);
    }

private:
    /// The corners of what lies on a face. False if nothing does, or with `isDeepest` if it is not what lies lowest.
    bool AddFace(const Parting& parting, bool isDeepest = false) {
        const Party& other = parting.owner == &a ? b : a;
        const btVector3 normal = parting.owner->GetNormal(parting.face),
                        base = parting.owner->GetCorner(parting.face, 0);
        Outline points = Clip(FindOutline(other, -normal), *parting.owner, parting.face);
        const auto heightOf = [&](const btVector3& point) { return normal.dot(point - base); };
        if (points.empty()) return false;
        const float lowest = heightOf(std::ranges::min(points, {}, heightOf));
        if (isDeepest && lowest > parting.gap + EDGE_LEAD * reach) return false;
        if (lowest > reach) return false;
        std::erase_if(points, [&](const btVector3& point) { return heightOf(point) > reach; });
        for (const btVector3& point : ChooseFour(points, normal, heightOf)) {
            const float height = heightOf(point);
            Add(parting.normal, &other == &a ? point - normal * height : point, height);
        }
        return true;
    }

    void AddEdge(const Parting& parting) {
        const btVector3 onA = a.GetFarthest(-parting.normal), onB = b.GetFarthest(parting.normal);
        const btVector3 across = parting.edgeA.cross(parting.normal);
        Add(parting.normal, onB + parting.edgeB * (across.dot(onA - onB) / across.dot(parting.edgeB)), parting.gap);
    }

    void FindRoundTouch(btConvexPenetrationDepthSolver* depthSolver) {
        btVoronoiSimplexSolver simplex;
        btGjkPairDetector::ClosestPointInput input;
        input.m_transformA = a.pose;
        input.m_transformB = b.pose;
        const float range = a.shape.getMargin() + b.shape.getMargin() + reach;
        input.m_maximumDistanceSquared = range * range;
        btPointCollector found;
        btGjkPairDetector(&a.shape, &b.shape, &simplex, depthSolver).getClosestPoints(input, found, nullptr);
        if (!found.m_hasResult || found.m_distance > reach) return;
        const btVector3& normal = found.m_normalOnBInWorld;
        for (const Party* owner : {&b, &a}) {
            const float side = owner == &b ? 1 : -1;
            const int face = owner->FindFace(normal * side);
            if (face < 0 || owner->GetNormal(face).dot(normal) * side < SAME_FACE) continue;
            if (AddFace({found.m_distance, owner->GetNormal(face) * side, owner, face, {}, {}})) return;
        }
        Add(normal, found.m_pointInWorld, found.m_distance);
    }

    void Add(const btVector3& normal, const btVector3& pointOnB, float gap) {
        btPersistentManifold& manifold = *result.getPersistentManifold();
        if (manifold.getNumContacts() == MANIFOLD_CACHE_SIZE) MakeRoom(manifold, normal, pointOnB, gap);
        result.addContactPoint(normal, pointOnB, std::round(gap / DEPTH_STEP) * DEPTH_STEP);
    }

    /// Has a new point take the place of a former one rather than that of another new one.
    void MakeRoom(btPersistentManifold& manifold, const btVector3& normal, const btVector3& pointOnB, float gap) {
        const bool isSwapped = manifold.getBody0() != result.getBody0Internal();
        const btVector3 onFirst = isSwapped ? pointOnB : pointOnB + normal * gap;
        const btManifoldPoint point(manifold.getBody0()->getWorldTransform().invXform(onFirst), {}, normal, gap);
        if (manifold.getCacheEntry(point) >= 0) return;
        for (int i = 0; i < manifold.getNumContacts(); ++i)
            if (manifold.getContactPoint(i).m_contactPointFlags & FORMER) return manifold.removeContactPoint(i);
    }

    const Party &a, &b;
    btManifoldResult& result;
    const float reach;
};

btVector3 GetVelocity(const btCollisionObjectWrapper& wrapper) {
    const btRigidBody* const body = btRigidBody::upcast(wrapper.getCollisionObject());
    return body ? body->getLinearVelocity() : btVector3(0, 0, 0);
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

    void processCollision(const btCollisionObjectWrapper* a, const btCollisionObjectWrapper* b,
                          const btDispatcherInfo& info, btManifoldResult* result) override {
        result->setPersistentManifold(manifold);
        const btVector3 approach = (GetVelocity(*a) - GetVelocity(*b)) * info.m_timeStep;
        Meeting(Party(*a, *b, 0), Party(*b, *a, 1), *result).Find(approach, depthSolver);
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

void DropFormerContacts(btPersistentManifold& manifold) {
    const auto isFormer = [&](int i) { return (manifold.getContactPoint(i).m_contactPointFlags & FORMER) != 0; };
    bool isWhole = false;
    for (int i = 0; i < manifold.getNumContacts(); ++i) isWhole |= !isFormer(i);
    for (int i = manifold.getNumContacts() - 1; i >= 0; --i) {
        if (isWhole && isFormer(i))
            manifold.removeContactPoint(i);
        else
            manifold.getContactPoint(i).m_contactPointFlags |= FORMER;
    }
}

btCollisionAlgorithm* FlatContacts::Factory::CreateCollisionAlgorithm(btCollisionAlgorithmConstructionInfo& info,
                                                                      const btCollisionObjectWrapper* a,
                                                                      const btCollisionObjectWrapper* b) {
    void* memory = info.m_dispatcher1->allocateCollisionAlgorithm(sizeof(Algorithm));
    return new (memory) Algorithm(info, a, b, depthSolver);
}

FlatContacts::FlatContacts() {
    // Of more than four points, Bullet otherwise keeps some that need not even lie around the middle.
    static const bool isApproximate = std::exchange(gContactCalcArea3Points, false);
    (void)isApproximate;
}

btCollisionAlgorithmCreateFunc* FlatContacts::getCollisionAlgorithmCreateFunc(int typeA, int typeB) {
    auto* usual = btDefaultCollisionConfiguration::getCollisionAlgorithmCreateFunc(typeA, typeB);
    return usual == m_convexConvexCreateFunc || usual == m_boxBoxCF ? &factory : usual;
}

} // namespace BrelkEngine::Physics
