#include "Classes/Physics/PhysicsPlayer.h"

#include "Classes/Core/GameEngine.h"
#include "Classes/Math/Transform.h"
#include "Classes/Physics/PhysicsShape.h"
#include "Classes/Physics/PhysicsWorld.h"
#include "Classes/Physics/Solver3D/Body3D.h"
#include "Classes/Physics/Solver3D/Proximity.h"
#include "Classes/Physics/Solver3D/Simulation3D.h"

namespace BrelkEngine::Physics {
namespace {

constexpr int SUBSTEPS = 8;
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

constexpr float AIR_CONTROL = 0.05f;      ///< The share of the input in the wanted velocity.
constexpr float AIR_ACCELERATION = 0.25f; ///< The share of the acceleration that is left.
constexpr float MAX_SLIDE_GAIN = 100;
constexpr float STEP_EASING = 0.75f; ///< The share of a rise that the entity follows in one step.
constexpr float REST_LIMIT = 0.01f;

/// The cosine of the angle between a player's way and a wall up to which it walks straight at that. The normal of a
/// round shape is no more exact.
constexpr float HEAD_ON = 0.9998f;

/// The most that a player weighs on a body, in masses of that body. More would topple light crates.
constexpr float MAX_LOAD = 2;

/// The most that a player pushes with, in newtons for each kilogram of its own.
constexpr float PUSH_STRENGTH = 10;

std::shared_ptr<PhysicsShape> MakeCylinder(float radius, float bottom, float top) {
    auto shape = std::make_shared<PhysicsShape>(ShapeKind::Cylinder);
    shape->size = Vec3(2 * radius, top - bottom, 2 * radius);
    shape->offset = Vec3(0, (bottom + top) / 2, 0);
    return shape;
}

/// Shared by all players.
struct Shapes {
    static CollisionShape Make(float radius, float bottom, float top) {
        return CollisionShape(*MakeCylinder(radius, bottom, top), Vec3(1), CollisionShape::SOLVER_MARGIN);
    }

    const CollisionShape standing = Make(PhysicsPlayer::RADIUS, PhysicsPlayer::STEP_HEIGHT, PhysicsPlayer::HEIGHT);
    const CollisionShape crouching =
        Make(PhysicsPlayer::RADIUS, PhysicsPlayer::STEP_HEIGHT, PhysicsPlayer::CROUCHED_HEIGHT);
    const CollisionShape headroom = Make(FOOT_RADIUS, PhysicsPlayer::CROUCHED_HEIGHT, PhysicsPlayer::HEIGHT);
    const CollisionShape foot = Make(FOOT_RADIUS, 0, PhysicsPlayer::STEP_HEIGHT);
    const CollisionShape shin = Make(SHIN_RADIUS, SHIN_BOTTOM, PhysicsPlayer::STEP_HEIGHT);
};

const Shapes& GetShapes() {
    return Core::Global<const Shapes>();
}

Vec3 Level(const Vec3& vector) {
    return {vector.x, 0, vector.z};
}

float SlopeOf(const Vec3& normal) {
    return ACos(Clamp(normal.y, -1.0f, 1.0f));
}

/// Turns a step that was blocked along the obstacle, at the speed that it asked for.
void Redirect(Vec3& step, const Vec3& made, const Vec3& velocity) {
    const float wanted = Level(step).Length(), got = Level(made).Length();
    const float agreement = Level(velocity).Normalize().Dot(Level(made).Normalize());
    if (got >= wanted || got == 0 || agreement <= 0) return;

    // Walking straight at a wall leaves only rounding to go by.
    const float gain = Min(wanted / got, MAX_SLIDE_GAIN) * Min(agreement * MAX_SLIDE_GAIN, 1.0f);
    step = Level(made) * gain + Vec3(0, step.y, 0);
}

} // namespace

struct PhysicsPlayer::Ground {
    PhysicsNode* node;
    Touch touch;
};

/// A body that the player may meet in this update, as seen from `center`. None of them moves meanwhile.
struct PhysicsPlayer::Neighbour {
    Body3D& body;
    int response;
    PlacedShape placed;
    Aabb bounds;

