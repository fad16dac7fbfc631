#include "Classes/Scripting/ScriptFields.h"

#include "Classes/Core/Report.h"
#include "Classes/Scripting/VirtualMachine.h"

namespace BrelkEngine::Lua {
namespace {

/// Null when the object has no fields in the current state.
const Reference* FieldTableOf(const Object& object) {
    const auto* table = static_cast<const Reference*>(object.scriptFields.get());
    return table && *table ? table : nullptr;
}

} // namespace

bool Detail::PushFieldTable(lua_State* L, const Object& object) {
    const Reference* table = FieldTableOf(object);
    if (table) table->Push(L);
    return table;
}

void Detail::PushOrCreateFieldTable(lua_State* L, Object& object) {
    if (PushFieldTable(L, object)) return;
    lua_newtable(L);
    object.scriptFields = std::make_shared<Reference>(L, -1);
}

void Detail::PushField(lua_State* L, const Object& object, const std::string& name) {
    if (!PushFieldTable(L, object)) return lua_pushnil(L);
    WriteText(L, name);
    lua_rawget(L, -2);
    lua_remove(L, -2);
}

Fields GetFields(const Object& object) {
    Fields fields;
    if (!FieldTableOf(object)) return fields;
    const StackGuard guard;
    lua_State* L = Detail::StateWithRoom();
    Detail::PushFieldTable(L, object);
    for (lua_pushnil(L); lua_next(L, -2); lua_pop(L, 1)) fields.emplace(ToString(-2), Reference(-1));
    return fields;
}

void ClearFields(Object& object) {
    object.scriptFields.reset();
}

bool HasMethod(const Object& object, const std::string& name) {
    if (!FieldTableOf(object)) return false;
    const StackGuard guard;
    Detail::PushField(Detail::StateWithRoom(), object, name);
    return IsFunction();
}

bool CallMethod(Object& object, const std::string& name, int argumentCount) {
    if (!HasMethod(object, name)) {
        Pop(argumentCount);
        return false;
    }
    lua_State* L = Detail::StateWithRoom();
    Detail::PushField(L, object, name);
    lua_insert(L, -1 - argumentCount);
    Detail::WriteObject(L, &object);
    lua_insert(L, -1 - argumentCount);
    if (lua_pcall(L, 1 + argumentCount, 0, 0) == 0) return true;

    const std::string message = Detail::ErrorText(L);
    Pop();
    RuntimeError(message);
}

} // namespace BrelkEngine::Lua
