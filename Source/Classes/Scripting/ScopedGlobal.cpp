#include "Classes/Scripting/ScopedGlobal.h"

#include "Classes/Scripting/VirtualMachine.h"

namespace BrelkEngine::Lua {
namespace {

/// Pops the value.
void Assign(lua_State* L, const char* name) {
    lua_pushstring(L, name);
    lua_insert(L, -2);
    lua_rawset(L, LUA_GLOBALSINDEX);
}

} // namespace

ScopedGlobal::ScopedGlobal(const char* name) : name(name) {
    lua_State* L = Detail::StateWithRoom();
    lua_pushstring(L, name);
    lua_rawget(L, LUA_GLOBALSINDEX);
    outer = Reference(L, -1);
    lua_pop(L, 1);
    Assign(L, name);
}

ScopedGlobal::~ScopedGlobal() {
    outer.Push();
    Assign(GetState(), name);
}

} // namespace BrelkEngine::Lua
