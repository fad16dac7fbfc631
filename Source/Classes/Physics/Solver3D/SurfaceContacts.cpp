#include "Classes/Physics/Solver3D/SurfaceContacts.h"

#include "Classes/Physics/Solver3D/Body3D.h"
#include "Classes/Physics/Solver3D/ContactSet.h"
#include "Classes/Physics/Solver3D/FlatSides.h"
#include "Classes/Physics/Solver3D/WorkerGroup.h"

#include <btBulletCollisionCommon.h>

#include <algorithm>
#include <optional>
#include <span>
#include <tuple>
#include <vector>

namespace BrelkEngine::Physics {
namespace {

// Cosines.
constexpr float SAME_DIRECTION = 0.999999f;
constexpr float STANDING = 0.5f;  ///< Between a face and the ground below it.
constexpr float OUTWARDS = -0.9f; ///< More than what presses a body onto a face.

// Metres.
constexpr float BEYOND = 0.01f; ///< How far beyond an edge a surface must go on.
constexpr float GAP = 0.001f;   ///< Between two pieces that lie side by side.
constexpr float FLUSH = 0.005f; ///< The most by which the pieces of a floor may differ in height.

constexpr size_t GROUPS_PER_PART = 64;

/// The face into which a push leads may itself lie hidden between two pieces.
constexpr int MAX_TURNS = 3;

template <class Visit>
struct TriangleVisitor : btTriangleCallback {
    explicit TriangleVisitor(Visit visit) : visit(std::move(visit)) {}

    void processTriangle(btVector3* corners, int part, int index) override { visit(corners, part, index); }

    Visit visit;
};

/// One of the parts that touch, where it is now.
struct PlacedPart {
    const btConvexShape& AsConvex() const { return static_cast<const btConvexShape&>(shape); }

    /// From its middle.
    float GetReach(const btVector3& direction) const {
        const btVector3 local = direction * pose.getBasis();
        return local.dot(AsConvex().localGetSupportingVertex(local));
    }

    template <class Visit>
    void VisitTriangles(const btVector3& place, float reach, Visit visit) const {
        TriangleVisitor visitor(std::move(visit));
        const btVector3 local = pose.invXform(place), range(reach, reach, reach);
        static_cast<const btConcaveShape&>(shape).processAllTriangles(&visitor, local - range, local + range);
    }

    const btCollisionShape& shape;
    btTransform pose;
};

/// Nothing for a mesh among other parts, since Bullet does not say which.
std::optional<PlacedPart> FindPart(const btPersistentManifold& manifold, int side) {
    const Body3D& body = Body3D::Of(*(side == 0 ? manifold.getBody0() : manifold.getBody1()));
    const btManifoldPoint& contact = manifold.getContactPoint(0);
    const auto& parts = body.GetCollision().GetParts();
    if (parts.size() > 1 && (side == 0 ? contact.m_partId0 : contact.m_partId1) >= 0) return std::nullopt;
    const auto& part = parts[parts.size() == 1 ? 0 : side == 0 ? contact.m_index0 : contact.m_index1];
    return PlacedPart{*part.shape, body.GetPose() * part.placement};
}

/// Away from one side of a manifold.
btVector3 GetPush(const btManifoldPoint& contact, int side) {
    return side == 0 ? -contact.m_normalWorldOnB : contact.m_normalWorldOnB;
}

/// What a body touches, and the part of the body that does. `side` is that of the ground.
struct Piece {
    btPersistentManifold& manifold;
    int side;
    PlacedPart ground, foot;
};

/// A contact that may push into a face beside it. No body can come from there.
class Stumble {
public:
    /// The body may have sunk in by `depth`.
    Stumble(const Piece& piece, btManifoldPoint& contact, float depth)
        : piece(piece), contact(contact), push(GetPush(contact, piece.side)),
          place(piece.side == 0 ? contact.m_positionWorldOnA : contact.m_positionWorldOnB),
          touch(piece.side == 0 ? contact.m_positionWorldOnB : contact.m_positionWorldOnA), depth(depth) {}

    /// Looks for such a face among those of a piece.
    void TryFaces(const PlacedPart& ground) {
        const btVector3 viewer = ground.pose.invXform(piece.foot.pose.getOrigin());
        if (ground.shape.isConvex()) {
            const FlatSides& sides = GetFlatSides(ground.AsConvex(), viewer, 0);
            for (const FlatSides::Face& face : sides.faces) {
                const auto outline = sides.GetOutline(face);
                TryFace(ground.pose, face.normal, outline.size(),
                        [&](int i) -> const btVector3& { return sides.corners[outline[i]]; });
            }
            return;
        }
        ground.VisitTriangles(place, BEYOND + depth, [&](const btVector3* corners, int, int) {
            const btVector3 normal = (corners[1] - corners[0]).cross(corners[2] - corners[0]).safeNormalize();
            const bool isTurned = normal.dot(viewer - corners[0]) < 0;
            TryFace(ground.pose, isTurned ? -normal : normal, 3,
                    [&](int i) -> const btVector3& { return corners[isTurned ? 2 - i : i]; });
        });
    }

