#include "Classes/Physics/Solver3D/Seams.h"

#include "Classes/Physics/Solver3D/Body3D.h"

#include <btBulletCollisionCommon.h>

namespace BrelkEngine::Physics {
namespace {

// Cosines.
constexpr float SAME_DIRECTION = 0.9999f;
constexpr float SAME_PLANE = 0.995f;

constexpr float PLANE_THICKNESS = 0.02f;

/// Finds the normal of one triangle, which stays zero if that is not among those visited.
struct NormalFinder : btTriangleCallback {
    NormalFinder(int part, int index) : part(part), index(index) {}

    void processTriangle(btVector3* corners, int visitedPart, int visitedIndex) override {
        if (visitedPart == part && visitedIndex == index)
            normal = (corners[1] - corners[0]).cross(corners[2] - corners[0]).safeNormalize();
    }

    const int part, index;
    btVector3 normal{0, 0, 0};
};

/// `side` says which body of the manifold has the triangles.
bool IsSeam(const btPersistentManifold& manifold, const btManifoldPoint& contact, int side, const Body3D& body,
            const CollisionShape::Part& surface) {
    const auto pointOf = [&](const btManifoldPoint& point) {
        return side == 0 ? point.m_positionWorldOnA : point.m_positionWorldOnB;
    };
    const btTransform pose = body.GetPose() * surface.placement;
    const btVector3 local = pose.invXform(pointOf(contact)), reach(PLANE_THICKNESS, PLANE_THICKNESS, PLANE_THICKNESS);

    NormalFinder finder(side == 0 ? contact.m_partId0 : contact.m_partId1,
                        side == 0 ? contact.m_index0 : contact.m_index1);
    static_cast<const btConcaveShape&>(*surface.shape).processAllTriangles(&finder, local - reach, local + reach);
    const btVector3 normal = pose.getBasis() * finder.normal;
    const float alignment = Abs(normal.dot(contact.m_normalWorldOnB));
    if (alignment > SAME_DIRECTION) return false;

    for (int i = 0; i < manifold.getNumContacts(); ++i) {
        const btManifoldPoint& other = manifold.getContactPoint(i);
        if (Abs(normal.dot(other.m_normalWorldOnB)) > Max(alignment, SAME_PLANE) &&
            Abs(normal.dot(pointOf(other) - pointOf(contact))) < PLANE_THICKNESS)
            return true;
    }
    return false;
}

} // namespace

void RemoveSeamContacts(btPersistentManifold& manifold) {
    for (const int side : {0, 1}) {
        const Body3D& body = Body3D::Of(side == 0 ? *manifold.getBody0() : *manifold.getBody1());
        const auto& parts = body.GetCollision().GetParts();
        if (parts.size() != 1 || !parts.front().shape->isConcave()) continue;
        for (int i = manifold.getNumContacts() - 1; i >= 0 && manifold.getNumContacts() > 1; --i)
            if (IsSeam(manifold, manifold.getContactPoint(i), side, body, parts.front()))
                manifold.removeContactPoint(i);
    }
}

} // namespace BrelkEngine::Physics
