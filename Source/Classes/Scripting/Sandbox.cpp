#include "Classes/Scripting/Sandbox.h"

#include "Classes/Core/Encoding.h"
#include "Classes/Files/Buffer.h"
#include "Classes/Files/FileSystem.h"
#include "Classes/Scripting/Lua.h"
#include "Classes/Scripting/VirtualMachine.h"

#include <algorithm>

namespace BrelkEngine::Lua {
namespace {

/// The registry entry that marks a state as sandboxed.
constexpr const char* SANDBOXED = "BrelkSandboxed";

bool IsSandboxed(lua_State* L) {
    lua_getfield(L, LUA_REGISTRYINDEX, SANDBOXED);
    const bool sandboxed = lua_toboolean(L, -1);
    lua_pop(L, 1);
    return sandboxed;
}

bool IsOnDisk(const String& path) {
    return !IsUrl(path) && FileType(path, false) == FILE_FILE;
}

/// As luaL_loadfile. The file is read once, so it cannot change between the check and the load.
int LoadChunkFile(lua_State* L, const String& path) {
    const auto file = IsOnDisk(path) ? LoadBuffer(path, LOAD_QUIET) : nullptr;
    if (!file) {
        lua_pushfstring(L, "cannot open %s", path.c_str());
        return LUA_ERRFILE;
    }
    std::string storage;
    std::string_view code = Core::DecodeText(file->Bytes(), storage);
    if (code.starts_with('#')) code.remove_prefix(std::min(code.find('\n'), code.size()));
    return Detail::LoadChunk(L, code, ("@" + path).c_str());
}

/// The function, or nil and the message.
int ReturnLoaded(lua_State* L, int status) {
    if (status == 0) return 1;
    lua_pushnil(L);
    lua_insert(L, -2);
    return 2;
}

int LoadString(lua_State* L) {
    size_t size = 0;
    const char* code = luaL_checklstring(L, 1, &size);
    return ReturnLoaded(L, Detail::LoadChunk(L, {code, size}, luaL_optstring(L, 2, code)));
}

int LoadPieces(lua_State* L) {
    luaL_checktype(L, 1, LUA_TFUNCTION);
    const char* chunkName = luaL_optstring(L, 2, "=(load)");
    for (std::string code;; lua_pop(L, 1)) {
        lua_pushvalue(L, 1);
        if (const int status = lua_pcall(L, 0, 1, 0)) return ReturnLoaded(L, status);
        size_t size = 0;
        const char* piece = lua_tolstring(L, -1, &size);
        if (!piece && !lua_isnil(L, -1)) {
            lua_pushliteral(L, "reader function must return a string");
            return ReturnLoaded(L, LUA_ERRRUN);
        }
        if (size == 0) return ReturnLoaded(L, Detail::LoadChunk(L, code, chunkName));
        code.append(piece, size);
    }
}

int LoadFile(lua_State* L) {
    return ReturnLoaded(L, LoadChunkFile(L, luaL_checkstring(L, 1)));
}

int DoFile(lua_State* L) {
    lua_settop(L, 1);
    if (LoadChunkFile(L, luaL_checkstring(L, 1)) != 0) return lua_error(L);
    lua_call(L, 0, LUA_MULTRET);
    return lua_gettop(L) - 1;
}

/// The searcher of `require` for Lua files. Its upvalue is the search path.
int SearchModule(lua_State* L) {
    const String name = luaL_checkstring(L, 1);
    String tried;
    for (const String& pattern : String(luaL_optstring(L, lua_upvalueindex(1), "")).Split(";")) {
        const String path = pattern.Replace("?", name.Replace(".", "/"));
        if (!IsOnDisk(path)) {
            tried += "\n\tno file '" + path + "'";
            continue;
        }
        if (LoadChunkFile(L, path) == 0) return 1;
        return luaL_error(L, "error loading module '%s' from file '%s':\n\t%s", name.c_str(), path.c_str(),
                          lua_tostring(L, -1));
    }
    lua_pushstring(L, tried.c_str());
    return 1;
}

/// Leaves `require` the searcher for preloaded modules, which is the first, and ours.
void ReplaceSearchers(lua_State* L, int package) {
    lua_newtable(L);
    const int searchers = lua_gettop(L);
    lua_getfield(L, package, "loaders");
    if (lua_istable(L, -1)) {
        lua_rawgeti(L, -1, 1);
        lua_rawseti(L, searchers, 1);
    }
    lua_getfield(L, package, "path");
    lua_pushcclosure(L, SearchModule, 1);
    lua_rawseti(L, searchers, int(lua_objlen(L, searchers)) + 1);
    lua_settop(L, searchers);
    lua_setfield(L, package, "loaders");
    lua_pushnil(L);
    lua_setfield(L, package, "loadlib");
}

/// The rest of the library reads the registry, environments and upvalues.
void KeepOnlyTraceback(lua_State* L, int debug) {
    for (lua_pushnil(L); lua_next(L, debug);) {
        lua_pop(L, 1);
        if (lua_type(L, -1) == LUA_TSTRING && lua_tostring(L, -1) == std::string_view("traceback")) continue;
        lua_pushvalue(L, -1);
        lua_pushnil(L);
        lua_rawset(L, debug);
    }
}

/// Runs protected. It finds the libraries through the registry, since scripts may have reused their global names.
int RestrictLibraries(lua_State* L) {
    lua_getfield(L, LUA_REGISTRYINDEX, "_LOADED");
    const int loaded = lua_gettop(L);
    lua_getfield(L, loaded, "package");
    if (lua_istable(L, -1)) ReplaceSearchers(L, lua_gettop(L));
    lua_getfield(L, loaded, "debug");
    if (lua_istable(L, -1)) KeepOnlyTraceback(L, lua_gettop(L));

    for (const char* name : {"io", "os", "package"}) {
        for (const int table : {loaded, LUA_GLOBALSINDEX}) {
            lua_pushnil(L);
            lua_setfield(L, table, name);
        }
    }
    lua_register(L, "load", LoadPieces);
    lua_register(L, "loadstring", LoadString);
    lua_register(L, "loadfile", LoadFile);
    lua_register(L, "dofile", DoFile);

    lua_pushboolean(L, true);
    lua_setfield(L, LUA_REGISTRYINDEX, SANDBOXED);
    return 0;
}

} // namespace

void EnterSandbox() {
    const StackGuard guard;
    lua_pushcfunction(Detail::StateWithRoom(), RestrictLibraries);
    Call(0, 0);
    Core::GetVirtualMachine().compiledScripts.clear(); // which may hold precompiled code
}

int Detail::LoadChunk(lua_State* L, std::string_view code, const char* chunkName) {
    if (!code.starts_with(LUA_SIGNATURE[0]) || !IsSandboxed(L))
        return luaL_loadbuffer(L, code.data(), code.size(), chunkName);
    lua_pushliteral(L, "precompiled code is not allowed in the sandbox");
    return LUA_ERRSYNTAX;
}

} // namespace BrelkEngine::Lua
