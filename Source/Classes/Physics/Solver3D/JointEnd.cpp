#include "Classes/Physics/Solver3D/JointEnd.h"

#include "Classes/Physics/Solver3D/Body3D.h"
#include "Classes/Physics/Solver3D/Simulation3D.h"
#include "Classes/Physics/Solver3D/Turning.h"

#include <utility>

namespace BrelkEngine::Physics {
namespace {

/// The share by which the lead changes in each step. All at once would be a blow when the game starts or stops the
/// scenery.
constexpr float LEAD_EASING = 0.2f;

/// Brings a lead nearer to what the last step suggests. A single jump suggests nothing.
btVector3 Ease(const btVector3& lead, const btVector3& now, const btVector3& before) {
    const float length = now.length(), most = before.length();
    return lead.lerp(length > most ? now * (most / length) : now, LEAD_EASING);
}

} // namespace

JointEnd::JointEnd(const Simulation3D& simulation, const Body3D* body, const btTransform& frame)
    : simulation(simulation), body(body), frame(body ? body->GetPose().inverseTimes(frame) : frame),
      isFree(!body || body->MovesFreely()), place(body ? body->GetPose() : frame), start(place) {}

JointEnd::Motion JointEnd::Between(const btTransform& from, const btTransform& to) {
    return {to.getOrigin() - from.getOrigin(), AnglesBetween(from.getBasis(), to.getBasis())};
}

void JointEnd::BeginStep(const JointEnd& other) {
    const bool wasFree = std::exchange(isFree, !body || body->MovesFreely());
    if (isFree) return;
    start = GetGoal();
    const btTransform former = std::exchange(place, body->GetPose());
    if (wasFree || (other.body && other.body->WasPlaced())) {
        last = lead = way = {};
        start = place;
        return;
    }
    const Motion now = Between(former, place), before = std::exchange(last, now);
    if (!body->IsPlayer()) // who is shown where it has moved itself
        lead = {Ease(lead.travel, now.travel * place.getBasis(), before.travel),
                Ease(lead.angles, now.angles, before.angles)};
    way = Between(start, GetGoal());
}

/// Where the step ends for the body.
btTransform JointEnd::GetGoal() const {
    const btMatrix3x3 axes = Turn(place.getBasis(), lead.angles);
    return btTransform(axes, place.getOrigin() + axes * lead.travel);
}

btTransform JointEnd::GetPose() const {
    if (isFree) return body ? body->GetPose() : btTransform::getIdentity();
    const float share = simulation.GetElapsed() / simulation.GetStepDuration();
    return btTransform(Turn(start.getBasis(), way.angles * share), start.getOrigin() + way.travel * share);
}

btTransform JointEnd::GetFrame() const {
    return GetPose() * frame;
}

btVector3 JointEnd::GetVelocity(const btVector3& point) const {
    if (!body) return {0, 0, 0};
    if (isFree)
        return body->GetRigidBody().getVelocityInLocalPoint(point - body->GetRigidBody().getCenterOfMassPosition());
    const float seconds = simulation.GetSubstep();
    return way.travel / simulation.GetStepDuration() +
           TurnArm(point - GetPose().getOrigin(), GetOmega() * seconds) / seconds;
}

btVector3 JointEnd::GetOmega() const {
    if (!body) return {0, 0, 0};
    return isFree ? body->GetRigidBody().getAngularVelocity() : way.angles / simulation.GetStepDuration();
}

} // namespace BrelkEngine::Physics
