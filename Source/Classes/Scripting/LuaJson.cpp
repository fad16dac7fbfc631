#include "Classes/Scripting/LuaJson.h"

#include "Classes/Scene/Entity.h"
#include "Classes/Scripting/VirtualMachine.h"

#include <nlohmann/json.hpp>

#include <cinttypes>

namespace BrelkEngine {
namespace {

using namespace Lua::Detail;

/// The levels of tables that are kept below a saved field or an argument.
constexpr int TABLE_DEPTH = 6;

constexpr int MAX_JSON_DEPTH = 200;

template <class T>
T* InstanceAt(lua_State* L, int index) {
    return Accepts(L, index, parameter<T>) ? &Read<T>(L, index) : nullptr;
}

template <class T>
constexpr int COMPONENT_COUNT = sizeof(T) / sizeof(T::x);

template <class T>
bool ToComponents(lua_State* L, int index, Json& out) {
    const T* value = InstanceAt<T>(L, index);
    for (int i = 0; value && i < COMPONENT_COUNT<T>; ++i) out.push_back((*value)[i]);
    return value;
}

template <class T>
bool ToTaggedText(lua_State* L, int index, const char* tag, Json& out) {
    const T* value = InstanceAt<T>(L, index);
    if (value) out = tag + String(value->ToString()).Replace(" ", "");
    return value;
}

/// Booleans, numbers, strings and tables within the depth.
std::optional<Json> PlainValueToJson(lua_State* L, int index, int depth);

bool IsArray(lua_State* L, int table) {
    int count = 0;
    for (lua_pushnil(L); lua_next(L, table); lua_pop(L, 1)) {
        if (lua_type(L, -2) == LUA_TNUMBER && lua_tonumber(L, -2) == ++count) continue;
        lua_pop(L, 2);
        return false;
    }
    return count > 0;
}

std::optional<std::string> MemberName(lua_State* L, int key) {
    switch (lua_type(L, key)) {
    case LUA_TNUMBER: return String(lua_tonumber(L, key));
    case LUA_TBOOLEAN: return lua_toboolean(L, key) ? "true" : "false";
    case LUA_TSTRING:
        if (ReadText(L, key).starts_with('_')) return std::nullopt;
        return std::string(ReadText(L, key));
    }
    if (Entity* entity = InstanceAt<Entity>(L, key)) return entity->GetUuid();
    return std::nullopt;
}

void AddUserdataMember(lua_State* L, int index, const std::string& name, Json& object) {
    Json components;
    if (ToComponents<Vec2>(L, index, components) || ToComponents<Vec3>(L, index, components) ||
        ToComponents<Vec4>(L, index, components) || ToComponents<Quat>(L, index, components)) {
        object[name] = components;
    } else if (Entity* entity = InstanceAt<Entity>(L, index)) {
        object[name] = std::string(entity->GetUuid());
    } else if (InstanceAt<Object>(L, index)) {
        object[name] = Json::object();
    } else {
        char address[sizeof "0x0123456789ABCDEF"];
        std::snprintf(address, sizeof address, "0x%016" PRIXPTR, reinterpret_cast<uintptr_t>(lua_touserdata(L, index)));
        object[name + "<userdata>"] = address;
    }
}

Json TableToJson(lua_State* L, int table, int depth) {
    RequireRoom(L);
    const bool isArray = IsArray(L, table);
    Json out = isArray ? Json::array() : Json::object();
    size_t position = 0;
    for (lua_pushnil(L); lua_next(L, table); lua_pop(L, 1), ++position) {
        const int value = lua_gettop(L);
        if (isArray) {
            if (auto element = PlainValueToJson(L, value, depth - 1)) out[position] = std::move(*element);
        } else if (const auto name = MemberName(L, value - 1)) {
            if (auto member = PlainValueToJson(L, value, depth - 1))
                out[*name] = std::move(*member);
            else if (lua_type(L, value) == LUA_TUSERDATA)
                AddUserdataMember(L, value, *name, out);
        }
    }
    return out;
}

std::optional<Json> PlainValueToJson(lua_State* L, int index, int depth) {
    const int type = lua_type(L, index);
    if (type == LUA_TBOOLEAN) return Json(ReadBool(L, index));
    if (type == LUA_TNUMBER) return Json(ReadNumber(L, index));
    if (type == LUA_TSTRING) return Json(std::string(ReadText(L, index)));
    if (type == LUA_TTABLE && depth > 0) return TableToJson(L, index, depth);
    return std::nullopt;
}

std::optional<Json> FieldToJson(lua_State* L, int index) {
    if (lua_isnil(L, index)) return Json();
    if (Entity* entity = InstanceAt<Entity>(L, index)) return Json(std::string(entity->GetUuid()));
    Json text;
    if (ToTaggedText<Vec2>(L, index, "<Vec2>::", text) || ToTaggedText<Vec3>(L, index, "<Vec3>::", text) ||
        ToTaggedText<Vec4>(L, index, "<Vec4>::", text) || ToTaggedText<Quat>(L, index, "<Quat>::", text) ||
        ToTaggedText<dVec2>(L, index, "<dVec2>::", text) || ToTaggedText<dVec3>(L, index, "<dVec3>::", text))
        return text;
    return PlainValueToJson(L, index, TABLE_DEPTH);
}

bool IsEntityReference(const String& text) {
    constexpr size_t GROUP_LENGTHS[] = {8, 4, 4, 4, 12};
    return std::ranges::equal(text.Split("-"), GROUP_LENGTHS, {}, &std::string::size);
}

/// False when the text after the tag has the wrong number of components.
template <class T>
bool PushTaggedValue(const String& components) {
    const std::vector<String> parts = components.Split(",");
    if (std::ssize(parts) != COMPONENT_COUNT<T>) return false;
    T value;
    for (int i = 0; i < COMPONENT_COUNT<T>; ++i) value[i] = static_cast<float>(parts[i].ToFloat());
    Lua::Push(value);
    return true;
}

bool PushSavedText(const String& text, const EntityFinder& findEntity) {
    if (IsEntityReference(text)) {
        const auto entity = findEntity ? findEntity(text) : nullptr;
        Lua::Push(entity);
        return entity != nullptr;
    }
    const struct {
        String tag;
        bool (*push)(const String&);
    } taggedTypes[] = {{"<Vec2>::", PushTaggedValue<Vec2>},
                       {"<Vec3>::", PushTaggedValue<Vec3>},
                       {"<Vec4>::", PushTaggedValue<Vec4>},
                       {"<Quat>::", PushTaggedValue<Quat>}};
    for (const auto& [tag, push] : taggedTypes)
        if (text.StartsWith(tag)) return push(text.Mid(tag.GetSize()));
    Lua::Push(text);
    return true;
}

bool PushSavedValue(const Json& value, const EntityFinder& findEntity) {
    if (value.is_string()) return PushSavedText(value.get<std::string>(), findEntity);
    if (!value.is_number() && !value.is_boolean()) return false;
    Lua::Push(value);
    return true;
}

/// Runs protected, with an object, a name and a value, since a property of that name may refuse the value.
int AssignField(lua_State* L) {
    lua_settable(L, 1);
    return 0;
}

void PushJson(lua_State* L, const Json& value, int depth) {
    if (value.is_boolean()) return WriteBool(L, value.get<bool>());
    if (value.is_number()) return WriteNumber(L, value.get<double>());
    if (value.is_string()) return WriteText(L, value.get_ref<const std::string&>());
    if (!value.is_structured()) return WriteNil(L);
    if (depth == MAX_JSON_DEPTH) throw std::length_error("The JSON value is nested too deeply.");
    WriteTable(L);
    int position = 0;
    for (auto entry = value.begin(); entry != value.end(); ++entry) {
        value.is_array() ? WriteNumber(L, ++position) : WriteText(L, entry.key());
        PushJson(L, *entry, depth + 1);
        StoreEntry(L);
    }
}

} // namespace

void Lua::Detail::ReadJson(lua_State* L, int index, Json& out) {
    out = FieldToJson(L, index).value_or(Json());
}

void Lua::Detail::WriteJson(lua_State* L, const Json& value) {
    PushJson(L, value, 0);
}

bool JsonToLuaTable(const Json& data, const std::shared_ptr<Object>& entity, const EntityFinder& findEntity) {
    if (!data.is_object() || !entity) return false;
    for (const auto& [name, value] : data.items()) {
        const Lua::StackGuard guard;
        lua_State* L = StateWithRoom();
        lua_pushcfunction(L, AssignField);
        Lua::PushObject(entity);
        Lua::PushString(name);
        if (PushSavedValue(value, findEntity)) lua_pcall(L, 3, 0, 0);
    }
    return true;
}

bool LuaTableToJson(Json& out, const Lua::Reference& table, int depth) {
    const Lua::StackGuard guard;
    table.Push();
    out = Lua::IsTable() ? TableToJson(Lua::GetState(), Lua::GetStackSize(), depth) : Json::object();
    return true;
}

bool LuaFieldsToJson(Json& out, const Lua::Fields& fields) {
    for (const auto& [name, value] : fields) {
        if (name.starts_with('_')) continue;
        const Lua::StackGuard guard;
        value.Push();
        if (auto json = FieldToJson(Lua::GetState(), Lua::GetStackSize())) out[name] = std::move(*json);
    }
    return true;
}

} // namespace BrelkEngine
