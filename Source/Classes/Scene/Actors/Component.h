#pragma once

#include "Classes/Core/Json.h"
#include "Classes/Math/Vector.h"
#include "Classes/Scene/Actors/ComponentBase.h"

#include <memory>
#include <variant>
#include <vector>

namespace BrelkEngine {

class Actor;
class Entity;

/// A component of an Actor. The world updates it once per step.
class Component : public ComponentBase {
public:
    virtual void Update() {}

    /// One contact of the entity's body, in world space.
    virtual void Collide(const std::shared_ptr<Actor>& /*other*/, const Vec3& /*position*/, const Vec3& /*normal*/,
                         float /*speed*/) {}

    /// Reads the saved fields. Missing ones, and those of another type or length, keep their values. False when a
    /// vector holds something other than numbers.
    virtual bool Load(const Json& json);
    virtual bool Save(Json& json);

    /// Null for a class that cannot be copied.
    virtual std::shared_ptr<Component> Copy() const { return nullptr; }

    // Set by Actor::AddComponent().
    std::shared_ptr<Entity> entity;
    Actor* actor = nullptr; ///< Null again once the actor is gone.

protected:
    /// Speeds are given per second, and a world is taken to update this often.
    static constexpr float UPDATES_PER_SECOND = 60;

    struct SavedField {
        const char* key;
        std::variant<bool*, int*, float*, Vec2*, Vec3*> value;
    };

    /// The members that Load() and Save() deal with.
    virtual std::vector<SavedField> GetSavedFields() { return {}; }
};

} // namespace BrelkEngine
