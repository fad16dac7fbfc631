#pragma once

#include <string_view>

struct lua_State;

namespace BrelkEngine::Lua {

/// Takes `io`, `os`, `package`, native modules and all of `debug` but the traceback from the current state, for good.
/// From then on it also refuses precompiled chunks: Lua does not verify them, so they can reach any memory.
void EnterSandbox();

namespace Detail {

/// As luaL_loadbuffer, but in the sandbox a precompiled chunk is a syntax error.
int LoadChunk(lua_State* L, std::string_view code, const char* chunkName);

} // namespace Detail
} // namespace BrelkEngine::Lua
