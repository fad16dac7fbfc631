#include "Classes/Physics/PhysicsPlayer.h"

#include "Classes/Core/GameEngine.h"
#include "Classes/Math/Transform.h"
#include "Classes/Physics/PhysicsJoint.h"
#include "Classes/Physics/PhysicsShape.h"
#include "Classes/Physics/PhysicsWorld.h"
#include "Classes/Physics/Simulation.h"

namespace BrelkEngine::Physics {
namespace {

/// The player moves in that many parts, or in more where they would be too long to follow the ground.
constexpr int MIN_PARTS = 8, MAX_PARTS = 1000;
constexpr float MAX_PART_LENGTH = 0.2f;

/// How often it may turn in each.
constexpr int MAX_TURNS = 3;

constexpr float FOOT_RADIUS = PhysicsPlayer::RADIUS * 0.9f;

/// Slimmer than the foot, which so gets far enough over the edge of a step to find it.
constexpr float SHIN_RADIUS = FOOT_RADIUS - 0.02f;

/// A hair above the ground, so that this is no obstacle to be tested.
constexpr float SHIN_BOTTOM = 0.001f;

/// What the solver sees below the step height. Any wider or lower, and it would push away what the player is about to
/// step on, and rub on what it stands on.
constexpr float SOLID_SHIN_RADIUS = SHIN_RADIUS - 0.03f;
constexpr float SOLID_BOTTOM = 0.05f;

constexpr float SEARCH_MARGIN = 1;
constexpr float MAX_PUSH_OUT = 0.05f; ///< For one contact.

/// Scenery that rises farther in one update has been put elsewhere, and leaves the player behind.
constexpr float MAX_RIDE = 1;

/// How far ahead the player first looks over a steep face, and how far it looks on from a place that it has found.
constexpr float MIN_LOOK = 0.1f, LOOK_STEP = 0.01f;

/// The vertical part of the normal, at least, where the flat foot rests on an edge.
constexpr float UPRIGHT = 0.999f;

/// How far from an obstacle the player stops, so that there still is a direction between them.
constexpr float CLEARANCE = 0.002f;

constexpr float AIR_ACCELERATION = 0.25f; ///< The share of the acceleration that is left.

// Shares for a sixtieth of a second. See Spread().
constexpr float AIR_CONTROL = 0.05f; ///< Of the input in the wanted velocity.
constexpr float STEP_EASING = 0.75f; ///< Of a rise that the entity follows.
constexpr float REST_LIMIT = 0.01f;

/// The share of a step that must lead along a wall, or else the player has walked straight at that. The normal of a
/// round shape is no more exact.
constexpr float MIN_SLIDE = 0.02f;

/// What leaves the player more room this far to one side is narrow, as a post or the edge of a door.
constexpr float SIDESTEP = 0.15f;

/// That room, and how far ahead it is looked for.
constexpr float MIN_GAP = 0.005f, GAP_REACH = 0.05f;

/// The share of a way that must lead against a wall, or else it leads along that, but for rounding.
constexpr float MIN_APPROACH = 1e-4f;

/// Within this distance, the player still has a wall beside it.
constexpr float WALL_REACH = 0.002f;

/// The most that a player weighs on a body, in masses of that body. More would topple light crates.
constexpr float MAX_LOAD = 2;

/// How fast the feet take over the speed of light things, in metres per second squared.
constexpr float FOOT_GRIP = 10;

/// What turns over faster rolls under the feet, where a ship only rocks. In radians per second for each metre of its
/// size.
constexpr float ROLLING_SPEED = 0.4f;

/// The player is so many steps late where the ground takes it along.
constexpr float RIDE_DELAY = 2;

/// What is no lower than this below the feet still bears them.
constexpr float FOOT_GIVE = 0.002f;

/// The most that a player pushes with, in newtons for each kilogram of its own.
constexpr float PUSH_STRENGTH = 10;

/// The most by which a push speeds a body up, in metres per second squared. A light crate between the player and a wall
/// would be squeezed out.
constexpr float MAX_PUSH = 60;

std::shared_ptr<PhysicsShape> MakeCylinder(float radius, float bottom, float top) {
    auto shape = std::make_shared<PhysicsShape>(ShapeKind::Cylinder);
    shape->size = Vec3(2 * radius, top - bottom, 2 * radius);
    shape->offset = Vec3(0, (bottom + top) / 2, 0);
    return shape;
}

/// Shared by all players.
struct Shapes {
    using Shape = std::shared_ptr<const CollisionShape>;

    static Shape Make(float radius, float bottom, float top) {
        return CreateCollisionShape(*MakeCylinder(radius, bottom, top), Vec3(1), true);
    }

