#include "Classes/Scene/Entity.h"

#include "Classes/Navigation/NavAgent.h"
#include "Classes/Navigation/NavTile.h"
#include "Classes/Scene/EntityPlacement.h"
#include "Classes/Scene/World.h"

namespace BrelkEngine {

void Entity::SetNavigationMode(bool value) {
    if (std::exchange(navigationMode, value) == value) return;
    // The mode of an entity decides for its descendants too.
    VisitTree(*this, [](Entity& entity) { entity.UpdateNavigation(); });
}

void Entity::InvalidateNavigationTiles() {
    for (const auto& tile : placement.navigationTiles.Take()) tile->Invalidate();
}

void Entity::UpdateNavigation() {
    InvalidateNavigationTiles();
    if (!navigationMode || navigationMark.IsWaiting()) return;
    for (const Entity* above = parent; above; above = above->parent)
        if (!above->navigationMode) return;

    if (const auto home = GetWorld()) home->movedObstacles.Add(*this);
}

bool Entity::Attach(const std::shared_ptr<NavAgent>& agent) {
    Detach();
    if (!agent) return false;
    placement.attachedAgent = agent;
    agent->riders.push_back({Self<Entity>(), GetMatrix(false)});
    agent->UpdateEntities();
    return true;
}

void Entity::DetachFromAgent() {
    if (const auto agent = std::exchange(placement.attachedAgent, {}).lock())
        std::erase_if(agent->riders, [this](const auto& rider) { return rider.entity.lock().get() == this; });
}

/// Has the agent that the entity is attached to come to where the entity has been put.
void Entity::MoveAgent() {
    if (const auto agent = placement.attachedAgent.lock()) agent->FollowRider(*this);
}

} // namespace BrelkEngine
