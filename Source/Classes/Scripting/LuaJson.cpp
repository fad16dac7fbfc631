#include "Classes/Scripting/LuaJson.h"

#include "Classes/Core/Encoding.h"
#include "Classes/Files/Base64.h"
#include "Classes/Math/Aabb.h"
#include "Classes/Math/Mat3.h"
#include "Classes/Math/Plane.h"
#include "Classes/Scene/Entity.h"
#include "Classes/Scripting/VirtualMachine.h"

#include <nlohmann/json.hpp>

#include <charconv>
#include <cinttypes>
#include <climits>
#include <unordered_map>
#include <utility>

namespace BrelkEngine {
namespace {

using namespace Lua::Detail;

using MathTypes = std::tuple<Vec2, Vec3, Vec4, Quat, dVec2, dVec3, dVec4, dQuat, iVec2, iVec3, iVec4, Mat3, Mat4, dMat4,
                             Plane, Aabb, dAabb>;

/// The levels of tables that are kept below a saved field or an argument.
constexpr int TABLE_DEPTH = 6;

constexpr int MAX_JSON_DEPTH = 200;

/// Ends the name of a member that only records the address of a foreign object.
constexpr const char* ADDRESS_SUFFIX = "<userdata>";

// Types of values and, behind the place of an entry, of keys that would be taken for something else.
constexpr const char* TEXT_TAG = "<string>::";
constexpr const char* NUMBER_TAG = "<number>::";

/// The type of tables that stand in several places. A number follows, which tells one from the other.
constexpr const char* TABLE_TAG = "<table>::";

/// Stands before text that JSON cannot hold, which follows in base64; and names the type of such values.
constexpr const char* BYTES_TAG = "<bytes>::";

using JsonPlace = Json::json_pointer;

template <class T>
T* InstanceAt(lua_State* L, int index) {
    return Accepts(L, index, parameter<T>) ? &Read<T>(L, index) : nullptr;
}

/// Calls `use` with the components of a math value, in the order of memory. A box has only its corners.
template <class T, class Use>
void ForEachComponent(T& value, Use use) {
    if constexpr (requires { value.x; }) {
        for (size_t i = 0; i < sizeof(T) / sizeof(value.x); ++i) use(value[i]);
    } else if constexpr (requires { value.min; }) {
        ForEachComponent(value.min, use);
        ForEachComponent(value.max, use);
    } else {
        for (size_t row = 0; row < sizeof(T) / sizeof(value[0]); ++row) ForEachComponent(value[row], use);
    }
}

/// A math value at `index` is given to `use`; false for anything else.
template <class Use>
bool VisitMathValue(lua_State* L, int index, Use use) {
    const auto visit = [&]<class T>(const T&) {
        const T* value = InstanceAt<T>(L, index);
        if (value) use(*value);
        return value != nullptr;
    };
    return std::apply([&](const auto&... type) { return (visit(type) || ...); }, MathTypes());
}

/// Such as "<Vec3>::". Stands before the components of a math value in a field, and names the type of one in a table.
std::string TypeTag(lua_State* L, int index) {
    return "<" + DescribeValue(L, index) + ">::";
}

/// The shortest text that gives the same number again.
template <class T>
std::string ExactText(T number) {
    char text[32];
    return {text, std::to_chars(text, std::end(text), number).ptr};
}

std::string EncodeBytes(const std::string& text) {
    return BYTES_TAG + EncodeBase64(text.data(), text.size());
}

std::string DecodeBytes(const std::string& saved) {
    return DecodeBase64(saved.substr(std::string_view(BYTES_TAG).size()));
}

/// The name of the member that holds a field or an entry.
std::string ToMemberName(const std::string& name) {
    return Core::IsUnicode(name) && !name.starts_with(BYTES_TAG) ? name : EncodeBytes(name);
}

std::string FromMemberName(const std::string& name) {
    return name.starts_with(BYTES_TAG) ? DecodeBytes(name) : name;
}

bool IsArray(lua_State* L, int table) {
    int count = 0;
    for (lua_pushnil(L); lua_next(L, table); lua_pop(L, 1)) {
        if (lua_type(L, -2) == LUA_TNUMBER && lua_tonumber(L, -2) == ++count) continue;
        lua_pop(L, 2);
        return false;
    }
    return count > 0;
}

/// A whole number has all its digits, since two keys must not become one.
std::string NumberKey(double key) {
    const auto whole = static_cast<int64_t>(Clamp(key, -1e15, 1e15));
    return static_cast<double>(whole) == key ? std::to_string(whole) : std::string(String(key));
}

std::optional<double> ToNumberKey(const std::string& name) {
    const double number = String(name).ToFloat();
    return std::isfinite(number) && NumberKey(number) == name ? std::optional(number) : std::nullopt;
}

/// The name under which an entry of a table is saved. Nothing for keys that are not. With `exact`, numbers that
/// ToNumberKey() would not give back have all their digits.
std::optional<std::string> MemberName(lua_State* L, int key, const EntityNamer& nameEntity, bool exact) {
    switch (lua_type(L, key)) {
    case LUA_TNUMBER: {
        const double number = lua_tonumber(L, key);
        const std::string name = NumberKey(number);
        return exact && ToNumberKey(name) != number ? ExactText(number) : name;
    }
    case LUA_TBOOLEAN: return lua_toboolean(L, key) ? "true" : "false";
    case LUA_TSTRING:
        if (ReadText(L, key).starts_with('_')) return std::nullopt;
        return std::string(ReadText(L, key));
    }
    if (Entity* entity = InstanceAt<Entity>(L, key)) return nameEntity(entity->Self<Entity>());
    return std::nullopt;
}

bool IsEntityReference(const String& text) {
    constexpr size_t GROUP_LENGTHS[] = {8, 4, 4, 4, 12};
    return std::ranges::equal(text.Split("-"), GROUP_LENGTHS, {}, &std::string::size);
}

/// False, with nothing pushed, when the number of components is wrong.
template <class T>
bool PushMathValue(const std::vector<double>& components) {
    T value;
    size_t count = 0;
    ForEachComponent(value, [&]<class Component>(Component& component) {
        const double read = count < components.size() ? components[count] : 0;
        component = std::is_floating_point_v<Component> || Abs(read) <= INT_MAX ? static_cast<Component>(read) : 0;
        ++count;
    });
    if (components.size() != count) return false;
    if constexpr (requires { value.Update(); }) value.Update();
    Lua::Push(value);
    return true;
}

constexpr struct {
    std::string_view tag;
    bool (*push)(const std::vector<double>&);
    bool needsType = true; ///< Whether text with the tag is only text, unless the file says otherwise.
} SAVED_MATH_VALUES[] = {{"<Vec2>::", PushMathValue<Vec2>, false}, {"<Vec3>::", PushMathValue<Vec3>, false},
                         {"<Vec4>::", PushMathValue<Vec4>, false}, {"<Quat>::", PushMathValue<Quat>, false},
                         {"<dVec2>::", PushMathValue<dVec2>},      {"<dVec3>::", PushMathValue<dVec3>},
                         {"<dVec4>::", PushMathValue<dVec4>},      {"<iVec2>::", PushMathValue<iVec2>},
                         {"<iVec3>::", PushMathValue<iVec3>},      {"<iVec4>::", PushMathValue<iVec4>},
                         {"<Mat4>::", PushMathValue<Mat4>},        {"<Mat3>::", PushMathValue<Mat3>},
                         {"<dMat4>::", PushMathValue<dMat4>},      {"<dQuat>::", PushMathValue<dQuat>},
                         {"<Plane>::", PushMathValue<Plane>},      {"<Aabb>::", PushMathValue<Aabb>},
                         {"<dAabb>::", PushMathValue<dAabb>}};

/// The components of a math value, from a list or from text that begins with `tag`.
std::vector<double> ReadComponents(const Json& saved, std::string_view tag) {
    std::vector<double> components;
    if (saved.is_array() && std::ranges::all_of(saved, [](const Json& value) { return value.is_number(); }))
        return saved.get<std::vector<double>>();
    if (const String text = saved.is_string() ? saved.get<std::string>() : ""; text.starts_with(tag))
        for (const String& part : String(text.substr(tag.size())).Split(",")) components.push_back(part.ToFloat());
    return components;
}

/// Whether text of a script would be read as something else.
bool IsAmbiguousText(const std::string& text) {
    return IsEntityReference(text) ||
           std::ranges::any_of(SAVED_MATH_VALUES, [&](const auto& type) { return text.starts_with(type.tag); });
}

bool IsAmbiguousKey(const std::string& name) {
    return name == "true" || name == "false" || IsEntityReference(name) || ToNumberKey(name);
}

/// Where the type of an entry's key is noted.
JsonPlace KeyOf(const JsonPlace& entry) {
    return entry / "<key>";
}

/// Turns the tables of scripts into JSON.
class TableWriter {
public:
    /// `types` may be null, or gets the types of the vectors in tables, by their places in the result.
    TableWriter(lua_State* L, const EntityNamer& nameEntity, Json* types = nullptr)
        : L(L), nameEntity(nameEntity), types(types) {}

