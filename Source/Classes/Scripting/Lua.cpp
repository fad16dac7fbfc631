#include "Classes/Scripting/Lua.h"

#include "Classes/Core/ErrorBoxes.h"
#include "Classes/Core/Report.h"
#include "Classes/Scripting/BlockPool.h"
#include "Classes/Scripting/VirtualMachine.h"

#include <sol/sol.hpp>

namespace BrelkEngine::Lua {
namespace {

struct StateOwner {
    BlockPool memory;
    std::unique_ptr<sol::state> state;
};

struct DebuggerQueue {
    std::mutex mutex;
    std::vector<std::string> lines;
};

/// Gives its registry reference.
int CreateWeakTable(sol::state& state) {
    sol::table table = state.create_table();
    table[sol::metatable_key] = state.create_table_with("__mode", "v");
    table.push();
    return luaL_ref(state, LUA_REGISTRYINDEX);
}

void OnPrint(const String& line, bool immediate) {
    if (!immediate) return QueueDebuggerPrint(line);
    FlushDebuggerPrints();
    DebuggerPrint(line);
}

/// Lua's `collectgarbage`, whose full collection is ours.
int CollectGarbageFromScript(lua_State* L) {
    const std::string_view option = luaL_optstring(L, 1, "collect");
    bool& isStopped = Core::GetVirtualMachine().schedule.isStopped;
    if (option == "stop") isStopped = true;
    if (option == "restart" || option == "collect" || option == "step") isStopped = false;
    if (option != "collect") {
        lua_pushvalue(L, lua_upvalueindex(1));
        lua_insert(L, 1);
        lua_call(L, lua_gettop(L) - 1, LUA_MULTRET);
        return lua_gettop(L);
    }
    CollectGarbage();
    lua_pushinteger(L, 0);
    return 1;
}

/// Runs protected, with the text as its argument, since even looking up a global can fail.
int CallDebuggerPrint(lua_State* L) {
    lua_getglobal(L, "debuggee");
    if (!lua_istable(L, -1)) return 0;
    lua_getfield(L, -1, "print");
    if (!lua_isfunction(L, -1)) return 0;
    Detail::WriteText(L, *static_cast<const std::string*>(lua_touserdata(L, 1)));
    lua_call(L, 1, 0);
    return 0;
}

} // namespace

void Initialize() {
    GetEngine();
    Shutdown();
    auto& machine = Core::GetVirtualMachine();
    auto& owner = Core::Global<StateOwner>();
    owner.state = std::make_unique<sol::state>(sol::default_at_panic, BlockPool::Reallocate, &owner.memory);
    auto& state = *owner.state;
    machine.state = state.lua_state();
    state.open_libraries(sol::lib::base, sol::lib::table, sol::lib::string, sol::lib::math, sol::lib::debug,
                         sol::lib::package, sol::lib::os, sol::lib::io);
    machine.objects = CreateWeakTable(state);
    machine.ownedTables = CreateWeakTable(state);
    lua_pushcfunction(state, Detail::NoteErrorPlace);
    machine.errorHandler = luaL_ref(state, LUA_REGISTRYINDEX);
    lua_getglobal(state, "collectgarbage");
    lua_pushcclosure(state, CollectGarbageFromScript, 1);
    lua_setglobal(state, "collectgarbage");
    Core::InitLuaBindings();
    Global("DEBUG", false);
    Core::SetDebuggerPrintHook(OnPrint);
    Core::SetPlaceFinder(Detail::FindScriptPlace);
}

void Shutdown() {
    auto& machine = Core::GetVirtualMachine();
    if (!machine.state) return;
    Core::SetDebuggerPrintHook(nullptr);
    Core::SetPlaceFinder(nullptr);

    // References go inert before the finalizers run, and so do any that the finalizers make.
    const uint32_t closingGeneration = ++machine.generation;
    machine.compiledScripts.clear();
    Core::Global<StateOwner>().state.reset();
    for (Detail::BoundClass& bound : machine.classes) bound.info->bound = nullptr;
    machine = {};
    machine.generation = closingGeneration + 1;
}

bool IsInitialized() {
    return Core::GetVirtualMachine().state != nullptr;
}

lua_State* GetState() {
    if (!IsInitialized()) Initialize();
    return Core::GetVirtualMachine().state;
}

int GC(int what, int data) {
    return lua_gc(GetState(), what, data);
}

void DebuggerPrint(const std::string& text) {
    static bool printing = false; // the debugger may print in turn
    if (!IsInitialized() || printing) return;
    const StackGuard guard;
    lua_State* L = Detail::StateWithRoom();
    printing = true;
    lua_cpcall(L, CallDebuggerPrint, const_cast<std::string*>(&text));
    printing = false;
}

void QueueDebuggerPrint(const std::string& text) {
    auto& queue = Core::Global<DebuggerQueue>();
    const std::lock_guard lock(queue.mutex);
    queue.lines.push_back(text);
}

void FlushDebuggerPrints() {
    auto& queue = Core::Global<DebuggerQueue>();
    std::unique_lock lock(queue.mutex);
    const std::vector<std::string> lines = std::exchange(queue.lines, {});
    lock.unlock();
    for (const std::string& line : lines) DebuggerPrint(line);
}

} // namespace BrelkEngine::Lua
