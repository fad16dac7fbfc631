#pragma once

#include "Classes/Physics/Solver3D/LockedRows.h"

namespace BrelkEngine::Physics {

/// Bullet's solver, with scenery that pushes by its speed, and joints that hold whatever hangs on them.
class ImpulseSolver : public btSequentialImpulseConstraintSolver {
private:
    void convertContacts(btPersistentManifold** manifolds, int count, const btContactSolverInfo& info) override;
    void convertJoints(btTypedConstraint** joints, int count, const btContactSolverInfo& info) override;
    btScalar solveSingleIteration(int iteration, btCollisionObject** solids, int solidCount,
                                  btPersistentManifold** manifolds, int manifoldCount, btTypedConstraint** joints,
                                  int jointCount, const btContactSolverInfo& info, btIDebugDraw* drawer) override;

    void PushWithScenery(const btPersistentManifold& manifold, int firstRow, const btContactSolverInfo& info);
    void Balance(int firstRow);

    std::vector<LockedRows> chains; ///< One for each group of bodies that joints connect.
};

} // namespace BrelkEngine::Physics
