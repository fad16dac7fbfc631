#pragma once

#include "Classes/Core/WeakList.h"
#include "Classes/Math/Aabb.h"
#include "Classes/Scene/Entity.h"

#include <memory>

namespace BrelkEngine {

class Bone;
class NavAgent;

namespace Core {
class OctreeNode;
}
namespace Navigation {
class NavTile;
}

/// How the rest of the world finds an entity and carries it along.
struct EntityPlacement {
    std::shared_ptr<Core::OctreeNode> octreeNode;
    int octreeSlot = -1;
    int octreeLightSlot = -1;

    float pickRadius = 0.5f;
    Aabb pickBox;

    WeakList<Navigation::NavTile> navigationTiles; ///< Those that were built from this entity.
    std::weak_ptr<Bone> attachedBone;
    std::weak_ptr<Entity> boneOwner; ///< The model that the entity follows by that bone.
    std::weak_ptr<NavAgent> attachedAgent;
};

/// Visits the entity and all that is below it.
template <class Visit>
void VisitTree(Entity& top, const Visit& visit) {
    visit(top);
    for (const auto& kid : top.GetKids()) VisitTree(*kid, visit);
}

} // namespace BrelkEngine
