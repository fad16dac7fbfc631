#include "Classes/Physics/Solver3D/SurfaceContacts.h"

#include "Classes/Physics/Solver3D/Body3D.h"
#include "Classes/Physics/Solver3D/Proximity.h"
#include "Classes/Physics/Solver3D/TriangleTree.h"

#include <btBulletCollisionCommon.h>

#include <algorithm>
#include <array>
#include <optional>
#include <ranges>
#include <span>
#include <utility>
#include <vector>

namespace BrelkEngine::Physics {
namespace {

// Cosines.
constexpr float SAME_DIRECTION = 0.9999f;
constexpr float SAME_PLANE = 0.995f;
constexpr float SAME_FACE = 0.9f;
constexpr float OPPOSITE = -0.7f;

/// What comes faster than this, in metres per second, and steeper does not rest on a thing but hits it.
constexpr float RESTING_SPEED = 1, IMPACT_COSINE = 0.7f;

/// A triangle that is steeper than this to its neighbour does not continue it.
constexpr float LEVEL_COSINE = 0.7f;

/// Finds the end of a face or a flat side: the point farthest in its direction, if that is tilted by this.
constexpr float SLIGHT = 0.02f;

constexpr float PLANE_THICKNESS = 0.02f;

/// Pieces of a floor are level if they differ by no more, in metres. Hulls reach higher by their skin.
constexpr float FLUSH = CollisionShape::SOLVER_MARGIN + 0.001f;

using Triangle = std::array<btVector3, 3>;

/// Finds one triangle of a height field, unless it is not among those visited.
struct TriangleFinder : btTriangleCallback {
    TriangleFinder(int part, int index) : part(part), index(index) {}

    void processTriangle(btVector3* corners, int visitedPart, int visitedIndex) override {
        if (visitedPart == part && visitedIndex == index) triangle = {corners[0], corners[1], corners[2]};
    }

    const int part, index;
    std::optional<Triangle> triangle;
};

/// One side of a manifold. `side` says which of the two bodies that is.
struct Surface {
    btVector3 PointOf(const btManifoldPoint& contact) const {
        return side == 0 ? contact.m_positionWorldOnA : contact.m_positionWorldOnB;
    }

    /// Away from the surface.
    btVector3 PushOf(const btManifoldPoint& contact) const {
        return side == 0 ? -contact.m_normalWorldOnB : contact.m_normalWorldOnB;
    }

    btTransform GetPose() const { return body.GetPose() * part.placement; }

    /// The triangle that is touched, in the space of the part. Nothing when it is not found.
    std::optional<Triangle> FindTriangle(const btManifoldPoint& contact) const {
        const int triangle = side == 0 ? contact.m_index0 : contact.m_index1;
        if (part.shape->getShapeType() == TriangleTree::TYPE)
            return static_cast<const TriangleTree&>(*part.shape).GetCorners(triangle);

        const btVector3 local = GetPose().invXform(PointOf(contact)),
                        reach(PLANE_THICKNESS, PLANE_THICKNESS, PLANE_THICKNESS);
        TriangleFinder finder(side == 0 ? contact.m_partId0 : contact.m_partId1, triangle);
        static_cast<const btConcaveShape&>(*part.shape).processAllTriangles(&finder, local - reach, local + reach);
        return finder.triangle;
    }

    /// Of the triangle, in world space. Zero when it is not found.
    btVector3 FindNormal(const btManifoldPoint& contact) const {
        const auto triangle = FindTriangle(contact);
        if (!triangle) return {0, 0, 0};
        const auto& [a, b, c] = *triangle;
        return GetPose().getBasis() * (b - a).cross(c - a).safeNormalize();
    }

    /// Of the convex part or the triangle that is touched.
    btVector3 GetFarthestPoint(const btManifoldPoint& contact, const btVector3& direction) const {
        const btTransform pose = GetPose();
        const btVector3 local = direction * pose.getBasis();
        if (part.shape->isConvex())
            return pose * static_cast<const btConvexShape&>(*part.shape).localGetSupportingVertex(local);
        const auto triangle = FindTriangle(contact);
        if (!triangle) return PointOf(contact);
        return pose * std::ranges::max(*triangle, {}, [&](const btVector3& corner) { return local.dot(corner); });
    }

