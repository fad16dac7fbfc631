#include "Classes/Physics/Solver3D/FlatContacts.h"

#include "Classes/Physics/Solver3D/Body3D.h"

#include <BulletCollision/CollisionShapes/btTriangleShape.h>
#include <btBulletDynamicsCommon.h>

#include <algorithm>
#include <optional>
#include <vector>

namespace BrelkEngine::Physics {
namespace {

/// Steeper than this to the axis of a round shape lies its side.
constexpr float SIDE_COSINE = 0.7f;

/// The cosine of the most by which Bullet errs about the face of a box.
constexpr float SAME_FACE = 0.9f;

/// With less of a tilt, a rim has no lowest point that is worth finding.
constexpr float LEVEL = 0.01f;

/// Bullet keeps the deepest of its points, and of the others those that are farthest apart. So one must not count as
/// the deepest by a rounding error.
constexpr float DEPTH_STEP = 1e-4f;

// Beside Bullet's own flags of a contact point, which a new one or one that is found again has not.
constexpr int WHOLE = 1 << 16;  ///< It was found with all others that its two shapes have.
constexpr int FORMER = 1 << 17; ///< It was there in the last substep.

/// In the space of a contact, whose Z axis is the normal. Two points stand for an edge.
using Outline = std::vector<btVector3>;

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

Outline ListCorners(const btConvexShape& shape, const btVector3& direction) {
    if (shape.isPolyhedral()) {
        const auto& solid = static_cast<const btPolyhedralConvexShape&>(shape);
        Outline corners(solid.getNumVertices());
        for (int i = 0; i < std::ssize(corners); ++i) solid.getVertex(i, corners[i]);
        return corners;
    }
    if (shape.getShapeType() == CYLINDER_SHAPE_PROXYTYPE) {
        const btVector3 half = static_cast<const btCylinderShape&>(shape).getHalfExtentsWithMargin();
        return ListRoundCorners(half.x(), half.x(), half.y(), direction);
    }
    if (shape.getShapeType() == CONE_SHAPE_PROXYTYPE) {
        const auto& cone = static_cast<const btConeShape&>(shape);
        return ListRoundCorners(cone.getRadius(), 0, cone.getHeight() / 2, direction);
    }
    return {};
}

/// The face or edge that a shape turns to the other, which lies at `side` times infinity. Faces go counter-clockwise.
Outline FindFace(const btCollisionObjectWrapper& wrapper, const btTransform& contact, float side, float flatness) {
    const auto& shape = static_cast<const btConvexShape&>(*wrapper.getCollisionShape());
    const btTransform toContact = contact.inverseTimes(wrapper.getWorldTransform());
    const btVector3 direction = toContact.getBasis().getRow(2) * side;
    Outline corners = ListCorners(shape, direction);
    if (corners.size() < 2) return {};

    for (btVector3& corner : corners) corner = toContact * corner;
    const auto heightOf = [&](const btVector3& corner) { return corner.z() * side; };
    const float top = heightOf(*std::ranges::max_element(corners, {}, heightOf));
    const float margin = heightOf(toContact * shape.localGetSupportingVertex(direction)) - top;
    std::erase_if(corners, [&](const btVector3& corner) { return heightOf(corner) < top - flatness; });
    for (btVector3& corner : corners) corner += btVector3(0, 0, margin * side);
    return corners;
}

/// Positive when the point lies to the left of the way from a to b.
float LeftOf(const btVector3& a, const btVector3& b, const btVector3& point) {
    return (b.x() - a.x()) * (point.y() - a.y()) - (b.y() - a.y()) * (point.x() - a.x());
}

/// The convex outline of some points, seen from above.
Outline Wrap(Outline points) {
    std::ranges::sort(points, {}, [](const btVector3& point) { return std::pair(point.x(), point.y()); });
    Outline outline;
    for (int half = 0; half < 2; ++half, std::ranges::reverse(points)) {
        const size_t start = outline.size();
        for (const btVector3& point : points) {
            while (outline.size() >= start + 2 && LeftOf(outline.end()[-2], outline.back(), point) <= 0)
                outline.pop_back();
            outline.push_back(point);
        }
        outline.pop_back(); // the other half begins with it
    }
    return outline;
}

/// The part of an outline or an edge that lies above a face.
Outline Clip(Outline subject, const Outline& face) {
    for (size_t i = 0; i < face.size(); ++i) {
        const btVector3 &from = face[i], &to = face[(i + 1) % face.size()];
        Outline inside;
        for (size_t k = 0; k < subject.size(); ++k) {
            const btVector3 &a = subject[k], &b = subject[(k + 1) % subject.size()];
            const float atA = LeftOf(from, to, a), atB = LeftOf(from, to, b);
            if (atA >= 0) inside.push_back(a);
            if ((atA >= 0) != (atB >= 0)) inside.push_back(a.lerp(b, atA / (atA - atB)));
        }
        subject = std::move(inside);
    }
    return subject;
}

btVector3 FindNormal(const Outline& face) {
    btVector3 normal(0, 0, 0);
    for (size_t i = 1; i + 1 < face.size(); ++i) normal += (face[i] - face[0]).cross(face[i + 1] - face[0]);
    return normal;
}

/// Takes the point that Bullet finds.
struct Finder : btManifoldResult {
    explicit Finder(const btManifoldResult& result) : btManifoldResult(result) {}

