#pragma once

#include <BulletDynamics/ConstraintSolver/btSequentialImpulseConstraintSolver.h>

#include <memory>
#include <vector>

namespace BrelkEngine::Physics {

/// The rows of joined bodies that must hold exactly, solved all at once. Bullet visits rows one by one, and would need
/// thousands of rounds for a heavy ball on a chain of light links.
class LockedRows {
public:
    /// The locked rows of one joint, and those of its bodies that can move.
    struct Joint {
        std::vector<int> rows, bodies;
    };

    LockedRows(btConstraintArray& pool, btAlignedObjectArray<btSolverBody>& bodies, const std::vector<Joint>& joints);
    LockedRows(LockedRows&& other) noexcept;
    ~LockedRows();

    /// Gives the bodies the impulses that the rows still lack.
    void Solve();

private:
    struct Factors;

    btConstraintArray& pool;
    btAlignedObjectArray<btSolverBody>& bodies;
    std::vector<int> lines; ///< The row that each line of the matrix stands for, or NO_ROW.
    std::unique_ptr<Factors> factors;
};

} // namespace BrelkEngine::Physics
