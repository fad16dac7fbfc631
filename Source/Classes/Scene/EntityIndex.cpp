#include "Classes/Scene/EntityIndex.h"

#include "Classes/Files/Utilities.h"
#include "Classes/Scene/Entity.h"

#include <nlohmann/json.hpp>

namespace BrelkEngine {
namespace {

/// As many digits as the first group of a UUID has.
std::string ToGroup(int number) {
    constexpr int LARGER_THAN_ANY = 100'000'000;
    return std::to_string(LARGER_THAN_ANY + number).substr(1);
}

} // namespace

std::shared_ptr<Entity> EntityIndex::Find(const std::string& uuid) const {
    const auto found = entities.find(uuid);
    return found == entities.end() ? nullptr : found->second.lock();
}

void EntityIndex::Add(const std::shared_ptr<Entity>& entity, const std::string& uuid) {
    entity->SetUuid(uuid);
    entities[uuid] = entity;
}

std::string EntityIndex::Identify(const std::shared_ptr<Entity>& entity) {
    const auto owner = Find(entity->GetUuid());
    if (owner != entity) Add(entity, owner ? CreateUuid() : entity->GetUuid());
    return entity->GetUuid();
}

void EntityIndex::SetRecords(const Json& records) {
    renamed.clear();
    std::map<std::string, int> counts;
    RenameRepeated(records, counts);
}

void EntityIndex::RenameRepeated(const Json& records, std::map<std::string, int>& counts) {
    if (!records.is_array()) return;
    for (const Json& record : records) {
        const std::string uuid = GetUuid(record);
        if (const int count = uuid.empty() ? 0 : counts[uuid]++; count > 0) {
            const std::string group = ToGroup(count);
            renamed[&record] = group + (uuid.size() > group.size() ? uuid.substr(group.size()) : uuid);
        }
        RenameRepeated(Member(record, "kids"), counts);
    }
}

std::string EntityIndex::GetUuid(const Json& record) const {
    const auto other = renamed.find(&record);
    if (other != renamed.end()) return other->second;
    const Json& uuid = Member(record, "uuid");
    return uuid.is_string() ? uuid.get<std::string>() : std::string();
}

} // namespace BrelkEngine
