#pragma once

#include <BulletCollision/CollisionDispatch/btCollisionCreateFunc.h>
#include <BulletCollision/CollisionDispatch/btDefaultCollisionConfiguration.h>

namespace BrelkEngine::Physics {

/// Bullet finds one point in each step where two convex shapes touch, so that a box which lands flat tips over that
/// point. This has it find the corners of the whole area.
class FlatContacts : public btDefaultCollisionConfiguration {
public:
    btCollisionAlgorithmCreateFunc* getCollisionAlgorithmCreateFunc(int typeA, int typeB) override;

private:
    struct Algorithm;

    struct Factory : btCollisionAlgorithmCreateFunc {
        Factory(btConvexPenetrationDepthSolver* depthSolver, btCollisionAlgorithmCreateFunc& ballFactory)
            : depthSolver(depthSolver), ballFactory(ballFactory) {}

        btCollisionAlgorithm* CreateCollisionAlgorithm(btCollisionAlgorithmConstructionInfo& info,
                                                       const btCollisionObjectWrapper* a,
                                                       const btCollisionObjectWrapper* b) override;

        btConvexPenetrationDepthSolver* const depthSolver;
        btCollisionAlgorithmCreateFunc& ballFactory; ///< Bullet's, for triangles.
    };

    Factory factory{m_pdSolver, *m_sphereTriangleCF};
};

} // namespace BrelkEngine::Physics
