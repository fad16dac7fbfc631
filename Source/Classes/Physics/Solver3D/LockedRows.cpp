#include "Classes/Physics/Solver3D/LockedRows.h"

#include <algorithm>
#include <cmath>
#include <unordered_map>

namespace BrelkEngine::Physics {
namespace {

/// Keeps rows that say the same twice, such as those of two hinges on one door, from dividing by nothing. Later rounds
/// make up for the share that this leaves open.
constexpr double SOFTNESS = 1e-4;

/// In multiplications, or about half a millisecond. The cost of joints that all hold on to one body grows with
/// the cube of their number.
constexpr double MAX_COST = 1e6;

} // namespace

LockedRows::LockedRows(btConstraintArray& pool, btAlignedObjectArray<btSolverBody>& bodies, std::vector<int> list)
    : pool(pool), bodies(bodies), rows(std::move(list)), impulses(rows.size()) {
    FindBegins();
    double cost = 0;
    for (int line = 0; line < std::ssize(rows); ++line) cost += std::pow(line - begins[line], 2);
    if (cost > MAX_COST) rows.clear();
    if (!rows.empty()) Factorize();
}

void LockedRows::FindBegins() {
    std::unordered_map<int, int> firstOf; // by body
    size_t count = 0;
    for (int line = 0; line < std::ssize(rows); ++line) {
        int begin = line;
        for (const int body : {GetRow(line).m_solverBodyIdA, GetRow(line).m_solverBodyIdB})
            if (!bodies[body].internalGetInvMass().isZero())
                begin = std::min(begin, firstOf.try_emplace(body, line).first->second);
        begins.push_back(begin);
        count += line - begin;
        ends.push_back(count++);
    }
}

double LockedRows::GetCoupling(const btSolverConstraint& a, const btSolverConstraint& b) const {
    const auto share = [&](int body, const btVector3& linearA, const btVector3& angularA, const btVector3& linearB,
                           const btVector3& angularB) {
        return linearA.dot(linearB * bodies[body].internalGetInvMass()) + angularA.dot(angularB);
    };
    double sum = 0;
    for (const bool first : {true, false}) {
        const int body = first ? a.m_solverBodyIdA : a.m_solverBodyIdB;
        const btVector3 &linear = first ? a.m_contactNormal1 : a.m_contactNormal2,
                        &angular = first ? a.m_relpos1CrossNormal : a.m_relpos2CrossNormal;
        if (body == b.m_solverBodyIdA) sum += share(body, linear, angular, b.m_contactNormal1, b.m_angularComponentA);
        if (body == b.m_solverBodyIdB) sum += share(body, linear, angular, b.m_contactNormal2, b.m_angularComponentB);
    }
    return sum;
}

/// Cholesky's method.
void LockedRows::Factorize() {
    entries.resize(ends.back() + 1);
    for (int line = 0; line < std::ssize(rows); ++line) {
        for (int column = begins[line]; column <= line; ++column) {
            double rest = GetCoupling(GetRow(line), GetRow(column));
            const double floor = rest * SOFTNESS;
            for (int i = std::max(begins[line], begins[column]); i < column; ++i) rest -= At(line, i) * At(column, i);
            if (column < line)
                At(line, column) = rest / At(column, column);
            else
                At(line, line) = std::sqrt(std::max(rest + floor, floor));
        }
    }
}

float LockedRows::GetMissingSpeed(const btSolverConstraint& row) const {
    const btSolverBody &a = bodies[row.m_solverBodyIdA], &b = bodies[row.m_solverBodyIdB];
    return row.m_rhs / row.m_jacDiagABInv - row.m_contactNormal1.dot(a.getDeltaLinearVelocity()) -
           row.m_relpos1CrossNormal.dot(a.getDeltaAngularVelocity()) -
           row.m_contactNormal2.dot(b.getDeltaLinearVelocity()) -
           row.m_relpos2CrossNormal.dot(b.getDeltaAngularVelocity());
}

void LockedRows::Solve() {
    const int count = std::ssize(rows);
    for (int line = 0; line < count; ++line) {
        double rest = GetMissingSpeed(GetRow(line));
        for (int i = begins[line]; i < line; ++i) rest -= At(line, i) * impulses[i];
        impulses[line] = rest / At(line, line);
    }
    for (int line = count - 1; line >= 0; --line) {
        impulses[line] /= At(line, line);
        for (int i = begins[line]; i < line; ++i) impulses[i] -= At(line, i) * impulses[line];
    }
    for (int line = 0; line < count; ++line) {
        btSolverConstraint& row = GetRow(line);
        const float impulse = impulses[line];
        row.m_appliedImpulse = row.m_appliedImpulse + impulse;
        btSolverBody &a = bodies[row.m_solverBodyIdA], &b = bodies[row.m_solverBodyIdB];
        a.internalApplyImpulse(row.m_contactNormal1 * a.internalGetInvMass(), row.m_angularComponentA, impulse);
        b.internalApplyImpulse(row.m_contactNormal2 * b.internalGetInvMass(), row.m_angularComponentB, impulse);
    }
}

} // namespace BrelkEngine::Physics