    /// Goes first, with each value, so that the tables that stand in several places are known.
    void FindShared(int index, int depth = TABLE_DEPTH) {
        if (!lua_istable(L, index) || depth == 0) return;
        const void* table = lua_topointer(L, index);
        const auto [known, isNew] = found.try_emplace(table, depth);
        if (!isNew) shared.try_emplace(table);
        if (!isNew && depth <= std::exchange(known->second, Max(known->second, depth))) return;
        RequireRoom(L);
        for (lua_pushnil(L); lua_next(L, index); lua_pop(L, 1)) {
            const int value = lua_gettop(L);
            const bool isPrivate = lua_type(L, value - 1) == LUA_TSTRING && *lua_tostring(L, value - 1) == '_';
            if (!isPrivate) FindShared(value, depth - 1);
        }
    }

    /// The value of a field. Nothing for what has no form.
    std::optional<Json> WriteField(int index, const JsonPlace& place = JsonPlace()) {
        if (lua_isnil(L, index)) return Json();
        if (Entity* entity = InstanceAt<Entity>(L, index)) return Json(nameEntity(entity->Self<Entity>()));
        std::string text;
        const auto append = [&](auto component) { text += (text.empty() ? "" : ",") + ExactText(component); };
        if (VisitMathValue(L, index, [&](const auto& value) { ForEachComponent(value, append); })) {
            NoteType(place, TypeTag(L, index));
            return TypeTag(L, index) + text;
        }
        return WritePlainValue(index, TABLE_DEPTH, place);
    }

