#include "Classes/Physics/Solver3D/SurfaceContacts.h"

#include "Classes/Physics/Solver3D/Body3D.h"
#include "Classes/Physics/Solver3D/FlatSides.h"
#include "Classes/Physics/Solver3D/TriangleTree.h"

#include <BulletCollision/CollisionShapes/btTriangleShape.h>
#include <btBulletCollisionCommon.h>

#include <algorithm>
#include <array>
#include <optional>
#include <tuple>
#include <vector>

namespace BrelkEngine::Physics {
namespace {

// Cosines.
constexpr float SAME_DIRECTION = 0.999999f;
constexpr float STANDING = 0.5f;  ///< Between a face and the ground below it.
constexpr float OUTWARDS = -0.9f; ///< More than what presses a body onto a face.

/// The face into which a push leads may itself lie hidden between two pieces.
constexpr int MAX_TURNS = 3;

/// How far beyond an edge a surface must go on, in metres.
constexpr float BEYOND = 0.01f;

/// Between two pieces that lie side by side, in metres.
constexpr float GAP = 0.001f;

/// Pieces of a floor are level if they differ by no more, in metres. Hulls reach higher by their skin.
constexpr float FLUSH = CollisionShape::SOLVER_MARGIN + 0.001f;

using Triangle = std::array<btVector3, 3>;

btVector3 NormalOf(const Triangle& triangle) {
    const auto& [a, b, c] = triangle;
    return (b - a).cross(c - a).safeNormalize();
}

/// Whether a point that is moved along the normal can reach the face.
bool Covers(const FlatSides& sides, const FlatSides::Face& face, const btVector3& point) {
    const auto outline = sides.GetOutline(face);
    for (size_t i = 0, last = outline.size() - 1; i < outline.size(); last = i++) {
        const btVector3 &from = sides.corners[outline[last]], &to = sides.corners[outline[i]];
        if (face.normal.triple(to - from, point - from) < -GAP * to.distance(from)) return false;
    }
    return true;
}

template <class Visit>
struct TriangleVisitor : btTriangleCallback {
    explicit TriangleVisitor(Visit visit) : visit(std::move(visit)) {}

    void processTriangle(btVector3* corners, int part, int index) override {
        visit(Triangle{corners[0], corners[1], corners[2]}, part, index);
    }

    Visit visit;
};

/// A place on a piece of scenery, and the way out of it.
struct Ground {
    btVector3 place, up;
};

/// One side of a manifold. `side` says which of the two bodies that is.
struct Surface {
    btVector3 PointOf(const btManifoldPoint& contact) const {
        return side == 0 ? contact.m_positionWorldOnA : contact.m_positionWorldOnB;
    }

    btVector3 OtherPointOf(const btManifoldPoint& contact) const {
        return side == 0 ? contact.m_positionWorldOnB : contact.m_positionWorldOnA;
    }

    /// Away from the surface.
    btVector3 PushOf(const btManifoldPoint& contact) const {
        return side == 0 ? -contact.m_normalWorldOnB : contact.m_normalWorldOnB;
    }

    btTransform GetPose() const { return body.GetPose() * part.placement; }

    /// In the space of the part.
    template <class Visit>
    void VisitTriangles(const btVector3& center, float reach, Visit visit) const {
        TriangleVisitor visitor(std::move(visit));
        const btVector3 range(reach, reach, reach);
        static_cast<const btConcaveShape&>(*part.shape).processAllTriangles(&visitor, center - range, center + range);
    }

    /// The triangle that is touched, in the space of the part. Nothing when it is not found.
    std::optional<Triangle> FindTriangle(const btManifoldPoint& contact) const {
        const int touchedPart = side == 0 ? contact.m_partId0 : contact.m_partId1,
                  touched = side == 0 ? contact.m_index0 : contact.m_index1;
        if (part.shape->getShapeType() == TriangleTree::TYPE)
            return static_cast<const TriangleTree&>(*part.shape).GetCorners(touched);
        std::optional<Triangle> found;
        VisitTriangles(GetPose().invXform(PointOf(contact)), BEYOND,
                       [&](const Triangle& triangle, int part, int index) {
                           if (part == touchedPart && index == touched) found = triangle;
                       });
        return found;
    }

    /// False for the edge of a triangle.
    bool IsFacePush(const btManifoldPoint& contact) const {
        if (part.shape->isConvex()) return true;
        const auto triangle = FindTriangle(contact);
        return triangle && std::abs(PushOf(contact).dot(GetPose().getBasis() * NormalOf(*triangle))) > SAME_DIRECTION;
    }

