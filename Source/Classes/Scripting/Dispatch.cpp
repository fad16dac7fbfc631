#include "Classes/Scripting/Dispatch.h"

#include "Classes/Core/Report.h"
#include "Classes/Scripting/ScriptFields.h"

#include <algorithm>

namespace BrelkEngine::Lua::Detail {
namespace {

using Entry = Overloads::Entry;

constexpr int SELF = 1, KEY = 2, VALUE = 3;
constexpr int MEMBERS = lua_upvalueindex(1);

/// Raises a Lua error that names the script's current line.
int Raise(lua_State* L, const std::string& message) {
    return luaL_error(L, "%s", message.c_str());
}

/// Accepts(), with the commonest kinds decided on the spot.
inline bool AcceptsExactly(lua_State* L, int index, const Parameter& parameter) {
    if (parameter.kind == Kind::Number) return lua_type(L, index) == LUA_TNUMBER;
    if (parameter.kind != Kind::Instance) return Accepts(L, index, parameter);
    const Instance* instance = ToInstance(L, index);
    return instance && instance->IsA(*parameter.instanceOf);
}

bool FitsExactly(lua_State* L, int count, const Entry& entry) {
    if (count < entry.requiredCount || count > entry.form.parameterCount) return false;
    for (int i = 0; i < count; ++i)
        if (!AcceptsExactly(L, i + 1, *entry.form.parameters[i])) return false;
    return true;
}

/// Also lets a number stand for text, and nil for a default.
bool FitsLeniently(lua_State* L, int count, const Entry& entry) {
    if (count < entry.requiredCount || count > entry.form.parameterCount) return false;
    for (int i = 0; i < count; ++i)
        if (!Accepts(L, i + 1, *entry.form.parameters[i], true) && !(i >= entry.requiredCount && lua_isnil(L, i + 1)))
            return false;
    return true;
}

void PushDefault(lua_State* L, const Entry& entry, int parameter) {
    lua_rawgeti(L, LUA_REGISTRYINDEX, entry.defaults[parameter - entry.requiredCount]);
}

/// Leaves the default in the place of each nil that stood for one.
const Entry* FindLenientFit(lua_State* L, const Overloads& overloads) {
    // As everywhere in Lua, surplus arguments are dropped, as long as that leaves no doubt about the form.
    if (overloads.entries.size() == 1) lua_settop(L, Min(lua_gettop(L), overloads.entries[0].form.parameterCount));
    const int count = lua_gettop(L);
    for (const Entry& entry : overloads.entries) {
        if (!FitsLeniently(L, count, entry)) continue;
        for (int i = entry.requiredCount; i < count; ++i) {
            if (!lua_isnil(L, i + 1)) continue;
            PushDefault(L, entry, i);
            lua_replace(L, i + 1);
        }
        return &entry;
    }
    return nullptr;
}

/// Leaves an argument for each parameter on the stack.
const Entry* FindFit(lua_State* L, const Overloads& overloads) {
    if (overloads.selfCanBeNil && lua_isnoneornil(L, SELF)) return nullptr;
    int count = lua_gettop(L);
    const auto exact =
        std::ranges::find_if(overloads.entries, [&](const Entry& entry) { return FitsExactly(L, count, entry); });
    const Entry* fit = std::to_address(exact);
    if (exact == overloads.entries.end()) {
        fit = FindLenientFit(L, overloads);
        if (!fit) return nullptr;
        count = lua_gettop(L);
    }
    for (; count < fit->form.parameterCount; ++count) PushDefault(L, *fit, count);
    return fit;
}

std::string DescribeForm(const Entry& entry) {
    std::string text = "(";
    for (int i = 0; i < entry.form.parameterCount; ++i)
        text += (i == entry.requiredCount ? "[" : "") + std::string(i ? ", " : "") +
                DescribeParameter(*entry.form.parameters[i]);
    return text + (entry.defaults.empty() ? ")" : "])");
}

std::string DescribeMismatch(lua_State* L, const Overloads& overloads) {
    std::string text = "no matching function call to " + overloads.name + "(";
    for (int i = 1; i <= lua_gettop(L); ++i) text += (i > 1 ? ", " : "") + DescribeValue(L, i);
    text += "); expected ";
    for (const Entry& entry : overloads.entries)
        text += (&entry == &overloads.entries.front() ? "" : " or ") + DescribeForm(entry);
    if (overloads.needsSelf && !ToInstance(L, SELF)) text += "; call methods with a colon";
    return text;
}

/// Shows an exception that did not come from RuntimeError the way one that did has been shown.
void ShowAsRuntimeError(const std::exception& error) {
    Core::ReportExceptions([&] { RuntimeError(error.what()); });
}

int Invoke(lua_State* L, const Form& form) {
    // Lua's own errors are no std::exception and pass through.
    try {
        return form.invoke(L, form);
    } catch (const PassingError& error) {
        if (error.value) return PassOn(L, error);
        return Raise(L, error.what());
    } catch (const ReportedError& error) {
        return Raise(L, error.what());
    } catch (const std::exception& error) {
        ShowAsRuntimeError(error);
        return Raise(L, error.what());
    }
}

/// Of a metamethod, which Lua calls with instances only.
inline Instance& CheckSelf(lua_State* L) {
    auto* instance = static_cast<Instance*>(lua_touserdata(L, SELF));
    if (!instance || instance->mark != Instance::ALIVE) Raise(L, "attempt to use an object that has been released");
    return *instance;
}

/// Hands a key that is no string to the class's own "__index" or "__newindex".
int ForwardKey(lua_State* L, const char* metamethod) {
    lua_getfield(L, MEMBERS, metamethod);
    if (!lua_isfunction(L, -1))
        return Raise(L, "attempt to index " + DescribeValue(L, SELF) + " with a " + DescribeValue(L, KEY));
    lua_insert(L, 1);
    lua_call(L, lua_gettop(L) - 1, 1);
    return 1;
}

/// Pushes the member that the key names and gives its Lua type. Properties are light userdata.
int PushMember(lua_State* L) {
    lua_pushvalue(L, KEY);
    lua_gettable(L, MEMBERS);
    return lua_type(L, -1);
}

FoundProperty& GetFoundProperty(const char* key, const BoundClass* boundClass) {
    auto& found = Core::GetVirtualMachine().foundProperties;
    const auto hash = reinterpret_cast<uintptr_t>(key) / 8 ^ reinterpret_cast<uintptr_t>(boundClass) / 16;
    return found[hash % found.size()];
}

/// The property that a text names, or else null, with the member that it does name on the stack.
const Property* FindProperty(lua_State* L, const Instance& instance) {
    const char* key = lua_tostring(L, KEY);
    FoundProperty& found = GetFoundProperty(key, instance.boundClass);
    if (found.key == key && found.boundClass == instance.boundClass) return found.property;
    if (PushMember(L) != LUA_TLIGHTUSERDATA) return nullptr;
    found = {key, instance.boundClass, static_cast<const Property*>(lua_touserdata(L, -1))};
    return found.property;
}

int GetProperty(lua_State* L, const Property& property) {
    // The instance has the property, so it fits a getter without further parameters.
    const Form& getter = property.getter.entries.front().form;
    if (getter.parameterCount == 1 && getter.parameters[0]->kind == Kind::Instance) return Invoke(L, getter);
    lua_settop(L, SELF);
    return Dispatch(L, property.getter);
}

int SetProperty(lua_State* L, const Property& property) {
    if (property.setter.entries.empty()) return Raise(L, property.getter.name + " is read-only");
    lua_settop(L, VALUE);
    lua_remove(L, KEY);
    const Form& setter = property.setter.entries.front().form;
    if (setter.parameterCount == 2 && AcceptsExactly(L, 2, *setter.parameters[1])) return Invoke(L, setter);
    return Dispatch(L, property.setter);
}

/// Pushes the script field that the key names; false, with nothing pushed, when there is none.
bool PushOwnField(lua_State* L, const Instance& instance) {
    if (!instance.IsObject() || !PushFieldTable(L, SELF)) return false;
    lua_pushvalue(L, KEY);
    lua_rawget(L, -2);
    if (!lua_isnil(L, -1)) return true;
    lua_pop(L, 2);
    return false;
}

void NoteChange(lua_State* L, FieldTable& fields) {
    const bool isRemoved = lua_isnil(L, VALUE);
    if (fields.defaults) fields.defaults->values.erase(std::string(ReadText(L, KEY)));
    if (!isRemoved && !ComponentStart::IsUnderWay()) return;
    auto& [names, latest] = Core::GetVirtualMachine().initialFields;
    const std::string name(ReadText(L, KEY));
    if (isRemoved && names.contains(name))
        fields.removed.insert(name);
    else if (isRemoved)
        latest.erase({&fields, name});
    else if (!names.contains(name))
        latest.emplace(&fields, name);
}

void SetScriptField(lua_State* L, const Instance& instance) {
    PushOrCreateFieldTable(L, SELF);
    NoteChange(L, *GetFieldTable(instance.GetObject()));
    lua_pushvalue(L, KEY);
    lua_pushvalue(L, VALUE);
    lua_rawset(L, -3);

    const bool isFunction = lua_isfunction(L, VALUE);
    for (const BoundClass* bound = instance.boundClass; bound; bound = bound->base) {
        if (bound->fieldHook.entries.empty()) continue;
        lua_settop(L, KEY);
        lua_pushboolean(L, isFunction);
        Dispatch(L, bound->fieldHook);
    }
}

void RunDebugHooks(lua_State* L, const BoundClass* bound) {
    if (!bound) return;
    RunDebugHooks(L, bound->base);
    if (!bound->debugHook.entries.empty()) Dispatch(L, bound->debugHook);
}

int ReturnFirstArgument(lua_State* L) {
    lua_settop(L, 1);
    return 1;
}

} // namespace

int Dispatch(lua_State* L, const Overloads& overloads) {
    const Entry* entry = FindFit(L, overloads);
    return entry ? Invoke(L, entry->form) : Raise(L, DescribeMismatch(L, overloads));
}

int CallOverloads(lua_State* L) {
    return Dispatch(L, *static_cast<const Overloads*>(lua_touserdata(L, lua_upvalueindex(1))));
}

int IndexInstance(lua_State* L) {
    const Instance& instance = CheckSelf(L);
    if (lua_type(L, KEY) != LUA_TSTRING) {
        if (PushMember(L) == LUA_TFUNCTION) return 1;
        lua_settop(L, KEY);
        return ForwardKey(L, "__index");
    }
    if (PushOwnField(L, instance)) return 1; // it hides a method of the same name
    const Property* property = FindProperty(L, instance);
    return property ? GetProperty(L, *property) : 1;
}

int AssignToInstance(lua_State* L) {
    if (lua_type(L, KEY) != LUA_TSTRING) return ForwardKey(L, "__newindex");
    const Instance& instance = CheckSelf(L);
    if (const Property* property = FindProperty(L, instance)) return SetProperty(L, *property);
    if (!instance.IsObject()) return Raise(L, DescribeValue(L, SELF) + " has no field " + lua_tostring(L, KEY));
    SetScriptField(L, instance);
    return 0;
}

int CountScriptFields(lua_State* L) {
    const Instance& instance = CheckSelf(L);
    int count = 0;
    if (instance.IsObject() && PushFieldTable(L, SELF))
        for (lua_pushnil(L); lua_next(L, -2); lua_pop(L, 1)) ++count;
    lua_pushinteger(L, count);
    return 1;
}

int MakeDebugTable(lua_State* L, const Form&) {
    lua_newtable(L);
    RunDebugHooks(L, CheckSelf(L).boundClass);

    // Calling the table gives the table, so `object.debug` and `object:debug()` both work.
    lua_createtable(L, 0, 1);
    lua_pushcfunction(L, ReturnFirstArgument);
    lua_setfield(L, -2, "__call");
    lua_setmetatable(L, -2);
    return 1;
}

} // namespace BrelkEngine::Lua::Detail