    Json WriteTable(int table, int depth, const JsonPlace& place = JsonPlace()) {
        if (IsWritten(table, depth, place)) return Json::object();
        RequireRoom(L);
        const bool isArray = IsArray(L, table);
        Json out = isArray ? Json::array() : Json::object();
        size_t position = 0;
        for (lua_pushnil(L); lua_next(L, table); lua_pop(L, 1), ++position) {
            const int value = lua_gettop(L);
            if (isArray) {
                if (auto element = WriteValue(value, depth - 1, place / position)) out[position] = std::move(*element);
            } else if (auto name = MemberName(L, value - 1, nameEntity, types != nullptr)) {
                if (types) name = ToMemberName(*name);
                const int keyType = lua_type(L, value - 1);
                if (keyType == LUA_TSTRING && IsAmbiguousKey(*name)) NoteType(KeyOf(place / *name), TEXT_TAG);
                if (keyType == LUA_TNUMBER && !ToNumberKey(*name)) NoteType(KeyOf(place / *name), NUMBER_TAG);
                if (auto member = WriteValue(value, depth - 1, place / *name))
                    out[*name] = std::move(*member);
                else if (lua_type(L, value) == LUA_TUSERDATA)
                    out[*name + ADDRESS_SUFFIX] = Address(value);
            }
        }
        return out;
    }

private:
    struct SharedTable {
        std::string type;
        int depth = 0; ///< The levels that have been written.
    };

    /// Whether another place has the table with as many levels. Notes that they share it.
    bool IsWritten(int table, int depth, const JsonPlace& place) {
        const auto found = shared.find(lua_topointer(L, table));
        if (found == shared.end()) return false;
        auto& [type, levels] = found->second;
        if (type.empty()) type = TABLE_TAG + std::to_string(++sharedCount);
        NoteType(place, type);
        return depth <= std::exchange(levels, Max(levels, depth));
    }

