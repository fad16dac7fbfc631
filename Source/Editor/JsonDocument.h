#pragma once

#include "Classes/Core/Json.h"

namespace BrelkEngine::Editor {

/// A member to write into. The member and `parent` are made objects if they are anything else.
Json& ObjectMember(Json& parent, const char* name);

/// A member to walk through: an empty array if it is missing or anything else.
const Json& ArrayMember(const Json& parent, const char* name);

/// Removes, at any depth, the members that are null or hold nothing. Elements of arrays keep their places.
void RemoveEmptyMembers(Json& value);

} // namespace BrelkEngine::Editor
