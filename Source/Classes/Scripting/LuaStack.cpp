#include "Classes/Scripting/Lua.h"

#include "Classes/Core/Report.h"
#include "Classes/Math/Aabb.h"
#include "Classes/Math/Mat3.h"
#include "Classes/Math/Mat4.h"
#include "Classes/Scripting/VirtualMachine.h"

namespace BrelkEngine::Lua {
namespace {

using Detail::StateWithRoom;

int Absolute(int index) {
    return index < 0 && index > LUA_REGISTRYINDEX ? GetStackSize() + 1 + index : index;
}

int IndexTable(lua_State* L) {
    lua_gettable(L, 1);
    return 1;
}

int AssignToTable(lua_State* L) {
    lua_settable(L, 1);
    return 0;
}

/// Calls `access` with the table and the top values. Metamethods may fail, which Lua survives only in a protected call.
void Access(lua_CFunction access, int table, int valueCount, int resultCount) {
    lua_State* L = StateWithRoom();
    table = Absolute(table);
    lua_pushcfunction(L, access);
    lua_insert(L, -1 - valueCount);
    lua_pushvalue(L, table);
    lua_insert(L, -1 - valueCount);
    if (Detail::CallFromEngine(L, 1 + valueCount, resultCount) != 0) Detail::RaiseError(L);
}

std::string TableToString(int index, int depth) {
    if (depth <= 0) return "{}";
    lua_State* L = StateWithRoom();
    std::string entries;
    for (lua_pushnil(L); lua_next(L, index); lua_pop(L, 1))
        entries +=
            (entries.empty() ? "" : ",") + ValueToString(-2, 0, false) + "=" + ValueToString(-1, depth - 1, true);
    return "{" + entries + "}";
}

std::string UserdataToString(int index) {
    const StackGuard guard;
    lua_State* L = StateWithRoom();
    if (luaL_getmetafield(L, index, "__tostring")) {
        lua_pushvalue(L, index);
        if (lua_pcall(L, 1, 1, 0) == 0) return ToString();
    }
    return "[" + Detail::DescribeValue(L, index) + "]";
}

} // namespace

int GetStackSize() {
    return lua_gettop(GetState());
}

void SetStackSize(int size) {
    if (size < 0 || GetStackSize() < size) RuntimeError("Stack size error.");
    lua_settop(GetState(), size);
}

StackGuard::StackGuard() : size(GetStackSize()) {}

StackGuard::~StackGuard() {
    if (IsInitialized()) Pop(GetStackSize() - size);
}

void Pop(int count) {
    if (count > 0) SetStackSize(GetStackSize() - count);
}

void Remove(int index) {
    lua_remove(GetState(), index);
}
void PushValue(int index) {
    lua_pushvalue(StateWithRoom(), index);
}
void PushNil() {
    Push(nullptr);
}
void NewTable() {
    lua_newtable(StateWithRoom());
}
void PushBool(bool value) {
    Push(value);
}
void PushNumber(double value) {
    Push(value);
}
void PushInteger(int value) {
    Push(value);
}
void PushString(std::string_view text) {
    Push(text);
}
void PushObject(const std::shared_ptr<Object>& object) {
    Push(object);
}
void PushVec2(const Vec2& value) {
    Push(value);
}
void PushVec3(const Vec3& value) {
    Push(value);
}
void PushVec4(const Vec4& value) {
    Push(value);
}
void PushMat3(const Mat3& value) {
    Push(value);
}
void PushMat4(const Mat4& value) {
    Push(value);
}
void PushAabb(const Aabb& value) {
    Push(value);
}

int GetGlobal(const std::string& name) {
    return GetField(name, LUA_GLOBALSINDEX);
}
void SetGlobal(const std::string& name) {
    SetField(name, LUA_GLOBALSINDEX);
}

int GetField(const std::string& name, int index) {
    index = Absolute(index);
    PushString(name);
    return GetTable(index);
}

void SetField(const std::string& name, int index) {
    index = Absolute(index);
    PushString(name);
    lua_insert(GetState(), -2);
    SetTable(index);
}

int GetTable(int index) {
    Access(IndexTable, index, 1, 1);
    return GetType();
}

void SetTable(int index) {
    Access(AssignToTable, index, 2, 0);
}

int GetType(int index) {
    return lua_type(GetState(), index);
}

std::string GetTypeName(int index) {
    switch (const int type = GetType(index)) {
    case LUA_TNONE:
    case LUA_TTHREAD: return "";
    case LUA_TLIGHTUSERDATA: return "lightuserdata";
    default: return lua_typename(GetState(), type);
    }
}

bool IsNil(int index) {
    return GetType(index) == LUA_TNIL;
}
bool IsBool(int index) {
    return GetType(index) == LUA_TBOOLEAN;
}
bool IsTable(int index) {
    return GetType(index) == LUA_TTABLE;
}
bool IsFunction(int index) {
    return GetType(index) == LUA_TFUNCTION;
}
bool IsUserdata(int index) {
    return lua_isuserdata(GetState(), index);
}
bool IsNumber(int index) {
    return lua_isnumber(GetState(), index);
}
bool IsString(int index) {
    return lua_isstring(GetState(), index);
}

bool ToBool(int index) {
    return lua_toboolean(GetState(), index);
}
double ToNumber(int index) {
    return lua_tonumber(GetState(), index);
}
float ToFloat(int index) {
    return static_cast<float>(ToNumber(index));
}
Vec3 ToVec3(int index) {
    return To<Vec3>(index).value_or(Vec3());
}

std::string ToString(int index) {
    // Lua converts a number in place, which would upset a traversal, so a copy is converted.
    const StackGuard guard;
    PushValue(index);
    return std::string(Detail::ReadText(GetState(), -1));
}

std::string ValueToString(int index, int depth, bool quote) {
    index = Absolute(index);
    if (IsNumber(index)) return String(ToNumber(index));
    switch (GetType(index)) {
    case LUA_TSTRING: return quote ? "\"" + String(ToString(index)).Replace("\n", " ") + "\"" : String(ToString(index));
    case LUA_TTABLE: return TableToString(index, depth);
    case LUA_TNIL: return "nil";
    case LUA_TFUNCTION: return "[Function]";
    case LUA_TTHREAD: return "[Thread]";
    case LUA_TBOOLEAN: return ToBool(index) ? "true" : "false";
    case LUA_TUSERDATA:
    case LUA_TLIGHTUSERDATA: return UserdataToString(index);
    default: return "(?)";
    }
}

} // namespace BrelkEngine::Lua
