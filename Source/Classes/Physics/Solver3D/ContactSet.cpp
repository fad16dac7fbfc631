#include "Classes/Physics/Solver3D/ContactSet.h"

#include <BulletCollision/CollisionDispatch/btCollisionObjectWrapper.h>

#include <algorithm>
#include <array>

namespace BrelkEngine::Physics {
namespace {

/// Points that differ by no more lie equally deep, in metres.
constexpr float SAME_DEPTH = 1e-4f;

} // namespace

void ContactSet::addContactPoint(const btVector3& normal, const btVector3& place, btScalar gap) {
    if (gap > m_manifoldPtr->getContactBreakingThreshold()) return;
    points.push_back({m_manifoldPtr, normal, place, gap, {m_partId0, m_partId1}, {m_index0, m_index1}});
}

void ContactSet::Store() {
    for (auto first = points.begin(); first != points.end();) {
        const auto isOther = [&](const Point& point) { return point.manifold != first->manifold; };
        const auto last = std::find_if(first, points.end(), isOther);
        Store({first, last});
        first = last;
    }
}

void ContactSet::Store(std::vector<Point> chosen) {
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
        chosen = {deepest, farthest, left, right};
    }

    const int formerCount = manifold.getNumContacts();
    std::array<btManifoldPoint, MANIFOLD_CACHE_SIZE> former;
    for (int i = 0; i < formerCount; ++i) former[i] = manifold.getContactPoint(i);
    manifold.clearManifold();
    setPersistentManifold(&manifold);
    for (const Point& point : chosen) {
        setShapeIdentifiersA(point.parts[0], point.indices[0]);
        setShapeIdentifiersB(point.parts[1], point.indices[1]);
        btManifoldResult::addContactPoint(point.normal, point.place, point.gap);
    }

    // The impulses of the last substep are where the solver starts.
    for (int i = 0; i < manifold.getNumContacts(); ++i) {
        btManifoldPoint& point = manifold.getContactPoint(i);
        const auto distanceOf = [&](const btManifoldPoint& other) {
            return point.m_localPointA.distance2(other.m_localPointA);
        };
        const auto nearest = std::min_element(
            former.begin(), former.begin() + formerCount,
            [&](const btManifoldPoint& a, const btManifoldPoint& b) { return distanceOf(a) < distanceOf(b); });
        const float reach = manifold.getContactBreakingThreshold();
        if (formerCount == 0 || distanceOf(*nearest) > reach * reach) continue;
        point.m_appliedImpulse = nearest->m_appliedImpulse;
        point.m_appliedImpulseLateral1 = nearest->m_appliedImpulseLateral1;
        point.m_appliedImpulseLateral2 = nearest->m_appliedImpulseLateral2;
    }
}

} // namespace BrelkEngine::Physics