    void addContactPoint(const btVector3& direction, const btVector3& place, btScalar gap) override {
        found = true;
        normal = direction;
        point = place;
        distance = gap;
    }

    void Add(const btVector3& direction, const btVector3& place, float gap) {
        btManifoldResult::addContactPoint(direction, place, gap);
        places.push_back(place);
    }

    void MarkAsWhole() {
        btPersistentManifold& manifold = *getPersistentManifold();
        for (int i = 0; i < manifold.getNumContacts(); ++i)
            if (std::ranges::find(places, manifold.getContactPoint(i).m_positionWorldOnB) != places.end())
                manifold.getContactPoint(i).m_contactPointFlags |= WHOLE;
    }

    bool found = false;
    btVector3 normal, point;
    float distance = 0;
    Outline places;
};

/// False when the shapes do not touch along a face.
bool AddCorners(const btCollisionObjectWrapper& a, const btCollisionObjectWrapper& b, Finder& finder) {
    const float threshold = finder.getPersistentManifold()->getContactBreakingThreshold();
    if (finder.distance > threshold) return false;
    btVector3 x, y, z = finder.normal;
    btPlaneSpace1(z, x, y);
    const btTransform contact(btMatrix3x3(x.x(), y.x(), z.x(), x.y(), y.y(), z.y(), x.z(), y.z(), z.z()), finder.point);

    const Outline above = FindFace(a, contact, -1, threshold), below = FindFace(b, contact, 1, threshold);
    if (above.size() < 2 || below.size() < 2) return false;
    const bool isBelowFace = below.size() > 2;
    const Outline face = Wrap(isBelowFace ? below : above);
    btVector3 up = FindNormal(face);
    if (face.size() < 3 || up.fuzzyZero()) return false;
    up.normalize();

    // Bullet's normal is only roughly right in a deep overlap.
    bool added = false;
    for (const btVector3& corner : Clip(Wrap(isBelowFace ? above : below), face)) {
        const float height = up.dot(corner - face[0]), gap = isBelowFace ? height : -height;
        if (gap > threshold) continue;
        finder.Add(contact.getBasis() * up, contact * (isBelowFace ? corner - up * height : corner),
                   std::round(gap / DEPTH_STEP) * DEPTH_STEP);
        added = true;
    }
    return added;
}

/// A point on the face of a triangle, a box or a hull that is turned to the body at `center`, and that face's normal.
std::optional<std::pair<btVector3, btVector3>> FindPlane(const btCollisionObjectWrapper& wrapper,
                                                         const btVector3& contactNormal, const btVector3& center) {
    const btTransform& pose = wrapper.getWorldTransform();
    const btCollisionShape& shape = *wrapper.getCollisionShape();
    if (shape.getShapeType() == TRIANGLE_SHAPE_PROXYTYPE) {
        const auto& triangle = static_cast<const btTriangleShape&>(shape);
        btVector3 normal;
        triangle.calcNormal(normal);
        normal = pose.getBasis() * normal;
        const btVector3 corner = pose * triangle.getVertexPtr(0);
        return std::pair(corner, normal.dot(center - corner) < 0 ? -normal : normal);
    }
    if (shape.getShapeType() == BOX_SHAPE_PROXYTYPE) {
        const btVector3 local = contactNormal * pose.getBasis();
        const int axis = local.absolute().maxAxis();
        if (std::abs(local[axis]) < SAME_FACE) return std::nullopt;
        const btVector3 normal = pose.getBasis().getColumn(axis) * (local[axis] < 0 ? -1 : 1);
        return std::pair(pose * static_cast<const btBoxShape&>(shape).localGetSupportingVertex(local), normal);
    }
    if (shape.getShapeType() == CONVEX_HULL_SHAPE_PROXYTYPE) {
        const Body3D& body = Body3D::Of(*wrapper.getCollisionObject());
        const btMatrix3x3 turn = body.GetPose().getBasis();
        const Vec3 wanted = FromBullet(contactNormal * turn);
        const auto& parts = body.GetCollision().GetParts();
        const auto& planes =
            std::ranges::find(parts, &shape, [](const auto& part) { return part.shape.get(); })->planes;
        const auto likeness = [&](const Plane& plane) { return wanted.Dot(plane.GetNormal()); };
        const auto face = std::ranges::max_element(planes, {}, likeness);
        if (face == planes.end() || likeness(*face) < SAME_FACE) return std::nullopt;
        const btVector3 normal = turn * ToBullet(face->GetNormal());
        const auto& hull = static_cast<const btConvexHullShape&>(shape);
        return std::pair(pose * hull.localGetSupportingVertex(normal * pose.getBasis()), normal);
    }
    return std::nullopt;
}

/// Bullet pushes a body out of a triangle the short way, which leads along the floor if the triangle ends below the
/// body, and is not exact about large boxes. A body that was above the plane a moment ago has come through the face.
void PushThroughFace(const btCollisionObjectWrapper& a, const btCollisionObjectWrapper& b, float seconds,
                     Finder& finder) {
    const float threshold = finder.getPersistentManifold()->getContactBreakingThreshold();
    for (const float side : {1, -1}) {
        const auto &below = side > 0 ? b : a, &above = side > 0 ? a : b;
        const btRigidBody* body = btRigidBody::upcast(above.getCollisionObject());
        if (!body || finder.distance > threshold) return;
        const auto plane = FindPlane(below, finder.normal * side, body->getCenterOfMassPosition());
        if (!plane) continue;

        const auto& [point, normal] = *plane;
        const btTransform& pose = above.getWorldTransform();
        const auto& shape = static_cast<const btConvexShape&>(*above.getCollisionShape());
        const btVector3 lowest = pose * shape.localGetSupportingVertex(-normal * pose.getBasis());
        const float depth = normal.dot(point - lowest), fall = -normal.dot(body->getLinearVelocity()) * seconds;
        if (depth > fall + threshold) continue;
        finder.normal = normal * side;
        finder.distance = -depth;
        finder.point = side > 0 ? lowest + normal * depth : lowest;
        return;
    }
}

bool IsBall(const btCollisionShape& shape) {
    return shape.getShapeType() == SPHERE_SHAPE_PROXYTYPE;
}

} // namespace

struct FlatContacts::Algorithm : btConvexConvexAlgorithm {
    using btConvexConvexAlgorithm::btConvexConvexAlgorithm;

