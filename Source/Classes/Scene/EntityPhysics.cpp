#include "Classes/Scene/Entity.h"

#include "Classes/Scene/World.h"

namespace BrelkEngine {

void Entity::SetPhysicsMode(PhysicsMode mode) {
    physicsMode = mode;
}

void Entity::SetMass(float value) {
    mass = Max(value, 0.0f);
}

void Entity::SetCollider(std::shared_ptr<Collider> value) {
    collider = std::move(value);
}

void Entity::SetCollisionType(int type, bool recursive) {
    collisionType = type;
    if (recursive)
        for (const auto& kid : kids) kid->SetCollisionType(type, true);
}

void Entity::SetCollisionReporting(bool value) {
    collisionReporting = value;
}

void Entity::SetCollisionCallback(bool value) {
    if (value == collisionCallback) return;
    collisionCallback = value;
    if (value) SetCollisionReporting(true);
}

void Entity::SetFriction(float kineticFriction, float staticFriction) {
    friction = Vec2(staticFriction, kineticFriction);
}

void Entity::SetElasticity(float value) {
    elasticity = value;
}

void Entity::SetContinuousCollision(bool value) {
    continuousCollision = value;
}

void Entity::SetNavigationMode(bool value) {
    if (value == navigationMode) return;
    // Only an obstacle is reported, which the entity is either before the change or after it.
    UpdateNavigation();
    navigationMode = value;
    UpdateNavigation();
}

void Entity::UpdateNavigation() {
    if (!navigationMode) return;
    for (auto above = GetParent(); above; above = above->GetParent())
        if (!above->navigationMode) return;

    const auto home = GetWorld();
    if (!home || navigationQueued) return;
    navigationQueued = true;
    home->movedObstacles.Add(Self<Entity>());
}

} // namespace BrelkEngine