    /// Booleans, numbers, strings and tables within the depth.
    std::optional<Json> WritePlainValue(int index, int depth, const JsonPlace& place) {
        const int type = lua_type(L, index);
        if (type == LUA_TBOOLEAN) return Json(ReadBool(L, index));
        if (type == LUA_TNUMBER) return WriteNumber(ReadNumber(L, index), place);
        if (type == LUA_TSTRING) {
            const std::string text(ReadText(L, index));
            if (IsAmbiguousText(text)) NoteType(place, TEXT_TAG);
            if (!types || Core::IsUnicode(text)) return Json(text);
            NoteType(place, BYTES_TAG);
            return EncodeBytes(text);
        }
        if (type == LUA_TTABLE && depth > 0) return WriteTable(index, depth, place);
        return std::nullopt;
    }

    std::optional<Json> WriteValue(int index, int depth, const JsonPlace& place) {
        Json components = Json::array();
        const auto append = [&](auto component) { components.push_back(component); };
        if (VisitMathValue(L, index, [&](const auto& value) { ForEachComponent(value, append); })) {
            NoteType(place, TypeTag(L, index));
            return components;
        }
        if (Entity* entity = InstanceAt<Entity>(L, index)) return Json(nameEntity(entity->Self<Entity>()));
        if (InstanceAt<Object>(L, index)) return Json::object();
        return WritePlainValue(index, depth, place);
    }

    /// JSON has no infinity.
    Json WriteNumber(double number, const JsonPlace& place) const {
        if (std::isfinite(number) || !types) return number;
        NoteType(place, NUMBER_TAG);
        return ExactText(number);
    }

    void NoteType(const JsonPlace& place, const std::string& tag) const {
        if (types) (*types)[place.to_string()] = tag;
    }

    std::string Address(int index) const {
        char address[sizeof "0x0123456789ABCDEF"];
        std::snprintf(address, sizeof address, "0x%016" PRIXPTR, reinterpret_cast<uintptr_t>(lua_touserdata(L, index)));
        return address;
    }

    lua_State* const L;
    const EntityNamer& nameEntity;
    Json* const types;

    std::unordered_map<const void*, int> found; // with the levels below them
    std::unordered_map<const void*, SharedTable> shared;
    int sharedCount = 0;
};

bool IsTableType(const Json& type) {
    return type.is_string() && type.get_ref<const std::string&>().starts_with(TABLE_TAG);
}

/// The types of a saved table and of what it holds, by their places in it.
Json TypesWithin(const Json& types, const std::string& place) {
    Json within = Json::object();
    if (!types.is_object()) return within;
    const auto& all = types.get_ref<const Json::object_t&>();
    for (auto entry = all.lower_bound(place); entry != all.end() && entry->first.starts_with(place); ++entry) {
        const std::string rest = entry->first.substr(place.size());
        if (rest.empty() || rest[0] == '/') within[rest] = entry->second;
    }
    return within;
}

/// Counts the shared tables in `within` anew, since each object has numbers of its own. False if one of them also
/// stands in another place of the object.
bool NumberTables(Json& within, const Json& types) {
    std::map<Json, size_t> numbers;
    std::ptrdiff_t places = 0;
    for (Json& type : within) {
        if (!IsTableType(type)) continue;
        type = numbers.try_emplace(type, numbers.size()).first->second;
        ++places;
    }
    const auto isOneOfThem = [&](const Json& type) { return numbers.contains(type); };
    return numbers.empty() || std::ranges::count_if(types, isOneOfThem) == places;
}

std::string UuidOf(const std::shared_ptr<Entity>& entity) {
    return entity->GetUuid();
}

const EntityNamer BY_UUID = UuidOf;

/// Gives scripts the values that a file holds. A table is filled in place, so that it keeps its metatable, its
/// functions and whoever refers to it.
class ValueReader {
public:
    ValueReader(lua_State* L, const EntityFinder& findEntity, const Json& types, Json* missing = nullptr,
                const CommonTables* common = nullptr)
        : L(L), findEntity(findEntity), types(types), missing(missing), common(common) {}

    /// Calls `visit` with each saved table for which scripts have made one, and with that and its place. Those within
    /// follow if it returns true. The value at `place` is on top of the stack.
    template <class Visit>
    void VisitTables(const Json& saved, const JsonPlace& place, const Visit& visit) {
        if (!saved.is_structured() || !lua_istable(L, -1)) return;
        if (!visit(saved, lua_topointer(L, -1), place)) return;
        RequireRoom(L);
        VisitEntries(saved, place, [&](const Json& value, const Json& key, const JsonPlace& entryPlace) {
            if (!value.is_structured() || !PushKey(key, entryPlace)) return;
            lua_rawget(L, -2);
            VisitTables(value, entryPlace, visit);
            lua_pop(L, 1);
        });
    }

