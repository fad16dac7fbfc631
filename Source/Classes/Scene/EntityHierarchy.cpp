#include "Classes/Scene/Entity.h"

#include "Classes/Core/Report.h"
#include "Classes/Core/ThreadManager.h"
#include "Classes/Rendering/RenderNode.h"
#include "Classes/Scene/EntityPhysics.h"
#include "Classes/Scene/EntityScripts.h"

namespace BrelkEngine {
namespace {

void CheckParent(const Entity& child, const std::shared_ptr<Entity>& parent) {
    if (parent.get() == &child) RuntimeError("Cannot parent an entity to itself.");
    if (parent->GetWorld() != child.GetWorld()) RuntimeError("Entities must be in same world.");
    if (child.GetKids().empty()) return; // so it is above nobody
    for (auto ancestor = parent->GetParent(); ancestor; ancestor = ancestor->GetParent())
        if (ancestor.get() == &child) RuntimeError("Cannot parent an entity to its own subhierarchy.");
}

WString Fold(const WString& text, bool caseSensitive) {
    return caseSensitive ? text : text.Lower();
}

} // namespace

void Entity::SetParent(const std::shared_ptr<Entity>& requested, bool keepGlobal) {
    // The old parent's list may hold the last reference to this entity, and the very pointer that was passed.
    const auto self = Self<Entity>();
    const auto newParent = requested;
    const auto oldParent = GetParent();
    if (newParent == oldParent) return;
    if (newParent) CheckParent(*this, newParent);

    if (oldParent) LeaveParent(*oldParent);
    if (newParent) JoinParent(newParent);
    EnterSpace(keepGlobal);
}

void Entity::EnterSpace(bool keepGlobal) {
    Post(&Render::RenderNode::SetParent, renderNode, parent ? parent->renderNode : nullptr);
    UpdateCarrier();
    if (keepGlobal) {
        UpdateGlobals();
    } else {
        physics.hasMoved = true;
        UpdateMatrix(false);
    }
    // The old and new local values belong to different spaces, so the renderer must not blend them.
    QueueRenderChanges(CHANGE_TRANSFORM | CHANGE_JUMP);
    PropagateMatrixChange();
}

std::shared_ptr<Entity> Entity::GetParent() const {
    return parent ? std::static_pointer_cast<Entity>(parent->weak_from_this().lock()) : nullptr;
}

void Entity::LeaveParent(Entity& oldParent) {
    oldParent.AddLightCount(-lightCount);
    oldParent.AddRenderableCount(-renderableCount);
    oldParent.InvalidateRecursiveBounds();
    std::erase_if(oldParent.ownKids, [this](const auto& kid) { return kid.get() == this; });
    parent = nullptr;
}

void Entity::JoinParent(const std::shared_ptr<Entity>& newParent) {
    RemoveFromOctree();
    parent = newParent.get();
    newParent->ownKids.push_back(Self<Entity>());
    newParent->CreateRenderNode();
    newParent->AddLightCount(lightCount);
    newParent->AddRenderableCount(renderableCount);
    newParent->InvalidateRecursiveBounds();
}

void Entity::AddRenderableCount(int delta) {
    if (delta == 0) return;
    bool isValid = true;
    for (Entity* entity = this; entity; entity = entity->parent) {
        entity->renderableCount += delta;
        entity->QueueRenderChanges(CHANGE_COUNT);
        isValid &= entity->renderableCount >= 0;
    }
    if (!isValid) RuntimeError("Renderable entity count error.");
}

void Entity::AddLightCount(int delta) {
    if (delta == 0) return;
    for (Entity* entity = this; entity; entity = entity->parent) entity->lightCount += delta;
}

std::shared_ptr<Entity> Entity::FindChild(const WString& childName, bool caseSensitive) const {
    const WString wanted = Fold(childName, caseSensitive);
    for (const auto& kid : ownKids) {
        if (Fold(kid->name, caseSensitive) == wanted) return kid;
        if (auto found = kid->FindChild(wanted, caseSensitive)) return found;
    }
    return nullptr;
}

int Entity::FindChildren(const WString& pattern, std::vector<std::shared_ptr<Entity>>& results,
                         bool caseSensitive) const {
    const WString wanted = Fold(pattern, caseSensitive);
    const size_t before = results.size();
    for (const auto& kid : ownKids) {
        if (Fold(kid->name, caseSensitive).Match(wanted)) results.push_back(kid);
        kid->FindChildren(wanted, results, caseSensitive);
    }
    return static_cast<int>(results.size() - before);
}

void Entity::Remove() {
    const auto self = Self<Entity>(); // the parent or a connection may be the last owner
    scripts.actor.reset();
    SetParent(nullptr);
    SetHidden(true);
    StopSounds(true);
    LeaveSimulation();
    scripts.connections.clear();
}

/// Hiding the entity has hidden its descendants, but they would still be solid and heard.
void Entity::LeaveSimulation() {
    SetPhysicsMode(PHYSICS_DISABLED);
    UpdateNavigation();
    for (const auto& entity : FindAttachments())
        if (entity->GetMass() > 0) entity->Detach(); // it falls
    for (const auto& kid : ownKids) {
        kid->StopSounds(false);
        kid->LeaveSimulation();
    }
}

} // namespace BrelkEngine