    const Shape standing = Make(PhysicsPlayer::RADIUS, PhysicsPlayer::STEP_HEIGHT, PhysicsPlayer::HEIGHT);
    const Shape crouching = Make(PhysicsPlayer::RADIUS, PhysicsPlayer::STEP_HEIGHT, PhysicsPlayer::CROUCHED_HEIGHT);
    const Shape headroom = Make(FOOT_RADIUS, PhysicsPlayer::CROUCHED_HEIGHT, PhysicsPlayer::HEIGHT);
    const Shape foot = Make(FOOT_RADIUS, 0, PhysicsPlayer::STEP_HEIGHT);
    const Shape shin = Make(SHIN_RADIUS, SHIN_BOTTOM, PhysicsPlayer::STEP_HEIGHT);
};

const Shapes& GetShapes() {
    return Core::Global<const Shapes>();
}

Vec3 Level(const Vec3& vector) {
    return {vector.x, 0, vector.z};
}

Mat4 UprightAt(const Vec3& position) {
    Mat4 pose;
    pose.SetPosition(position);
    return pose;
}

/// What a share that is taken once in a sixtieth of a second comes to in an update of another length.
float Spread(float share, float seconds) {
    return 1 - std::pow(1 - share, seconds * 60);
}

float SlopeOf(const Vec3& normal) {
    return ACos(Clamp(normal.y, -1.0f, 1.0f));
}

/// Whether neither the world, scenery, a player nor the game holds the body, not even through joints.
bool IsLoose(const PhysicsNode& body) {
    std::vector<const PhysicsNode*> joined{&body};
    for (size_t i = 0; i < joined.size(); ++i) {
        const PhysicsNode* const next = joined[i];
        if (!next || next->GetSettings().mass <= 0 || next->MovesItself() || next->IsDriven()) return false;
        for (const PhysicsJoint* joint : next->GetJoints())
            for (const PhysicsNode* other : {joint->GetParent(), joint->GetChild()})
                if (std::ranges::find(joined, other) == joined.end()) joined.push_back(other);
    }
    return true;
}

} // namespace

struct PhysicsPlayer::Ground {
    const Neighbour* body;
    Touch touch;
    float height = 0; ///< Of the feet, which may still be on their way down.
};

/// A body that the player may meet in this update, as seen from `center`. None of them moves meanwhile.
struct PhysicsPlayer::Neighbour {
    PhysicsNode& node;
    int response;
    MovingShape shape;
    Aabb bounds;
    bool rides; ///< It is a player whom the ground takes along, too, and whom nothing stops.