    /// Whether a part of the player touches the bounds on its way.
    bool IsNear(const CollisionShape& part, const Vec3& place, const Vec3& travel = {}) const {
        const Vec3 low = part.GetBounds().min + place + Min(travel, Vec3()) - TOUCH_DISTANCE;
        const Vec3 high = part.GetBounds().max + place + Max(travel, Vec3()) + TOUCH_DISTANCE;
        return low.x <= bounds.max.x && low.y <= bounds.max.y && low.z <= bounds.max.z && high.x >= bounds.min.x &&
               high.y >= bounds.min.y && high.z >= bounds.min.z;
    }
};

/// A body that the player is being pushed out of.
struct PhysicsPlayer::Obstacle {
    PhysicsNode& node;
    Vec3 step;          ///< The player's last own move.
    Vec3 entryVelocity; ///< The player's.
    Vec3 lowest = {};   ///< Of the corrections, on each axis.
    Vec3 highest = {};
};

void PhysicsPlayer::Build() {
    if (!world || world->GetDimension() != Dimension::Three) return;
    shape = std::make_shared<PhysicsShape>(ShapeKind::Compound);
    shape->subShapes = {MakeCylinder(RADIUS, STEP_HEIGHT, HEIGHT),
                        MakeCylinder(SOLID_SHIN_RADIUS, SOLID_BOTTOM, STEP_HEIGHT)};
    PhysicsNode::Build();
    NoteSolidState();
}

const CollisionShape& PhysicsPlayer::GetUpperShape() const {
    return crouched ? GetShapes().crouching : GetShapes().standing;
}

Body3D& PhysicsPlayer::GetSolid() const {
    return static_cast<Body3D&>(*body);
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

    Recenter();
    triggers.clear();
    const auto found = FindNearby(seconds);
    nearby = found;
    UpdateCrouch();
    if (settings.mass > 0) {
        Accelerate(seconds);
        Move(seconds);
    }
    input.jump = 0;
    nearby = {};
    Publish();
}

/// The solver has let other bodies push the player's. What that did beyond the player's own motion is taken over here.
void PhysicsPlayer::TakeShoves() {
    const Vec3 place = solidPosition, speed = solidVelocity;
    NoteSolidState();
    position += solidPosition - place;
    shove += solidVelocity - speed;
    if (shove.Length() > REST_LIMIT) resting = false;
}

void PhysicsPlayer::Recenter() {
    const Vec3 before = std::exchange(center, center + position);
    position -= center - before;
}

std::vector<PhysicsPlayer::Neighbour> PhysicsPlayer::FindNearby(float seconds) const {
    const Vec3 reach = Vec3(RADIUS, 0, RADIUS) + SEARCH_MARGIN + Abs(velocity + shove) * seconds;
    auto& simulation = static_cast<Simulation3D&>(world->GetSimulation());
    std::vector<Neighbour> found;
    for (Body3D* other : simulation.FindBodies(Aabb(center - reach, center + reach + Vec3(0, HEIGHT, 0)))) {
        const int response = world->GetCollisionResponse(*this, other->GetNode());
        if (other == body.get() || response == RESPONSE_NONE) continue;
        btTransform pose = other->GetPose();
        pose.setOrigin(pose.getOrigin() - ToBullet(center));
        const CollisionShape& solid = other->GetCollision();
        found.push_back({*other, response, {solid, pose}, TransformAABB(solid.GetBounds(), FromBullet(pose))});
    }
    return found;
}

std::vector<Touch> PhysicsPlayer::Overlaps(const CollisionShape& part, const Neighbour& other) const {
    if (!other.IsNear(part, position)) return {};
    return FindOverlaps({part, Translation(position)}, other.placed, groundNormal);
}

void PhysicsPlayer::UpdateCrouch() {
    const auto blocksHead = [&](const Neighbour& other) {
        return other.response == RESPONSE_COLLIDE && !Overlaps(GetShapes().headroom, other).empty();
    };
    crouched = input.crouch || (crouched && std::ranges::any_of(nearby, blocksHead));
}

void PhysicsPlayer::Accelerate(float seconds) {
    Vec3 wanted = Quat(Vec3(0, input.angle, 0)) * Vec3(input.strafe, 0, input.move);
    if (airborne) wanted = Mix(velocity - platformVelocity, wanted, AIR_CONTROL);
    wanted = Level(wanted + platformVelocity);
    if (airborne) platformVelocity = {};

    const float acceleration = input.maxaccel * seconds;
    float limit = airborne ? acceleration * AIR_ACCELERATION : acceleration;
    if (wanted.Length() < Level(velocity).Length()) limit = airborne ? 0 : input.maxdecel * seconds;
    const Vec3 change = wanted - Level(velocity);
    Vec3 walk = Level(velocity) + change.Normalize() * Min(change.Length(), limit);
    if (wanted != Vec3()) walk = wanted.Normalize() * MoveTowards(wanted.Length(), walk.Length(), acceleration);

    velocity = walk + Vec3(0, velocity.y, 0);
    if (settings.gravityMode) velocity += world->GetGravity() * seconds;
    if (input.jump > 0) velocity.y = input.jump + platformVelocity.y;
    stepsDown = !airborne && velocity.y < 0;

    if (!airborne) {
        const Vec3 level = Level(velocity);
        Vec3 along = Vec3(level.x, -level.Dot(groundNormal) / groundNormal.y, level.z).Normalize() * level.Length();
        along.y = Max(along.y, 0.0f);
        velocity = along + Vec3(0, velocity.y, 0);
    }
    wasStanding = !std::exchange(airborne, true);
}

void PhysicsPlayer::Move(float seconds) {
    const Vec3 start = position;
    Vec3 step = velocity * seconds / SUBSTEPS;
    for (int i = 0; i < SUBSTEPS; ++i) {
        position += shove * seconds / SUBSTEPS;
        const Vec3 before = position;
        position += step;
        GroundTest(before, seconds);
        Collide(step, seconds);
        Redirect(step, position - before, velocity);
    }
    UpdateVelocity(start, seconds);
}

/// Takes the velocity from the way that the player really made, without that out of scenery which it was inside of. On
/// the ground its feet wear off what others have given it, and in the air that becomes its own.
void PhysicsPlayer::UpdateVelocity(const Vec3& start, float seconds) {
    velocity = (position - start) / seconds;
    for (const auto& [normal, speed] : exits) velocity -= normal * Max(velocity.Dot(normal) - speed, 0.0f);
    exits.clear();
    if (!airborne) {
        velocity.y = Min(velocity.y, 0.0f);
        const Vec3 direction = shove.Normalize();
        const float left = Clamp(velocity.Dot(direction), 0.0f, shove.Length());
        const float grip = Max(input.maxdecel, settings.kineticFriction * world->GetGravity().Length());
        velocity -= direction * left;
        shove = direction * Max(left - grip * seconds, 0.0f);
    } else {
        shove = {};
    }
}

/// The highest place to stand that the foot meets on its way down.
std::optional<PhysicsPlayer::Ground> PhysicsPlayer::PickGround(float fromY, float toY) const {
    const Vec3 start(position.x, fromY, position.z), drop(0, toY - fromY, 0);
    const PlacedShape foot{GetShapes().foot, Translation(start), drop};

    const auto isGround = [](const Touch& touch) { return touch.fraction > 0 && SlopeOf(touch.normal) <= MAX_SLOPE; };

    std::optional<Ground> best;
    for (const Neighbour& other : nearby) {
        if (other.response != RESPONSE_COLLIDE || !other.IsNear(foot.shape, start, drop)) continue;
        const auto touch = FindFirstTouch(foot, other.placed, best ? best->touch.fraction : 1, isGround);
        if (touch && (!best || touch->fraction < best->touch.fraction)) best = {&other.body.GetNode(), *touch};
    }
    if (best) best->touch.point.y = fromY + drop.y * best->touch.fraction;
    return best;
}

void PhysicsPlayer::GroundTest(const Vec3& before, float seconds) {
    const float reach = stepsDown ? STEP_HEIGHT : 0;
    const auto ground = PickGround(Max(position.y, before.y) + STEP_HEIGHT, position.y - reach);
    if (!ground) return;
    const auto& [node, touch] = *ground;

    // Whoever walks off a step does not fall, but goes down as on a slope of 45 degrees.
    const float walkedDown = before.y - Level(position - before).Length();
    position.y = Max(Min(position.y, walkedDown), touch.point.y);
    airborne = false;
    groundNormal = touch.normal;
    platformVelocity = node->GetPointVelocity(center + position);

    // Standing, the player falls onto the ground by what gravity adds in each step.
    const float fall = Clamp((platformVelocity.y - velocity.y) / seconds, 0.0f, world->GetGravity().Length());
    const float load = Min(settings.mass, node->GetSettings().mass * MAX_LOAD);
    node->AddPointForce(Vec3(0, -load * fall, 0), center + position, true);

    const float landingSpeed = wasStanding ? 0 : Max(platformVelocity.y - velocity.y, 0.0f) * groundNormal.y;
    velocity.y = Max(velocity.y, platformVelocity.y);
    world->AddContact(*this, *node, center + touch.point, -groundNormal, landingSpeed, touch.faces[1]);
}

void PhysicsPlayer::Collide(const Vec3& step, float seconds) {
    const Vec3 entryVelocity = velocity;
    for (const Neighbour& other : nearby) {
        if (other.response != RESPONSE_COLLIDE) {
            TellTrigger(other);
            continue;
        }

        Obstacle obstacle{other.body.GetNode(), step, entryVelocity};
        for (const Touch& touch : Overlaps(GetUpperShape(), other)) Resolve(obstacle, Part::Upper, touch, seconds);
        for (const Touch& touch : Overlaps(GetShapes().shin, other)) Resolve(obstacle, Part::Foot, touch, seconds);
        position += obstacle.lowest + obstacle.highest;
    }
}

/// Once in each update, whether the player walks or stands there.
void PhysicsPlayer::TellTrigger(const Neighbour& trigger) {
    if (std::ranges::find(triggers, &trigger.body) != triggers.end()) return;
    auto touches = Overlaps(GetUpperShape(), trigger);
    if (touches.empty() && trigger.response == RESPONSE_SENSOR) touches = Overlaps(GetShapes().shin, trigger);
    if (touches.empty()) return;
    triggers.push_back(&trigger.body);
    if (trigger.response == RESPONSE_SENSOR)
        Report(trigger.body.GetNode(), std::ranges::min(touches, {}, &Touch::distance), velocity);
    else
        world->AddContact(*this, trigger.body.GetNode());
}

void PhysicsPlayer::Report(const PhysicsNode& other, const Touch& touch, const Vec3& ownVelocity) {
    const Vec3 point = center + touch.point;
    const float speed = touch.normal.Dot(other.GetPointVelocity(point) - ownVelocity);
    world->AddContact(*this, other, point, touch.normal, Max(speed, 0.0f), touch.faces[1]);
}

void PhysicsPlayer::Resolve(Obstacle& obstacle, Part part, Touch touch, float seconds) {
    // Ground is for GroundTest() to find, and steep faces act as walls.
    Vec3& normal = touch.normal;
    if (SlopeOf(normal) <= MAX_SLOPE) return;
    if (normal.y > 0 || part == Part::Foot) normal = Level(normal).Normalize();
    if (normal == Vec3()) return;
    if (const Vec3 way = Level(obstacle.step).Normalize(); normal.Dot(way) < -HEAD_ON) normal = -way;

    // Scenery moves the player out of its way. Bodies with a mass are parted by the solver, which weighs them against
    // each other, and here the player only takes back its own step.
    const bool isLoose = obstacle.node.GetSettings().mass > 0;
    const float ownShare = isLoose ? Max(-normal.Dot(obstacle.step), 0.0f) : MAX_PUSH_OUT;
    const Vec3 correction = normal * Min(-touch.distance, ownShare);
    if (!isLoose) {
        const Vec3 sceneryVelocity = obstacle.node.GetPointVelocity(center + touch.point);
        const float speed = Max(normal.Dot(sceneryVelocity), normal.Dot(velocity + shove));
        exits.push_back({normal, Max(speed, 0.0f)});
    }
    obstacle.lowest = Min(obstacle.lowest, correction);
    obstacle.highest = Max(obstacle.highest, correction);
    Push(obstacle.node, center + touch.point, -correction, seconds);
    Report(obstacle.node, touch, obstacle.entryVelocity);
}

/// Hands over the momentum that the body took from the player, as far as the player's strength goes.
void PhysicsPlayer::Push(PhysicsNode& other, const Vec3& point, const Vec3& overlap, float seconds) {
    const float otherMass = other.GetSettings().mass;
    if (otherMass <= 0) return;
    const float sharedMass = settings.mass * otherMass / (settings.mass + otherMass);
    const float force =
        Min(sharedMass * overlap.Length() / (seconds * seconds), settings.mass * PUSH_STRENGTH / SUBSTEPS);
    other.AddPointForce(overlap.Normalize() * force, point, true);
}

void PhysicsPlayer::Publish() {
    const Vec3 before = matrix.GetPosition();
    const Vec3 place = center + position;
    Vec3 shown = place;
    if (before.y < place.y) shown.y = Mix(before.y, place.y, STEP_EASING);

    Mat4 pose = matrix;
    pose.SetPosition(shown);
    OnMoved(pose);
    if (shown.DistanceToPoint(before) > TOUCH_DISTANCE) body->MatrixChanged();
    resting = triggers.empty() && !airborne && (velocity + shove).Length() + platformVelocity.Length() < REST_LIMIT &&
              place.y - shown.y < REST_LIMIT;

    // Whoever stands on the ground cannot be pressed into it.
    GetSolid().GetRigidBody().setLinearFactor({1, airborne ? 1.0f : 0.0f, 1});
    if (settings.mass > 0) body->SetVelocity(velocity + shove);
    NoteSolidState();
}

void PhysicsPlayer::NoteSolidState() {
    solidPosition = FromBullet(GetSolid().GetPose().getOrigin());
    solidVelocity = body->GetVelocity();
}

} // namespace BrelkEngine::Physics
