#include "Classes/Scene/EntitySettings.h"

#include "Classes/Scene/Pivot.h"

#include <nlohmann/json.hpp>

namespace BrelkEngine {

using namespace Core;

/// Giving an entity a mass switches its physics on, so the physics mode comes last.
std::vector<Setting<Entity>> EntitySettings::ListCommon() {
    constexpr int SAVED = SETTING_ALWAYS_SAVED, COPIED = SETTING_COPIED, EXPORTED = SETTING_ALWAYS_EXPORTED;
    return {
        {"color", &Entity::GetColor, [](Entity& entity, const Vec4& value) { entity.SetColor(value); }, SAVED | COPIED},
        {"hidden", [](const Entity& entity) { return entity.GetHidden(); }, &Entity::SetHidden, SAVED | COPIED},
        {"castShadows", &Entity::GetShadows, &Entity::SetShadows, SAVED | COPIED},
        {"renderMask", &Entity::GetRenderMask, &Entity::SetRenderMask, SAVED | COPIED},
        {"viewDistance", &Entity::GetViewDistanceClass,
         [](Entity& entity, int value) { entity.SetViewDistanceClass(value); }, SAVED | COPIED},
        {"occlusionCulling", &Entity::GetOcclusionCulling,
         [](Entity& entity, bool value) { entity.SetOcclusionCulling(value); }},
        {"cullingValue", &Entity::GetCullingValue, &Entity::SetCullingValue},
        {"textureOffset", &Entity::GetTextureOffset,
         [](Entity& entity, const Vec2& value) { entity.SetTextureOffset(value); }},
        {"textureScale", &Entity::GetTextureScale,
         [](Entity& entity, const Vec2& value) { entity.SetTextureScale(value); }},
        {"textureMapping", &Entity::GetTextureMapping,
         [](Entity& entity, const Vec4& value) { entity.SetTextureMapping(value.x, value.y, value.z, value.w); }},

        {"pickMode", &Entity::GetPickMode, [](Entity& entity, int value) { entity.SetPickMode(PickMode(value)); },
         SAVED | COPIED | EXPORTED},
        {"pickRadius", &Entity::GetPickRadius, &Entity::SetPickRadius, COPIED},
        {"pickBox",
         [](const Entity& entity) {
             const Aabb box = entity.GetPickBox();
             return std::array{box.min.x, box.min.y, box.min.z, box.max.x, box.max.y, box.max.z};
         },
         [](Entity& entity, const std::array<float, 6>& box) {
             entity.SetPickBox(box[0], box[1], box[2], box[3], box[4], box[5]);
         },
         COPIED},
        {"tags", &Entity::GetTags,
         [](Entity& entity, const std::set<WString>& tags) {
             entity.ClearTags();
             for (const WString& tag : tags) entity.AddTag(tag);
         },
         SAVED},
        {"floatValue", &Entity::GetFloatValue, &Entity::SetFloatValue, COPIED},

        {"navigationMode", &Entity::GetNavigationMode, &Entity::SetNavigationMode, SAVED | COPIED | EXPORTED},
        {"collisionType", &Entity::GetCollisionType, [](Entity& entity, int type) { entity.SetCollisionType(type); },
         SAVED | COPIED | EXPORTED},
        {"collisionReporting", &Entity::GetCollisionReporting, &Entity::SetCollisionReporting},
        {"gravityMode", &Entity::GetGravityMode, &Entity::SetGravityMode, SAVED},
        {"damping", &Entity::GetDamping, [](Entity& entity, const Vec2& value) { entity.SetDamping(value.x, value.y); },
         SAVED | EXPORTED},
        {"friction", &Entity::GetFriction,
         [](Entity& entity, const Vec2& value) { entity.SetFriction(value.y, value.x); }, SAVED | COPIED | EXPORTED},
        {"elasticity", &Entity::GetElasticity, &Entity::SetElasticity, SAVED | COPIED | EXPORTED},
        {"continuousCollision", &Entity::GetContinuousCollision, &Entity::SetContinuousCollision, SAVED | COPIED},
        {"physicsFlag", &Entity::GetPhysicsFlag, &Entity::SetPhysicsFlag},
        {"physicsValue", &Entity::GetPhysicsValue, &Entity::SetPhysicsValue},
        {"mass", &Entity::GetMass, [](Entity& entity, float value) { entity.SetMass(value); }, SAVED | COPIED},
        {"physicsMode", &Entity::GetPhysicsMode, &Entity::SetPhysicsMode, SAVED | EXPORTED},
    };
}

const EntitySettings& Entity::GetSettings() const {
    static const EntitySettings settings(*CreatePivot(nullptr));
    return settings;
}

void EntitySettings::Write(const Entity& entity, Json& record) const {
    common.Write(entity, record);
    if (!member.empty()) own.Write(entity, record[member]);
}

void EntitySettings::WriteChanges(const Entity& entity, const Entity& original, Json& record) const {
    const auto write = [&](const SettingTable<Entity>& table, Json& target) {
        for (const auto& setting : table)
            if (!(setting.rules & SETTING_ALWAYS_SAVED) && !setting.IsDefault(original))
                WriteSettings(target, {{&setting.key, setting.get(entity)}});
    };
    write(common, record);
    write(own, record[member]);
}

bool EntitySettings::Fit(const Json& record) const {
    return member.empty() || Member(record, member).is_object();
}

void EntitySettings::Read(Entity& entity, const Json& record, bool resets) const {
    own.Read(entity, Member(record, member), resets);
    common.Read(entity, record, resets);
}

void EntitySettings::Copy(const Entity& source, Entity& target, bool others) const {
    if (&target.GetSettings() == this) own.Copy(source, target, others);
    common.Copy(source, target, others);
}

} // namespace BrelkEngine
