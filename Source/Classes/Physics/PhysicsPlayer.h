#pragma once

#include "Classes/Physics/PhysicsNode.h"

#include <array>
#include <functional>
#include <optional>
#include <span>

namespace BrelkEngine::Physics {

class CollisionShape;
struct Touch;

/// A character in a 3-D world: an upright cylinder, standing on the entity's origin, that walks by its own rules. The
/// solver only sees a body in its place, which others push by their masses. It needs a mass to move, and its heading
/// does not turn the entity.
class PhysicsPlayer : public PhysicsNode {
public:
    /// Speeds are metres per second, and the limits metres per second squared.
    struct ControllerInput {
        float angle = 0; ///< Heading, as a yaw in degrees.
        float strafe = 0;
        float move = 0;
        float jump = 0; ///< Launch speed, used once.
        bool crouch = false;
        float maxaccel = 0;
        float maxdecel = 0;
    };

    static constexpr float HEIGHT = 1.8f;
    static constexpr float CROUCHED_HEIGHT = 1.2f;
    static constexpr float RADIUS = 0.4f;
    static constexpr float STEP_HEIGHT = 0.51f;
    static constexpr float MAX_SLOPE = 45.1f; ///< Degrees.

    using PhysicsNode::PhysicsNode;

    /// Holds until the next input.
    void SetInput(const ControllerInput& value);
    void ApplyImpulse(const Vec3& impulse);

    void Build() override;
    void SetShape(std::shared_ptr<PhysicsShape>) override {}
    void SetMatrix(const Mat4& value) override;
    void SetVelocity(const Vec3& value) override;
    void SetOmega(const Vec3&) override {}

    /// Relative to the ground.
    Vec3 GetVelocity() const override;

    void Wake() override { resting = false; }
    void Update(float seconds) override;
    bool MovesItself() const override { return true; }
    PhysicsBodyDescription Describe() const override;

private:
    struct Ground;
    struct Neighbour;
    struct Obstacle;

    /// What the player stands on, and the point under its feet in that body's space.
    struct Footing {
        std::weak_ptr<const Object> body;
        Vec3 point;
        bool isWithin = false; ///< The body's bounds, as in a cart, and not just with the toes on the foot of a lamp.
        bool isLoose = false;  ///< Nothing holds the body in its place.
        bool rolls = false;    ///< Under the feet, as a ball does.
        Vec3 place{};          ///< Where the body bears the feet, in the world.
        bool carries = false;  ///< The player has come to ride it.
        Vec3 velocity{};       ///< That the player has taken over.
        Vec3 bodyVelocity{};   ///< After that.
    };

    /// Stands upright beside the player, whose position times the normal is the offset.
    struct Wall {
        Vec3 normal;
        float offset;
    };

    /// A steep face below the foot, which the player either climbs or not.
    struct Side {
        const PhysicsNode* node;
        Vec3 normal;
        bool isOfStep;
    };

    /// What stops at obstacles: the body above the step height, and a shin below.
    std::array<const CollisionShape*, 2> GetParts() const;

    void TakeShoves();
    void Recenter();
    std::vector<Neighbour> FindNearby() const;
    void UpdateCrouch();
    void Accelerate();
    void Move();
    void RideScenery();
    void MoveScenery();
    Vec3 FindWalk() const;
    void LeaveScenery();
    Vec3 GiveWay(const PhysicsNode& scenery, const Touch& touch);
    void Advance(Vec3& step, const Vec3& wanted);
    static void Deflect(Vec3& step, const Vec3& barrier);
    bool TurnAlongWalls(Vec3& step, const Vec3& wanted);
    bool PassEdge(Vec3& step, const Obstacle& obstacle);
    void UpdateVelocity(const Vec3& start, float rise);
    std::vector<Touch> Overlaps(const CollisionShape& part, const Neighbour& other) const;
    using GroundFilter = std::function<bool(const PhysicsNode&, const Touch&)>;
    std::optional<Ground> DropFoot(const Vec3& start, float toY, const GroundFilter& isGround) const;
    std::optional<Ground> PickGround(float fromY, float toY);
    bool IsSideOfStep(const PhysicsNode& node, const Vec3& point, const Vec3& normal, float topY);
    bool EndsBelow(const Vec3& point, const Vec3& normal, float topY) const;
    std::optional<Ground> FindGround(const Vec3& before);
    Vec3 LimitCarrying(const PhysicsNode& ground, const Vec3& groundVelocity) const;
    void ShareMomentum(const PhysicsNode& ground);
    void PressOn(const Ground& ground, float weight) const;
    void StandOn(const Ground& ground);
    std::optional<Obstacle> FindObstacle(const Vec3& before, const std::optional<Ground>& ground) const;
    void Hit(const Obstacle& obstacle, const Vec3& rest);
    void TellTriggers();
    void TellTrigger(const Neighbour& trigger);
    void Report(const PhysicsNode& other, const Touch& touch, const Vec3& ownVelocity);
    void Push(PhysicsNode& other, const Vec3& point, const Vec3& overlap);
    void Publish();
    void NoteSolidState();

    ControllerInput input{.maxdecel = 10}; ///< At first it stands, and stops when something has pushed it.

    // The feet are at centre + position; the matrix lags behind them up a step. The centre stays near, since far from
    // the origin a float has no room for small steps.
    Vec3 center = matrix.GetPosition();
    Vec3 position;

    Vec3 velocity;
    Vec3 shove;         ///< The speed that other bodies have given the player, beside its own.
    Vec3 solidPosition; ///< Where the solver was given the player's body, and how fast.
    Vec3 solidVelocity;
    Vec3 platformVelocity;
    float carriedSpeed = 0; ///< Before this step: that of the platform, or in the air the player's.
    Vec3 groundNormal;      ///< Points out of the ground.
    Footing footing;
    Footing former;                           ///< Before this step, or before the player left the ground.
    std::span<Neighbour> nearby;              ///< Only during Update().
    std::vector<Wall> walls;                  ///< Only during Update().
    std::vector<Side> sides;                  ///< Only during Update().
    std::vector<const PhysicsNode*> triggers; ///< Those that the last update has told of the player.
    float duration = 0;                       ///< Of the last update, in seconds.
    int parts = 1;                            ///< Of its move.
    unsigned movedIn = 0;                     ///< The world's step of the last update.
    bool riding = false;                      ///< Being taken along by the ground. Others who ride are not in the way.
    bool airborne = true;
    bool wasStanding = false; ///< Before this step.
    bool stepsDown = false;   ///< Keeps its feet on the ground, as it neither jumps nor is thrown.
    bool crouched = false;
    bool wasPlaced = true; ///< The game has put it here since the last update, perhaps where there is no room to stand.
    bool resting = false;
};

} // namespace BrelkEngine::Physics
