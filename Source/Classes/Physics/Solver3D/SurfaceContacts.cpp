#include "Classes/Physics/Solver3D/SurfaceContacts.h"

#include "Classes/Physics/Solver3D/Body3D.h"
#include "Classes/Physics/Solver3D/Proximity.h"
#include "Classes/Physics/Solver3D/TriangleTree.h"

#include <btBulletCollisionCommon.h>

namespace BrelkEngine::Physics {
namespace {

// Cosines.
constexpr float SAME_DIRECTION = 0.9999f;
constexpr float SAME_PLANE = 0.995f;
constexpr float OPPOSITE = -0.7f;

constexpr float PLANE_THICKNESS = 0.02f;

/// Finds the normal of one triangle of a height field, which stays zero if that is not among those visited.
struct NormalFinder : btTriangleCallback {
    NormalFinder(int part, int index) : part(part), index(index) {}

    void processTriangle(btVector3* corners, int visitedPart, int visitedIndex) override {
        if (visitedPart == part && visitedIndex == index)
            normal = (corners[1] - corners[0]).cross(corners[2] - corners[0]).safeNormalize();
    }

    const int part, index;
    btVector3 normal{0, 0, 0};
};

/// One side of a manifold that is a surface. `side` says which of the two bodies that is.
struct Surface {
    btVector3 PointOf(const btManifoldPoint& contact) const {
        return side == 0 ? contact.m_positionWorldOnA : contact.m_positionWorldOnB;
    }

    /// Of the triangle, in world space. Zero when it is not found.
    btVector3 FindNormal(const btManifoldPoint& contact) const {
        const btTransform pose = body.GetPose() * part.placement;
        const int triangle = side == 0 ? contact.m_index0 : contact.m_index1;
        if (part.shape->getShapeType() == TriangleTree::TYPE)
            return pose.getBasis() * static_cast<const TriangleTree&>(*part.shape).GetNormal(triangle);

        const btVector3 local = pose.invXform(PointOf(contact)),
                        reach(PLANE_THICKNESS, PLANE_THICKNESS, PLANE_THICKNESS);
        NormalFinder finder(side == 0 ? contact.m_partId0 : contact.m_partId1, triangle);
        static_cast<const btConcaveShape&>(*part.shape).processAllTriangles(&finder, local - reach, local + reach);
        return pose.getBasis() * finder.normal;
    }

    btPersistentManifold& manifold;
    int side;
    const Body3D& body;
    const Body3D& other;
    const CollisionShape::Part& part;
    const btVector3 travel = ToBullet(body.GetPath().travel); ///< If the game has moved it over the other body.
};

/// Shallow contacts are right, also those of a body that leans round a corner.
void TurnBack(const Surface& surface, btManifoldPoint& contact, btVector3 normal) {
    if (contact.getDistance() > -surface.other.GetCollision().GetInnerRadius() / 2) return;
    const btVector3 place = surface.PointOf(contact), center = surface.other.GetRigidBody().getCenterOfMassPosition();
    if (normal.dot(center - place + surface.travel) < 0) normal = -normal;
    const btVector3 push = surface.side == 0 ? -contact.m_normalWorldOnB : contact.m_normalWorldOnB;
    if (push.dot(normal) > OPPOSITE) return;

    const btVector3 deepest = surface.other.GetFarthestPoint(-normal);
    const btVector3 above = deepest - normal * normal.dot(deepest - place);
    contact.m_normalWorldOnB = surface.side == 0 ? -normal : normal;
    contact.m_positionWorldOnA = surface.side == 0 ? above : deepest;
    contact.m_positionWorldOnB = surface.side == 0 ? deepest : above;
    contact.m_localPointA = surface.manifold.getBody0()->getWorldTransform().invXform(contact.m_positionWorldOnA);
    contact.m_localPointB = surface.manifold.getBody1()->getWorldTransform().invXform(contact.m_positionWorldOnB);
    contact.m_distance1 = normal.dot(deepest - place);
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

} // namespace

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