    btPersistentManifold& manifold;
    int side;
    const Body3D& body;
    const Body3D& other;
    const CollisionShape::Part& part;
};

/// Has the contact push the deepest point of the body out of the plane through `place`.
void PushOut(const Surface& surface, btManifoldPoint& contact, const btVector3& normal, const btVector3& place,
             const btVector3& deepest) {
    const btVector3 above = deepest - normal * normal.dot(deepest - place);
    contact.m_normalWorldOnB = surface.side == 0 ? -normal : normal;
    contact.m_positionWorldOnA = surface.side == 0 ? above : deepest;
    contact.m_positionWorldOnB = surface.side == 0 ? deepest : above;
    contact.m_localPointA = surface.manifold.getBody0()->getWorldTransform().invXform(contact.m_positionWorldOnA);
    contact.m_localPointB = surface.manifold.getBody1()->getWorldTransform().invXform(contact.m_positionWorldOnB);
    contact.m_distance1 = normal.dot(deepest - place);
}

/// Shallow contacts are right, also those of a body that leans round a corner.
void TurnBack(const Surface& surface, btManifoldPoint& contact, btVector3 normal) {
    if (contact.getDistance() > -surface.other.GetCollision().GetInnerRadius() / 2) return;
    const btVector3 place = surface.PointOf(contact), center = surface.other.GetRigidBody().getCenterOfMassPosition();
    const btVector3 travel = ToBullet(surface.body.GetPath().travel); // the game may have moved it over the other body
    if (normal.dot(center - place + travel) < 0) normal = -normal;
    if (surface.PushOf(contact).dot(normal) > OPPOSITE) return;

    PushOut(surface, contact, normal, place, surface.other.GetFarthestPoint(-normal));
}

bool IsSeam(const Surface& surface, const btManifoldPoint& contact, const btVector3& normal) {
    const float alignment = Abs(normal.dot(contact.m_normalWorldOnB));
    if (alignment > SAME_DIRECTION) return false;
    for (int i = 0; i < surface.manifold.getNumContacts(); ++i) {
        const btManifoldPoint& other = surface.manifold.getContactPoint(i);
        if (Abs(normal.dot(other.m_normalWorldOnB)) > Max(alignment, SAME_PLANE) &&
            Abs(normal.dot(surface.PointOf(other) - surface.PointOf(contact))) < PLANE_THICKNESS)
            return true;
    }
    return false;
}

/// Nothing for a mesh among other parts, since Bullet does not say which.
std::optional<Surface> FindSurface(btPersistentManifold& manifold, int side) {
    const Body3D* bodies[] = {&Body3D::Of(*manifold.getBody0()), &Body3D::Of(*manifold.getBody1())};
    const btManifoldPoint& contact = manifold.getContactPoint(0);
    const auto& parts = bodies[side]->GetCollision().GetParts();
    if (parts.size() > 1 && (side == 0 ? contact.m_partId0 : contact.m_partId1) >= 0) return std::nullopt;
    const int index = parts.size() == 1 ? 0 : side == 0 ? contact.m_index0 : contact.m_index1;
    return Surface{manifold, side, *bodies[side], *bodies[1 - side], parts[index]};
}

bool AreAdjacent(const Surface& a, const Surface& b) {
    const btBroadphaseProxy &first = *a.body.GetRigidBody().getBroadphaseHandle(),
                            &second = *b.body.GetRigidBody().getBroadphaseHandle();
    const btVector3 gap = btVector3(2, 2, 2) * PLANE_THICKNESS;
    return TestAabbAgainstAabb2(first.m_aabbMin - gap, first.m_aabbMax + gap, second.m_aabbMin, second.m_aabbMax);
}

/// A contact may be with the edge or the side of a piece that reaches no higher than its neighbour, on whose face the
/// body rests, and push the body back over that. This turns it the way of the neighbour's, or else gives false.
bool TurnLikeNeighbour(const Surface& piece, btManifoldPoint& contact, const Surface& neighbour) {
    const Body3D& body = piece.other;
    const btVector3 push = piece.PushOf(contact), place = piece.PointOf(contact);
    for (int i = 0; i < neighbour.manifold.getNumContacts(); ++i) {
        const btManifoldPoint& support = neighbour.manifold.getContactPoint(i);
        const btVector3 up = neighbour.PushOf(support), level = neighbour.PointOf(support);
        const float alignment = up.dot(push);
        if (alignment > SAME_DIRECTION) continue;
        const Vec3 motion = body.GetVelocity() - neighbour.body.GetPointVelocity(FromBullet(level));
        if (-up.dot(ToBullet(motion)) > Max(RESTING_SPEED, motion.Length() * IMPACT_COSINE)) continue;

        const btVector3 back = (push - up * alignment).safeNormalize();
        const btVector3 end = neighbour.GetFarthestPoint(support, up + back * SLIGHT);
        if (back.dot(end) - Max(back.dot(level), back.dot(place)) < PLANE_THICKNESS) continue;

        // What touches the piece must not reach down beside it, as the rim of a lid does. What also rests on the
        // neighbour only does so if the point tells, since it may have sunk in.
        const auto foot = FindSurface(piece.manifold, 1 - piece.side),
                   resting = FindSurface(neighbour.manifold, 1 - neighbour.side);
        if (!foot || !resting) continue;
        float lowest = up.dot(foot->GetFarthestPoint(contact, -up));
        if (&foot->part == &resting->part) lowest = Max(lowest, up.dot(place));
        if (up.dot(level) - lowest > PLANE_THICKNESS - Min(support.getDistance(), 0.0f)) continue;
        const btVector3 top = piece.GetFarthestPoint(contact, up);
        if (up.dot(top - level) > FLUSH) continue;
        if (piece.part.shape->isConcave() && Abs(up.dot(piece.FindNormal(contact))) < LEVEL_COSINE) continue;

        // A tilted face that lies on the edge of the piece is held there, and not where it has sunk into another piece.
        const bool isUpright = alignment > SAME_FACE, isFace = isUpright && piece.manifold.getNumContacts() > 1;
        const btVector3 deepest = foot->GetFarthestPoint(contact, isUpright ? -up : -up - back * SLIGHT);
        PushOut(piece, contact, up, up.dot(top - level) < 0 ? top : level, isFace ? foot->PointOf(contact) : deepest);
        return true;
    }
    return false;
}

/// The direction in which most pieces push the body, if there is one.
btVector3 FindUsualPush(const std::vector<Surface>& pieces) {
    btVector3 usual(0, 0, 0);
    int votes = 0;
    for (const Surface& piece : pieces) {
        const btVector3 push = piece.PushOf(piece.manifold.getContactPoint(0));
        if (votes == 0) usual = push;
        votes += push.dot(usual) > SAME_DIRECTION ? 1 : -1;
    }
    return usual;
}

void LevelContacts(const std::vector<Surface>& pieces) {
    // A large body may rest on hundreds of pieces. Those that push the same way need no comparison.
    std::vector<const Surface*> order;
    for (const Surface& piece : pieces) order.push_back(&piece);
    const auto leans = [usual = FindUsualPush(pieces)](const Surface* piece) {
        bool differs = false;
        for (int i = 0; i < piece->manifold.getNumContacts(); ++i)
            differs |= usual.dot(piece->PushOf(piece->manifold.getContactPoint(i))) < SAME_DIRECTION;
        return differs;
    };
    const auto upright = std::ranges::partition(order, leans).begin();

    for (auto piece = order.begin(); piece != order.end(); ++piece) {
        const std::span others(order.begin(), piece < upright ? order.end() : upright);
        btPersistentManifold& manifold = (*piece)->manifold;
        for (int i = manifold.getNumContacts() - 1; i >= 0; --i) {
            btManifoldPoint& contact = manifold.getContactPoint(i);
            for (const Surface* other : others | std::views::reverse) // from the upright ones, which bear the body
                if (other != *piece && AreAdjacent(**piece, *other) && TurnLikeNeighbour(**piece, contact, *other))
                    break;
        }
    }
}

} // namespace

void MendSeams(btDispatcher& dispatcher) {
    std::vector<std::pair<const Body3D*, int>> touches; // of moving bodies with scenery
    for (int i = 0; i < dispatcher.getNumManifolds(); ++i) {
        const btPersistentManifold& manifold = *dispatcher.getManifoldByIndexInternal(i);
        const Body3D &a = Body3D::Of(*manifold.getBody0()), &b = Body3D::Of(*manifold.getBody1());
        const Body3D& body = a.IsDynamic() ? a : b;
        if (manifold.getNumContacts() > 0 && a.IsDynamic() != b.IsDynamic() && body.GetRigidBody().isActive())
            touches.emplace_back(&body, i);
    }
    std::ranges::sort(touches);

    for (auto first = touches.begin(); first != touches.end();) {
        const Body3D* const body = first->first;
        const auto last = std::find_if(first, touches.end(), [&](const auto& touch) { return touch.first != body; });
        if (last - first > 1) {
            std::vector<Surface> pieces;
            for (; first != last; ++first) {
                btPersistentManifold& manifold = *dispatcher.getManifoldByIndexInternal(first->second);
                if (const auto piece = FindSurface(manifold, manifold.getBody0() == &body->GetRigidBody() ? 1 : 0))
                    pieces.push_back(*piece);
            }
            LevelContacts(pieces);
        }
        first = last;
    }
}

void MendSurfaceContacts(btPersistentManifold& manifold) {
    const Body3D* bodies[] = {&Body3D::Of(*manifold.getBody0()), &Body3D::Of(*manifold.getBody1())};
    for (const int side : {0, 1}) {
        const auto& parts = bodies[side]->GetCollision().GetParts();
        if (parts.size() != 1 || !parts.front().shape->isConcave()) continue;
        const Surface surface{manifold, side, *bodies[side], *bodies[1 - side], parts.front()};
        for (int i = manifold.getNumContacts() - 1; i >= 0; --i) {
            btManifoldPoint& contact = manifold.getContactPoint(i);
            const btVector3 normal = surface.FindNormal(contact);
            TurnBack(surface, contact, normal);
            if (manifold.getNumContacts() > 1 && IsSeam(surface, contact, normal)) manifold.removeContactPoint(i);
        }
    }
}

} // namespace BrelkEngine::Physics
