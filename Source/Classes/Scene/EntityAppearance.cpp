#include "Classes/Scene/Entity.h"

#include "Classes/Core/ThreadManager.h"
#include "Classes/Rendering/RenderNode.h"
#include "Classes/Scene/OctreeNode.h"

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
    if (mask == renderMask) return;
    renderMask = mask;
    Post(&RenderNode::SetRenderMask, renderNode, mask);
}

void Entity::SetCullingValue(int value) {
    if (std::exchange(cullingValue, uint8_t(value)) == uint8_t(value)) return;
    Post(&RenderNode::SetVisibleToProbes, renderNode, cullingValue != 0);
}

void Entity::SetOcclusionCulling(bool value, bool recursive) {
    occlusionCulling = value;
    if (recursive)
        for (const auto& kid : ownKids) kid->SetOcclusionCulling(value, true);
}

void Entity::SetViewDistanceClass(int value, bool recursive) {
    const auto node = octreeNode; // its lists and counts are by class
    RemoveFromOctree();
    viewDistanceClass = Clamp(value, int{VIEWDISTANCE_NEAR}, int{VIEWDISTANCE_INFINITE});
    if (node) node->AddEntity(*this);
    if (recursive)
        for (const auto& kid : ownKids) kid->SetViewDistanceClass(value, true);
}

void Entity::SetTextureOffset(const Vec2& value) {
    textureOffset = Vec2(Mod(value.x, 1.0f), Mod(value.y, 1.0f));
}

void Entity::SetTextureScale(const Vec2& value) {
    constexpr Vec2 LIMIT(16);
    textureScale = Min(Max(value, -LIMIT), LIMIT);
}

void Entity::SetTextureMapping(float offsetU, float offsetV, float scaleU, float scaleV) {
    textureMapping = {offsetU, offsetV, scaleU, scaleV};
    Post(&RenderNode::SetTextureMapping, renderNode, offsetU, offsetV, scaleU, scaleV);
}

} // namespace BrelkEngine
