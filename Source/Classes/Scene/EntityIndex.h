#pragma once

#include "Classes/Core/Json.h"

#include <map>
#include <memory>
#include <string>

namespace BrelkEngine {

class Entity;

/// Which entity a scene file means by a UUID. Owns none of them.
class EntityIndex {
public:
    /// The live entity that was last loaded or saved with this UUID, or null.
    std::shared_ptr<Entity> Find(const std::string& uuid) const;

    /// Gives the entity that UUID.
    void Add(const std::shared_ptr<Entity>& entity, const std::string& uuid);

    /// The entity's UUID, for a save. An instance that still has its source's gets one of its own.
    std::string Identify(const std::shared_ptr<Entity>& entity);

    /// Call with the records of a document before they are read, and again with null afterwards. Files from before
    /// instances were told apart repeat their UUIDs: all but the first get one that is made from it.
    void SetRecords(const Json& records);

    /// The UUID of a record, or nothing.
    std::string GetUuid(const Json& record) const;

private:
    void RenameRepeated(const Json& records, std::map<std::string, int>& counts);

    std::map<std::string, std::weak_ptr<Entity>> entities;
    std::map<const Json*, std::string> renamed;
};

} // namespace BrelkEngine
