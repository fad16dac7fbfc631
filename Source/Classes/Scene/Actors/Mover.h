#pragma once

#include "Classes/Scene/Actors/Component.h"

namespace BrelkEngine {

/// Moves and turns its entity at a constant rate.
class Mover : public Component {
public:
    void Update() override;
    std::shared_ptr<Component> Copy() const override { return std::make_shared<Mover>(*this); }

    Vec3 movement;             ///< Units per second.
    Vec3 rotation;             ///< Degrees per second.
    bool globalcoords = false; ///< Along the world's axes instead of the entity's own.

protected:
    std::vector<SavedField> GetSavedFields() override;
};

} // namespace BrelkEngine
