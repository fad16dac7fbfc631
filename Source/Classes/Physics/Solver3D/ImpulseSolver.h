#pragma once

#include "Classes/Physics/Solver3D/LockedRows.h"

namespace BrelkEngine::Physics {

/// Bullet's solver, with scenery that pushes by its speed, friction that lets things rest, and joints that hold
/// whatever hangs on them. Each substep needs another setRandSeed().
class ImpulseSolver : public btSequentialImpulseConstraintSolver {
private:
    void convertContacts(btPersistentManifold** manifolds, int count, const btContactSolverInfo& info) override;
    void convertJoints(btTypedConstraint** joints, int count, const btContactSolverInfo& info) override;
    btScalar solveSingleIteration(int iteration, btCollisionObject** solids, int solidCount,
                                  btPersistentManifold** manifolds, int manifoldCount, btTypedConstraint** joints,
                                  int jointCount, const btContactSolverInfo& info, btIDebugDraw* drawer) override;
    btScalar solveGroupCacheFriendlyFinish(btCollisionObject** solids, int solidCount,
                                           const btContactSolverInfo& info) override;

    void PushWithScenery(const btPersistentManifold& manifold, int firstRow, const btContactSolverInfo& info);
    void StartFriction(int firstRow, float seconds);
    void Balance(int firstRow);
    void Settle(int firstRow);
    void ShuffleContacts();

    /// One round. False if it has changed nothing.
    bool SolveContacts(std::span<const int> contacts);

    /// Gives the bodies what the row lacks, if its impulse stays within these limits. False if that is nothing.
    bool Solve(btSolverConstraint& row, float least, float most);

    std::vector<int> order;         ///< In which a round visits the contacts.
    std::vector<LockedRows> groups; ///< One for each group of bodies that joints connect.
};

} // namespace BrelkEngine::Physics
