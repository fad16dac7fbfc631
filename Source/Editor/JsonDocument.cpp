#include "Editor/JsonDocument.h"

#include <nlohmann/json.hpp>

namespace BrelkEngine::Editor {

Json& ObjectMember(Json& parent, const char* name) {
    if (!parent.is_object()) parent = Json::object();
    Json& member = parent[name];
    if (!member.is_object()) member = Json::object();
    return member;
}

void RemoveEmptyMembers(Json& value) {
    if (!value.is_structured()) return;
    for (auto member = value.begin(); member != value.end();) {
        RemoveEmptyMembers(*member);
        member = value.is_object() && member->empty() ? value.erase(member) : std::next(member);
    }
}

} // namespace BrelkEngine::Editor
