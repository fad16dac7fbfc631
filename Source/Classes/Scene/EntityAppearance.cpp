#include "Classes/Scene/Entity.h"

#include "Classes/Core/ThreadManager.h"
#include "Classes/Rendering/RenderNode.h"
#include "Classes/Scene/EntityAppearance.h"
#include "Classes/Scene/EntityPlacement.h"
#include "Classes/Scene/OctreeNode.h"
#include "Classes/Terrain/Terrain.h"

namespace BrelkEngine {

using Render::RenderNode;

void Entity::SetHidden(bool value) {
    if (value == hidden) return;
    hidden = value;
    Post(&RenderNode::SetHidden, renderNode, value);
    if (hidden)
        RemoveFromOctree();
    else
        UpdateOctree();

    // Obstacles are found by way of the octree, which holds roots. What has no collider, perhaps a light that blinks,
    // leaves the tiles alone.
    if (parent) return;
    VisitTree(*this, [](Entity& entity) {
        if (entity.collider || entity.As<Terrain>()) entity.UpdateNavigation();
    });
}

bool Entity::GetHidden(bool recursive) const {
    if (hidden || !recursive) return hidden;
    const auto above = GetParent();
    return above && above->GetHidden(true);
}

void Entity::SetColor(const Vec4& value, bool recursive) {
    if (recursive)
        for (const auto& kid : ownKids) kid->SetColor(value, true);
    if (value == ownColor) return;
    ownColor = value;
    QueueRenderSync();
}

void Entity::SetMaterial(std::shared_ptr<Material> material, bool recursive) {
    if (recursive)
        for (const auto& kid : ownKids) kid->SetMaterial(material, true);
}

void Entity::SetShadows(bool value) {
    if (value == shadows) return;
    shadows = value;
    Post(&RenderNode::SetShadows, renderNode, value);
}

void Entity::SetRenderMask(unsigned mask) {
    if (mask == appearance.renderMask) return;
    appearance.renderMask = mask;
    Post(&RenderNode::SetRenderMask, renderNode, mask);
}

unsigned Entity::GetRenderMask() const {
    return appearance.renderMask;
}

void Entity::SetCullingValue(int value) {
    if (std::exchange(appearance.cullingValue, uint8_t(value)) == uint8_t(value)) return;
    Post(&RenderNode::SetVisibleToProbes, renderNode, appearance.cullingValue != 0);
}

int Entity::GetCullingValue() const {
    return appearance.cullingValue;
}

void Entity::SetOcclusionCulling(bool value, bool recursive) {
    appearance.occlusionCulling = value;
    if (recursive)
        for (const auto& kid : ownKids) kid->SetOcclusionCulling(value, true);
}

bool Entity::GetOcclusionCulling() const {
    return appearance.occlusionCulling;
}

void Entity::SetViewDistanceClass(int value, bool recursive) {
    const auto node = placement.octreeNode; // its lists and counts are by class
    RemoveFromOctree();
    viewDistanceClass = Clamp(value, int{VIEWDISTANCE_NEAR}, int{VIEWDISTANCE_INFINITE});
    if (node) node->AddEntity(*this);
    if (recursive)
        for (const auto& kid : ownKids) kid->SetViewDistanceClass(value, true);
}

void Entity::SetTextureOffset(const Vec2& value) {
    appearance.textureOffset = Vec2(Mod(value.x, 1.0f), Mod(value.y, 1.0f));
}

Vec2 Entity::GetTextureOffset() const {
    return appearance.textureOffset;
}

void Entity::SetTextureScale(const Vec2& value) {
    constexpr Vec2 LIMIT(16);
    appearance.textureScale = Min(Max(value, -LIMIT), LIMIT);
}

Vec2 Entity::GetTextureScale() const {
    return appearance.textureScale;
}

void Entity::SetTextureMapping(float offsetU, float offsetV, float scaleU, float scaleV) {
    appearance.textureMapping = {offsetU, offsetV, scaleU, scaleV};
    Post(&RenderNode::SetTextureMapping, renderNode, offsetU, offsetV, scaleU, scaleV);
}

Vec4 Entity::GetTextureMapping() const {
    return appearance.textureMapping;
}

} // namespace BrelkEngine