    /// Has the places that share a table share the first that scripts have made for one of them. Goes first, with the
    /// value at `place` on top of the stack.
    void FindShared(const Json& saved, const JsonPlace& place) {
        VisitTables(saved, place, [this](const Json&, const void* table, const JsonPlace& tablePlace) {
            if (IsCommon(table)) return false;
            const Json& type = TypeAt(tablePlace);
            if (IsTableType(type) && !shared.contains(type) && filled.try_emplace(table).second)
                shared.emplace(type, SharedTable{Lua::Reference(L, -1)});
            return true;
        });
    }

    /// Goes last. A shared table whose contents are in no place is empty.
    void EmptyShared() {
        for (const auto& [type, known] : shared) {
            if (known.levels >= 0) continue;
            known.table.Push(L);
            RemoveOthers(lua_gettop(L), Json::object(), TABLE_DEPTH);
            lua_pop(L, 1);
        }
    }

    /// Puts the saved value in the place of the one on top of the stack. False, with that untouched, when there is
    /// none.
    bool Replace(const Json& saved, int depth, const JsonPlace& place) {
        const int live = lua_gettop(L);
        if (!Push(saved, live, depth, place)) return false;
        lua_replace(L, live);
        return true;
    }

    /// After Replace() has failed: notes the value if it refers to an entity. `key` is its name or place in its table.
    void NoteMissing(const Json& saved, const Json& key, const JsonPlace& place) const {
        const bool isText = TypeAt(place).is_string();
        if (saved.is_string() && !isText && IsEntityReference(saved.get<std::string>())) Keep(saved, key, place);
    }

private:
    void Keep(const Json& saved, const Json& key, const JsonPlace& place) const {
        if (!missing) return;
        Json itsTypes = Json::object();
        for (const auto& [typed, tag] : types.items())
            if (typed.starts_with(place.to_string() + "/")) itsTypes[typed] = tag;
        missing->push_back(
            {{"table", place.parent_pointer().to_string()}, {"key", key}, {"value", saved}, {"types", itsTypes}});
    }

    struct SharedTable {
        Lua::Reference table;
        int levels = -1; ///< That have been filled. The contents that have most tell what the table lacks.
    };

    const Json& TypeAt(const JsonPlace& place) const {
        static const Json none;
        return types.empty() ? none : Member(types, place.to_string());
    }

    bool IsCommon(const void* table) const { return common && common->Contains(table); }

    bool Holds(int table, const Json& saved, int depth, const JsonPlace& place) const {
        Json itsTypes = Json::object();
        return TableWriter(L, BY_UUID, &itsTypes).WriteTable(table, depth) == saved &&
               TypesWithin(types, place.to_string()) == itsTypes;
    }

    /// Pushes the table to fill for a place that has its own: the one that is there, or a copy if that serves another
    /// place too. Files from before tables could be shared have the same contents for both.
    void PushTable(int live, const Json& saved, int depth, const JsonPlace& place) {
        if (lua_type(L, live) != LUA_TTABLE) return lua_newtable(L);
        if (IsCommon(lua_topointer(L, live)))
            return Holds(live, saved, depth, place) ? lua_pushvalue(L, live) : PushCopy(live, depth);
        const SavedTable contents{&saved, &types, place.to_string()};
        const auto [known, isNew] = filled.try_emplace(lua_topointer(L, live), contents);
        const bool isOwn = isNew || (known->second && *known->second == contents);
        isOwn ? lua_pushvalue(L, live) : PushCopy(live, depth);
    }

    void PushCopy(int table, int depth) {
        RequireRoom(L);
        lua_newtable(L);
        const int copy = lua_gettop(L);
        for (lua_pushnil(L); lua_next(L, table); lua_pop(L, 1)) {
            lua_pushvalue(L, -2);
            lua_istable(L, -2) && depth > 0 ? PushCopy(copy + 2, depth - 1) : lua_pushvalue(L, -2);
            lua_rawset(L, copy);
        }
        if (lua_getmetatable(L, table)) lua_setmetatable(L, copy);
    }

