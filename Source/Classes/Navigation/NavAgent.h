#pragma once

#include "Classes/Core/Object.h"
#include "Classes/Math/Mat4.h"

#include <optional>

struct dtCrowdAgentParams;

namespace BrelkEngine {

class Entity;
class NavMesh;

/// Walks to a destination on a navigation mesh, which it keeps alive, and carries the entities that are attached to it
/// (see Entity::Attach). A mesh moves up to 1000 agents. Main thread only.
class NavAgent : public Object {
public:
    /// Use CreateNavAgent().
    NavAgent(std::shared_ptr<NavMesh> mesh, float radius, float height);
    ~NavAgent() override;

    const std::shared_ptr<NavMesh>& GetNavMesh() const { return mesh; }

    /// Heads for the point of the mesh nearest to a point in world space. False when none is near.
    bool Navigate(const Vec3& destination);
    bool Navigate(float x, float y, float z) { return Navigate(Vec3(x, y, z)); }
    void Stop();

    /// Stops and jumps to a point in world space.
    void SetPosition(const Vec3& point);
    void SetPosition(float x, float y, float z) { SetPosition(Vec3(x, y, z)); }

    /// In the mesh's space.
    Vec3 GetPosition() const { return position; }

    /// The last update's step times 60: metres per second in a world that updates at 60 Hz.
    Vec3 GetVelocity() const { return velocity; }

    /// The heading in degrees about the mesh's vertical axis. A walking agent turns to where it goes.
    void SetRotation(float degrees);
    float GetRotation() const { return rotation; }

    /// Metres per second, 3.5 at first, and metres per second squared, 16 at first.
    void SetMaxSpeed(float value);
    void SetAcceleration(float value);

private:
    friend class Entity;
    friend class NavMesh;
    friend std::shared_ptr<NavAgent> CreateNavAgent(const std::shared_ptr<NavMesh>& mesh, float radius, float height);

    struct Rider {
        std::weak_ptr<Entity> entity;
        Mat4 offset;
    };

    void JoinMesh();
    dtCrowdAgentParams GetCrowdParameters() const;
    void SendCrowdParameters();
    Vec3 GetReach() const;
    float GetWayLeft() const;
    bool AddToCrowd();
    bool HeadFor(const Vec3& target);
    void Recover();
    void LeaveCrowd();
    void UpdateWidth(const Vec3& step, float seconds);
    void UpdateSettling();
    void UpdateWaiting(float seconds);
    bool IsGoalTaken(float distance) const;
    void Update(float seconds);
    void UpdateEntities();

    /// Goes to where a load has put an entity that it carries, and walks on from there.
    void ReturnWith(const Entity& entity);

    const std::shared_ptr<NavMesh> mesh;
    const float radius;
    const float height;
    const float searchHeight; ///< Twice this far up and down an agent looks for the floor.
    float maxSpeed = 3.5f;
    float acceleration = 16;
    int crowdIndex = -1;
    Vec3 position;
    std::optional<Vec3> destination; ///< In the mesh's space.
    Vec3 goal;                       ///< The place on the floor that it heads for.
    Vec3 velocity;
    Vec3 progress;     ///< The mean velocity over the last second.
    float slowFor = 0; ///< How long it has got nowhere since it was sent to another place, in seconds.
    float blockedFor = 0;
    float width = 1;          ///< The share of its radius that the agent takes up.
    float nearest = INFINITY; ///< That it has come to its destination, in metres.
    float nearestFor = 0;     ///< How long that is ago.
    bool settles = false;     ///< At the end of its way.
    bool waits = false;       ///< Beside its destination, which others have taken.
    float rotation = 0;
    std::vector<Rider> riders;
};

/// A radius or height of 0 takes the mesh's. Null without a mesh, and for a radius above 50 metres.
std::shared_ptr<NavAgent> CreateNavAgent(const std::shared_ptr<NavMesh>& mesh, float radius = 0, float height = 0);

} // namespace BrelkEngine
