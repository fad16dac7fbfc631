#include "Classes/Physics/Solver3D/ImpulseSolver.h"

#include "Classes/Physics/Solver3D/Body3D.h"
#include "Classes/Physics/Solver3D/SolverRow.h"

#include <BulletCollision/NarrowPhaseCollision/btPersistentManifold.h>

#include <algorithm>
#include <numeric>
#include <span>
#include <unordered_map>
#include <utility>

namespace BrelkEngine::Physics {
namespace {

/// A blow is faster than this, in metres per second, and than what a body would gain in so many substeps of falling.
constexpr float MIN_BLOW = 1;
constexpr float MIN_WEIGHTS = 6;
constexpr int BALANCE_ROUNDS = 50;
constexpr float BALANCED = 1e-3f; ///< Metres per second by which a round still changes things.

/// What stands has that many points at least.
constexpr int MIN_FEET = 3;
constexpr int SETTLING_ROUNDS = 50;

/// The most that the inner radius of something slim has of half its diagonal. A cube has 0.35.
constexpr float SLIM = 0.3f;

/// What lies deeper than this in scenery, in metres, is pressed into it.
constexpr float PRESSED_DEPTH = 0.005f;

/// The share of an impulse by which it may still change when all is solved.
constexpr float ROUNDING = 1e-5f;

/// What the rows of joints may still lack when all is solved, in metres or radians per second.
constexpr float JOINT_ROUNDING = 1e-5f;

/// The body that scenery bears, if one of the two is scenery.
const Body3D* FindLoad(const btPersistentManifold& manifold) {
    const Body3D &a = Body3D::Of(*manifold.getBody0()), &b = Body3D::Of(*manifold.getBody1());
    if (a.IsDynamic() == b.IsDynamic()) return nullptr;
    return a.IsDynamic() ? &a : &b;
}

bool IsSlim(const CollisionShape& shape) {
    return shape.GetInnerRadius() < SLIM * shape.GetBounds().size.Length() / 2;
}

bool IsPressed(const btPersistentManifold& manifold) {
    for (int i = 0; i < manifold.getNumContacts(); ++i)
        if (manifold.getContactPoint(i).getDistance() < -PRESSED_DEPTH) return true;
    return false;
}

/// The directions that Bullet gives to each new point, which depend on nothing but its normal. Friction is remembered
/// in these, since those in which it is solved follow the motion.
struct Tangents {
    explicit Tangents(const btManifoldPoint& point) { btPlaneSpace1(point.m_normalWorldOnB, x, y); }

    btVector3 x, y;
};

/// Two bodies that touch also turn in the coming substep, which adds this to the mean speed between them. What rides on
/// scenery already follows its bend.
btVector3 GetBend(const btSolverBody& a, const btSolverBody& b, const btManifoldPoint& point, float seconds) {
    if (a.internalGetInvMass().isZero() || b.internalGetInvMass().isZero()) return {0, 0, 0};
    const auto bendOf = [&](const btSolverBody& body, const btVector3& place) {
        const btVector3& omega = body.m_angularVelocity;
        return omega.cross(omega.cross(place - body.getWorldTransform().getOrigin())) * (seconds / 2);
    };
    return bendOf(a, point.m_positionWorldOnA) - bendOf(b, point.m_positionWorldOnB);
}

/// The joints of one part of the world, as a graph.
class JointGraph {
public:
    void Add(LockedRows::Joint joint) {
        for (const int body : joint.bodies) jointsOf[body].push_back(std::ssize(joints));
        joints.push_back(std::move(joint));
    }