    /// The same for a table that stands in several places. The file may have its contents in any of them.
    void PushShared(const std::string& type, const Json& saved, int live, int depth, const JsonPlace& place) {
        if (!shared.contains(type)) {
            PushTable(live, saved, depth, place);
            shared.emplace(type, SharedTable{Lua::Reference(L, -1)});
            lua_pop(L, 1);
        }
        SharedTable& known = shared.at(type);
        known.table.Push(L);
        if (saved.empty()) return;
        const int levels = std::exchange(known.levels, Max(known.levels, depth));
        Fill(lua_gettop(L), saved, depth, place, depth > levels);
    }

    bool Push(const Json& saved, int live, int depth, const JsonPlace& place) {
        const Json& type = TypeAt(place);
        if (type.is_string()) {
            if (type == TEXT_TAG && saved.is_string()) return Lua::Push(saved), true;
            if (type == BYTES_TAG && saved.is_string()) return Lua::Push(FromMemberName(saved)), true;
            if (type == NUMBER_TAG && saved.is_string())
                return Lua::Push(String(saved.get<std::string>()).ToFloat()), true;
            for (const auto& known : SAVED_MATH_VALUES)
                if (type == known.tag) return known.push(ReadComponents(saved, known.tag));
        }
        if (saved.is_string()) return PushText(saved.get<std::string>());
        if (saved.is_number() || saved.is_boolean()) return Lua::Push(saved), true;
        if (!saved.is_structured() || depth == 0) return false;

        RequireRoom(L);
        if (IsTableType(type)) return PushShared(type, saved, live, depth - 1, place), true;
        const bool isOtherObject = lua_type(L, live) == LUA_TUSERDATA && !IsSaved(live, depth);
        if (saved.empty() && isOtherObject) return false; // all that is saved of one
        PushTable(live, saved, depth - 1, place);
        Fill(lua_gettop(L), saved, depth - 1, place, true);
        return true;
    }

    bool PushText(const String& text) const {
        if (IsEntityReference(text)) return PushEntity(text);
        for (const auto& known : SAVED_MATH_VALUES)
            if (!known.needsType && text.starts_with(known.tag))
                return known.push(ReadComponents(std::string(text), known.tag));
        Lua::Push(text);
        return true;
    }

    bool PushEntity(const std::string& uuid) const {
        const auto entity = findEntity ? findEntity(uuid) : nullptr;
        if (entity) Lua::Push(entity);
        return entity != nullptr;
    }

    void Fill(int table, const Json& saved, int depth, const JsonPlace& place, bool removeOthers) {
        if (removeOthers) RemoveOthers(table, saved, depth);
        VisitEntries(saved, place, [&](const Json& value, const Json& key, const JsonPlace& entryPlace) {
            if (!PushKey(key, entryPlace)) {
                if (IsEntityReference(key.get<std::string>())) Keep(value, key, entryPlace);
                return;
            }
            lua_pushvalue(L, -1);
            lua_rawget(L, table);
            if (Replace(value, depth, entryPlace)) {
                lua_rawset(L, table);
            } else {
                NoteMissing(value, key, entryPlace);
                lua_pop(L, 2);
            }
        });
    }

    /// Calls `visit` with the value, key and place of each entry.
    template <class Visit>
    static void VisitEntries(const Json& saved, const JsonPlace& place, const Visit& visit) {
        size_t position = 0;
        for (auto entry = saved.begin(); entry != saved.end(); ++entry, ++position)
            saved.is_array() ? visit(*entry, Json(position + 1), place / position)
                             : visit(*entry, Json(entry.key()), place / entry.key());
    }

    /// Drops what the file would have if it had been there.
    void RemoveOthers(int table, const Json& saved, int depth) const {
        for (lua_pushnil(L); lua_next(L, table); lua_pop(L, 1)) {
            const int key = lua_gettop(L) - 1;
            const auto name = MemberName(L, key, BY_UUID, true);
            if (!name || !IsSaved(key + 1, depth)) continue;
            const double position = lua_type(L, key) == LUA_TNUMBER ? lua_tonumber(L, key) : 0;
            const bool isListed = saved.is_array()
                                      ? position >= 1 && position <= saved.size() && position == std::floor(position)
                                      : saved.contains(ToMemberName(*name));
            if (isListed) continue;
            lua_pushvalue(L, key);
            lua_pushnil(L);
            lua_rawset(L, table);
        }
    }

