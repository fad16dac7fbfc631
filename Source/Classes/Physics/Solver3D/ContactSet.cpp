#include "Classes/Physics/Solver3D/ContactSet.h"

#include "Classes/Physics/Solver3D/Body3D.h"

#include <BulletCollision/CollisionDispatch/btCollisionObjectWrapper.h>
#include <BulletCollision/CollisionShapes/btTriangleShape.h>

#include <algorithm>
#include <array>

namespace BrelkEngine::Physics {
namespace {

/// Points that differ by no more lie equally deep, in metres.
constexpr float SAME_DEPTH = 1e-4f;

/// The cosine between the normal of a triangle and a push of its face.
constexpr float SAME_DIRECTION = 0.999999f;

/// The least cosine between two pushes to one side.
constexpr float SAME_SIDE = 0.5f;

bool IsEdge(const btCollisionObjectWrapper& body, const btVector3& push) {
    if (body.getCollisionShape()->getShapeType() != TRIANGLE_SHAPE_PROXYTYPE) return false;
    btVector3 normal;
    static_cast<const btTriangleShape*>(body.getCollisionShape())->calcNormal(normal);
    return std::abs(push.dot(body.getWorldTransform().getBasis() * normal)) < SAME_DIRECTION;
}

/// Points that lie closer count as one. Bullet would take the corners of thin things for one as well.
float FindLeastDistance(const btPersistentManifold& manifold) {
    float distance = manifold.getContactBreakingThreshold();
    for (const btCollisionObject* object : {manifold.getBody0(), manifold.getBody1()}) {
        const Body3D& body = Body3D::Of(*object);
        if (body.IsDynamic()) distance = std::min(distance, body.GetCollision().GetInnerRadius());
    }
    return distance;
}

} // namespace

int ContactSet::Compare(const btPersistentManifold& manifold, const btVector3& push) {
    int flags = 0;
    for (int i = 0; i < manifold.getNumContacts(); ++i) {
        const float likeness = manifold.getContactPoint(i).m_normalWorldOnB.dot(push);
        if (likeness > SAME_SIDE) return STEADY;
        if (likeness < -SAME_SIDE) flags = REVERSED;
    }
    return flags;
}

void ContactSet::addContactPoint(const btVector3& normal, const btVector3& place, btScalar gap) {
    if (gap > m_manifoldPtr->getContactBreakingThreshold()) return;
    if (points.empty()) points.reserve(2 * MANIFOLD_CACHE_SIZE);
    const int edge = IsEdge(*m_body0Wrap, normal) || IsEdge(*m_body1Wrap, normal) ? EDGE : 0,
              flags = edge | Compare(*m_manifoldPtr, normal);
    points.push_back({m_manifoldPtr, normal, place, gap, {m_partId0, m_partId1}, {m_index0, m_index1}, flags});
}

void ContactSet::Store() {
    for (auto first = points.begin(); first != points.end();) {
        const auto isOther = [&](const Point& point) { return point.manifold != first->manifold; };
        const auto last = std::find_if(first, points.end(), isOther);
        Store({first, last});
        first = last;
    }
}

/// PrepareContacts() and the solver see to all that is not set here.
btManifoldPoint ContactSet::MakeContact(const Point& point) const {
    const btCollisionObject &a = *point.manifold->getBody0(), &b = *point.manifold->getBody1();
    const btVector3 placeOnA = point.place + point.normal * point.gap;
    btManifoldPoint contact(a.getWorldTransform().invXform(placeOnA), b.getWorldTransform().invXform(point.place),
                            point.normal, point.gap);
    contact.m_positionWorldOnA = placeOnA;
    contact.m_positionWorldOnB = point.place;
    const int first = &a == m_body0Wrap->getCollisionObject() ? 0 : 1;
    contact.m_partId0 = point.parts[first];
    contact.m_partId1 = point.parts[1 - first];
    contact.m_index0 = point.indices[first];
    contact.m_index1 = point.indices[1 - first];
    contact.m_contactPointFlags = point.flags;
    return contact;
}

void ContactSet::Store(std::span<const Point> chosen) {
    std::array<Point, MANIFOLD_CACHE_SIZE> four;
    btPersistentManifold& manifold = *chosen.front().manifold;
    if (chosen.size() > MANIFOLD_CACHE_SIZE) {
        // One of the deepest, the one farthest from it, and those farthest from the line between them on either side.
        btVector3 middle(0, 0, 0);
        for (const Point& point : chosen) middle += point.place / chosen.size();
        const float least = std::ranges::min(chosen, {}, &Point::gap).gap;
        const Point deepest = std::ranges::max(chosen, {}, [&](const Point& point) {
            return point.gap <= least + SAME_DEPTH ? point.place.distance2(middle) : -1;
        });
        const Point farthest =
            std::ranges::max(chosen, {}, [&](const Point& point) { return point.place.distance2(deepest.place); });
        const btVector3 across = deepest.normal.cross(farthest.place - deepest.place);
        const auto [left, right] =
            std::ranges::minmax(chosen, {}, [&](const Point& point) { return across.dot(point.place); });
        chosen = four = {deepest, farthest, left, right};
    }

    struct Impulse {
        btVector3 place;
        float push, friction[2];
    };
    std::array<Impulse, MANIFOLD_CACHE_SIZE> former;
    const int formerCount = manifold.getNumContacts();
    for (int i = 0; i < formerCount; ++i) {
        const btManifoldPoint& point = manifold.getContactPoint(i);
        former[i] = {point.m_localPointA,
                     point.m_appliedImpulse,
                     {point.m_appliedImpulseLateral1, point.m_appliedImpulseLateral2}};
    }
    int count = 0;
    const float near = FindLeastDistance(manifold);
    for (const Point& point : chosen) {
        bool isNew = true;
        for (int i = 0; i < count; ++i)
            isNew &= manifold.getContactPoint(i).m_positionWorldOnB.distance2(point.place) >= near * near;
        if (!isNew) continue;
        manifold.setNumContacts(count + 1);
        manifold.getContactPoint(count++) = MakeContact(point);
    }

    // The impulses of the last substep are where the solver starts.
    for (int i = 0; i < manifold.getNumContacts(); ++i) {
        btManifoldPoint& point = manifold.getContactPoint(i);
        float nearest = manifold.getContactBreakingThreshold() * manifold.getContactBreakingThreshold();
        for (const Impulse& impulse : std::span(former).first(formerCount)) {
            const float distance = point.m_localPointA.distance2(impulse.place);
            if (distance > nearest) continue;
            nearest = distance;
            point.m_appliedImpulse = impulse.push;
            point.m_appliedImpulseLateral1 = impulse.friction[0];
            point.m_appliedImpulseLateral2 = impulse.friction[1];
        }
    }
}

} // namespace BrelkEngine::Physics