    /// Calls `visit` with each group of two joints or more that hang together.
    template <class Visit>
    void ForEachGroup(Visit visit) {
        std::vector<uint8_t> isFound(joints.size());
        for (int first = 0; first < std::ssize(joints); ++first) {
            if (std::exchange(isFound[first], true)) continue;
            std::vector<int> found{first};
            for (size_t i = 0; i < found.size(); ++i)
                for (const int body : joints[found[i]].bodies)
                    for (const int next : std::exchange(jointsOf[body], {}))
                        if (!std::exchange(isFound[next], true)) found.push_back(next);
            if (found.size() < 2) continue;

            std::vector<LockedRows::Joint> group;
            for (const int joint : found) group.push_back(std::move(joints[joint]));
            visit(group);
        }
    }

private:
    std::vector<LockedRows::Joint> joints;
    std::unordered_map<int, std::vector<int>> jointsOf; ///< By body.
};

} // namespace

void ImpulseSolver::convertContacts(btPersistentManifold** manifolds, int count, const btContactSolverInfo& info) {
    int firstRow = 0;
    bool stands = false, isPressed = false;
    for (int i = 0; i < count; ++i) {
        const int row = m_tmpSolverContactConstraintPool.size();
        convertContact(manifolds[i], info);
        PushWithScenery(*manifolds[i], row, info);
        StartFriction(row, info.m_timeStep);

        // What lies across a seam has one manifold after the other with the pieces.
        stands |= manifolds[i]->getNumContacts() >= MIN_FEET;
        isPressed |= IsPressed(*manifolds[i]);
        const Body3D* const load = FindLoad(*manifolds[i]);
        if (load && i + 1 < count && FindLoad(*manifolds[i + 1]) == load) continue;
        Balance(firstRow);
        if (load && !load->IsCrowded() && stands && (isPressed || IsSlim(load->GetCollision()))) Settle(firstRow);
        stands = isPressed = false;
        firstRow = m_tmpSolverContactConstraintPool.size();
    }
    ShuffleContacts();
}

/// For what stands by itself on scenery and is slim or pressed: the few rounds for all would let the one tip, and fling
/// the other away once it slips out.
void ImpulseSolver::Settle(int firstRow) {
    order.resize(m_tmpSolverContactConstraintPool.size() - firstRow);
    std::iota(order.begin(), order.end(), firstRow);
    for (int round = 0; round < SETTLING_ROUNDS && SolveContacts(order); ++round) {
    }
}

/// The rounds leave an error that depends on their order. If that were always the same, the errors would add up, so
/// that columns lean and heaps crawl.
void ImpulseSolver::ShuffleContacts() {
    order.resize(m_tmpSolverContactConstraintPool.size());
    for (int i = 0; i < std::ssize(order); ++i) {
        const int place = btRandInt2(i + 1);
        order[i] = order[place];
        order[place] = i;
    }
}

void ImpulseSolver::PushWithScenery(const btPersistentManifold& manifold, int firstRow,
                                    const btContactSolverInfo& info) {
    const Body3D &a = Body3D::Of(*manifold.getBody0()), &b = Body3D::Of(*manifold.getBody1());
    if (a.IsDynamic() && b.IsDynamic()) return;
    for (int row = firstRow; row < m_tmpSolverContactConstraintPool.size(); ++row) {
        btSolverConstraint& contact = m_tmpSolverContactConstraintPool[row];
        const auto& point = *static_cast<const btManifoldPoint*>(contact.m_originalContactPoint);
        const Vec3 place = FromBullet(point.m_positionWorldOnB);
        const Vec3 approach = b.GetSceneryVelocity(place) - a.GetSceneryVelocity(place);
        const float speed = approach.Dot(FromBullet(point.m_normalWorldOnB));
        if (speed == 0) continue;
        contact.m_rhs += speed * contact.m_jacDiagABInv;

        // What has been overrun is moved out of the way, which must not make it faster than the scenery.
        const float depth = Max(-point.getDistance(), 0.0f), correction = depth * info.m_erp2 / info.m_timeStep;
        if (contact.m_rhsPenetration == 0) contact.m_rhs -= correction * contact.m_jacDiagABInv;
        contact.m_rhsPenetration = correction * contact.m_jacDiagABInv;
    }
}

/// Bullet starts friction from nothing in each substep, and forgets the torques that act on the bodies: whatever was
/// turned would slide. It also has what rides on a turning body go straight on, and so drift outwards.
void ImpulseSolver::StartFriction(int firstRow, float seconds) {
    for (int i = firstRow; i < m_tmpSolverContactConstraintPool.size(); ++i) {
        const btSolverConstraint& contact = m_tmpSolverContactConstraintPool[i];
        const auto& point = *static_cast<const btManifoldPoint*>(contact.m_originalContactPoint);
        const Tangents tangents(point);
        const btVector3 former =
            tangents.x * point.m_appliedImpulseLateral1 + tangents.y * point.m_appliedImpulseLateral2;
        const btVector3 bend = GetBend(m_tmpSolverBodyPool[contact.m_solverBodyIdA],
                                       m_tmpSolverBodyPool[contact.m_solverBodyIdB], point, seconds);
        const float most = contact.m_friction * contact.m_appliedImpulse;
        btSolverConstraint* const rows = &m_tmpSolverContactFrictionConstraintPool[contact.m_frictionIndex];
        const btVector3* const directions[] = {&point.m_lateralFrictionDir1, &point.m_lateralFrictionDir2};
        for (const int axis : {0, 1}) {
            btSolverConstraint& row = rows[axis];
            btSolverBody &a = m_tmpSolverBodyPool[row.m_solverBodyIdA], &b = m_tmpSolverBodyPool[row.m_solverBodyIdB];
            const float speed = row.m_relpos1CrossNormal.dot(a.m_externalTorqueImpulse) +
                                row.m_relpos2CrossNormal.dot(b.m_externalTorqueImpulse) +
                                row.m_contactNormal1.dot(bend);
            row.m_rhs -= speed * row.m_jacDiagABInv;
            Push(row, a, b, Clamp(former.dot(*directions[axis]), -most, most));
        }
    }
}

/// A body that lands flat hits with several corners at once. The usual rounds do not share the blow out evenly, which
/// would set the body spinning.
void ImpulseSolver::Balance(int firstRow) {
    const int count = m_tmpSolverContactConstraintPool.size() - firstRow;
    if (count < 2) return;
    const std::span rows(&m_tmpSolverContactConstraintPool[firstRow], count);
    const auto isBlow = [&](const btSolverConstraint& row) {
        if (row.m_rhs <= MIN_BLOW * row.m_jacDiagABInv) return false;
        const btSolverBody &a = m_tmpSolverBodyPool[row.m_solverBodyIdA], &b = m_tmpSolverBodyPool[row.m_solverBodyIdB];
        const float weight =
            row.m_contactNormal1.dot(a.m_externalForceImpulse) + row.m_contactNormal2.dot(b.m_externalForceImpulse);
        return row.m_rhs > (MIN_BLOW - weight * MIN_WEIGHTS) * row.m_jacDiagABInv;
    };
    if (std::ranges::none_of(rows, isBlow)) return;
    float change = SIMD_INFINITY;
    for (int round = 0; round < BALANCE_ROUNDS && change > BALANCED; ++round) {
        change = 0;
        for (btSolverConstraint& row : rows)
            change += std::abs(resolveSingleConstraintRowLowerLimit(m_tmpSolverBodyPool[row.m_solverBodyIdA],
                                                                    m_tmpSolverBodyPool[row.m_solverBodyIdB], row));
    }
}

void ImpulseSolver::convertJoints(btTypedConstraint** joints, int count, const btContactSolverInfo& info) {
    btSequentialImpulseConstraintSolver::convertJoints(joints, count, info);
    groups.clear();
    if (count < 2) return;

    JointGraph graph;
    int row = 0;
    for (int joint = 0; joint < count; ++joint) {
        LockedRows::Joint locked;
        for (const int end = row + m_tmpConstraintSizesPool[joint].m_numConstraintRows; row < end; ++row) {
            const btSolverConstraint& constraint = m_tmpSolverNonContactConstraintPool[row];
            if (constraint.m_lowerLimit > -SIMD_INFINITY || constraint.m_upperLimit < SIMD_INFINITY) continue;
            if (constraint.m_jacDiagABInv == 0) continue;
            if (locked.rows.empty())
                for (const int body : {constraint.m_solverBodyIdA, constraint.m_solverBodyIdB})
                    if (!m_tmpSolverBodyPool[body].internalGetInvMass().isZero()) locked.bodies.push_back(body);
            locked.rows.push_back(row);
        }
        graph.Add(std::move(locked));
    }
    graph.ForEachGroup([&](const std::vector<LockedRows::Joint>& joints) {
        groups.emplace_back(m_tmpSolverNonContactConstraintPool, m_tmpSolverBodyPool, joints);
    });
}

btScalar ImpulseSolver::solveSingleIteration(int iteration, btCollisionObject** solids, int solidCount,
                                             btPersistentManifold** manifolds, int manifoldCount,
                                             btTypedConstraint** joints, int jointCount,
                                             const btContactSolverInfo& info, btIDebugDraw* drawer) {
    btContactSolverInfo onlyJoints = info;
    onlyJoints.m_numIterations = 0;
    const btScalar residual = btSequentialImpulseConstraintSolver::solveSingleIteration(
        iteration, solids, solidCount, manifolds, manifoldCount, joints, jointCount, onlyJoints, drawer);

    // Joints take more rounds than contacts need, and would undo what those have reached.
    const bool changed = SolveContacts(order);
    std::ranges::reverse(order); // what a round does to the last contacts reaches the first ones in the next
    for (LockedRows& group : groups) group.Solve();
    return !changed && residual <= JOINT_ROUNDING * JOINT_ROUNDING ? 0 : 1;
}

/// Unlike Bullet's rounds, this also takes back the friction of a contact that no longer presses.
bool ImpulseSolver::SolveContacts(std::span<const int> contacts) {
    bool changed = false;
    for (const int index : contacts) changed |= Solve(m_tmpSolverContactConstraintPool[index], 0, SIMD_INFINITY);
    for (const int index : contacts) {
        const btSolverConstraint& contact = m_tmpSolverContactConstraintPool[index];
        const float most = contact.m_friction * contact.m_appliedImpulse;
        btSolverConstraint* const rows = &m_tmpSolverContactFrictionConstraintPool[contact.m_frictionIndex];
        changed |= Solve(rows[0], -most, most);
        changed |= Solve(rows[1], -most, most);
    }
    return changed;
}

inline bool ImpulseSolver::Solve(btSolverConstraint& row, float least, float most) {
    btSolverBody &a = m_tmpSolverBodyPool[row.m_solverBodyIdA], &b = m_tmpSolverBodyPool[row.m_solverBodyIdB];
    const float before = row.m_appliedImpulse;
    const float wanted = before + row.m_rhs - GetGainedSpeed(row, a, b) * row.m_jacDiagABInv;
    Push(row, a, b, Min(Max(wanted, least), most) - before);
    return Abs(row.m_appliedImpulse - before) > Abs(before) * ROUNDING;
}

btScalar ImpulseSolver::solveGroupCacheFriendlyFinish(btCollisionObject** solids, int solidCount,
                                                      const btContactSolverInfo& info) {
    for (int i = 0; i < m_tmpSolverContactConstraintPool.size(); ++i) {
        const btSolverConstraint& contact = m_tmpSolverContactConstraintPool[i];
        const auto& point = *static_cast<const btManifoldPoint*>(contact.m_originalContactPoint);
        btSolverConstraint* const rows = &m_tmpSolverContactFrictionConstraintPool[contact.m_frictionIndex];
        const btVector3 friction = point.m_lateralFrictionDir1 * rows[0].m_appliedImpulse +
                                   point.m_lateralFrictionDir2 * rows[1].m_appliedImpulse;
        const Tangents tangents(point);
        rows[0].m_appliedImpulse = friction.dot(tangents.x);
        rows[1].m_appliedImpulse = friction.dot(tangents.y);
    }
    return btSequentialImpulseConstraintSolver::solveGroupCacheFriendlyFinish(solids, solidCount, info);
}

} // namespace BrelkEngine::Physics
