#include "Classes/Scene/Actors/ActorBase.h"

#include "Classes/Core/Report.h"
#include "Classes/Scene/Actors/ComponentBase.h"
#include "Classes/Scene/Entity.h"
#include "Classes/Scene/EntityScripts.h"
#include "Classes/Scene/World.h"
#include "Classes/Scripting/ScriptFields.h"

namespace BrelkEngine {

void ActorBase::SetEntity(std::shared_ptr<Entity> value) {
    if (entity && entity->GetActor().get() == this) entity->scripts.actor.reset();
    entity = std::move(value);
    if (entity) entity->scripts.actor = Self<ActorBase>();
}

void ActorBase::AddComponent(std::shared_ptr<ComponentBase> component) {
    Assert(component, "Component is NULL");
    Assert(entity, "Entity must not be NULL");
    components.push_back(std::move(component));
    entity->SetCollisionReporting(true);

    if (const auto world = entity->GetWorld()) world->actorsToStart.Add(*this);
}

void ActorBase::Start() {
    for (size_t i = 0; i < components.size(); ++i) { // by index: starting may add components
        const auto component = components[i];
        if (component->started) continue;
        component->started = true;
        const Lua::ComponentStart starting;
        component->Start();
    }
}

void ActorBase::SetPosition(float x, float y, float z, bool global) {
    if (entity) entity->SetPosition(x, y, z, global);
}

void ActorBase::SetRotation(float pitch, float yaw, float roll, bool global) {
    if (entity) entity->SetRotation(pitch, yaw, roll, global);
}

void ActorBase::SetScale(float x, float y, float z) {
    if (entity) entity->SetScale(x, y, z);
}

} // namespace BrelkEngine
