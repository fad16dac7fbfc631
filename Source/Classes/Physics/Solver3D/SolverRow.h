#pragma once

#include <BulletDynamics/ConstraintSolver/btSolverBody.h>
#include <BulletDynamics/ConstraintSolver/btSolverConstraint.h>

namespace BrelkEngine::Physics {

/// Four numbers that the processor handles at once. Bullet's vectors hold three and a zero.
using Lanes [[gnu::vector_size(16), gnu::aligned(4), gnu::may_alias]] = float;

inline Lanes& AsLanes(btVector3& vector) {
    return reinterpret_cast<Lanes&>(vector);
}
inline const Lanes& AsLanes(const btVector3& vector) {
    return reinterpret_cast<const Lanes&>(vector);
}

/// How much of the speed that a row asks for its bodies have gained so far.
inline float GetGainedSpeed(const btSolverConstraint& row, const btSolverBody& a, const btSolverBody& b) {
    const Lanes gained = AsLanes(row.m_contactNormal1) * AsLanes(a.m_deltaLinearVelocity) +
                         AsLanes(row.m_relpos1CrossNormal) * AsLanes(a.m_deltaAngularVelocity) +
                         AsLanes(row.m_contactNormal2) * AsLanes(b.m_deltaLinearVelocity) +
                         AsLanes(row.m_relpos2CrossNormal) * AsLanes(b.m_deltaAngularVelocity);
    return gained[0] + gained[1] + gained[2];
}

inline void Push(btSolverConstraint& row, btSolverBody& a, btSolverBody& b, float impulse) {
    AsLanes(a.m_deltaLinearVelocity) += AsLanes(row.m_contactNormal1) * AsLanes(a.m_invMass) * impulse;
    AsLanes(a.m_deltaAngularVelocity) += AsLanes(row.m_angularComponentA) * impulse;
    AsLanes(b.m_deltaLinearVelocity) += AsLanes(row.m_contactNormal2) * AsLanes(b.m_invMass) * impulse;
    AsLanes(b.m_deltaAngularVelocity) += AsLanes(row.m_angularComponentB) * impulse;
    row.m_appliedImpulse += impulse;
}

} // namespace BrelkEngine::Physics
