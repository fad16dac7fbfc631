#include "Classes/Scene/Entity.h"

#include "Classes/Core/ObjectPool.h"
#include "Classes/Core/Report.h"
#include "Classes/Core/ScopedFlag.h"
#include "Classes/Physics/Collider.h"
#include "Classes/Physics/Joint.h"
#include "Classes/Physics/PhysicsPlayer.h"
#include "Classes/Physics/PhysicsThreadManager.h"
#include "Classes/Scene/EntityPhysics.h"
#include "Classes/Scene/EntityPlacement.h"
#include "Classes/Scene/World.h"

#include <utility>

namespace BrelkEngine {
namespace {

using Physics::BodySettings;
using Physics::PhysicsNode;
using Physics::PhysicsPlayer;

/// Says so when not. A body with such a surface would stay where it touches another, or fall through it.
bool IsNumber(const Vec2& values, const char* what) {
    const bool valid = !std::isnan(values.x) && !std::isnan(values.y);
    if (!valid) Print(String("Error: ") + what + " must be a number.");
    return valid;
}

/// Whether the mode alone calls for a body.
bool NeedsBody(PhysicsMode mode) {
    return mode == PHYSICS_RIGIDBODY || mode == PHYSICS_PLAYER || mode == PHYSICS_2D;
}

Vec3 ToGlobal(const Entity& entity, const Vec3& vector, bool isGlobal) {
    return isGlobal ? vector : entity.GetQuaternion(true) * vector;
}

Vec3 FromGlobal(const Entity& entity, const Vec3& vector, bool keepGlobal) {
    return keepGlobal ? vector : entity.GetQuaternion(true).Inverse() * vector;
}

} // namespace

template <class Method, class... Arguments>
void Entity::PostToBody(Method method, Arguments... arguments) {
    const auto home = body ? GetWorld() : nullptr;
    if (!home) return;
    FlushPhysicsMatrix();
    home->physicsThread->Post(method, body, std::move(arguments)...);
}

template <class T>
void Entity::ChangeBodySetting(T BodySettings::* setting, const std::type_identity_t<T>& value) {
    if (value == physics.settings.*setting) return;
    physics.settings.*setting = value;
    if (body) PostToBody(&PhysicsNode::SetSettings, GetBodySettings());
}

bool Entity::IsMovedByPhysics() const {
    return physics.settings.mass > 0 && physics.mode != PHYSICS_KINEMATICBODY && placement.attachedBone.expired();
}

BodySettings Entity::GetBodySettings() const {
    BodySettings settings = physics.settings;
    if (!IsMovedByPhysics()) settings.mass = 0;
    return settings;
}

void Entity::BuildPhysicsBody() {
    if (physics.mode == PHYSICS_DISABLED) physics.mode = PHYSICS_RIGIDBODY;
    const auto home = GetWorld();
    if (body || physics.awaitsBody || !home) return;

    const auto& mirror = home->physicsThread->GetWorld();
    if (physics.mode == PHYSICS_PLAYER)
        body = std::make_shared<PhysicsPlayer>(mirror, Self<Entity>(), GetBodySettings(), ownMatrix);
    else if (physics.mode == PHYSICS_RIGIDBODY || physics.mode == PHYSICS_KINEMATICBODY || physics.mode == PHYSICS_2D)
        body = Core::MakePooled<PhysicsNode>(mirror, Self<Entity>(), GetBodySettings(), ownMatrix);

    NoteBodyPlace();
    physics.positionStamp = home->physicsThread->GetNextStep();
    if (physics.collider) PostToBody(&PhysicsNode::SetShape, physics.collider->GetShape());
    PostToBody(&PhysicsNode::Build);
    if (const auto above = physics.carrier.lock()) PostToBody(&PhysicsNode::SetCarrier, above);
    UpdateCarrierOfKids();
    for (const auto& joint : physics.joints.Lock()) joint->Reconnect();
}

void Entity::ChangePhysics(const std::function<void()>& change) {
    {
        const ScopedFlag guard(physics.awaitsBody);
        change();
    }
    if (NeedsBody(physics.mode) ||
        (physics.mode == PHYSICS_KINEMATICBODY && (physics.collider || physics.settings.mass > 0)))
        BuildPhysicsBody();
}

void Entity::DestroyPhysicsBody() {
    if (!body) return;
    // The command takes the last reference along, so that the body ends on the physics thread.
    if (const auto home = GetWorld()) home->physicsThread->Post(&PhysicsNode::DestroyBody, std::move(body));
    body.reset();
    UpdateCarrierOfKids();
}

std::shared_ptr<PhysicsNode> Entity::GetCarrierOfKids() const {
    return body && IsMovedByPhysics() ? body : physics.carrier.lock();
}

void Entity::UpdateCarrier() {
    const auto owner = placement.boneOwner.lock(), above = owner ? owner : GetParent();
    const auto value = above ? above->GetCarrierOfKids() : nullptr;
    if (value == physics.carrier.lock()) return;
    physics.carrier = value;
    PostToBody(&PhysicsNode::SetCarrier, value);
    UpdateCarrierOfKids();
}

void Entity::UpdateCarrierOfKids() {
    for (const auto& kid : ownKids) kid->UpdateCarrier();
    if (carriesAttachments)
        for (const auto& entity : FindAttachments()) entity->UpdateCarrier();
}

void Entity::QueuePhysicsMatrix() {
    if (physics.followsBody || bodyMatrixMark.IsWaiting()) return;
    if (const auto home = GetWorld()) home->movedBodies.Add(*this);
}

void Entity::FlushPhysicsMatrix() {
    const auto home = bodyMatrixMark.IsWaiting() ? GetWorld() : nullptr;
    if (home && home->movedBodies.Remove(*this)) SendPhysicsMatrix(*home);
}

void Entity::SendPhysicsMatrix(World& home) {
    // The entity's position is a step old. A script that only turns it, perhaps in every frame, must not hold it back.
    const bool moved = physics.hasMoved || !IsMovedByPhysics();
    NoteBodyPlace();
    physics.rotationStamp = home.physicsThread->GetNextStep();
    if (moved) {
        physics.positionStamp = physics.rotationStamp;
        home.physicsThread->Post(&PhysicsNode::SetMatrix, body, ownMatrix);
    } else {
        home.physicsThread->Post(&PhysicsNode::SetOrientation, body, ownMatrix);
    }
}

void Entity::NoteBodyPlace() {
    physics.hasMoved = false;
    physics.bodyShape = GetBodyPlace(ownMatrix).Inverse() * ownMatrix;
}

void Entity::ApplyBodyState(const Physics::PhysicsBodyDescription& state, uint64_t step) {
    FlushPhysicsMatrix(); // a collision handler may just have moved the entity
    if (!body || !IsMovedByPhysics() || step < physics.positionStamp) return;

    Mat4 placed = step >= physics.rotationStamp ? state.matrix * physics.bodyShape : ownMatrix;
    placed.SetPosition(state.matrix.GetPosition());
    {
        const ScopedFlag guard(physics.followsBody);
        SetMatrix(placed, true);
    }

    physics.hasMoved = false;
    physics.velocity = state.velocity;
    SetSoundVelocity(physics.velocity);
    physics.omega = state.omega;
    physics.airborne = state.airborne;
    physics.crouched = state.crouched;
}

void Entity::SetPhysicsMode(PhysicsMode mode) {
    if (mode == physics.mode) return;
    const bool wasMoving = IsMovedByPhysics();
    physics.mode = mode;
    const bool needsNewBody = NeedsBody(mode);
    if (needsNewBody || mode == PHYSICS_DISABLED) DestroyPhysicsBody();
    if (needsNewBody) return BuildPhysicsBody();
    PostToBody(&PhysicsNode::SetSettings, GetBodySettings());
    UpdateMobility(wasMoving);
}

void Entity::FollowBone(const std::shared_ptr<Bone>& bone, const std::shared_ptr<Entity>& owner) {
    const bool wasMoving = IsMovedByPhysics();
    placement.attachedBone = bone;
    placement.boneOwner = owner;
    PostToBody(&PhysicsNode::SetSettings, GetBodySettings());
    UpdateMobility(wasMoving);
    UpdateCarrier();
}

PhysicsMode Entity::GetPhysicsMode() const {
    return physics.mode;
}

void Entity::UpdateMobility(bool wasMoving) {
    if (wasMoving == IsMovedByPhysics()) return;
    if (wasMoving) {
        PostToBody(&PhysicsNode::SetMatrix, matrix); // the body is a step ahead
        physics.velocity = physics.omega = {};
        SetSoundVelocity({});
    }
    UpdateCarrierOfKids();
}

void Entity::SetMass(float value) {
    if (value == physics.settings.mass) return;
    if (!Physics::IsUsableMass(value)) return Print("Error: A mass of " + String(value) + " cannot be simulated.");
    const bool wasMoving = IsMovedByPhysics();
    ChangeBodySetting(&BodySettings::mass, Max(value, 0.0f));
    UpdateMobility(wasMoving);
    BuildPhysicsBody();
}

float Entity::GetMass() const {
    return physics.settings.mass;
}

void Entity::SetPhysicsFlag(bool value) {
    physics.flag = value;
}

bool Entity::GetPhysicsFlag() const {
    return physics.flag;
}

void Entity::SetPhysicsValue(int value) {
    physics.value = value;
}

int Entity::GetPhysicsValue() const {
    return physics.value;
}

void Entity::SetCollider(std::shared_ptr<Collider> value) {
    physics.lacksCollider = false;
    if (value == physics.collider) return;
    physics.collider = std::move(value);
    UpdateNavigation();
    if (!physics.collider) {
        if (physics.settings.mass == 0) DestroyPhysicsBody();
    } else if (body) {
        PostToBody(&PhysicsNode::SetShape, physics.collider->GetShape());
    } else {
        const bool flat =
            physics.collider->GetKind() == ShapeKind::Rectangle2D || physics.collider->GetKind() == ShapeKind::Circle2D;
        if (flat && physics.mode == PHYSICS_DISABLED) physics.mode = PHYSICS_2D;
        BuildPhysicsBody();
    }
}

void Entity::DropCollider() {
    physics.collider.reset();
    UpdateNavigation();
    DestroyPhysicsBody();
    if (physics.settings.mass > 0) BuildPhysicsBody();
}

void Entity::ResetBody() {
    if (physics.settings.mass == 0) return;
    PostToBody(&PhysicsNode::SetMatrix, ownMatrix);
    PostToBody(&PhysicsNode::SetVelocity, physics.velocity);
    PostToBody(&PhysicsNode::SetOmega, physics.omega);
}

bool Entity::BuildCollider(bool convex, bool recursive) {
    std::vector<std::shared_ptr<Mesh>> meshes;
    GatherMeshes(meshes, Self<Entity>(), convex, recursive);

    std::vector<std::shared_ptr<Collider>> members;
    for (const auto& mesh : meshes)
        if (auto member = convex ? CreateConvexHullCollider(mesh) : CreateMeshCollider(mesh))
            members.push_back(std::move(member));
    if (members.empty()) return false;
    SetCollider(CreateCompoundCollider(members));
    return true;
}

void Entity::ClearCollider(int) {
    SetCollider(nullptr);
}

void Entity::SetCollisionType(int type, bool recursive) {
    ChangeBodySetting(&BodySettings::collisionType, type);
    if (recursive)
        for (const auto& kid : ownKids) kid->SetCollisionType(type, true);
}

int Entity::GetCollisionType() const {
    return physics.settings.collisionType;
}

void Entity::SetCollisionReporting(bool value) {
    ChangeBodySetting(&BodySettings::reportsCollisions, value);
}

bool Entity::GetCollisionReporting() const {
    return physics.settings.reportsCollisions;
}

void Entity::SetCollisionCallback(bool value) {
    if (value == physics.collisionCallback) return;
    physics.collisionCallback = value;
    if (value) SetCollisionReporting(true);
}

void Entity::SetFriction(float kineticFriction, float staticFriction) {
    if (!IsNumber({kineticFriction, staticFriction}, "Friction")) return;
    ChangeBodySetting(&BodySettings::staticFriction, staticFriction);
    ChangeBodySetting(&BodySettings::kineticFriction, kineticFriction);
}

Vec2 Entity::GetFriction() const {
    return {physics.settings.staticFriction, physics.settings.kineticFriction};
}

void Entity::SetElasticity(float value) {
    if (!IsNumber(Vec2(value), "Elasticity")) return;
    ChangeBodySetting(&BodySettings::elasticity, value);
}

float Entity::GetElasticity() const {
    return physics.settings.elasticity;
}

void Entity::SetContinuousCollision(bool value) {
    ChangeBodySetting(&BodySettings::continuousCollision, value);
}

bool Entity::GetContinuousCollision() const {
    return physics.settings.continuousCollision;
}

void Entity::SetDamping(float linear, float angular) {
    if (!IsNumber({linear, angular}, "Damping")) return;
    ChangeBodySetting(&BodySettings::damping, Vec2(linear, angular));
}

Vec2 Entity::GetDamping() const {
    return physics.settings.damping;
}

void Entity::SetGravityMode(bool value) {
    ChangeBodySetting(&BodySettings::gravityMode, value);
}

bool Entity::GetGravityMode() const {
    return physics.settings.gravityMode;
}

void Entity::AddForce(const Vec3& force, bool global) {
    PostToBody(&PhysicsNode::AddForce, ToGlobal(*this, force, global));
}

void Entity::AddTorque(const Vec3& torque, bool global) {
    PostToBody(&PhysicsNode::AddTorque, ToGlobal(*this, torque, global));
}

void Entity::AddPointForce(const Vec3& force, const Vec3& point, bool global) {
    if (global)
        PostToBody(&PhysicsNode::AddForceAt, GetBodyPlace(ownMatrix), force, point);
    else
        PostToBody(&PhysicsNode::AddPointForce, force, point, false);
}

void Entity::SetVelocity(const Vec3& value, bool global) {
    physics.velocity = ToGlobal(*this, value, global);
    PostToBody(&PhysicsNode::SetVelocity, physics.velocity);
}

Vec3 Entity::GetVelocity(bool global) const {
    return FromGlobal(*this, physics.velocity, global);
}

void Entity::SetOmega(const Vec3& value, bool global) {
    physics.omega = ToGlobal(*this, value, global);
    PostToBody(&PhysicsNode::SetOmega, physics.omega);
}

Vec3 Entity::GetOmega(bool global) const {
    return FromGlobal(*this, physics.omega, global);
}

Vec3 Entity::GetPointVelocity(const Vec3& point) const {
    return physics.velocity + physics.omega.Cross(point - ownMatrix.GetPosition());
}

void Entity::SetInput(float angle, float move, float strafe, float jump, bool crouch, float acceleration,
                      float deceleration) {
    const auto home = GetWorld();
    if (!home || physics.mode != PHYSICS_PLAYER) return;
    home->physicsThread->Post(
        &PhysicsPlayer::SetInput, Cast<PhysicsPlayer>(body),
        PhysicsPlayer::ControllerInput{angle, strafe, move, jump, crouch, acceleration, deceleration});
}

bool Entity::GetAirborne() const {
    return physics.mode == PHYSICS_PLAYER && physics.airborne;
}

bool Entity::GetRenderFlag() const {
    return physics.mode == PHYSICS_PLAYER && physics.crouched;
}

std::vector<std::shared_ptr<Joint>> Entity::GetJoints() const {
    return physics.joints.Lock();
}

} // namespace BrelkEngine