    /// Has the contact push like the face that was found. False if there is none.
    bool Mend() {
        if (shortest == SIMD_INFINITY) return false;
        const btVector3 deepest = FindDeepest(), above = deepest - up * up.dot(deepest - level);
        contact.m_normalWorldOnB = piece.side == 0 ? -up : up;
        contact.m_positionWorldOnA = piece.side == 0 ? above : deepest;
        contact.m_positionWorldOnB = piece.side == 0 ? deepest : above;
        contact.m_localPointA = piece.manifold.getBody0()->getWorldTransform().invXform(contact.m_positionWorldOnA);
        contact.m_localPointB = piece.manifold.getBody1()->getWorldTransform().invXform(contact.m_positionWorldOnB);
        contact.m_distance1 = up.dot(deepest - level);
        return true;
    }

private:
    /// In the space of the ground. The corners go counter-clockwise.
    template <class GetCorner>
    void TryFace(const btTransform& pose, const btVector3& normal, int count, GetCorner getCorner) {
        const btVector3 out = pose.getBasis() * normal, corner = pose * getCorner(0);
        const float height = out.dot(place - corner), alignment = out.dot(push);
        if (height > FLUSH || height < -depth || alignment < OUTWARDS || alignment > SAME_DIRECTION) return;
        const btVector3 beyond = pose.invXform(place + (push - out * alignment).normalized() * BEYOND);
        for (int i = 0, last = count - 1; i < count; last = i++) {
            const btVector3 &from = getCorner(last), &to = getCorner(i);
            if (normal.triple(to - from, beyond - from) < -GAP * to.distance(from)) return;
        }
        const float way = out.dot(corner - piece.foot.pose.getOrigin()) + GetReach(-out);
        if (way > shortest || RisesAbove(out, corner)) return;
        shortest = way;
        up = out;
        level = corner;
    }

    float GetReach(const btVector3& direction) const {
        if (piece.foot.shape.isConvex()) return piece.foot.GetReach(direction);
        return direction.dot(touch - piece.foot.pose.getOrigin());
    }

    /// A wall stands on its floor, but the end of a slab lies buried between this and the next.
    bool RisesAbove(const btVector3& out, const btVector3& corner) const {
        const float top = out.dot(corner - piece.ground.pose.getOrigin()) + FLUSH;
        if (piece.ground.shape.isConvex()) return piece.ground.GetReach(out) > top;
        if (contact.m_contactPointFlags & ContactSet::EDGE) return false;
        const btVector3 local = out * piece.ground.pose.getBasis();
        const int part = piece.side == 0 ? contact.m_partId0 : contact.m_partId1,
                  triangle = piece.side == 0 ? contact.m_index0 : contact.m_index1;
        bool rises = false;
        piece.ground.VisitTriangles(place, BEYOND, [&](const btVector3* corners, int visitedPart, int visited) {
            if (visitedPart != part || visited != triangle) return;
            for (int i = 0; i < 3; ++i) rises |= local.dot(corners[i]) > top;
        });
        return rises;
    }

    /// The point of the body that the face pushes. What rolls over an edge rests below its middle.
    btVector3 FindDeepest() const {
        if (!piece.foot.shape.isConvex() || shortest > depth) return touch;
        const btVector3 down = -up * piece.foot.pose.getBasis();
        for (const FlatSides::Face& face : GetFlatSides(piece.foot.AsConvex(), down, 0).faces)
            if (down.dot(face.normal) > STANDING) return touch;
        return piece.foot.pose.getOrigin() - up * GetReach(-up);
    }

    const Piece& piece;
    btManifoldPoint& contact;
    const btVector3 push, place, touch;
    const float depth;
    float shortest = SIMD_INFINITY; ///< Way out.
    btVector3 up, level;
};

bool IsNear(const btVector3& place, const btCollisionObject& body, float distance) {
    const btBroadphaseProxy& bounds = *body.getBroadphaseHandle();
    const btVector3 range(distance, distance, distance);
    return TestPointAgainstAabb2(bounds.m_aabbMin - range, bounds.m_aabbMax + range, place);
}

/// A manifold between a body and what it touches, in the order in which they are mended.
struct Pair {
    auto operator<=>(const Pair&) const = default;

