#pragma once

#include "Classes/Math/Aabb.h"
#include "Classes/Physics/Simulation.h"
#include "Classes/Physics/Solver3D/FlatContacts.h"
#include "Classes/Physics/Solver3D/GroundEdits.h"
#include "Classes/Physics/Solver3D/WorkerGroup.h"

#include <btBulletDynamicsCommon.h>

#include <map>
#include <set>
#include <unordered_map>
#include <vector>

namespace BrelkEngine::Physics {

class Body3D;

/// A Bullet world. It uses none of Bullet's global hooks, so that several can step at once.
class Simulation3D : public Simulation {
public:
    explicit Simulation3D(PhysicsWorld& world);
    ~Simulation3D() override;

    std::unique_ptr<Body> CreateBody(PhysicsNode& node) override;
    std::unique_ptr<Constraint> CreateConstraint(const JointSettings& settings, Body* parent, Body& child) override;
    void SettingsChanged() override;
    void Step(const StepSettings& step) override;
    std::vector<SolidBody> FindSolids(const Aabb& area) override;
    int GetThreadCount() const override { return workers.GetThreadCount(); }
    void PrepareToEnd() override;

    /// The body joins at the next step or search. Until then it can be moved for free, which matters because new
    /// entities all start out in one place.
    void Add(Body3D& body);
    void Remove(Body3D& body);
    void UpdateBounds(Body3D& body);

    /// Lifts what stands on a height field before the next step, if it lies higher than at the last.
    void GroundMoved(Body3D& ground, const GroundPlace& former);

    /// Wakes what may rest on the body or be in its way, and what is joined to it.
    void WakeAround(Body3D& body);

    /// The bodies whose bounds meet the area.
    std::vector<Body3D*> FindBodies(const Aabb& area);

    /// Whether the two push each other away.
    bool AreSolid(const Body3D& a, const Body3D& b) const;

    /// Scenery may overrun a body if the game moves it farther than that in one step.
    void NoteSceneryTravel(float distance) { sceneryTravel = Max(sceneryTravel, distance); }
    float GetSceneryTravel() const { return sceneryTravel; }

    /// Whether the world holds a mesh or a height field.
    bool HasSurfaces() const { return surfaceCount > 0; }

    const Vec3& GetGravity() const;
    btDynamicsWorld& GetDynamics();

    /// The length of the substep that is under way, in seconds. Between steps that of a whole one, since players take
    /// it at once.
    float GetSubstep() const { return substep; }

    /// How much of the step was over when the substep under way began, in seconds. Between steps all of the last one.
    float GetElapsed() const { return stepElapsed; }

    /// How often the game wants each substep to be refined.
    int GetIterations() const { return iterations; }

    /// How many substeps are over.
    unsigned GetSubstepCount() const { return substepCount; }

    /// How many steps are over, and the length of the last one in seconds.
    unsigned GetStepCount() const { return stepCount; }
    float GetStepDuration() const { return stepDuration; }

    /// What a joint without a parent holds on to.
    btRigidBody& GetGround() { return ground; }

private:
    class Dispatcher;
    class Dynamics;
    class Islands;

    void AdmitBodies();
    std::vector<Body3D*> Search(const Aabb& area);
    void FollowChangedHeightfields();
    void PrepareContacts(btPersistentManifold& manifold);
    void MoveScenery(btManifoldPoint& contact, const Body3D& a, const Body3D& b);
    void ReportOverlaps();
    void WakePlayers();

    PhysicsWorld& world;
    WorkerGroup workers;
    FlatContacts configuration;
    std::unique_ptr<Dispatcher> dispatcher;
    btDbvtBroadphase broadphase;
    std::unique_ptr<Dynamics> dynamics;
    btRigidBody ground;
    float substep = 0;
    int iterations = 1;
    unsigned substepCount = 0;
    float stepDuration = 1, stepElapsed = 0;
    unsigned stepCount = 1;
    float sceneryTravel = 0; ///< The farthest since the last substep.
    int surfaceCount = 0;
    bool ending = false;

    std::set<Body3D*> players;
    std::unordered_map<Body3D*, uint64_t> waiting; ///< With their place in the queue, so that runs repeat exactly.
    uint64_t nextPlace = 0;
    std::set<Body3D*> heightfields;
    std::map<Body3D*, GroundPlace> movedGround; ///< Where they were at the last step.
};

} // namespace BrelkEngine::Physics
