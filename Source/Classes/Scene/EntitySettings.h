#pragma once

#include "Classes/Core/Settings.h"
#include "Classes/Scene/Entity.h"

namespace BrelkEngine {

/// What users can set on the entities of one class. Entity::GetSettings() gives it.
class EntitySettings {
public:
    /// `fresh` is a new entity of the class, whose values are the standard ones. Records hold the settings that only
    /// the class has in a member of that name.
    template <class... Owners>
    explicit EntitySettings(const Entity& fresh, std::string member = {},
                            const std::vector<Core::Setting<Owners>>&... own)
        : common(ListCommon(), fresh), member(std::move(member)), own(Join(own...), fresh) {}

    void Write(const Entity& entity, Json& record) const;

    /// Adds what the record must also have because a load begins with an instance of `original`.
    void WriteChanges(const Entity& entity, const Entity& original, Json& record) const;

    /// Whether it can be the record of such an entity.
    bool Fit(const Json& record) const;

    /// Leaves alone what the record lacks. With `resets` it gets the standard value, unless older files lack it.
    void Read(Entity& entity, const Json& record, bool resets) const;

    /// Gives a copy the settings that copies are to have, or else the others.
    void Copy(const Entity& source, Entity& target, bool others) const;

    const Core::SettingTable<Entity> common; ///< Those of all entities.
    const std::string member;
    const Core::SettingTable<Entity> own;

private:
    static std::vector<Core::Setting<Entity>> ListCommon();

    template <class... Owners>
    static std::vector<Core::Setting<Entity>> Join(const std::vector<Core::Setting<Owners>>&... lists) {
        std::vector<Core::Setting<Entity>> all;
        (all.insert(all.end(), lists.begin(), lists.end()), ...);
        return all;
    }
};

} // namespace BrelkEngine
