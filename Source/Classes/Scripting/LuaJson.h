#pragma once

#include "Classes/Core/Json.h"
#include "Classes/Scripting/ScriptFields.h"

#include <functional>
#include <unordered_map>

namespace BrelkEngine {

class Entity;

/// Gives a scene's entity with that UUID, or null.
using EntityFinder = std::function<std::shared_ptr<Object>(const std::string& uuid)>;

/// Gives the UUID by which a file refers to an entity.
using EntityNamer = std::function<std::string(const std::shared_ptr<Entity>& entity)>;

/// A table in a file, to compare it with another. Where it shares a table with the rest of its object, no other object
/// has the same.
struct SavedTable {
    const Json* contents;
    const Json* types; ///< Of the whole object.
    std::string place; ///< In the object, as a JSON pointer.

    bool operator==(const SavedTable& other) const;
};

/// The tables that scripts have put into fields of several objects, such as one that all weapons start with. Where the
/// objects were saved with different contents, a load gives each a table of its own, and leaves that one as it is.
class CommonTables {
public:
    /// Goes first, for each object, with the arguments of its JsonToLuaTable(). They must outlive this.
    void Note(const Json& data, const Object& owner, const EntityFinder& findEntity, const Json& types);

    bool Contains(const void* table) const {
        const auto use = uses.find(table);
        return use != uses.end() && use->second.isCommon;
    }

private:
    struct Use {
        const Object* owner;
        SavedTable contents;
        bool isCommon = false;
    };

    std::unordered_map<const void*, Use> uses;
};

/// Sets an entity's script fields from a JSON object, as LuaFieldsToJson writes it. A table that the field holds
/// already is given the saved contents, and keeps its functions and whatever else is not saved. Null removes a field.
/// Skipped are references that `findEntity` (which may be empty) cannot resolve, and values that a property of the same
/// name refuses. False when `data` is no object. The former are added to `missing`, for AddMissingReferences().
bool JsonToLuaTable(const Json& data, const std::shared_ptr<Object>& entity, const EntityFinder& findEntity,
                    const Json& types, Json* missing = nullptr, const CommonTables* common = nullptr);
bool JsonToLuaTable(const Json& data, const std::shared_ptr<Object>& entity, const EntityFinder& findEntity);

/// Puts the references that a load skipped back into what LuaFieldsToJson has written since, unless a value other than
/// nil and false has taken their place.
void AddMissingReferences(Json& fields, Json& types, const Json& missing);

/// Replaces `out` by the table as an array or object, `depth` levels deep. Keys that begin with "_" are left out.
bool LuaTableToJson(Json& out, const Lua::Reference& table, int depth);

/// Adds the fields to `out`, with entities as UUIDs and math values as tagged text such as "<Vec3>::1,2,3". Names that
/// begin with "_" are left out. Inside tables, math values become arrays: `types` gets what JsonToLuaTable needs to
/// tell them from lists of numbers, and which places share a table.
bool LuaFieldsToJson(Json& out, const Lua::Fields& fields, const EntityNamer& nameEntity = {}, Json* types = nullptr);

/// For an entity that is loaded to be edited, before its saved fields are restored: those that it has now come from its
/// components' files, which a game runs again before `Start`.
void NoteDefaults(const Entity& entity);

/// Takes the fields that nobody has set or changed since NoteDefaults() out of what LuaFieldsToJson() has written, so
/// that the values of `Start` stand.
void LeaveOutDefaults(const Entity& entity, Json& fields, Json& types);

} // namespace BrelkEngine
