#pragma once

#include "Classes/Scene/Actors/Component.h"

namespace BrelkEngine {

/// Counts the contacts of its entity.
class CollisionCallback : public Component {
public:
    void Update() override { updated = true; }

    void Collide(const std::shared_ptr<Actor>&, const Vec3&, const Vec3&, float) override {
        collided = true;
        ++collision_count;
    }

    std::shared_ptr<Component> Copy() const override { return std::make_shared<CollisionCallback>(*this); }

    bool collided = false;
    bool updated = false;
    int collision_count = 0;

protected:
    std::vector<SavedField> GetSavedFields() override {
        return {{"collided", &collided}, {"collision_count", &collision_count}};
    }
};

} // namespace BrelkEngine
