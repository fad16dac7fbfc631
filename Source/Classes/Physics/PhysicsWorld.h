#pragma once

#include "Classes/Physics/CollisionResponses.h"
#include "Classes/Physics/PhysicsThreadResult.h"

#include <unordered_set>

namespace BrelkEngine::Physics {

class PhysicsJoint;
class PhysicsNode;
class Simulation;

enum class Dimension { Two, Three };

struct StepSettings {
    int frequency = 60; ///< Steps per second.
    int iterations = 1;
    int substeps = 1;
    int threads = 0; ///< Counts the physics thread; 0 changes nothing.

    float GetDuration() const { return 1.0f / frequency; }
};

/// The mirror of a World on its physics thread.
class PhysicsWorld : public Object {
public:
    explicit PhysicsWorld(Dimension dimension = Dimension::Three);
    ~PhysicsWorld() override;

    /// Starts the solver, unless that has happened. Building a body or stepping does so too.
    void Initialize();

    /// Destroys every body and joint, and the solver. Their mirrors may then be released on any thread.
    void DestroyWorlds();

    /// Advances the world, and gives what has happened since the last step.
    std::shared_ptr<PhysicsThreadResult> Step(const StepSettings& step);

    void SetGravity(const Vec3& value);
    const Vec3& GetGravity() const { return gravity; }

    void SetCollisionResponse(int typeA, int typeB, int response);
    void ClearCollisionResponses();
    const CollisionResponses& GetCollisionResponses() const { return responses; }

    /// Going by their types, except that a body has nothing to do with what it carries.
    int GetCollisionResponse(const PhysicsNode& a, const PhysicsNode& b) const;

    void SetRecordStats(bool value) { recordStats = value; }

    // For the nodes, the joints and the solver.

    Dimension GetDimension() const { return dimension; }
    Simulation& GetSimulation();

    /// Of the step that is under way, from 1.
    unsigned GetStepCount() const { return stepCount; }

    /// With `updated`, the node's Update() runs in each step, before the solver.
    void AddNode(PhysicsNode& node, bool updated);
    void RemoveNode(PhysicsNode& node);

    void AddContact(const PhysicsNode& a, const PhysicsNode& b, const Vec3& position = {}, const Vec3& normal = {},
                    float speed = 0, int subIndex = 0);

    /// Enters the node and its joints in the step's result. At most once for each node and step.
    void AddMovedNode(const PhysicsNode& node);

private:
    void SettingsChanged();

    const Dimension dimension;
    std::unique_ptr<Simulation> simulation;
    Vec3 gravity = Vec3(0, -9.81f, 0);
    CollisionResponses responses;
    bool recordStats = false;
    unsigned stepCount = 0;

    std::unordered_set<PhysicsNode*> nodes;
    std::vector<PhysicsNode*> updatedNodes;
    std::unordered_set<const PhysicsJoint*> movedJoints;
    std::shared_ptr<PhysicsThreadResult> result = std::make_shared<PhysicsThreadResult>();
};

} // namespace BrelkEngine::Physics
