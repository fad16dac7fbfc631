#include "Editor/JsonDocument.h"

#include <nlohmann/json.hpp>

namespace BrelkEngine::Editor {

Json& ObjectMember(Json& parent, const char* name) {
    if (!parent.is_object()) parent = Json::object();
    Json& member = parent[name];
    if (!member.is_object()) member = Json::object();
    return member;
}

const Json& ArrayMember(const Json& parent, const char* name) {
    static const Json none = Json::array();
    const Json& member = Member(parent, name);
    return member.is_array() ? member : none;
}

void RemoveEmptyMembers(Json& value) {
    if (!value.is_structured()) return;
    for (auto member = value.begin(); member != value.end();) {
        RemoveEmptyMembers(*member);
        member = value.is_object() && member->empty() ? value.erase(member) : std::next(member);
    }
}

} // namespace BrelkEngine::Editor
