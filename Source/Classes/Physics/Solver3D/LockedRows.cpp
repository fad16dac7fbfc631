#include "Classes/Physics/Solver3D/LockedRows.h"

#include "Classes/Math/Scalar.h"
#include "Classes/Physics/Solver3D/SolverRow.h"

#include <eigen3/Eigen/SparseCholesky>

#include <unordered_map>

// The unknowns are the impulses of the rows. Two of them depend on each other if their rows hold the same body. Where
// many rows hold one, the momentum that it gains becomes an unknown as well, and they depend on that alone (D. Baraff,
// "Linear-time dynamics using Lagrange multipliers", 1996). So nearly all of the matrix stays empty.
//
// How much of its factors stays empty too is a matter of the order. The rows of one joint belong together, so only the
// joints have to be sorted, with the bodies of the second kind. That is quick enough for each substep.

namespace BrelkEngine::Physics {
namespace {

/// Keeps rows that say the same twice, such as those of two hinges on one door, from dividing by nothing. Later rounds
/// make up for the share that this leaves open.
constexpr double SOFTNESS = 1e-4;

/// The most rows that may hold a body before its momentum becomes an unknown.
constexpr int MAX_SHARED_ROWS = 20;

/// A momentum takes three lines of the matrix along the axes, and three about them.
constexpr int MOMENTUM_LINES = 6;
constexpr int NO_ROW = -1;

/// Keeps a body that cannot move in some direction from dividing by nothing.
constexpr double MIN_MOBILITY = 1e-30;

using Matrix = Eigen::SparseMatrix<double>;

/// Of a symmetric matrix. Those in one place add up.
class Entries {
public:
    void Add(int line, int column, double value) { list.emplace_back(Min(line, column), Max(line, column), value); }

    Matrix MakeUpperHalf(int size) const {
        Matrix matrix(size, size);
        matrix.setFromTriplets(list.begin(), list.end());
        return matrix;
    }

private:
    std::vector<Eigen::Triplet<double>> list;
};

/// What a row does to one of its bodies.
struct Grip {
    int line;
    btVector3 linear, angular;         ///< The momentum that a unit of impulse gives the body.
    btVector3 linearGain, angularGain; ///< The velocity that this means.
};

/// Sets up the matrix for one group of joints.
class System {
public:
    System(btConstraintArray& pool, const btAlignedObjectArray<btSolverBody>& bodies,
           const std::vector<LockedRows::Joint>& joints)
        : pool(pool), bodies(bodies), joints(joints) {
        for (int joint = 0; joint < std::ssize(joints); ++joint) {
            for (const int body : joints[joint].bodies) {
                holds[body].joints.push_back(joint);
                holds[body].rowCount += joints[joint].rows.size();
            }
        }
        for (const int part : SortParts()) {
            if (part < std::ssize(joints)) {
                lines.insert(lines.end(), joints[part].rows.begin(), joints[part].rows.end());
            } else {
                holds[crowded[part - joints.size()]].momentum = lines.size();
                lines.resize(lines.size() + MOMENTUM_LINES, NO_ROW);
            }
        }
        for (int line = 0; line < std::ssize(lines); ++line)
            if (lines[line] != NO_ROW) AddRow(line);
        for (const int body : crowded) AddMomentum(body);
    }

    Matrix MakeMatrix() const { return entries.MakeUpperHalf(lines.size()); }

    std::vector<int> lines; ///< The row that each stands for, or NO_ROW.

private:
    /// All that holds one body.
    struct Hold {
        std::vector<int> joints;
        int rowCount = 0;
        int momentum = NO_ROW; ///< The first of its lines, if it is an unknown.
        std::vector<Grip> grips;
    };

    /// The numbers of all joints, and those above them for the crowded bodies.
    std::vector<int> SortParts() {
        Entries links;
        for (auto& [body, hold] : holds) {
            if (hold.rowCount > MAX_SHARED_ROWS) {
                const int part = joints.size() + crowded.size();
                for (const int joint : hold.joints) links.Add(joint, part, 1);
                crowded.push_back(body);
            } else {
                for (const int joint : hold.joints)
                    for (const int other : hold.joints) links.Add(joint, other, 1);
            }
        }
        Eigen::PermutationMatrix<Eigen::Dynamic, Eigen::Dynamic, int> order;
        Eigen::AMDOrdering<int>()(links.MakeUpperHalf(joints.size() + crowded.size()), order);
        return {order.indices().begin(), order.indices().end()};
    }

