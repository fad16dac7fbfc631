#include "Classes/Scripting/Catalogue.h"

#include "Classes/Scripting/Dispatch.h"

#include <algorithm>

namespace BrelkEngine::Lua {
namespace {

using namespace Detail;
using Role = Catalogue::Role;

std::string DescribeDefault(lua_State* L, int reference) {
    const StackGuard guard;
    lua_rawgeti(L, LUA_REGISTRYINDEX, reference);
    const int index = lua_gettop(L);
    switch (lua_type(L, index)) {
    case LUA_TNIL: return "nil";
    case LUA_TBOOLEAN: return lua_toboolean(L, index) ? "true" : "false";
    case LUA_TNUMBER: return lua_pushfstring(L, "%f", std::round(lua_tonumber(L, index) * 1e6) / 1e6);
    case LUA_TSTRING: return lua_pushfstring(L, "\"%s\"", lua_tostring(L, index));
    default: return DescribeValue(L, index) + "(" + (luaL_callmeta(L, index, "__tostring") ? ToString() : "") + ")";
    }
}

class Collector {
public:
    void AddClass(const BoundClass& bound) {
        const StackGuard guard;
        catalogue.classes[bound.name] = bound.base ? bound.base->name : "";
        AddForms(Role::Constructor, bound.name, bound.name, bound.constructors);
        lua_rawgeti(L, LUA_REGISTRYINDEX, bound.members);
        AddEntries(lua_gettop(L), bound.name);
    }

    void AddEntries(int table, const std::string& owner) {
        for (lua_pushnil(L); lua_next(L, table); lua_pop(L, 1))
            if (lua_type(L, -2) == LUA_TSTRING) AddTopValue(owner, lua_tostring(L, -2));
    }

    Catalogue catalogue;

private:
    void AddTopValue(const std::string& owner, const std::string& name) {
        const StackGuard guard;
        if (lua_tocfunction(L, -1) == CallOverloads) {
            lua_getupvalue(L, -1, 1);
            const auto& overloads = *static_cast<const Overloads*>(lua_touserdata(L, -1));
            AddForms(owner.empty() ? Role::Function : Role::Method, owner, name, overloads);
        } else if (owner.empty()) {
            if (lua_type(L, -1) == LUA_TNUMBER) catalogue.constants[name] = lua_tonumber(L, -1);
        } else if (lua_islightuserdata(L, -1)) {
            const auto& property = *static_cast<const Property*>(lua_touserdata(L, -1));
            AddForms(Role::Getter, owner, name, property.getter);
            AddForms(Role::Setter, owner, name, property.setter);
        }
    }

    void AddForms(Role role, const std::string& owner, const std::string& name, const Overloads& overloads) {
        for (const auto& [source, requiredCount, defaults] : overloads.entries) {
            Catalogue::Form form{role, owner, name, {}, source.result ? DescribeParameter(*source.result) : ""};
            for (int i = 0; i < source.parameterCount; ++i) {
                const Parameter& parameter = *source.parameters[i];
                form.parameters.push_back({DescribeParameter(parameter), parameter.kind == Kind::Optional,
                                           i < requiredCount ? "" : DescribeDefault(L, defaults[i - requiredCount])});
            }
            if (role == Role::Getter || role == Role::Setter) form.parameters.at(0) = {owner, false, ""};
            catalogue.forms.push_back(std::move(form));
        }
    }

    lua_State* L = StateWithRoom();
};

} // namespace

Catalogue GetCatalogue() {
    Collector collector;
    collector.AddEntries(LUA_GLOBALSINDEX, "");
    for (const BoundClass& bound : Core::GetVirtualMachine().classes) collector.AddClass(bound);
    std::ranges::stable_sort(collector.catalogue.forms, {},
                             [](const Catalogue::Form& form) { return std::tie(form.owner, form.role, form.name); });
    return std::move(collector.catalogue);
}

} // namespace BrelkEngine::Lua
