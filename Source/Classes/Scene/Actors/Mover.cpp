#include "Classes/Scene/Actors/Mover.h"

#include "Classes/Scene/Entity.h"

namespace BrelkEngine {

void Mover::Update() {
    const Vec3 step = movement / UPDATES_PER_SECOND;
    if (globalcoords)
        entity->Translate(step, true);
    else
        entity->Move(step);
    entity->Turn(rotation / UPDATES_PER_SECOND, globalcoords);
}

std::vector<Component::SavedField> Mover::GetSavedFields() {
    return {{"movement", &movement}, {"rotation", &rotation}, {"globalcoords", &globalcoords}};
}

} // namespace BrelkEngine
