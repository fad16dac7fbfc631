#pragma once

#include "Classes/Physics/Simulation.h"
#include "Classes/Physics/Solver3D/JointEnd.h"

#include <BulletDynamics/ConstraintSolver/btTypedConstraint.h>

#include <vector>

namespace BrelkEngine::Physics {

class Body3D;
class Simulation3D;

/// Every kind of 3-D joint, as rows for Bullet's solver. Each body carries a frame whose X axis is the joint's axis,
/// and each row asks for a speed of the child's frame, relative to the parent's, along or about one direction.
class Constraint3D : public Constraint, private btTypedConstraint {
public:
    using btTypedConstraint::operator new, btTypedConstraint::operator delete;

    Constraint3D(Simulation3D& simulation, const JointSettings& settings, Body3D* parent, Body3D& child);
    ~Constraint3D() override;

    static Constraint3D& Of(btTypedConstraint& constraint) { return static_cast<Constraint3D&>(constraint); }

    float GetPose() const override;

    /// Tells each body when the other leans on something. True if that was news.
    bool ShareNeighbours();

    // Before each substep: all joints tell their bodies how hard they have pulled at them, which then prepare for it.
    void ReportLoads();
    void ApplyLoads();

private:
    /// One way in which the frames can move apart: along `direction`, or about it.
    struct Freedom {
        btVector3 direction;
        bool angular;

        float Along(const btVector3& velocity, const btVector3& omega) const {
            return direction.dot(angular ? omega : velocity);
        }
    };

    struct Row {
        btVector3 linear, childAngular, parentAngular; ///< What a unit of impulse does to the bodies.
        float speed;
        float minImpulse, maxImpulse;
    };

    void getInfo1(btConstraintInfo1* info) override;
    void getInfo2(btConstraintInfo2* info) override;
    void setParam(int, btScalar, int) override {}
    btScalar getParam(int, int) const override { return 0; }

    /// Radians for a hinge, counting whole turns, or metres for a slider.
    float Measure() const;
    float GetSpeed(const Freedom& freedom) const;

    void FindUnseenMotion();
    void AddRows();
    void DecoupleRows();
    void AddRow(const Freedom& freedom, float speed, float minImpulse, float maxImpulse);
    void AddBallLimits(const btMatrix3x3& parentAxes, const btMatrix3x3& childAxes);
    void AddKinematicRows(const btTransform& frame);
    void AddDrive(const Freedom& freedom, float unit, float strength);
    void Lock(const Freedom& freedom, float error);
    void Limit(const Freedom& freedom, float position, float lower, float upper);
    void Servo(const Freedom& freedom, float error, float topSpeed, float strength);

    Simulation3D& simulation;
    const JointSettings& settings;
    Body3D* const parent;
    Body3D& child;
    JointEnd parentEnd, childEnd;
    float lastPosition = 0;
    std::vector<Row> rows;

    // In the substep under way: where the joint acts, and what Bullet does not see of the speed between its ends there.
    // It takes scenery to stand still, or to move without leaving its place.
    btVector3 anchor;
    btVector3 unseenVelocity, unseenOmega;
    btJointFeedback feedback{}; ///< Of the last substep, until the solver begins.
    float load = 0;             ///< In newtons.
};

} // namespace BrelkEngine::Physics
