#include "Classes/Scripting/ScriptFields.h"

#include "Classes/Core/Report.h"
#include "Classes/Scripting/VirtualMachine.h"

namespace BrelkEngine::Lua {
namespace {

/// Pushes the function in a field; false, with nothing pushed, when there is none.
bool PushMethod(lua_State* L, const Object& object, std::string_view name) {
    Detail::PushField(L, object, name);
    if (lua_isfunction(L, -1)) return true;
    lua_pop(L, 1);
    return false;
}

bool HasFields(const Object& object) {
    const Detail::FieldTable* fields = Detail::GetFieldTable(object);
    if (!fields) return false;
    if (!fields->isHanging) return bool(fields->table);
    lua_State* L = Detail::StateWithRoom();
    if (!Detail::PushUserdata(L, object)) return false; // it only waits for its finalizer
    lua_pop(L, 1);
    return true;
}

} // namespace

bool Detail::PushFieldTable(lua_State* L, const Object& object) {
    if (!HasFields(object)) return false;
    if (const FieldTable& fields = *GetFieldTable(object); fields.isHanging) {
        PushUserdata(L, object);
        PushFieldTable(L, -1);
        lua_remove(L, -2);
    } else {
        fields.table.Push(L);
    }
    return true;
}

bool Detail::PushFieldTable(lua_State* L, int userdata) {
    const FieldTable* fields = GetFieldTable(static_cast<Instance*>(lua_touserdata(L, userdata))->GetObject());
    if (!fields) return false;
    lua_getfenv(L, userdata);
    if (!fields->isHanging) return true;
    lua_rawgeti(L, -1, FieldTable::HANGING_PLACE);
    lua_remove(L, -2);
    return true;
}

void Detail::PushOrCreateFieldTable(lua_State* L, int userdata) {
    if (PushFieldTable(L, userdata)) return;
    auto* owner = static_cast<ObjectOwner*>(static_cast<Instance*>(lua_touserdata(L, userdata))->data);
    const auto fields = std::make_shared<FieldTable>();
    owner->object->scriptFields = fields;
    fields->owners = owner->isCounted = true;
    lua_pushvalue(L, userdata);
    lua_newtable(L);
    fields->table = Reference(L, -1);
    lua_pushvalue(L, -1);
    lua_setfenv(L, -3);
    lua_remove(L, -2);
}

void Detail::PushField(lua_State* L, const Object& object, std::string_view name) {
    if (!PushFieldTable(L, object)) return lua_pushnil(L);
    WriteText(L, name);
    lua_rawget(L, -2);
    lua_remove(L, -2);
}

// The table lies in the metatable of the script fields, which scripts never see.
Detail::OwnedTable::OwnedTable(const Object& owner, const Table& table)
    : key(++Core::GetVirtualMachine().ownedTableCount), generation(Core::GetVirtualMachine().generation) {
    const StackGuard guard;
    lua_State* L = StateWithRoom();
    PushUserdata(L, owner);
    PushOrCreateFieldTable(L, -1);
    if (!lua_getmetatable(L, -1)) {
        lua_newtable(L);
        lua_pushvalue(L, -1);
        lua_setmetatable(L, -3);
    }
    table.Push(L);
    lua_rawseti(L, -2, key);
    lua_rawgeti(L, LUA_REGISTRYINDEX, Core::GetVirtualMachine().ownedTables);
    table.Push(L);
    lua_rawseti(L, -2, key);
}

Reference Detail::OwnedTable::Get() const {
    const auto& machine = Core::GetVirtualMachine();
    if (machine.generation != generation) return {};
    const StackGuard guard;
    lua_State* L = StateWithRoom();
    lua_rawgeti(L, LUA_REGISTRYINDEX, machine.ownedTables);
    lua_rawgeti(L, -1, key);
    return Reference(-1);
}

Fields GetFields(const Object& object) {
    Fields fields;
    if (!HasFields(object)) return fields;
    const StackGuard guard;
    lua_State* L = Detail::StateWithRoom();
    Detail::PushFieldTable(L, object);
    for (lua_pushnil(L); lua_next(L, -2); lua_pop(L, 1)) fields.emplace(ToString(-2), Reference(-1));
    return fields;
}

Fields GetFieldsToSave(const Object& object) {
    Fields fields = GetFields(object);
    if (const Detail::FieldTable* table = Detail::GetFieldTable(object))
        for (const std::string& name : table->removed) fields.try_emplace(name);
    return fields;
}

ComponentStart::~ComponentStart() {
    if (--count > 0) return;
    auto& [names, latest] = Core::GetVirtualMachine().initialFields;
    for (const auto& [object, name] : latest) names.insert(name);
    latest.clear();
}

void ClearFields(Object& object) {
    if (!HasFields(object)) return;
    const StackGuard guard;
    lua_State* L = Detail::StateWithRoom();
    Detail::PushFieldTable(L, object);
    for (lua_pushnil(L); lua_next(L, -2);) {
        lua_pop(L, 1);
        lua_pushvalue(L, -1);
        lua_pushnil(L);
        lua_rawset(L, -4);
    }
}

bool HasMethod(const Object& object, std::string_view name) {
    if (!HasFields(object)) return false;
    const StackGuard guard;
    return PushMethod(Detail::StateWithRoom(), object, name);
}

bool CallMethod(Object& object, std::string_view name, int argumentCount) {
    if (!HasFields(object)) {
        Pop(argumentCount);
        return false;
    }
    lua_State* L = Detail::StateWithRoom();
    Detail::WriteObject(L, &object);
    Detail::PushFieldTable(L, -1);
    Detail::WriteText(L, name);
    lua_rawget(L, -2);
    lua_replace(L, -2);
    if (!lua_isfunction(L, -1)) {
        Pop(argumentCount + 2);
        return false;
    }
    lua_insert(L, -2);
    for (int i = 0; i < argumentCount; ++i) lua_pushvalue(L, -2 - argumentCount);
    const bool failed = Detail::CallFromEngine(L, 1 + argumentCount, 0) != 0;
    if (failed) lua_insert(L, -1 - argumentCount);
    Pop(argumentCount);
    if (failed) Detail::RaiseError(L);
    return true;
}

} // namespace BrelkEngine::Lua