    bool IsSaved(int value, int depth) const {
        switch (lua_type(L, value)) {
        case LUA_TBOOLEAN:
        case LUA_TNUMBER:
        case LUA_TSTRING: return true;
        case LUA_TTABLE: return depth > 0;
        default: return VisitMathValue(L, value, [](const auto&) {}) || InstanceAt<Entity>(L, value);
        }
    }

    bool PushKey(const Json& key, const JsonPlace& place) const {
        if (key.is_number()) return WriteNumber(L, key), true;
        const auto& name = key.get_ref<const std::string&>();
        if (name.ends_with(ADDRESS_SUFFIX)) return false;
        const Json& type = TypeAt(KeyOf(place));
        if (type == TEXT_TAG) return WriteText(L, name), true;
        if (type == NUMBER_TAG) return WriteNumber(L, String(name).ToFloat()), true;
        if (IsEntityReference(name)) return PushEntity(name);
        if (name == "true" || name == "false")
            WriteBool(L, name == "true");
        else if (const auto number = ToNumberKey(name))
            WriteNumber(L, *number);
        else
            WriteText(L, FromMemberName(name));
        return true;
    }

    lua_State* const L;
    const EntityFinder& findEntity;
    const Json& types;
    Json* const missing;
    const CommonTables* const common;
    std::map<std::string, SharedTable> shared; // by type

