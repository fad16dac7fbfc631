#include "Classes/Scene/Entity.h"

#include "Classes/Core/ObjectPool.h"
#include "Classes/Core/Report.h"
#include "Classes/Core/ScopedFlag.h"
#include "Classes/Physics/Collider.h"
#include "Classes/Physics/Joint.h"
#include "Classes/Physics/PhysicsPlayer.h"
#include "Classes/Physics/PhysicsThreadManager.h"
#include "Classes/Scene/World.h"

#include <utility>

namespace BrelkEngine {
namespace {

using Physics::BodySettings;
using Physics::PhysicsNode;
using Physics::PhysicsPlayer;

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
void Entity::ChangeBodySetting(T BodySettings::*setting, const std::type_identity_t<T>& value) {
    if (value == bodySettings.*setting) return;
    bodySettings.*setting = value;
    PostToBody(&PhysicsNode::SetSettings, GetBodySettings());
}

BodySettings Entity::GetBodySettings() const {
    BodySettings settings = bodySettings;
    if (!IsMovedByPhysics()) settings.mass = 0;
    return settings;
}

void Entity::BuildPhysicsBody() {
    if (physicsMode == PHYSICS_DISABLED) physicsMode = PHYSICS_RIGIDBODY;
    const auto home = GetWorld();
    if (body || awaitsBody || !home) return;

    const auto& mirror = home->physicsThread->GetWorld();
    if (physicsMode == PHYSICS_PLAYER)
        body = std::make_shared<PhysicsPlayer>(mirror, Self<Entity>(), GetBodySettings(), ownMatrix);
    else if (physicsMode == PHYSICS_RIGIDBODY || physicsMode == PHYSICS_KINEMATICBODY || physicsMode == PHYSICS_2D)
        body = Core::MakePooled<PhysicsNode>(mirror, Self<Entity>(), GetBodySettings(), ownMatrix);

    bodyPosition = ownMatrix.GetPosition();
    physicsStamp = home->physicsThread->GetNextStep();
    if (ownCollider) PostToBody(&PhysicsNode::SetShape, ownCollider->GetShape());
    PostToBody(&PhysicsNode::Build);
    if (const auto above = carrier.lock()) PostToBody(&PhysicsNode::SetCarrier, above);
    UpdateCarrierOfKids();
    for (const auto& joint : joints.Lock()) joint->Reconnect();
}

void Entity::ChangePhysics(const std::function<void()>& change) {
    {
        const ScopedFlag guard(awaitsBody);
        change();
    }
    if (NeedsBody(physicsMode) || (physicsMode == PHYSICS_KINEMATICBODY && (ownCollider || bodySettings.mass > 0)))
        BuildPhysicsBody();
}

void Entity::DestroyPhysicsBody() {
    if (!body) return;
    // The command takes the last reference along, so that the body ends on the physics thread.
    if (const auto home = GetWorld()) {
        home->movedBodies.Remove(*this);
        home->physicsThread->Post(&PhysicsNode::DestroyBody, std::move(body));
    }
    body.reset();
    UpdateCarrierOfKids();
}

std::shared_ptr<PhysicsNode> Entity::GetCarrierOfKids() const {
    return body && IsMovedByPhysics() ? body : carrier.lock();
}

void Entity::SetCarrier(const std::shared_ptr<PhysicsNode>& value) {
    if (value == carrier.lock()) return;
    carrier = value;
    PostToBody(&PhysicsNode::SetCarrier, value);
    UpdateCarrierOfKids();
}

void Entity::UpdateCarrierOfKids() {
    if (ownKids.empty()) return;
    const auto value = GetCarrierOfKids();
    for (const auto& kid : ownKids) kid->SetCarrier(value);
}

void Entity::QueuePhysicsMatrix() {
    if (followsBody || bodyMatrixMark.IsWaiting()) return;
    if (const auto home = GetWorld()) home->movedBodies.Add(*this);
}

void Entity::FlushPhysicsMatrix() {
    const auto home = bodyMatrixMark.IsWaiting() ? GetWorld() : nullptr;
    if (home && home->movedBodies.Remove(*this)) SendPhysicsMatrix(*home);
}

void Entity::SendPhysicsMatrix(World& home) {
    // The entity's position is a step old. A script that only turns it, perhaps in every frame, must not hold it back.
    const bool moved = std::exchange(bodyPosition, ownMatrix.GetPosition()) != ownMatrix.GetPosition();
    rotationStamp = home.physicsThread->GetNextStep();
    if (moved) {
        physicsStamp = rotationStamp;
        home.physicsThread->Post(&PhysicsNode::SetMatrix, body, ownMatrix);
    } else {
        home.physicsThread->Post(&PhysicsNode::SetOrientation, body, ownMatrix);
    }
}

void Entity::ApplyBodyState(const Physics::PhysicsBodyDescription& state, uint64_t step) {
    FlushPhysicsMatrix(); // a collision handler may just have moved the entity
    if (!body || !IsMovedByPhysics() || step < physicsStamp) return;

    Mat4 placed = ownMatrix;
    if (step >= rotationStamp) {
        Vec3 size = Abs(ownScale);
        for (auto above = GetParent(); above; above = above->GetParent()) size *= Abs(above->ownScale);
        if (ownMatrix.GetDeterminant() < 0) size.x = -size.x;
        placed = Mat4(state.matrix.i * size.x, state.matrix.j * size.y, state.matrix.k * size.z, ownMatrix.t);
    }
    placed.SetPosition(state.matrix.GetPosition());

    const Vec3 scaleBefore = ownScale;
    {
        const ScopedFlag guard(followsBody);
        SetMatrix(placed, true);
    }
    ownScale = scaleBefore;

    bodyPosition = ownMatrix.GetPosition();
    ownVelocity = state.velocity;
    SetSoundVelocity(ownVelocity);
    ownOmega = state.omega;
    airborne = state.airborne;
    crouched = state.crouched;
}

void Entity::SetPhysicsMode(PhysicsMode mode) {
    if (mode == physicsMode) return;
    const bool wasMoving = IsMovedByPhysics();
    physicsMode = mode;
    const bool needsNewBody = NeedsBody(mode);
    if (needsNewBody || mode == PHYSICS_DISABLED) DestroyPhysicsBody();
    if (needsNewBody) return BuildPhysicsBody();
    PostToBody(&PhysicsNode::SetSettings, GetBodySettings());
    UpdateMobility(wasMoving);
}

void Entity::UpdateMobility(bool wasMoving) {
    if (wasMoving == IsMovedByPhysics()) return;
    if (wasMoving) {
        PostToBody(&PhysicsNode::SetMatrix, matrix); // the body is a step ahead
        ownVelocity = ownOmega = {};
        SetSoundVelocity({});
    }
    UpdateCarrierOfKids();
}

void Entity::SetMass(float value) {
    if (value == bodySettings.mass) return;
    if (!Physics::IsUsableMass(value)) return Print("Error: A mass of " + String(value) + " cannot be simulated.");
    const bool wasMoving = IsMovedByPhysics();
    ChangeBodySetting(&BodySettings::mass, Max(value, 0.0f));
    UpdateMobility(wasMoving);
    BuildPhysicsBody();
}

void Entity::SetCollider(std::shared_ptr<Collider> value) {
    if (value == ownCollider) return;
    ownCollider = std::move(value);
    UpdateNavigation();
    if (!ownCollider) {
        if (bodySettings.mass == 0) DestroyPhysicsBody();
    } else if (body) {
        PostToBody(&PhysicsNode::SetShape, ownCollider->GetShape());
    } else {
        const bool flat =
            ownCollider->GetKind() == ShapeKind::Rectangle2D || ownCollider->GetKind() == ShapeKind::Circle2D;
        if (flat && physicsMode == PHYSICS_DISABLED) physicsMode = PHYSICS_2D;
        BuildPhysicsBody();
    }
}

void Entity::DropCollider() {
    ownCollider.reset();
    UpdateNavigation();
    DestroyPhysicsBody();
    if (bodySettings.mass > 0) BuildPhysicsBody();
}

void Entity::ResetBody() {
    if (bodySettings.mass == 0) return;
    PostToBody(&PhysicsNode::SetMatrix, ownMatrix);
    PostToBody(&PhysicsNode::SetVelocity, ownVelocity);
    PostToBody(&PhysicsNode::SetOmega, ownOmega);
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

void Entity::SetCollisionReporting(bool value) {
    ChangeBodySetting(&BodySettings::reportsCollisions, value);
}

void Entity::SetCollisionCallback(bool value) {
    if (value == collisionCallback) return;
    collisionCallback = value;
    if (value) SetCollisionReporting(true);
}

void Entity::SetFriction(float kineticFriction, float staticFriction) {
    ChangeBodySetting(&BodySettings::staticFriction, staticFriction);
    ChangeBodySetting(&BodySettings::kineticFriction, kineticFriction);
}

void Entity::SetElasticity(float value) {
    ChangeBodySetting(&BodySettings::elasticity, value);
}

void Entity::SetContinuousCollision(bool value) {
    ChangeBodySetting(&BodySettings::continuousCollision, value);
}

void Entity::SetDamping(float linear, float angular) {
    ChangeBodySetting(&BodySettings::damping, Vec2(linear, angular));
}

void Entity::SetGravityMode(bool value) {
    ChangeBodySetting(&BodySettings::gravityMode, value);
}

void Entity::AddForce(const Vec3& force, bool global) {
    PostToBody(&PhysicsNode::AddForce, ToGlobal(*this, force, global));
}

void Entity::AddTorque(const Vec3& torque, bool global) {
    PostToBody(&PhysicsNode::AddTorque, ToGlobal(*this, torque, global));
}

void Entity::AddPointForce(const Vec3& force, const Vec3& point, bool global) {
    PostToBody(&PhysicsNode::AddPointForce, force, point, global);
}

void Entity::SetVelocity(const Vec3& value, bool global) {
    ownVelocity = ToGlobal(*this, value, global);
    PostToBody(&PhysicsNode::SetVelocity, ownVelocity);
}

Vec3 Entity::GetVelocity(bool global) const {
    return FromGlobal(*this, ownVelocity, global);
}

void Entity::SetOmega(const Vec3& value, bool global) {
    ownOmega = ToGlobal(*this, value, global);
    PostToBody(&PhysicsNode::SetOmega, ownOmega);
}

Vec3 Entity::GetOmega(bool global) const {
    return FromGlobal(*this, ownOmega, global);
}

Vec3 Entity::GetPointVelocity(const Vec3& point) const {
    return ownVelocity + ownOmega.Cross(point - ownMatrix.GetPosition());
}

void Entity::SetInput(float angle, float move, float strafe, float jump, bool crouch, float acceleration,
                      float deceleration) {
    const auto home = GetWorld();
    if (!home || physicsMode != PHYSICS_PLAYER) return;
    home->physicsThread->Post(
        &PhysicsPlayer::SetInput, Cast<PhysicsPlayer>(body),
        PhysicsPlayer::ControllerInput{angle, strafe, move, jump, crouch, acceleration, deceleration});
}

} // namespace BrelkEngine