    /// Whether a part of the player touches the bounds on its way.
    bool IsNear(const CollisionShape& part, const Vec3& place, const Vec3& travel = {}) const {
        const Vec3 low = GetBounds(part).min + place + Min(travel, Vec3()) - TOUCH_DISTANCE;
        const Vec3 high = GetBounds(part).max + place + Max(travel, Vec3()) + TOUCH_DISTANCE;
        return low.x <= bounds.max.x && low.y <= bounds.max.y && low.z <= bounds.max.z && high.x >= bounds.min.x &&
               high.y >= bounds.min.y && high.z >= bounds.min.z;
    }
};

/// What stops the player on its way.
struct PhysicsPlayer::Obstacle {
    PhysicsNode* node;
    Touch touch;
    Vec3 barrier; ///< The direction that the way must not lead against.
};

void PhysicsPlayer::Build() {
    if (!world || world->GetDimension() != Dimension::Three) return;
    shape = std::make_shared<PhysicsShape>(ShapeKind::Compound);
    shape->subShapes = {MakeCylinder(RADIUS, STEP_HEIGHT, HEIGHT),
                        MakeCylinder(SOLID_SHIN_RADIUS, SOLID_BOTTOM, STEP_HEIGHT)};
    PhysicsNode::Build();
    NoteSolidState();
}

std::array<const CollisionShape*, 2> PhysicsPlayer::GetParts() const {
    const Shapes& shapes = GetShapes();
    return {crouched ? shapes.crouching.get() : shapes.standing.get(), shapes.shin.get()};
}

void PhysicsPlayer::SetInput(const ControllerInput& value) {
    if (std::isfinite(value.angle + value.strafe + value.move + value.jump + value.maxaccel + value.maxdecel))
        input = value;
}

void PhysicsPlayer::ApplyImpulse(const Vec3& impulse) {
    if (settings.mass > 0) SetVelocity(velocity + impulse / settings.mass);
}

void PhysicsPlayer::SetMatrix(const Mat4& value) {
    const Vec3 before = matrix.GetPosition();
    PhysicsNode::SetMatrix(value);
    if (matrix.GetPosition() != before) {
        center = matrix.GetPosition();
        position = {};
        footing = {};
        wasPlaced = true;
    }
    if (body) NoteSolidState();
    Wake();
}

void PhysicsPlayer::SetVelocity(const Vec3& value) {
    if (!std::isfinite(value.LengthSquared())) return;
    velocity = value;
    if (value != Vec3()) Wake();
}

Vec3 PhysicsPlayer::GetVelocity() const {
    const float sinking = Min(platformVelocity.y, 0.0f); // what rises lifts the player without giving it a velocity
    return velocity + shove - Vec3(platformVelocity.x, sinking, platformVelocity.z);
}

PhysicsBodyDescription PhysicsPlayer::Describe() const {
    return {GetEntity(), matrix, GetVelocity(), Vec3(), airborne, crouched};
}

void PhysicsPlayer::Update(float seconds) {
    TakeShoves();
    if (resting && input.strafe == 0 && input.move == 0 && input.jump == 0 && input.crouch == crouched) return;

    movedIn = world->GetStepCount();
    Recenter();
    triggers.clear();
    duration = seconds;
    if (settings.mass > 0) Accelerate();
    auto found = FindNearby();
    nearby = found;
    UpdateCrouch();
    if (settings.mass > 0) Move();
    input.jump = 0;
    nearby = {};
    Publish();
}

/// The solver has let other bodies push the player's. What that did beyond the player's own motion is taken over here,
/// unless the feet of a player who stands can hold it.
void PhysicsPlayer::TakeShoves() {
    const Vec3 place = solidPosition, speed = solidVelocity;
    NoteSolidState();
    position += solidPosition - place;
    if (matrix.GetPosition().DistanceToPoint(center + position) > REST_LIMIT) resting = false; // so that this shows
    const Vec3 push = solidVelocity - speed;
    const float hold = settings.staticFriction * world->GetGravity().Length() * duration;
    const bool stands = !airborne && input.strafe == 0 && input.move == 0 && shove == Vec3();
    if (stands && push.Length() < hold) {
        if (resting) body->SetVelocity(solidVelocity = {}); // otherwise Publish() sets it
        return;
    }
    shove += push;
    if (shove.Length() > REST_LIMIT) resting = false;
}

void PhysicsPlayer::Recenter() {
    const Vec3 before = std::exchange(center, center + position);
    position -= center - before;
}

std::vector<PhysicsPlayer::Neighbour> PhysicsPlayer::FindNearby() const {
    const Vec3 reach = Vec3(RADIUS, 0, RADIUS) + SEARCH_MARGIN + Abs(velocity + shove) * duration;
    std::vector<Neighbour> found;
    for (auto& [node, solid] :
         world->GetSimulation().FindSolids(Aabb(center - reach, center + reach + Vec3(0, HEIGHT, 0)))) {
        const int response = world->GetCollisionResponse(*this, node);
        if (&node == this || response == RESPONSE_NONE) continue;
        const auto* player = node.MovesItself() ? static_cast<const PhysicsPlayer*>(&node) : nullptr;
        const bool rides =
            player && Level(player->velocity - platformVelocity).Length() < Level(platformVelocity).Length();
        const bool waits = rides && player->movedIn != movedIn; // to be taken along in this step, too
        Mat4 pose = solid.pose;
        pose.SetPosition(pose.GetPosition() - center + (waits ? Level(player->platformVelocity) * duration : Vec3()));
        found.push_back({node, response, {solid.shape, pose}, TransformAABB(GetBounds(solid.shape), pose), rides});
    }
    return found;
}

std::vector<Touch> PhysicsPlayer::Overlaps(const CollisionShape& part, const Neighbour& other) const {
    if (!other.IsNear(part, position)) return {};
    return FindOverlaps({part, UprightAt(position)}, other.shape, groundNormal);
}

void PhysicsPlayer::UpdateCrouch() {
    const bool isNew = std::exchange(wasPlaced, false);
    const auto blocksHead = [&](const Neighbour& other) {
        if (!crouched && other.node.MovesItself()) return false; // players who are put into each other soon part
        return other.response == RESPONSE_COLLIDE && !Overlaps(*GetShapes().headroom, other).empty();
    };
    crouched = input.crouch || ((isNew || crouched) && std::ranges::any_of(nearby, blocksHead));
}

void PhysicsPlayer::Accelerate() {
    Vec3 wanted = Quat(Vec3(0, input.angle, 0)) * Vec3(input.strafe, 0, input.move);
    if (airborne) wanted = Mix(velocity - platformVelocity, wanted, Spread(AIR_CONTROL, duration));
    wanted = Level(wanted + platformVelocity);
    if (airborne) platformVelocity = {};

    const float acceleration = input.maxaccel * duration;
    float limit = airborne ? acceleration * AIR_ACCELERATION : acceleration;
    if (wanted.Length() < Level(velocity).Length()) limit = airborne ? 0 : input.maxdecel * duration;
    const Vec3 change = wanted - Level(velocity);
    Vec3 walk = Level(velocity) + change.Normalize() * Min(change.Length(), limit);
    const bool walks = input.strafe != 0 || input.move != 0; // or else the ground takes it along at once
    const Vec3 ride = walks ? Level(platformVelocity) : Vec3(), own = wanted - ride;
    if (own != Vec3()) walk = ride + own.Normalize() * MoveTowards(own.Length(), (walk - ride).Length(), acceleration);

    velocity = walk + Vec3(0, velocity.y, 0);
    if (settings.gravityMode) velocity += world->GetGravity() * duration;
    if (input.jump > 0) velocity.y = input.jump + platformVelocity.y;
    stepsDown = !airborne && velocity.y < 0;
    wasStanding = !std::exchange(airborne, true);
}

/// First, scenery that has come into the player's place moves it out. Then the player goes its way in parts. Each part
/// looks for the ground at its end, since that may lift the player over what would be in the way, and then sweeps the
/// body there. At the first thing that it meets, the player stops a hair before that, finds the ground again, and turns
/// along all walls that it touches. Where they leave no way on, it stays, so that it rests in a corner.
void PhysicsPlayer::Move() {
    RideScenery();
    LeaveScenery();
    const Vec3 start = position, wanted = FindWalk(), given = shove;
    const Vec3 ride = wasStanding ? Level(platformVelocity) : Vec3(), walk = wanted - ride;
    const float rise = wanted.y - velocity.y;
    const float length = Max(wanted.Length(), given.Length()) * duration;
    parts = Clamp(static_cast<int>(Min(length / MAX_PART_LENGTH, float{MAX_PARTS})), MIN_PARTS, MAX_PARTS);
    walls.clear();
    sides.clear();
    carriedSpeed = (wasStanding ? platformVelocity : velocity).Length();
    Vec3 push = given * duration / parts, carry = ride * duration / parts, step = walk * duration / parts;
    riding = carry != Vec3(); // by itself, since walls turn only the player's own walk
    for (int i = 0; riding && i < parts; ++i) {
        MoveScenery();
        Advance(carry, ride);
        TellTriggers();
    }
    riding = false;
    for (int i = 0; i < parts; ++i) {
        if (push != Vec3()) Advance(push, given);
        Advance(step, walk);
        TellTriggers();
    }

    footing.velocity = platformVelocity;
    if (footing.isLoose) ShareMomentum(static_cast<const PhysicsNode&>(*footing.body.lock()));

    // Whoever cannot fall stands, even if it is between two steep faces.
    if (airborne && wanted.y < 0 && position.y - start.y > wanted.y * duration * MIN_SLIDE) {
        airborne = false;
        groundNormal = Vec3(0, 1, 0);
    }
    UpdateVelocity(start, rise);
    if (airborne) velocity.y = Min(velocity.y, Max(wanted.y, 0.0f)); // a lift has raised it, but not thrown it
}

/// A lift raises whoever stands on it, however far it goes in one step. Where it is thin, it would otherwise be above
/// the feet before anybody looks for the ground.
void PhysicsPlayer::RideScenery() {
    const Footing last = std::exchange(footing, {}); // until it stands on something again
    if (wasStanding) former = last;
    const auto body = last.body.lock();
    if (!stepsDown || !body) return;
    for (const Neighbour& other : nearby) {
        if (&other.node != body.get() || other.node.GetSettings().mass > 0) continue;
        const float rise = (other.shape.pose * last.point).y - position.y;
        if (rise < MAX_RIDE) position.y += Max(rise, 0.0f);
    }
}

/// For a part of the update, scenery that the game moves goes on below the player who rides on it, and with all that
/// stands there. A conveyor belt stays in its place.
void PhysicsPlayer::MoveScenery() {
    for (Neighbour& other : nearby) {
        const PhysicsNode& node = other.node;
        if (node.GetSettings().mass > 0 || node.GetVelocity() != Vec3() || node.GetOmega() != Vec3()) continue;
        const Vec3 way = Level(node.GetPointVelocity(center + position)) * (duration / parts);
        other.shape.pose.SetPosition(other.shape.pose.GetPosition() + way);
        other.bounds = Aabb(other.bounds.min + way, other.bounds.max + way);
    }
}

/// The velocity, led up the slope that the player stands on, which may itself move. The rise is no speed of its own: a
/// player who walks uphill weighs as much as one who stands.
Vec3 PhysicsPlayer::FindWalk() const {
    if (!wasStanding) return velocity;
    const Vec3 level = Level(velocity - platformVelocity);
    const Vec3 along = Vec3(level.x, -level.Dot(groundNormal) / groundNormal.y, level.z).Normalize() * level.Length();
    return Level(platformVelocity + along) + Vec3(0, velocity.y + Max(along.y, 0.0f), 0);
}

/// Scenery that the game has moved into the player, or put there, takes it along or sets it beside itself.
void PhysicsPlayer::LeaveScenery() {
    for (int round = 0; round < MIN_PARTS; ++round) {
        Vec3 lowest, highest; // of the corrections, on each axis
        for (const Neighbour& other : nearby) {
            if (other.response != RESPONSE_COLLIDE || other.node.GetSettings().mass > 0) continue;
            for (const CollisionShape* part : GetParts()) {
                for (const Touch& touch : Overlaps(*part, other)) {
                    const Vec3 correction = GiveWay(other.node, touch);
                    lowest = Min(lowest, correction);
                    highest = Max(highest, correction);
                }
            }
        }
        if (lowest == highest) return;
        position += lowest + highest;
    }
}

/// Takes over the speed of scenery that is in the player's place, and returns the way out.
Vec3 PhysicsPlayer::GiveWay(const PhysicsNode& scenery, const Touch& touch) {
    if (SlopeOf(touch.normal) <= MAX_SLOPE) return {};
    const Vec3 out = touch.normal.y > 0 ? Level(touch.normal).Normalize() : touch.normal;
    Report(scenery, touch, velocity);
    velocity += out * Max(out.Dot(scenery.GetPointVelocity(center + touch.point) - velocity), 0.0f);
    return out * Min(CLEARANCE - touch.distance, MAX_PUSH_OUT);
}

/// Takes one step, and turns it along what is in the way.
void PhysicsPlayer::Advance(Vec3& step, const Vec3& wanted) {
    float left = 1; // of the step
    for (int turn = 0; turn < MAX_TURNS && left > 0; ++turn) {
        const Vec3 before = position, way = step * left;
        position += way;
        auto ground = FindGround(before);
        const auto obstacle = FindObstacle(before, ground);
        if (obstacle) {
            position = before + way * obstacle->touch.fraction;
            if (ground) ground = FindGround(before);
        }
        if (ground)
            StandOn(*ground);
        else if (!stepsDown)
            airborne = true; // who jumps from a lift has first been raised by it
        if (!obstacle) return;

        Hit(*obstacle, way * (1 - obstacle->touch.fraction));
        left *= 1 - obstacle->touch.fraction;
        if (Abs(obstacle->barrier.y) > MIN_SLIDE) {
            Deflect(step, obstacle->barrier);
        } else if (!TurnAlongWalls(step, wanted) && !(ground && PassEdge(step, *obstacle))) {
            if (ground) return;
            step = Vec3(0, step.y, 0);
        }
    }
}

/// In the air: ceilings press a step down, and steep faces press it aside.
void PhysicsPlayer::Deflect(Vec3& step, const Vec3& barrier) {
    const Vec3 out = barrier.y > 0 ? Level(barrier).Normalize() : barrier;
    step -= out * (barrier.Dot(step) / barrier.Dot(out));
}

/// Turns a step along the walls around the player, at the speed that it asked for. False if there is no way on, or only
/// one that leads back.
bool PhysicsPlayer::TurnAlongWalls(Vec3& step, const Vec3& wanted) {
    std::erase_if(walls, [&](const Wall& wall) { return Abs(wall.normal.Dot(position) - wall.offset) > WALL_REACH; });
    const float speed = Level(step).Length();
    Vec3 way = Level(step);
    for (const Wall& wall : walls) way -= wall.normal * Min(way.Dot(wall.normal), 0.0f);
    if (way.Length() <= MIN_SLIDE * speed || way.Dot(wanted) <= 0) return false;
    for (const Wall& wall : walls)
        if (way.Dot(wall.normal) < -MIN_SLIDE * speed) return false;
    step = way.Normalize() * speed + Vec3(0, step.y, 0);
    return true;
}

/// Whoever walks straight at something narrow goes past it on the side with more room.
bool PhysicsPlayer::PassEdge(Vec3& step, const Obstacle& obstacle) {
    if (walls.size() != 1 || obstacle.node->GetSettings().mass > 0) return false;
    const Vec3 here = position, way = Level(step).Normalize(), side = way.Cross(Vec3(0, SIDESTEP, 0));
    float most = MIN_GAP / GAP_REACH;
    Vec3 best;
    for (const Vec3& aside : {side, -side}) {
        position = here + aside + way * GAP_REACH;
        const auto blocked = FindObstacle(here + aside, FindGround(here + aside));
        const float room = blocked ? blocked->touch.fraction : 1;
        if (room <= most) continue;
        most = room;
        best = aside;
    }
    position = here;
    if (best == Vec3()) return false;
    step = best.Normalize() * Level(step).Length() + Vec3(0, step.y, 0);
    return true;
}

/// Takes the velocity from the way that the player really made. On the ground its feet wear off what others have given
/// it, and in the air that becomes its own.
void PhysicsPlayer::UpdateVelocity(const Vec3& start, float rise) {
    velocity = (position - start) / duration;
    if (!airborne) {
        velocity.y = Min(Min(velocity.y, Max(velocity.y - rise, platformVelocity.y)), 0.0f);
        const Vec3 direction = shove.Normalize();
        const float left = Clamp(velocity.Dot(direction), 0.0f, shove.Length());
        const float grip = Max(input.maxdecel, settings.kineticFriction * world->GetGravity().Length());
        velocity -= direction * left;
        shove = direction * Max(left - grip * duration, 0.0f);
    } else {
        shove = {};
    }
}

/// Lowers the foot to the first thing that passes the filter.
std::optional<PhysicsPlayer::Ground> PhysicsPlayer::DropFoot(const Vec3& start, float toY,
                                                             const GroundFilter& isGround) const {
    const Vec3 drop(0, toY - start.y, 0);
    const MovingShape foot{*GetShapes().foot, UprightAt(start), drop};
    std::optional<Ground> best;
    for (const Neighbour& other : nearby) {
        if (other.response != RESPONSE_COLLIDE || !other.IsNear(foot.shape, start, drop)) continue;
        if (other.node.MovesItself() && other.bounds.max.y > start.y) continue; // nobody stands on another's shins
        const auto touch = FindFirstTouch(foot, other.shape, best ? best->touch.fraction : 1,
                                          [&](const Touch& found) { return isGround(other.node, found); });
        if (touch && (!best || touch->fraction < best->touch.fraction)) best = {&other, *touch};
    }
    if (best) best->touch.point.y = start.y + drop.y * best->touch.fraction;
    return best;
}

/// The highest place to stand. Of a steep triangle that is its upper edge at most, and not one to the next triangle.
std::optional<PhysicsPlayer::Ground> PhysicsPlayer::PickGround(float fromY, float toY) {
    const auto normalOf = [](const Touch& touch) {
        const bool isInside = SlopeOf(touch.normal) <= MAX_SLOPE && touch.normal.y < UPRIGHT;
        return isInside && touch.facing != Vec3() && SlopeOf(touch.facing) > MAX_SLOPE ? touch.facing : touch.normal;
    };
    const auto goesOnAbove = [&](const PhysicsNode& node, const Touch& edge) {
        const Vec3 ahead = Level(edge.point - position).Normalize();
        const Vec3 above = Vec3(position.x, edge.point.y, position.z) + (ahead + Vec3(0, 1, 0)) * LOOK_STEP;
        return DropFoot(above, above.y, [&](const PhysicsNode& other, const Touch&) { return &other == &node; });
    };
    auto ground = DropFoot({position.x, fromY, position.z}, toY, [&](const PhysicsNode& node, const Touch& touch) {
        if (touch.fraction == 0) return false;
        const Vec3 normal = normalOf(touch);
        if (SlopeOf(normal) > MAX_SLOPE) return IsSideOfStep(node, touch.point, normal, fromY);
        const bool isEdge = touch.facing.y > MIN_SLIDE && SlopeOf(touch.facing) > MAX_SLOPE;
        return !isEdge || !goesOnAbove(node, touch);
    });
    if (ground && SlopeOf(normalOf(ground->touch)) > MAX_SLOPE) ground->touch.normal = Vec3(0, 1, 0);
    return ground;
}

/// Whether the player can go up a steep face, since that ends below `topY`. What is light and loose is kicked instead,
/// as a ball is.
bool PhysicsPlayer::IsSideOfStep(const PhysicsNode& node, const Vec3& point, const Vec3& normal, float topY) {
    const bool isBelowFeet = point.y < topY - STEP_HEIGHT - FOOT_GIVE;
    const bool leadsDown = Level(velocity - platformVelocity).Dot(normal) > REST_LIMIT;
    if (normal.y <= MIN_SLIDE || isBelowFeet || leadsDown) return false;
    for (const Side& side : sides)
        if (side.node == &node && (side.normal - normal).Length() < MIN_SLIDE) return side.isOfStep;

    const float mass = node.GetSettings().mass;
    const bool isKicked = mass > 0 && mass < settings.mass && IsLoose(node);
    sides.push_back({&node, normal, !isKicked && EndsBelow(point, normal, topY)});
    return sides.back().isOfStep;
}

/// Whether a slope of 45 degrees that begins where the face does would lead over it. At a corner, straight ahead may
/// lead past it, and so the way to the touched point must lead over it, too.
bool PhysicsPlayer::EndsBelow(const Vec3& point, const Vec3& normal, float topY) const {
    const Vec3 level = Level(normal);
    const float feetY = topY - STEP_HEIGHT;
    const float slopeY = feetY + (point.y - feetY) * normal.y / level.Length(); // below the edge of the foot
    const auto leadsOver = [&](const Vec3& way) {
        for (float reach = MIN_LOOK;;) {
            const Vec3 place = position + way * reach;
            const float height = Min(slopeY + reach, topY);
            const auto higher =
                DropFoot({place.x, topY, place.z}, height, [](const auto&, const auto&) { return true; });
            if (!higher || !(height < topY)) return !higher;
            reach = higher->touch.point.y - slopeY + LOOK_STEP; // the first place where the slope may be above that
        }
    };
    return leadsOver(-level.Normalize()) && leadsOver(Level(point - position).Normalize());
}

std::optional<PhysicsPlayer::Ground> PhysicsPlayer::FindGround(const Vec3& before) {
    const float reach = stepsDown ? STEP_HEIGHT : 0;
    auto ground = PickGround(Max(position.y, before.y) + STEP_HEIGHT, position.y - reach);
    if (!ground) return std::nullopt;

    // Whoever walks off a step does not fall, but goes down as on a slope of 45 degrees.
    const float walkedDown = before.y - (riding ? 0 : Level(position - before).Length());
    ground->height = Max(Min(position.y, walkedDown), ground->touch.point.y);
    return ground;
}

/// What is light may move and spin fast, but does not take a player along in an instant.
Vec3 PhysicsPlayer::LimitCarrying(const PhysicsNode& ground, const Vec3& groundVelocity) const {
    const float mass = ground.GetSettings().mass, gain = groundVelocity.Length() - carriedSpeed;
    const float most = Max(gain * Spread(mass / (mass + settings.mass), duration), FOOT_GRIP * duration);
    if (mass <= 0 || gain <= most) return groundVelocity;
    return groundVelocity.Normalize() * (carriedSpeed + most);
}

/// What a loose body gives the player, it loses. Whoever steps on it brings along its whole mass and, as far as that
/// helps, its own speed. Once the feet hold the two together, the player rides: it goes where the body goes, and slows
/// that down by no more than it weighs there, unless somebody has knocked at the body. Nobody rides on what rolls.
void PhysicsPlayer::ShareMomentum(const PhysicsNode& ground) {
    const bool isSame = former.body.lock().get() == &ground;
    const bool rides = isSame && former.carries && !footing.rolls;
    Vec3 before = Level(former.velocity);
    if (!isSame && !footing.rolls) {
        const Vec3 own = Level(velocity) - before, way = own.Normalize();
        before += way * Clamp(way.Dot(platformVelocity - before), 0.0f, own.Length());
    }
    const Vec3 lead = Level(rides ? ground.GetVelocity() - former.bodyVelocity : platformVelocity - before);
    footing.carries = isSame && (former.carries || lead.Length() < FOOT_GRIP * duration);
    if (rides) {
        const auto lose = [&](float load) { return lead * (load / (ground.GetSettings().mass + load)); };
        Vec3 loss = lose(Min(settings.mass, ground.GetSettings().mass * MAX_LOAD));
        if ((lead - loss).Length() > FOOT_GRIP * duration) loss = lose(settings.mass);
        footing.velocity = platformVelocity - loss;
        ground.GetBody()->SetVelocity(ground.GetVelocity() - loss);
    } else {
        const float share = ground.GetBody()->TakeAlong(settings.mass, footing.place, lead);
        platformVelocity = footing.velocity = platformVelocity - lead * (1 - share);
    }
    footing.bodyVelocity = ground.GetVelocity();
}

/// Presses below the middle of the feet. If that were where the player still is, its weight would drive a swing. What
/// is round is pressed in its middle, so that it does not roll. A see-saw also leans away below the feet at its raised
/// end, but towards its middle. It is pressed on the line from there to what the feet touch, which is the top of a
/// barrel that lies on a slope.
void PhysicsPlayer::PressOn(const Ground& ground, float weight) const {
    const auto& [below, touch, height] = ground;
    Vec3 middle = position + platformVelocity * (RIDE_DELAY * duration);
    middle.y = touch.point.y;
    const auto nearest = FindNearest(below->shape.shape, below->shape.pose.Inverse() * middle);
    const Vec3 point = nearest ? below->shape.pose * nearest->point : middle, force(0, -weight, 0);
    const Vec3 way = touch.point - point, side = (middle - point).Normalize();
    const Vec3 inner = below->bounds.center, line = Level(touch.point - inner).Normalize();
    const bool isOnRaisedEnd = Abs(side.Dot(way)) < FOOT_GIVE && side.Dot(Level(inner - point)) > 0;
    if (touch.normal.Dot(way) < FOOT_GIVE)
        below->node.AddPointForce(force, center + point, true);
    else if (isOnRaisedEnd)
        below->node.AddPointForce(force, center + inner + line * line.Dot(point - inner), true);
    else
        below->node.AddForce(force);
}

void PhysicsPlayer::StandOn(const Ground& ground) {
    const auto& [below, touch, height] = ground;
    PhysicsNode* const node = &below->node;
    position.y = height;
    airborne = false;
    groundNormal = touch.normal;
    const Vec3 point = below->shape.pose.Inverse() * position;
    const bool isLoose = footing.body.lock().get() == node ? footing.isLoose : IsLoose(*node);
    const bool rolls = Level(node->GetOmega()).Length() > below->bounds.size.Length() * ROLLING_SPEED;
    footing = {node->weak_from_this(), point, GetBounds(below->shape.shape).IntersectsPoint(point), isLoose, rolls};

    // Beyond its edge, a small thing that spins would lend the player far more speed than it has.
    footing.place = center + Max(Min(position, below->bounds.max), below->bounds.min);
    Vec3 groundVelocity = node->GetPointVelocity(footing.place);
    // Scenery gives the way round the bend by itself, and what rolls may turn too fast to foresee it.
    if (node->GetSettings().mass > 0 && !rolls)
        groundVelocity += node->GetOmega().Cross(groundVelocity - node->GetVelocity()) * (duration / 2);
    platformVelocity = isLoose ? groundVelocity : LimitCarrying(*node, groundVelocity);

    // Standing, the player falls onto the ground by what gravity adds in each step.
    const float fall = Clamp((groundVelocity.y - velocity.y) / duration, 0.0f, world->GetGravity().Length());
    const float load = Min(settings.mass, node->GetSettings().mass * MAX_LOAD);
    if (load * fall > 0) PressOn(ground, load * fall);

    const float landingSpeed = wasStanding ? 0 : Max(groundVelocity.y - velocity.y, 0.0f) * groundNormal.y;
    velocity.y = Max(velocity.y, groundVelocity.y);
    world->AddContact(*this, *node, center + touch.point, -groundNormal, landingSpeed, touch.faces[1]);
}

/// The first thing on the way from `before` to the position. Whoever stands at the end of it walks there at that
/// height.
std::optional<PhysicsPlayer::Obstacle> PhysicsPlayer::FindObstacle(const Vec3& before,
                                                                   const std::optional<Ground>& ground) const {
    Vec3 start = before, way = position - before;
    if (ground) {
        start.y = ground->height;
        way.y = 0;
    }
    const bool climbs = ground && ground->height > before.y;

    // Ground is for FindGround(), and steep faces act as walls. So do ceilings for those who stand.
    const auto findBarrier = [&](const Vec3& normal) {
        if (SlopeOf(normal) <= MAX_SLOPE) return Vec3();
        if (normal.y >= -MIN_SLIDE && (ground || normal.y <= MIN_SLIDE)) return Level(normal).Normalize();
        if (!ground) return normal;
        const Vec3& up = ground->touch.normal;
        const Vec3 level = Level(normal) - Level(up) * (normal.y / up.y);
        if (level.Length() > MIN_SLIDE) return level.Normalize();
        return climbs ? -way.Normalize() : Vec3(); // a step up, to where there is no room
    };
    const float least = -MIN_APPROACH * way.Length();
    const auto isAhead = [&](const Touch& touch) { return findBarrier(touch.normal).Dot(way) < least; };

    std::optional<Obstacle> first;
    for (const Neighbour& other : nearby) {
        if (other.response != RESPONSE_COLLIDE || (riding && other.rides)) continue;
        for (const CollisionShape* part : GetParts()) {
            if (!other.IsNear(*part, start, way)) continue;
            const auto touch =
                FindFirstTouch({*part, UprightAt(start), way}, other.shape, first ? first->touch.fraction : 1, isAhead);
            if (touch && (!first || touch->fraction < first->touch.fraction))
                first = {&other.node, *touch, findBarrier(touch->normal)};
        }
    }
    if (first) {
        float& fraction = first->touch.fraction;
        fraction = Max(fraction + CLEARANCE / first->barrier.Dot(way), 0.0f);
    }
    return first;
}

/// Pushes what has cost the player the rest of its way, and remembers walls.
void PhysicsPlayer::Hit(const Obstacle& obstacle, const Vec3& rest) {
    const auto& [node, touch, barrier] = obstacle;
    if (Abs(barrier.y) <= MIN_SLIDE) walls.push_back({barrier, barrier.Dot(position)});
    Push(*node, center + touch.point, barrier * barrier.Dot(rest));
    Report(*node, touch, velocity);
}

void PhysicsPlayer::TellTriggers() {
    for (const Neighbour& other : nearby)
        if (other.response != RESPONSE_COLLIDE) TellTrigger(other);
}

/// Once in each update, whether the player walks or stands there.
void PhysicsPlayer::TellTrigger(const Neighbour& trigger) {
    if (std::ranges::find(triggers, &trigger.node) != triggers.end()) return;
    const auto [upper, shin] = GetParts();
    auto touches = Overlaps(*upper, trigger);
    if (touches.empty() && trigger.response == RESPONSE_SENSOR) touches = Overlaps(*shin, trigger);
    if (touches.empty()) return;
    triggers.push_back(&trigger.node);
    if (trigger.response == RESPONSE_SENSOR)
        Report(trigger.node, std::ranges::min(touches, {}, &Touch::distance), velocity);
    else
        world->AddContact(*this, trigger.node);
}

void PhysicsPlayer::Report(const PhysicsNode& other, const Touch& touch, const Vec3& ownVelocity) {
    const Vec3 point = center + touch.point;
    const float speed = touch.normal.Dot(other.GetPointVelocity(point) - ownVelocity);
    world->AddContact(*this, other, point, touch.normal, Max(speed, 0.0f), touch.faces[1]);
}

/// Hands over the momentum that the body took from the player, as far as the player's strength goes. Nobody drives a
/// cart by pushing at its front from within, since the feet push back.
void PhysicsPlayer::Push(PhysicsNode& other, const Vec3& point, const Vec3& overlap) {
    const float otherMass = other.GetSettings().mass;
    if (otherMass <= 0 || (footing.isWithin && footing.body.lock().get() == &other)) return;
    const float sharedMass = settings.mass * otherMass / (settings.mass + otherMass);
    const float force = Min(sharedMass * overlap.Length() / (duration * duration),
                            Min(settings.mass * PUSH_STRENGTH, otherMass * MAX_PUSH) / parts);
    other.AddPointForce(overlap.Normalize() * force, point, true);
}

void PhysicsPlayer::Publish() {
    const Vec3 before = matrix.GetPosition();
    const Vec3 place = center + position;
    Vec3 shown = place;
    if (before.y < place.y) shown.y = Mix(before.y, place.y, Spread(STEP_EASING, duration));

    Mat4 pose = matrix;
    pose.SetPosition(shown);
    OnMoved(pose);
    if (shown.DistanceToPoint(before) > TOUCH_DISTANCE) body->MatrixChanged();
    resting = triggers.empty() && !airborne && (velocity + shove).Length() + platformVelocity.Length() < REST_LIMIT &&
              place.y - shown.y < REST_LIMIT;

    // Whoever stands on the ground cannot be pressed into it.
    body->AllowLifting(airborne);
    if (settings.mass > 0) body->SetVelocity(velocity + shove);
    NoteSolidState();
}

void PhysicsPlayer::NoteSolidState() {
    solidPosition = body->GetPosition();
    solidVelocity = body->GetVelocity();
}

} // namespace BrelkEngine::Physics