    void AddRow(int line) {
        const btSolverConstraint& row = pool[lines[line]];
        entries.Add(line, line, SOFTNESS / row.m_jacDiagABInv);
        AddGrip(row.m_solverBodyIdA,
                {line, row.m_contactNormal1, row.m_relpos1CrossNormal, {}, row.m_angularComponentA});
        AddGrip(row.m_solverBodyIdB,
                {line, row.m_contactNormal2, row.m_relpos2CrossNormal, {}, row.m_angularComponentB});
    }

    void AddGrip(int body, Grip grip) {
        const auto found = holds.find(body);
        if (found == holds.end()) return;
        Hold& hold = found->second;
        grip.linearGain = grip.linear * bodies[body].internalGetInvMass();
        if (hold.momentum != NO_ROW) {
            for (int axis = 0; axis < 3; ++axis) {
                entries.Add(grip.line, hold.momentum + axis, grip.linearGain[axis]);
                entries.Add(grip.line, hold.momentum + 3 + axis, grip.angularGain[axis]);
            }
            return;
        }
        hold.grips.push_back(grip);
        for (const Grip& other : hold.grips)
            entries.Add(grip.line, other.line, grip.linear.dot(other.linearGain) + grip.angular.dot(other.angularGain));
    }

    void AddMomentum(int body) {
        const int line = holds[body].momentum;
        const btMatrix3x3& turning = bodies[body].m_originalBody->getInvInertiaTensorWorld();
        for (int axis = 0; axis < 3; ++axis) {
            entries.Add(line + axis, line + axis, -bodies[body].internalGetInvMass()[axis] - MIN_MOBILITY);
            entries.Add(line + 3 + axis, line + 3 + axis, -MIN_MOBILITY);
            for (int other = 0; other <= axis; ++other)
                entries.Add(line + 3 + axis, line + 3 + other, -turning[axis][other]);
        }
    }

    btConstraintArray& pool;
    const btAlignedObjectArray<btSolverBody>& bodies;
    const std::vector<LockedRows::Joint>& joints;
    std::unordered_map<int, Hold> holds; ///< By body.
    std::vector<int> crowded;            ///< The bodies whose momentum is an unknown.
    Entries entries;
};

} // namespace

struct LockedRows::Factors {
    Eigen::SimplicialLDLT<Matrix, Eigen::Upper, Eigen::NaturalOrdering<int>> solver;
    Eigen::VectorXd values;
};

LockedRows::LockedRows(btConstraintArray& pool, btAlignedObjectArray<btSolverBody>& bodies,
                       const std::vector<Joint>& joints)
    : pool(pool), bodies(bodies), factors(std::make_unique<Factors>()) {
    System system(pool, bodies, joints);
    factors->solver.compute(system.MakeMatrix());
    lines = std::move(system.lines);
}

LockedRows::LockedRows(LockedRows&& other) noexcept = default;
LockedRows::~LockedRows() = default;

void LockedRows::Solve() {
    Eigen::VectorXd& values = factors->values;
    values.setZero(lines.size());
    const auto forEachRow = [&](auto visit) {
        for (int line = 0; line < std::ssize(lines); ++line) {
            if (lines[line] == NO_ROW) continue;
            btSolverConstraint& row = pool[lines[line]];
            visit(row, bodies[row.m_solverBodyIdA], bodies[row.m_solverBodyIdB], values[line]);
        }
    };
    forEachRow([](const auto& row, const auto& a, const auto& b, double& missing) {
        missing = row.m_rhs / row.m_jacDiagABInv - GetGainedSpeed(row, a, b);
    });
    values = factors->solver.solve(values);
    forEachRow([](auto& row, auto& a, auto& b, double impulse) { Push(row, a, b, impulse); });
}

} // namespace BrelkEngine::Physics
