#pragma once

#include "Classes/Scene/Actors/ActorBase.h"

#include <array>

namespace BrelkEngine {

class Component;

/// The stock actor, which runs and saves one CameraControls, one CollisionCallback and one Mover: the last added of
/// each. Components of other classes are only started.
class Actor : public ActorBase {
public:
    ~Actor() override;

    /// Also has the world update the entity from now on.
    void AddComponent(std::shared_ptr<Component> component);

    /// The component of class T in use, or null.
    template <class T>
    std::shared_ptr<T> GetComponent() const {
        for (const auto& component : active)
            if (auto found = Cast<T>(component)) return found;
        return nullptr;
    }

    bool Update() override;
    /// Loads into the components in use, and makes those that are missing.
    bool Load(const Json& json) override;
    bool Save(Json& json) override;

    /// Components receive the other entity's actor; an entity without one is lent one for the call.
    void Collide(std::shared_ptr<Entity> other, const Vec3& position, const Vec3& normal, float speed,
                 std::shared_ptr<Object> material) override;

    /// A new actor, with copies of the components, on an instance of the entity.
    std::shared_ptr<Actor> Instantiate() const;

private:
    static constexpr size_t COMPONENT_CLASS_COUNT = 3;

    std::array<std::shared_ptr<Component>, COMPONENT_CLASS_COUNT> active; ///< In the order in which they run.
};

/// An actor without components, linked to `entity`.
std::shared_ptr<Actor> CreateActor(std::shared_ptr<Entity> entity);

/// The entity's actor if it is an Actor, otherwise null.
std::shared_ptr<Actor> GetActor(const std::shared_ptr<Entity>& entity);

} // namespace BrelkEngine
