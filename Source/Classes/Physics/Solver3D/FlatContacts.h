#pragma once

#include <BulletCollision/CollisionDispatch/btCollisionCreateFunc.h>
#include <BulletCollision/CollisionDispatch/btDefaultCollisionConfiguration.h>

class btPersistentManifold;

namespace BrelkEngine::Physics {

/// Bullet finds one point in each step where two convex shapes touch, so that a box which lands flat tips over that
/// point. This has it find the corners of the whole area.
class FlatContacts : public btDefaultCollisionConfiguration {
public:
    FlatContacts();

    btCollisionAlgorithmCreateFunc* getCollisionAlgorithmCreateFunc(int typeA, int typeB) override;

private:
    struct Algorithm;

    struct Factory : btCollisionAlgorithmCreateFunc {
        explicit Factory(btConvexPenetrationDepthSolver* depthSolver) : depthSolver(depthSolver) {}

        btCollisionAlgorithm* CreateCollisionAlgorithm(btCollisionAlgorithmConstructionInfo& info,
                                                       const btCollisionObjectWrapper* a,
                                                       const btCollisionObjectWrapper* b) override;

        btConvexPenetrationDepthSolver* const depthSolver;
    };

    Factory factory{m_pdSolver};
};

/// For each pair that touches, once in every substep: drops the points of the last one if all have been found anew.
/// Those that a rolling body leaves behind would push it on.
void DropFormerContacts(btPersistentManifold& manifold);

} // namespace BrelkEngine::Physics
