#pragma once

#include "Classes/Physics/Solver3D/Lanes.h"

#include <BulletDynamics/ConstraintSolver/btSolverBody.h>
#include <BulletDynamics/ConstraintSolver/btSolverConstraint.h>

namespace BrelkEngine::Physics {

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
