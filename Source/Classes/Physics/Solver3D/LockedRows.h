#pragma once

#include <BulletDynamics/ConstraintSolver/btSequentialImpulseConstraintSolver.h>

#include <vector>

namespace BrelkEngine::Physics {

/// The rows of joined bodies that must hold exactly, solved all at once. Bullet visits rows one by one, and would need
/// thousands of rounds for a heavy ball on a chain of light links.
class LockedRows {
public:
    /// The rows should be listed from one end of the chain to the other, since only neighbours are cheap. A group in
    /// which too many rows share a body is left to the usual rounds.
    LockedRows(btConstraintArray& pool, btAlignedObjectArray<btSolverBody>& bodies, std::vector<int> rows);

    /// Gives the bodies the impulses that the rows still lack.
    void Solve();

private:
    btSolverConstraint& GetRow(int index) { return pool[rows[index]]; }

    /// How much an impulse along one row changes the speed along the other.
    double GetCoupling(const btSolverConstraint& a, const btSolverConstraint& b) const;
    float GetMissingSpeed(const btSolverConstraint& row) const;
    void FindBegins();
    void Factorize();

    /// Of the triangular factor, which has no entries before `begins`.
    double& At(int line, int column) { return entries[ends[line] - line + column]; }

    btConstraintArray& pool;
    btAlignedObjectArray<btSolverBody>& bodies;
    std::vector<int> rows;
    std::vector<int> begins;  ///< For each line, the first one with which it shares a moving body.
    std::vector<size_t> ends; ///< Where the diagonal entry of each line is.
    std::vector<double> entries;
    std::vector<double> impulses;
};

} // namespace BrelkEngine::Physics