    /// The tables that were there, with the contents that they got; nothing for those that several places share.
    std::unordered_map<const void*, std::optional<SavedTable>> filled;
};

/// Scripts use both nil and false for "none".
bool IsNothing(const Json& value) {
    return value.is_null() || value == false;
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
    out = TableWriter(L, BY_UUID).WriteField(index).value_or(Json());
}

void Lua::Detail::WriteJson(lua_State* L, const Json& value) {
    PushJson(L, value, 0);
}

bool SavedTable::operator==(const SavedTable& other) const {
    if (*contents != *other.contents) return false;
    Json within = TypesWithin(*types, place), others = TypesWithin(*other.types, other.place);
    const bool isSameObject = types == other.types;
    return (isSameObject || (NumberTables(within, *types) && NumberTables(others, *other.types))) && within == others;
}

void CommonTables::Note(const Json& data, const Object& owner, const EntityFinder& findEntity, const Json& types) {
    if (!data.is_object() || !GetFieldTable(owner)) return;
    lua_State* L = StateWithRoom();
    ValueReader reader(L, findEntity, types);
    for (const auto& [name, value] : data.items()) {
        if (!value.is_structured()) continue;
        const Lua::StackGuard guard;
        PushField(L, owner, FromMemberName(name));
        reader.VisitTables(value, JsonPlace() / name,
                           [&](const Json& saved, const void* table, const JsonPlace& place) {
                               const SavedTable contents{&saved, &types, place.to_string()};
                               Use& first = uses.try_emplace(table, Use{&owner, contents}).first->second;
                               if (first.owner == &owner) return true;
                               first.isCommon = first.isCommon || first.contents != contents;
                               return false; // what it holds goes with it
                           });
    }
}

bool JsonToLuaTable(const Json& data, const std::shared_ptr<Object>& entity, const EntityFinder& findEntity,
                    const Json& types, Json* missing, const CommonTables* common) {
    if (!data.is_object() || !entity) return false;
    if (data.empty()) return true;
    lua_State* L = StateWithRoom();
    ValueReader reader(L, findEntity, types, missing, common);
    if (std::ranges::any_of(types, IsTableType))
        for (const auto& [name, value] : data.items()) {
            const Lua::StackGuard guard;
            PushField(L, *entity, FromMemberName(name));
            reader.FindShared(value, JsonPlace() / name);
        }
    for (const auto& [name, value] : data.items()) {
        const Lua::StackGuard guard;
        lua_pushcfunction(L, AssignField);
        Lua::PushObject(entity);
        const std::string field = FromMemberName(name);
        Lua::PushString(field);
        PushField(L, *entity, field);
        const bool isRemoved = value.is_null();
        if (isRemoved) {
            lua_pop(L, 1);
            lua_pushnil(L);
        }
        if (isRemoved || reader.Replace(value, TABLE_DEPTH, JsonPlace() / name))
            lua_pcall(L, 3, 0, 0);
        else
            reader.NoteMissing(value, name, JsonPlace() / name);

        // The scripts that give it a value may not have run.
        if (FieldTable* fields = isRemoved ? GetFieldTable(*entity) : nullptr) fields->removed.insert(field);
    }
    reader.EmptyShared();
    return true;
}

bool JsonToLuaTable(const Json& data, const std::shared_ptr<Object>& entity, const EntityFinder& findEntity) {
    return JsonToLuaTable(data, entity, findEntity, Json());
}

void AddMissingReferences(Json& fields, Json& types, const Json& missing) {
    for (const Json& entry : missing) {
        const JsonPlace place(entry["table"].get<std::string>());
        if (!fields.contains(place)) continue;
        Json& table = fields[place];
        const Json& key = entry["key"];
        if (table.is_array()) {
            const size_t position = key.is_number() ? key.get<size_t>() - 1 : table.size();
            if (position < table.size() && IsNothing(table[position])) table[position] = entry["value"];
            if (key.is_number() && position >= table.size()) table.push_back(entry["value"]);
            continue;
        }
        // A list with a gap is written by its keys.
        const std::string name = key.is_number() ? std::to_string(key.get<int>()) : key.get<std::string>();
        if (!table.is_object() || !IsNothing(Member(table, name))) continue;
        table[name] = entry["value"];
        types.update(entry["types"]);
    }
}

bool LuaTableToJson(Json& out, const Lua::Reference& table, int depth) {
    const Lua::StackGuard guard;
    table.Push();
    lua_State* L = Lua::GetState();
    out = Lua::IsTable() ? TableWriter(L, BY_UUID).WriteTable(lua_gettop(L), depth) : Json::object();
    return true;
}

bool LuaFieldsToJson(Json& out, const Lua::Fields& fields, const EntityNamer& nameEntity, Json* types) {
    if (fields.empty()) return true;
    lua_State* L = Lua::GetState();
    TableWriter writer(L, nameEntity ? nameEntity : BY_UUID, types);
    for (const auto& [field, value] : fields) {
        if (!types || field.starts_with('_')) continue;
        const Lua::StackGuard guard;
        value.Push();
        writer.FindShared(lua_gettop(L));
    }
    for (const auto& [field, value] : fields) {
        if (field.starts_with('_')) continue;
        const std::string name = types ? ToMemberName(field) : std::string(field);
        const Lua::StackGuard guard;
        value.Push();
        if (auto json = writer.WriteField(lua_gettop(L), JsonPlace() / name)) out[name] = std::move(*json);
    }
    return true;
}

void NoteDefaults(const Entity& entity) {
    FieldTable* table = GetFieldTable(entity);
    if (!table) return;
    table->defaults = std::make_shared<DefaultFields>();
    LuaFieldsToJson(table->defaults->values, Lua::GetFields(entity), {}, &table->defaults->types);
}

void LeaveOutDefaults(const Entity& entity, Json& fields, Json& types) {
    const FieldTable* table = GetFieldTable(entity);
    if (!table || !table->defaults) return;
    const auto& [defaults, defaultTypes] = *table->defaults;
    const auto sharesTables = [](const Json& itsTypes) { return std::ranges::any_of(itsTypes, IsTableType); };
    std::map<std::string, Json> unchanged; // with the types in them
    bool keepsShared = false;
    for (const auto& [name, value] : fields.items()) {
        const std::string place = (JsonPlace() / name).to_string();
        const Json itsTypes = TypesWithin(types, place), earlierTypes = TypesWithin(defaultTypes, place);
        if (defaults.contains(name) && defaults[name] == value && itsTypes == earlierTypes)
            unchanged.emplace(name, itsTypes);
        else if (value.is_structured())
            keepsShared = keepsShared || sharesTables(itsTypes) || sharesTables(earlierTypes);
    }
    for (const auto& [name, itsTypes] : unchanged) {
        if (keepsShared && sharesTables(itsTypes)) continue; // a load would fill their tables with the others'
        fields.erase(name);
        for (const auto& [inner, type] : itsTypes.items()) types.erase((JsonPlace() / name).to_string() + inner);
    }
}

} // namespace BrelkEngine
