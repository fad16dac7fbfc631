#pragma once

#include "Classes/Scripting/Reference.h"

#include <map>
#include <string>
#include <string_view>

namespace BrelkEngine {

class Object;

/// The fields that scripts store on an engine object (`box.health = 100`). They last as long as the object or the Lua
/// state. To set one from C++, call Lua::PushObject, push the value and call Lua::SetField(name, -2). A class learns of
/// assignments through Lua::Class::OnFieldSet.
namespace Lua {

using Fields = std::map<std::string, Reference>;

Fields GetFields(const Object& object);

/// The same, with nil for each field that a script has removed and a load would bring back.
Fields GetFieldsToSave(const Object& object);

/// Lives while a component is attached or started, which a load does again.
class ComponentStart {
public:
    ComponentStart() { ++count; }
    ComponentStart(const ComponentStart&) = delete;
    ~ComponentStart();

    static bool IsUnderWay() { return count > 0; }

private:
    inline static int count = 0;
};

/// Drops every field, which also frees an object that its own fields keep alive.
void ClearFields(Object& object);

/// Whether the field holds a function. Does not create the state.
bool HasMethod(const Object& object, std::string_view name);

/// Calls the function in a field with the object and the top `argumentCount` stack values, which are popped in any
/// case. False when there is no such function. An error in it is raised as a runtime error.
bool CallMethod(Object& object, std::string_view name, int argumentCount = 0);

} // namespace Lua
} // namespace BrelkEngine
