#include "Classes/Scripting/Binding.h"

#include "Classes/Core/Report.h"
#include "Classes/Scripting/Dispatch.h"

namespace BrelkEngine::Lua {

void Constants(std::initializer_list<Constant> constants) {
    for (const Constant& constant : constants) Global(constant.name, constant.value);
}

namespace Detail {
namespace {

/// Pops the defaults.
void AddForm(Overloads& overloads, const Form& form, int defaultCount) {
    lua_State* L = StateWithRoom();
    Overloads::Entry entry{form, form.parameterCount - defaultCount, std::vector<int>(defaultCount)};
    for (int i = defaultCount - 1; i >= 0; --i) {
        const int parameter = entry.requiredCount + i;
        Assert(parameter >= 0 && Accepts(L, lua_gettop(L), *form.parameters[parameter]),
               "A default argument of " + overloads.name + " does not fit its parameter.");
        entry.defaults[i] = luaL_ref(L, LUA_REGISTRYINDEX);
    }
    overloads.entries.push_back(std::move(entry));
}

void PushOwnEntry(lua_State* L, int table, const char* name) {
    lua_pushstring(L, name);
    lua_rawget(L, table);
}

/// The overloads stored in a table under a name. Anything else of that name is replaced by an empty set.
Overloads& OverloadsIn(lua_State* L, int table, const char* name) {
    const StackGuard guard;
    PushOwnEntry(L, table, name);
    if (lua_tocfunction(L, -1) == CallOverloads) {
        lua_getupvalue(L, -1, 1);
        return *static_cast<Overloads*>(lua_touserdata(L, -1));
    }
    Overloads& overloads = Core::GetVirtualMachine().functions.emplace_back();
    overloads.name = name;
    lua_pushlightuserdata(L, &overloads);
    lua_pushcclosure(L, CallOverloads, 1);
    lua_setfield(L, table, name);
    return overloads;
}

/// Pushes a registry entry and gives its stack index.
int PushRegistered(lua_State* L, int key) {
    lua_rawgeti(L, LUA_REGISTRYINDEX, key);
    return lua_gettop(L);
}

Property& PropertyOf(BoundClass& owner, const char* name) {
    const StackGuard guard;
    lua_State* L = StateWithRoom();
    const int members = PushRegistered(L, owner.members);
    PushOwnEntry(L, members, name);
    if (lua_islightuserdata(L, -1)) return *static_cast<Property*>(lua_touserdata(L, -1));

    lua_pushstring(L, name); // for FoundProperty
    luaL_ref(L, LUA_REGISTRYINDEX);
    Property& property = Core::GetVirtualMachine().properties.emplace_back();
    property.getter.name = property.setter.name = owner.name + "." + name;
    lua_pushlightuserdata(L, &property);
    lua_setfield(L, members, name);
    return property;
}

int CallConstructor(lua_State* L) {
    if (lua_gettop(L) > 0) lua_remove(L, 1);
    return CallOverloads(L);
}

int ObjectToString(lua_State* L) {
    const Instance* instance = ToInstance(L, 1);
    WriteText(L, instance && instance->IsObject() ? instance->GetObject().ToString() : String("released object"));
    return 1;
}

void SetFunction(lua_State* L, const char* name, lua_CFunction function, int upvalueCount = 0) {
    lua_pushcclosure(L, function, upvalueCount);
    lua_setfield(L, -2, name);
}

void CreateMetatable(lua_State* L, BoundClass& bound) {
    lua_newtable(L);
    PushRegistered(L, bound.members);
    SetFunction(L, "__index", IndexInstance, 1);
    PushRegistered(L, bound.members);
    SetFunction(L, "__newindex", AssignToInstance, 1);
    if (bound.info->isInstance || bound.info->destroy) SetFunction(L, "__gc", DestroyInstance);
    if (bound.info->isInstance) {
        SetFunction(L, "__len", CountScriptFields);
        SetFunction(L, "__tostring", ObjectToString);
    }

    // getmetatable() gives the class table, which keeps the finalizer out of reach.
    PushRegistered(L, bound.members);
    lua_setfield(L, -2, "__metatable");
    bound.metatable = luaL_ref(L, LUA_REGISTRYINDEX);
}

/// Gives a class its tables, still without a name or a base, so that classes may be bound in any order.
BoundClass& Declare(lua_State* L, ClassInfo& info) {
    if (info.bound) return *info.bound;
    BoundClass& bound = Core::GetVirtualMachine().classes.emplace_back();
    bound.info = &info;
    info.bound = &bound;
    lua_newtable(L);
    lua_newtable(L);
    lua_setmetatable(L, -2);
    bound.members = luaL_ref(L, LUA_REGISTRYINDEX);
    CreateMetatable(L, bound);
    return bound;
}

void PushClassMetatable(lua_State* L, const BoundClass& bound) {
    lua_getmetatable(L, PushRegistered(L, bound.members));
}

} // namespace

Form MakeForm(int (*invoke)(lua_State*, const Form&), const Parameter* const* parameters, const Parameter* result,
              const void* target, size_t targetSize) {
    Form form{invoke, parameters, 0, result, {}};
    while (parameters[form.parameterCount]) ++form.parameterCount;
    if (target) std::memcpy(form.target, target, targetSize);
    return form;
}

void AddFunction(const char* name, const Form& form, int defaultCount) {
    AddForm(OverloadsIn(StateWithRoom(), LUA_GLOBALSINDEX, name), form, defaultCount);
}

BoundClass& AddClass(ClassInfo& info, ClassInfo* base, const char* name) {
    const StackGuard guard;
    lua_State* L = StateWithRoom();
    BoundClass& bound = Declare(L, info);
    bound.name = bound.constructors.name = name;
    PushRegistered(L, bound.members);
    lua_setglobal(L, name);

    // Adding to a class without repeating its base must not cut it off from that base.
    if (base && (!bound.base || base != &classInfo<Object>)) {
        bound.base = &Declare(L, *base);
        PushClassMetatable(L, bound);
        PushRegistered(L, bound.base->members);
        lua_setfield(L, -2, "__index");
    }
    Core::GetVirtualMachine().mostDerivedClasses.clear();
    return bound;
}

void AddConstructor(BoundClass& owner, const Form& form, int defaultCount) {
    AddForm(owner.constructors, form, defaultCount);
    const StackGuard guard;
    lua_State* L = StateWithRoom();
    PushClassMetatable(L, owner);
    lua_pushlightuserdata(L, &owner.constructors);
    SetFunction(L, "__call", CallConstructor, 1);
}

void AddMethod(BoundClass& owner, const char* name, const Form& form, int defaultCount) {
    lua_State* L = StateWithRoom();
    const int members = PushRegistered(L, owner.members);
    Overloads& overloads = OverloadsIn(L, members, name);
    overloads.name = owner.name + "." + name;

    const std::string_view key = name;
    const bool isMetamethod = key.starts_with("__");
    overloads.needsSelf = !isMetamethod && form.parameterCount > 0 &&
                          (form.parameters[0]->kind == Kind::Instance || form.parameters[0]->kind == Kind::Optional);
    overloads.selfCanBeNil |= overloads.needsSelf && form.parameters[0]->kind == Kind::Optional;
    if (isMetamethod && key != "__index" && key != "__newindex") {
        PushRegistered(L, owner.metatable);
        PushOwnEntry(L, members, name);
        lua_setfield(L, -2, name);
    }
    lua_settop(L, members - 1);
    AddForm(overloads, form, defaultCount);
}

void ReplaceMetamethod(const ClassInfo& info, const char* name, lua_CFunction function) {
    const StackGuard guard;
    lua_State* L = StateWithRoom();
    const int metatable = PushRegistered(L, info.bound->metatable);
    PushOwnEntry(L, metatable, name);
    lua_getupvalue(L, -1, 1);
    lua_pushcclosure(L, function, 1);
    lua_setfield(L, metatable, name);
}

void AddGetter(BoundClass& owner, const char* name, const Form& form) {
    AddForm(PropertyOf(owner, name).getter, form, 0);
}

void AddSetter(BoundClass& owner, const char* name, const Form& form) {
    AddForm(PropertyOf(owner, name).setter, form, 0);
}

void SetDebugHook(BoundClass& owner, const Form& form) {
    AddForm(owner.debugHook, form, 0);
    AddGetter(owner, "debug", MakeForm(MakeDebugTable, parameterList<Reference>, &parameter<Table>, nullptr, 0));
}

void SetFieldHook(BoundClass& owner, const Form& form) {
    AddForm(owner.fieldHook, form, 0);
}

} // namespace Detail
} // namespace BrelkEngine::Lua