    btPersistentManifold& manifold;
    int side;
    const Body3D& body;
    const Body3D& other;
    const CollisionShape::Part& part;
};

/// Has the contact push a point of the body out of the plane of the ground.
void PushOut(const Surface& surface, btManifoldPoint& contact, const Ground& ground, const btVector3& deepest) {
    const auto& [place, up] = ground;
    const btVector3 above = deepest - up * up.dot(deepest - place);
    contact.m_normalWorldOnB = surface.side == 0 ? -up : up;
    contact.m_positionWorldOnA = surface.side == 0 ? above : deepest;
    contact.m_positionWorldOnB = surface.side == 0 ? deepest : above;
    contact.m_localPointA = surface.manifold.getBody0()->getWorldTransform().invXform(contact.m_positionWorldOnA);
    contact.m_localPointB = surface.manifold.getBody1()->getWorldTransform().invXform(contact.m_positionWorldOnB);
    contact.m_distance1 = up.dot(deepest - place);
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

/// A contact with an edge or a side, for which one looks for a face that lies beside it and into which it pushes.
/// No body can come from there.
class Stumble {
public:
    Stumble(const Surface& piece, const btManifoldPoint& contact, float depth)
        : piece(piece), contact(contact), push(piece.PushOf(contact)), place(piece.PointOf(contact)), depth(depth),
          toucher(FindSurface(piece.manifold, 1 - piece.side)),
          center(toucher ? toucher->GetPose().getOrigin() : piece.other.GetRigidBody().getCenterOfMassPosition()) {}

    void Try(const Surface& neighbour) {
        const btTransform pose = neighbour.GetPose();
        if (neighbour.part.shape->isConvex())
            return TryFaces(static_cast<const btConvexShape&>(*neighbour.part.shape), pose);
        neighbour.VisitTriangles(pose.invXform(place), BEYOND + depth, [&](const Triangle& triangle, int, int) {
            TryFaces(btTriangleShape(triangle[0], triangle[1], triangle[2]), pose);
        });
    }

    const std::optional<Ground>& GetGround() const { return ground; }

    /// The point of the body that the ground pushes. What rolls over an edge rests below its middle.
    btVector3 FindFoot(const btVector3& up) const {
        if (!toucher || !toucher->part.shape->isConvex() || up.dot(push) < STANDING) return piece.OtherPointOf(contact);
        const btVector3 down = -up * toucher->GetPose().getBasis();
        for (const FlatSides::Face& face :
             GetFlatSides(static_cast<const btConvexShape&>(*toucher->part.shape), down, 0).faces)
            if (down.dot(face.normal) > STANDING) return piece.OtherPointOf(contact);
        return center - up * Reach(-up);
    }

private:
    /// From the middle of what touches the piece.
    float Reach(const btVector3& direction) const {
        if (!toucher || !toucher->part.shape->isConvex()) return direction.dot(piece.OtherPointOf(contact) - center);
        const btVector3 local = direction * toucher->GetPose().getBasis();
        return local.dot(static_cast<const btConvexShape&>(*toucher->part.shape).localGetSupportingVertex(local));
    }

    void TryFaces(const btConvexShape& shape, const btTransform& pose) {
        const FlatSides& sides = GetFlatSides(shape, pose.invXform(center), 0);
        for (const FlatSides::Face& face : sides.faces) {
            const btVector3 corner = pose * sides.corners[sides.outlines[face.first]],
                            up = pose.getBasis() * face.normal;
            const float height = up.dot(place - corner), alignment = up.dot(push);
            if (height > FLUSH || height < -depth || alignment < OUTWARDS || alignment > SAME_DIRECTION) continue;
            const float way = up.dot(corner - center) + Reach(-up);
            if (way > shortest) continue;
            const btVector3 beyond = place + (push - up * alignment).normalized() * BEYOND;
            if (!Covers(sides, face, pose.invXform(beyond)) || RisesAbove({corner, up})) continue;
            shortest = way;
            ground = {corner, up};
        }
    }

    /// A wall stands on its floor, but the end of a slab lies buried between this and the next.
    bool RisesAbove(const Ground& found) const {
        const btTransform pose = piece.GetPose();
        const btVector3 up = found.up * pose.getBasis();
        const float level = up.dot(pose.invXform(found.place)) + FLUSH;
        if (piece.part.shape->isConvex())
            return up.dot(static_cast<const btConvexShape&>(*piece.part.shape).localGetSupportingVertex(up)) > level;
        return piece.IsFacePush(contact) &&
               std::ranges::any_of(*piece.FindTriangle(contact),
                                   [&](const btVector3& corner) { return up.dot(corner) > level; });
    }

    const Surface& piece;
    const btManifoldPoint& contact;
    const btVector3 push, place;
    const float depth;
    float shortest = SIMD_INFINITY; ///< Way out.
    const std::optional<Surface> toucher;
    const btVector3 center;
    std::optional<Ground> ground;
};

bool IsNear(const btVector3& place, const Body3D& body, float distance) {
    const btBroadphaseProxy& bounds = *body.GetRigidBody().getBroadphaseHandle();
    const btVector3 range(distance, distance, distance);
    return TestPointAgainstAabb2(bounds.m_aabbMin - range, bounds.m_aabbMax + range, place);
}

/// False if the contact is right.
bool MendPush(const Surface& piece, btManifoldPoint& contact, const std::vector<Surface>& neighbours, float depth) {
    Stumble stumble(piece, contact, depth);
    for (const Surface& neighbour : neighbours)
        if (IsNear(piece.PointOf(contact), neighbour.body, depth + BEYOND)) stumble.Try(neighbour);
    const auto& ground = stumble.GetGround();
    if (ground) PushOut(piece, contact, *ground, stumble.FindFoot(ground->up));
    return ground.has_value();
}

/// For all that one body touches.
void MendPushes(const std::vector<Surface>& pieces) {
    const btManifoldPoint& first = pieces.front().manifold.getContactPoint(0);
    const btVector3 usual = pieces.front().PushOf(first);
    bool isLevel = pieces.front().IsFacePush(first);
    float depth = 0; // of the body in the ground
    for (const Surface& piece : pieces) {
        for (int i = 0; i < piece.manifold.getNumContacts(); ++i) {
            const btManifoldPoint& contact = piece.manifold.getContactPoint(i);
            isLevel &= usual.dot(piece.PushOf(contact)) > SAME_DIRECTION;
            depth = Max(depth, -contact.getDistance());
        }
    }
    if (isLevel) return;

    for (const Surface& piece : pieces) {
        for (int i = 0; i < piece.manifold.getNumContacts(); ++i) {
            btManifoldPoint& contact = piece.manifold.getContactPoint(i);
            for (int turn = 0; turn < MAX_TURNS && MendPush(piece, contact, pieces, depth + 2 * BEYOND); ++turn) {
            }
        }
    }
}

} // namespace

void MendSurfaceContacts(btDispatcher& dispatcher) {
    struct Touch {
        auto operator<=>(const Touch&) const = default;

        const Body3D *body, *loosePiece; ///< Only pieces of scenery can make up a floor together.
        int manifold, side;
    };
    std::vector<Touch> touches;
    for (int i = 0; i < dispatcher.getNumManifolds(); ++i) {
        btPersistentManifold& manifold = *dispatcher.getManifoldByIndexInternal(i);
        const auto isAwake = [](const btCollisionObject& body) {
            return Body3D::Of(body).IsDynamic() && body.isActive();
        };
        if (manifold.getNumContacts() == 0 || (!isAwake(*manifold.getBody0()) && !isAwake(*manifold.getBody1())))
            continue;
        for (const int side : {0, 1}) {
            const auto surface = FindSurface(manifold, side);
            if (!surface) continue;
            const bool isLoose = surface->body.IsDynamic();
            if (surface->part.shape->isConcave() || !isLoose)
                touches.push_back({&surface->other, isLoose ? &surface->body : nullptr, i, side});
        }
    }
    std::ranges::sort(touches);

    const auto isSamePlace = [](const Touch& a, const Touch& b) {
        return std::tie(a.body, a.loosePiece) == std::tie(b.body, b.loosePiece);
    };
    for (auto first = touches.begin(); first != touches.end();) {
        std::vector<Surface> pieces;
        const Touch& place = *first;
        for (; first != touches.end() && isSamePlace(*first, place); ++first)
            pieces.push_back(*FindSurface(*dispatcher.getManifoldByIndexInternal(first->manifold), first->side));
        MendPushes(pieces);
    }
}

} // namespace BrelkEngine::Physics
