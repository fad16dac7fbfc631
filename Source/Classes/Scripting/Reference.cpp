#include "Classes/Scripting/Reference.h"

#include "Classes/Scripting/VirtualMachine.h"

namespace BrelkEngine::Lua {
namespace {

struct RegistryEntry {
    int key;
    uint32_t generation;

    bool IsOpen() const { return generation == Core::GetVirtualMachine().generation; }

    void Release() const {
        lua_State* L = Core::GetVirtualMachine().state;
        if (IsOpen() && lua_checkstack(L, 1)) luaL_unref(L, LUA_REGISTRYINDEX, key);
    }
};

/// Entries that were dropped where Lua must not be touched. The next new Reference releases them.
struct DroppedEntries {
    std::mutex mutex;
    std::vector<RegistryEntry> entries;
};

void ReleaseDroppedEntries() {
    auto& dropped = Core::Global<DroppedEntries>();
    const std::lock_guard lock(dropped.mutex);
    for (const RegistryEntry& entry : dropped.entries) entry.Release();
    dropped.entries.clear();
}

} // namespace

struct Reference::Slot {
    explicit Slot(RegistryEntry entry) : entry(entry) {}
    Slot(const Slot&) = delete;

    ~Slot() {
        if (Core::IsMainThread()) {
            entry.Release();
        } else {
            auto& dropped = Core::Global<DroppedEntries>();
            const std::lock_guard lock(dropped.mutex);
            dropped.entries.push_back(entry);
        }
    }

    RegistryEntry entry;
};

Reference::Reference(int index) : Reference(GetState(), index) {}

Reference::Reference(lua_State* thread, int index) {
    if (lua_isnoneornil(thread, index)) return;
    ReleaseDroppedEntries();
    Detail::RequireRoom(thread);
    lua_pushvalue(thread, index);
    slot = std::make_shared<Slot>(
        RegistryEntry{luaL_ref(thread, LUA_REGISTRYINDEX), Core::GetVirtualMachine().generation});
}

void Reference::Push() const {
    Push(Detail::StateWithRoom());
}

void Reference::Push(lua_State* thread) const {
    if (*this)
        lua_rawgeti(thread, LUA_REGISTRYINDEX, slot->entry.key);
    else
        lua_pushnil(thread);
}

Reference::operator bool() const {
    return slot && slot->entry.IsOpen();
}

} // namespace BrelkEngine::Lua
