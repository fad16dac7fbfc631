#include "Classes/Scene/World.h"

#include "Classes/Scene/Entity.h"
#include "Classes/Scene/OctreeNode.h"

namespace BrelkEngine {

std::vector<std::shared_ptr<Entity>> World::GetEntitiesInArea(const Aabb& area) {
    StartActors();
    PlacePendingEntities();
    std::vector<std::shared_ptr<Entity>> found;
    octree->GetEntitiesInArea(area, found);
    return found;
}

void World::ForEachEntityInArea(const Aabb& area, const EntityCallback& callback,
                                const std::shared_ptr<Object>& extra) {
    PlacePendingEntities();
    std::vector<std::shared_ptr<Entity>> found;
    octree->GetEntitiesInArea(area, found);
    for (const auto& entity : found) callback(entity, extra);
}

std::vector<std::shared_ptr<Entity>> World::GetTaggedEntities(const WString& tag) {
    StartActors();
    std::vector<std::shared_ptr<Entity>> found;
    if (const auto tagged = tagIndex.find(tag.Lower()); tagged != tagIndex.end())
        for (const auto& entry : tagged->second)
            if (auto entity = entry.lock()) found.push_back(std::move(entity));
    return found;
}

PickInfo World::Pick(const Vec3& start, const Vec3& end, float radius, bool closest, const PickFilter& filter,
                     const std::shared_ptr<Object>& extra) {
    PlacePendingEntities();
    PickInfo info;
    info.success = octree->Pick(start, end, info, radius, closest, filter, extra);
    if (info.success) info.CalculateTexCoords();
    return info;
}

} // namespace BrelkEngine
