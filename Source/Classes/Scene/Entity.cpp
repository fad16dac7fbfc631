#include "Classes/Scene/Entity.h"

#include "Classes/Audio/AudioDevice.h"
#include "Classes/Core/ObjectPool.h"
#include "Classes/Core/ThreadManager.h"
#include "Classes/Files/Utilities.h"
#include "Classes/Physics/PhysicsThreadManager.h"
#include "Classes/Rendering/RenderNode.h"
#include "Classes/Rendering/RenderWorld.h"
#include "Classes/Scene/EntityAppearance.h"
#include "Classes/Scene/EntityPhysics.h"
#include "Classes/Scene/EntityPlacement.h"
#include "Classes/Scene/EntityScripts.h"
#include "Classes/Scene/World.h"

#include <utility>

namespace BrelkEngine {

using Render::RenderNode;

/// The first is what every frame needs of an entity that moves.
struct Entity::Parts {
    Parts() {} // without it, making one would clear the bytes first

    EntityPlacement placement;
    EntityAppearance appearance;
    EntityPhysics physics;
    EntityScripts scripts;
};

Entity::Entity() : Entity(Core::MakePooled<Parts>()) {}

Entity::Entity(std::shared_ptr<Parts> made)
    : collider(made->physics.collider), connections(made->scripts.connections), tags(made->scripts.tags),
      velocity(made->physics.velocity), omega(made->physics.omega), parts(std::move(made)), placement(parts->placement),
      appearance(parts->appearance), physics(parts->physics), scripts(parts->scripts) {}

Entity::~Entity() {
    RemoveFromOctree();
    ClearTags();
    DestroyPhysicsBody();
    InvalidateNavigationTiles();

    for (const auto& kid : ownKids) kid->parent = nullptr;

    // Children that have other owners live on as roots.
    for (const auto& kid : ownKids)
        if (kid.use_count() > 1) kid->EnterSpace(true);

    RenderNode::GetThreadManager()->Post(&RenderNode::Release, std::move(renderNode));
}

void Entity::JoinWorld(const std::shared_ptr<World>& home, bool listed) {
    if (!home) return;
    world = home;
    if (listed) home->entities.Add(Self<Entity>());
    CreateRenderNode();
    Post(&RenderNode::Initialize, renderNode, home->GetRenderWorld());
    QueueRenderChanges(int{BOUNDS_ALL} | CHANGE_TRANSFORM);
    UpdateOctree();
}

String Entity::GetUuid() {
    if (scripts.uuid.empty()) scripts.uuid = CreateUuid();
    return scripts.uuid;
}

void Entity::SetUuid(const String& value) {
    scripts.uuid = value;
}

bool Entity::HasUuid(const std::string& value) const {
    return scripts.uuid == value;
}

void Entity::SetFloatValue(float value) {
    scripts.floatValue = value;
}

float Entity::GetFloatValue() const {
    return scripts.floatValue;
}

void Entity::SetWorldReference() {
    const auto home = GetWorld();
    if (!home) return;
    if (const auto former = home->GetListener()) former->isListener = false;
    home->listener = Self<Entity>();
    isListener = true;
    MoveAudioListener(home);
}

std::shared_ptr<Entity> Entity::GetAssetRoot() {
    auto entity = Self<Entity>();
    while (entity && !entity->isAssetRoot) entity = entity->isPartOfAsset ? entity->GetParent() : nullptr;
    return entity;
}

void Entity::Sync() {
    const auto home = GetWorld();
    if (!home) return;
    QueueRenderChanges(CHANGE_TRANSFORM | CHANGE_JUMP);
    physics.positionStamp = home->GetPhysicsThread()->GetNextStep();
    SyncAttachments();
}

/// Children are drawn relative to their parent, but what follows a bone would be seen on its way.
void Entity::SyncAttachments() {
    if (carriesAttachments)
        for (const auto& entity : FindAttachments())
            if (!(entity->renderChanges & CHANGE_JUMP)) entity->Sync(); // it may carry this one in turn
    for (const auto& kid : ownKids) kid->SyncAttachments();
}

void Entity::CreateRenderNode() {
    if (renderNode) return;
    renderNode = Core::MakePooled<RenderNode>();
    if (renderableCount != 0) Post(&RenderNode::SetRenderableCount, renderNode, renderableCount);
}

void Entity::QueueRenderSync() {
    QueueRenderChanges(CHANGE_TRANSFORM);
}

void Entity::QueueBoundsSync(int flags) {
    QueueRenderChanges(flags & BOUNDS_ALL);
}

void Entity::QueueRenderChanges(uint8_t changes) {
    if (renderChanges == 0 && changes != 0) {
        const auto home = GetWorld();
        if (!home) return;
        home->renderDirtyEntities.Add(Self<Entity>());
    }
    renderChanges |= changes;
}

void Entity::SendRenderChanges() {
    if (boundsStale) UpdateBounds(BOUNDS_GLOBAL);
    // One command for all of it, because a frame may carry this for every entity of the world.
    RenderNode::GetThreadManager()->AddCommand(
        [changes = std::exchange(renderChanges, 0), node = renderNode, local = localBounds, global = bounds,
         recursive = AddReach(recursiveBounds), count = renderableCount, matrix = ownMatrix, position = ownPosition,
         quaternion = ownQuaternion, scale = ownScale, color = ownColor] {
            if (changes & BOUNDS_LOCAL) node->SetBounds(local, Render::BOUNDS_SLOT_LOCAL);
            if (changes & BOUNDS_GLOBAL) node->SetBounds(global, Render::BOUNDS_SLOT_GLOBAL);
            if (changes & BOUNDS_RECURSIVE) node->SetBounds(recursive, Render::BOUNDS_SLOT_RECURSIVE);
            if (changes & CHANGE_COUNT) node->SetRenderableCount(count);
            if (changes & CHANGE_TRANSFORM) node->SetTransform(matrix, position, quaternion, scale, color);
            if (changes & CHANGE_JUMP) node->SnapTransform();
            if (changes & CHANGE_SHADOW) node->InvalidateShadow();
        });
    if (isStatic != staticSent) {
        staticSent = isStatic;
        Post(&RenderNode::SetStatic, renderNode, isStatic);
    }
}

} // namespace BrelkEngine
