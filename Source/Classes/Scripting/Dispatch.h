#pragma once

#include "Classes/Scripting/VirtualMachine.h"

namespace BrelkEngine::Lua::Detail {

/// Calls the first form that accepts the values on the stack and gives the number of results. Arguments that fit no
/// form and C++ exceptions become Lua errors.
int Dispatch(lua_State* L, const Overloads& overloads);

/// The Lua function of the Overloads in its first upvalue.
int CallOverloads(lua_State* L);

/// Puts a faster function in the place of the CallOverloads of a class's metamethod. It has the same upvalue, so it can
/// leave the rarer operands to that.
void ReplaceMetamethod(const ClassInfo& info, const char* name, lua_CFunction function);

/// The value in an instance of exactly that class, or null.
template <class T>
const T* ToValue(lua_State* L, int index) {
    const Instance* instance = ToInstance(L, index);
    return instance && instance->boundClass->info == &classInfo<T> ? static_cast<const T*>(instance->data) : nullptr;
}

// Metamethods of instances. The upvalue of the first two is the table of the class's members.
int IndexInstance(lua_State* L);
int AssignToInstance(lua_State* L);
int CountScriptFields(lua_State* L);

/// The getter of every `debug` property.
int MakeDebugTable(lua_State* L, const Form&);

} // namespace BrelkEngine::Lua::Detail