    const Body3D *body, *loosePiece; ///< Only pieces of scenery can make up a floor together.
    int manifold, side;
};

/// For all that one body touches.
void MendContacts(btDispatcher& dispatcher, std::span<const Pair> pairs) {
    const auto manifoldOf = [&](const Pair& pair) -> btPersistentManifold& {
        return *dispatcher.getManifoldByIndexInternal(pair.manifold);
    };
    const btVector3 usual = GetPush(manifoldOf(pairs[0]).getContactPoint(0), pairs[0].side);
    bool isLevel = true;
    float depth = 0;
    for (const Pair& pair : pairs) {
        const btPersistentManifold& manifold = manifoldOf(pair);
        for (int i = 0; i < manifold.getNumContacts(); ++i) {
            const btManifoldPoint& contact = manifold.getContactPoint(i);
            isLevel &= usual.dot(GetPush(contact, pair.side)) > SAME_DIRECTION &&
                       !(contact.m_contactPointFlags & ContactSet::EDGE);
            depth = Max(depth, -contact.getDistance());
        }
    }
    if (isLevel) return;

    std::vector<Piece> pieces;
    for (const Pair& pair : pairs) {
        btPersistentManifold& manifold = manifoldOf(pair);
        const auto ground = FindPart(manifold, pair.side), foot = FindPart(manifold, 1 - pair.side);
        if (ground && foot) pieces.push_back({manifold, pair.side, *ground, *foot});
    }
    depth += 2 * BEYOND;
    const auto mend = [&](const Piece& piece, btManifoldPoint& contact) {
        Stumble stumble(piece, contact, depth);
        for (const Piece& other : pieces) {
            const btCollisionObject& body = *(other.side == 0 ? other.manifold.getBody0() : other.manifold.getBody1());
            if (IsNear(contact.m_positionWorldOnB, body, depth + BEYOND)) stumble.TryFaces(other.ground);
        }
        return stumble.Mend();
    };
    for (const Piece& piece : pieces) {
        btPersistentManifold& manifold = piece.manifold;
        const bool isBall = piece.foot.shape.getShapeType() == SPHERE_SHAPE_PROXYTYPE;
        for (int i = manifold.getNumContacts() - 1; i >= 0; --i) {
            btManifoldPoint& contact = manifold.getContactPoint(i);
            const bool isOnFace = piece.ground.shape.isConcave() && !(contact.m_contactPointFlags & ContactSet::EDGE);
            if (!isBall) {
                for (int turn = 0; turn < MAX_TURNS && mend(piece, contact); ++turn) {
                }
            } else if (!isOnFace && mend(piece, contact) && manifold.getNumContacts() > 1) {
                manifold.removeContactPoint(i); // a ball rests on one point only
            }
        }
    }
}

} // namespace

void MendSurfaceContacts(btDispatcher& dispatcher, WorkerGroup& workers) {
    std::vector<Pair> pairs;
    for (int i = 0; i < dispatcher.getNumManifolds(); ++i) {
        const btPersistentManifold& manifold = *dispatcher.getManifoldByIndexInternal(i);
        const Body3D* const bodies[] = {&Body3D::Of(*manifold.getBody0()), &Body3D::Of(*manifold.getBody1())};
        const auto isAwake = [](const Body3D* body) { return body->IsDynamic() && body->GetRigidBody().isActive(); };
        if (manifold.getNumContacts() == 0 || std::ranges::none_of(bodies, isAwake)) continue;
        const bool isLoose = bodies[0]->IsDynamic() && bodies[1]->IsDynamic();
        const int side = isLoose ? bodies[1]->GetCollision().HasSurface() : bodies[0]->IsDynamic();
        if (!isLoose || bodies[side]->GetCollision().HasSurface())
            pairs.push_back({bodies[1 - side], isLoose ? bodies[side] : nullptr, i, side});
    }
    std::ranges::sort(pairs);

    std::vector<std::span<const Pair>> groups;
    for (auto first = pairs.begin(); first != pairs.end(); first += groups.back().size()) {
        const auto isElsewhere = [&](const Pair& pair) {
            return std::tie(pair.body, pair.loosePiece) != std::tie(first->body, first->loosePiece);
        };
        groups.emplace_back(first, std::find_if(first, pairs.end(), isElsewhere));
    }
    workers.Run((groups.size() + GROUPS_PER_PART - 1) / GROUPS_PER_PART, [&](int part, int) {
        for (size_t i = part * GROUPS_PER_PART; i < Min(groups.size(), (part + 1) * GROUPS_PER_PART); ++i)
            MendContacts(dispatcher, groups[i]);
    });
}

} // namespace BrelkEngine::Physics
