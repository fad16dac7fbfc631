#pragma once

#include <BulletCollision/CollisionDispatch/btManifoldResult.h>

#include <span>
#include <vector>

namespace BrelkEngine::Physics {

/// Gathers all points at which two bodies touch in a substep. Bullet would choose from them as they come, and keep
/// those that a rolling body leaves behind.
class ContactSet : public btManifoldResult {
public:
    // Beside Bullet's own flags of a contact point.
    static constexpr int EDGE = 1 << 16;     ///< It is with the edge of a triangle.
    static constexpr int STEADY = 1 << 17;   ///< In the last substep the two pushed each other the same way,
    static constexpr int REVERSED = 1 << 18; ///< or only the opposite way.

    using btManifoldResult::btManifoldResult;

    /// STEADY, REVERSED or 0, for a push that may follow those of the last substep.
    static int Compare(const btPersistentManifold& former, const btVector3& push);

    void addContactPoint(const btVector3& normal, const btVector3& place, btScalar gap) override;

    /// Has each manifold hold the four of its points that matter most.
    void Store();

private:
    struct Point {
        btPersistentManifold* manifold;
        btVector3 normal, place;
        float gap;
        int parts[2], indices[2], flags;
    };

    void Store(std::span<const Point> chosen);
    btManifoldPoint MakeContact(const Point& point) const;

    std::vector<Point> points;
};

} // namespace BrelkEngine::Physics
