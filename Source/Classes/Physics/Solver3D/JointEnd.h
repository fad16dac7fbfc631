#pragma once

#include <LinearMath/btTransform.h>

namespace BrelkEngine::Physics {

class Body3D;
class Simulation3D;

/// The frame that a joint holds on one of its bodies.
///
/// The game takes scenery to its place at once, and by the time that it shows what came of a step, it has moved the
/// scenery on. So that takes its joints along evenly through the substeps, to where the game will probably put it next.
class JointEnd {
public:
    /// The frame is global. Without a body it stays there.
    JointEnd(const Simulation3D& simulation, const Body3D* body, const btTransform& frame);

    /// Before each step, with the other end of the joint.
    void BeginStep(const JointEnd& other);

    /// Where the substep under way begins for it, or where the last step has taken it.
    btTransform GetFrame() const;

    // In the substep under way.
    btVector3 GetVelocity(const btVector3& point) const;
    btVector3 GetOmega() const;

private:
    struct Motion {
        btVector3 travel{0, 0, 0};
        btVector3 angles{0, 0, 0}; ///< About each axis, in radians.
    };

    static Motion Between(const btTransform& from, const btTransform& to);
    btTransform GetGoal() const;
    btTransform GetPose() const;

    const Simulation3D& simulation;
    const Body3D* const body;
    const btTransform frame; ///< In the entity's space, so that it outlasts a change of shape.

    // Of a body that does not move freely.
    bool isFree;
    btTransform place; ///< Where the game has put it.
    Motion last;       ///< Between its last two places.
    Motion lead;       ///< How far ahead of its place it takes the joint, along its own axes.
    btTransform start; ///< Of the way through the step.
    Motion way;
};

} // namespace BrelkEngine::Physics
