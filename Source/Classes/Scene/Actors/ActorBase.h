#pragma once

#include "Classes/Core/Json.h"
#include "Classes/Core/Object.h"
#include "Classes/Math/Vector.h"
#include "Classes/Scene/PendingList.h"

#include <memory>
#include <vector>

namespace BrelkEngine {

class ComponentBase;
class Entity;

/// Native game code that drives an entity. The actor keeps its entity alive, and someone else must keep the actor.
class ActorBase : public Object {
public:
    /// Links actor and entity both ways.
    void SetEntity(std::shared_ptr<Entity> value);
    const std::shared_ptr<Entity>& GetEntity() const { return entity; }

    /// The component starts with the world's next update, frame or query. The actor must have an entity.
    void AddComponent(std::shared_ptr<ComponentBase> component);
    const std::vector<std::shared_ptr<ComponentBase>>& GetComponents() const { return components; }

    /// Starts the components that have not started yet, and those that they add.
    virtual void Start();

    /// Returns whether the actor wants further updates.
    virtual bool Update() = 0;

    /// Read and write the "actor" object of an entity in a scene file.
    virtual bool Load(const Json& json) = 0;
    virtual bool Save(Json& json) = 0;

    /// One contact of the entity's body, in world space.
    virtual void Collide(std::shared_ptr<Entity> other, const Vec3& position, const Vec3& normal, float speed,
                         std::shared_ptr<Object> material) = 0;

    // These forward to the entity, when there is one.
    void SetPosition(float x, float y, float z, bool global = false);
    void SetRotation(float pitch, float yaw, float roll, bool global = false);
    void SetScale(float x, float y, float z);

private:
    friend class World;

    std::shared_ptr<Entity> entity;
    std::vector<std::shared_ptr<ComponentBase>> components;
    PendingMark startMark;
};

} // namespace BrelkEngine