    void processCollision(const btCollisionObjectWrapper* a, const btCollisionObjectWrapper* b,
                          const btDispatcherInfo& info, btManifoldResult* result) override {
        Finder finder(*result);
        btConvexConvexAlgorithm::processCollision(a, b, info, &finder);
        if (finder.found) PushThroughFace(*a, *b, info.m_timeStep, finder);
        const bool isFlat = finder.found && AddCorners(*a, *b, finder);
        if (finder.found && !isFlat) finder.Add(finder.normal, finder.point, finder.distance);

        if (isFlat || IsBall(*a->getCollisionShape()) || IsBall(*b->getCollisionShape())) finder.MarkAsWhole();
        result->setPersistentManifold(finder.getPersistentManifold());
    }
};

void DropFormerContacts(btPersistentManifold& manifold) {
    const auto has = [&](int i, int flag) { return (manifold.getContactPoint(i).m_contactPointFlags & flag) != 0; };
    const bool isBall =
        IsBall(*manifold.getBody0()->getCollisionShape()) || IsBall(*manifold.getBody1()->getCollisionShape());
    bool isWhole = false;
    for (int i = 0; i < manifold.getNumContacts(); ++i) isWhole |= !has(i, FORMER) && (isBall || has(i, WHOLE));
    for (int i = manifold.getNumContacts() - 1; i >= 0; --i) {
        if (isWhole && has(i, FORMER))
            manifold.removeContactPoint(i);
        else
            manifold.getContactPoint(i).m_contactPointFlags |= FORMER;
    }
}

btCollisionAlgorithm* FlatContacts::Factory::CreateCollisionAlgorithm(btCollisionAlgorithmConstructionInfo& info,
                                                                      const btCollisionObjectWrapper* a,
                                                                      const btCollisionObjectWrapper* b) {
    void* memory = info.m_dispatcher1->allocateCollisionAlgorithm(sizeof(Algorithm));
    return new (memory) Algorithm(info.m_manifold, info, a, b, m_pdSolver, 0, 0);
}

btCollisionAlgorithmCreateFunc* FlatContacts::getCollisionAlgorithmCreateFunc(int typeA, int typeB) {
    auto* usual = btDefaultCollisionConfiguration::getCollisionAlgorithmCreateFunc(typeA, typeB);
    return usual == m_convexConvexCreateFunc ? &factory : usual;
}

} // namespace BrelkEngine::Physics
