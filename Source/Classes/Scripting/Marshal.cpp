#include "Classes/Scripting/Marshal.h"

#include "Classes/Core/Report.h"
#include "Classes/Scripting/VirtualMachine.h"

#include <cxxabi.h>

namespace BrelkEngine::Lua {

Table::Table() {
    const StackGuard guard;
    NewTable();
    Reference::operator=(Reference(-1));
}

void Table::StoreTop(const char* key) const {
    lua_State* L = Detail::StateWithRoom();
    Push(L);
    lua_pushstring(L, key);
    lua_pushvalue(L, -3);
    if (lua_istable(L, -3))
        lua_rawset(L, -3);
    else
        lua_pop(L, 2);
    lua_pop(L, 2);
}

namespace Detail {
namespace {

/// Free stack slots that any one step of a conversion may use.
constexpr int STACK_ROOM = 21;

std::string NameOf(const ClassInfo& info) {
    if (info.bound && !info.bound->name.empty()) return info.bound->name;
    const std::unique_ptr<char, void (*)(void*)> name(abi::__cxa_demangle(info.type->name(), nullptr, nullptr, nullptr),
                                                      std::free);
    return String(name.get()).Replace("BrelkEngine::", "");
}

bool AcceptsElements(lua_State* L, int list, const Parameter& element, bool lenient) {
    bool accepted = true;
    for (int position = 1, size = ListSize(L, list); accepted && position <= size; ++position) {
        const int index = PushElement(L, list, position);
        accepted = !lua_isnil(L, index) && Accepts(L, index, element, lenient);
        PopElement(L);
    }
    return accepted;
}

int CountBases(const BoundClass& bound) {
    return bound.base ? 1 + CountBases(*bound.base) : 0;
}

BoundClass& FindMostDerivedClass(const Object& object) {
    auto& machine = Core::GetVirtualMachine();
    BoundClass*& best = machine.mostDerivedClasses[typeid(object)];
    if (best) return *best;
    best = classInfo<Object>.bound;
    for (BoundClass& bound : machine.classes) {
        if (*bound.info->type == typeid(object)) return *(best = &bound);
        if (bound.info->isInstance && bound.info->isInstance(&object) && CountBases(bound) > CountBases(*best))
            best = &bound;
    }
    return *best;
}

} // namespace

bool Accepts(lua_State* L, int index, const Parameter& parameter, bool lenient) {
    switch (parameter.kind) {
    case Kind::Any: return true;
    case Kind::Boolean: return lua_type(L, index) == LUA_TBOOLEAN;
    case Kind::Number: return lua_type(L, index) == LUA_TNUMBER;
    case Kind::Text: return lenient ? lua_isstring(L, index) : lua_type(L, index) == LUA_TSTRING;
    case Kind::Function: return lua_isfunction(L, index);
    case Kind::Table: return lua_istable(L, index);
    case Kind::List: return lua_istable(L, index) && AcceptsElements(L, index, *parameter.element, lenient);
    case Kind::Optional: return lua_isnoneornil(L, index) || Accepts(L, index, *parameter.element, lenient);
    case Kind::Instance: break;
    }
    const Instance* instance = ToInstance(L, index);
    return instance && instance->IsA(*parameter.instanceOf);
}

std::string DescribeValue(lua_State* L, int index) {
    const Instance* instance = ToInstance(L, index);
    return instance ? NameOf(*instance->boundClass->info) : luaL_typename(L, index);
}

std::string DescribeParameter(const Parameter& parameter) {
    switch (parameter.kind) {
    case Kind::Any: return "any value";
    case Kind::Boolean: return "boolean";
    case Kind::Number: return "number";
    case Kind::Text: return "string";
    case Kind::Function: return "function";
    case Kind::Table: return "table";
    case Kind::List: return "table of " + DescribeParameter(*parameter.element);
    case Kind::Optional: return DescribeParameter(*parameter.element);
    case Kind::Instance: break;
    }
    return NameOf(*parameter.instanceOf);
}

bool IsNilAt(lua_State* L, int index) {
    return lua_isnoneornil(L, index);
}

bool ReadBool(lua_State* L, int index) {
    return lua_toboolean(L, index);
}

double ReadNumber(lua_State* L, int index) {
    return lua_tonumber(L, index);
}

std::string_view ReadText(lua_State* L, int index) {
    size_t size = 0;
    const char* text = lua_tolstring(L, index, &size);
    return {text, size};
}

void* ReadValue(lua_State* L, int index) {
    return static_cast<Instance*>(lua_touserdata(L, index))->data;
}

const std::shared_ptr<Object>& ReadObject(lua_State* L, int index) {
    static const std::shared_ptr<Object> none;
    const auto* instance = static_cast<Instance*>(lua_touserdata(L, index));
    return instance ? static_cast<ObjectOwner*>(instance->data)->object : none;
}

int ListSize(lua_State* L, int index) {
    return static_cast<int>(lua_objlen(L, index));
}

int PushElement(lua_State* L, int list, int position) {
    RequireRoom(L);
    lua_rawgeti(L, list, position);
    return lua_gettop(L);
}

void PopElement(lua_State* L) {
    lua_pop(L, 1);
}

void WriteNil(lua_State* L) {
    lua_pushnil(L);
}

void WriteBool(lua_State* L, bool value) {
    lua_pushboolean(L, value);
}

void WriteNumber(lua_State* L, double value) {
    lua_pushnumber(L, value);
}

void WriteText(lua_State* L, std::string_view text) {
    lua_pushlstring(L, text.empty() ? "" : text.data(), text.size());
}

void WriteTable(lua_State* L) {
    RequireRoom(L);
    lua_newtable(L);
}

void StoreEntry(lua_State* L) {
    lua_rawset(L, -3);
}

bool PushUserdata(lua_State* L, const void* address) {
    lua_rawgeti(L, LUA_REGISTRYINDEX, Core::GetVirtualMachine().objects);
    lua_pushlightuserdata(L, const_cast<void*>(address));
    lua_rawget(L, -2);
    const bool found = ToInstance(L, -1);
    found ? lua_remove(L, -2) : lua_pop(L, 2);
    return found;
}

bool PushUserdata(lua_State* L, const Object& object) {
    return PushUserdata(L, static_cast<const void*>(&object));
}

/// Enters the userdata on top of the stack in VirtualMachine::objects.
static void RegisterUserdata(lua_State* L, void* address) {
    lua_rawgeti(L, LUA_REGISTRYINDEX, Core::GetVirtualMachine().objects);
    lua_pushlightuserdata(L, address);
    lua_pushvalue(L, -3);
    lua_rawset(L, -3);
    lua_pop(L, 1);
}

void WriteObject(lua_State* L, const Object* object, int borrowers) {
    if (!object) return lua_pushnil(L);
    if (PushUserdata(L, *object)) return;

    // Taken first: making the userdata may collect the one that is the object's last owner.
    auto* address = const_cast<Object*>(object);
    std::shared_ptr<Object> owner = address->shared_from_this();

    const BoundClass& boundClass = FindMostDerivedClass(*object);
    const bool isOnlyOwner = owner.use_count() == 1 + borrowers;
    CountNewUserdata(L, isOnlyOwner ? CountTree(*object) : 0);
    const size_t weight = isOnlyOwner ? WeighObject(boundClass, *object) : 0;
    if (FieldTable* stale = GetFieldTable(*object); stale && !stale->table) address->scriptFields.reset();
    FieldTable* fields = GetFieldTable(*object);
    void* memory = BeginValue(L, *boundClass.info, sizeof(ObjectOwner));
    auto& owners = Core::GetVirtualMachine().owners;
    auto* value = new (memory) ObjectOwner{std::move(owner), owners.size(), weight, fields != nullptr};
    owners.push_back(value);
    FinishValue(L, value);
    if (fields) {
        ++fields->owners;
        fields->table.Push(L);
        lua_setfenv(L, -2);
    }

    RegisterUserdata(L, address);
    PayForWeight(L, weight);
}

void WeighAgain(const Object& object) {
    const StackGuard guard;
    lua_State* L = StateWithRoom();
    if (!PushUserdata(L, object)) return;
    const Instance& instance = *ToInstance(L, -1);
    auto& owner = *static_cast<ObjectOwner*>(instance.data);
    if (owner.weight == 0) return; // scripts are not its only owner
    const size_t previous = std::exchange(owner.weight, WeighObject(*instance.boundClass, object));
    if (owner.weight > previous)
        PayForWeight(L, owner.weight - previous);
    else
        Core::GetVirtualMachine().weight -= previous - owner.weight;
}

void* BeginValue(lua_State* L, const ClassInfo& info, size_t size) {
    if (!info.bound) throw std::logic_error(NameOf(info) + " is not available to scripts.");
    return new (lua_newuserdata(L, sizeof(Instance) + size)) Instance{0, info.bound, nullptr} + 1;
}

void FinishValue(lua_State* L, void* value) {
    auto& instance = *static_cast<Instance*>(lua_touserdata(L, -1));
    instance.mark = Instance::ALIVE;
    instance.data = value;
    lua_rawgeti(L, LUA_REGISTRYINDEX, instance.boundClass->metatable);
    lua_setmetatable(L, -2);
    if (!instance.boundClass->info->visitOwned) return;
    RegisterUserdata(L, value);
    Core::GetVirtualMachine().owningValues.insert(&instance);
}

void WriteView(lua_State* L, const ClassInfo& info, void* value, int owner) {
    BeginValue(L, info, 0);
    FinishValue(L, value);
    lua_createtable(L, 1, 0);
    lua_pushvalue(L, owner);
    lua_rawseti(L, -2, 1);
    lua_setfenv(L, -2);
}

int DestroyInstance(lua_State* L) {
    Instance* instance = ToInstance(L, 1);
    if (!instance) return 0;
    instance->mark = 0;
    if (instance->IsObject()) {
        auto& machine = Core::GetVirtualMachine();
        auto* owner = static_cast<ObjectOwner*>(instance->data);
        machine.owners[owner->place] = machine.owners.back();
        machine.owners[owner->place]->place = owner->place;
        machine.owners.pop_back();
        machine.weight -= owner->weight;
        if (auto* fields = GetFieldTable(*owner->object); fields && owner->isCounted) --fields->owners;
        if (machine.finalizedObjects) machine.finalizedObjects->push_back(std::move(owner->object));
        std::destroy_at(owner);
    } else if (const auto destroy = instance->boundClass->info->destroy) {
        if (instance->boundClass->info->visitOwned) Core::GetVirtualMachine().owningValues.erase(instance);
        destroy(instance->data);
    }
    return 0;
}

void RequireRoom(lua_State* L) {
    if (!lua_checkstack(L, STACK_ROOM)) RuntimeError("stack overflow (not enough space left on Lua stack)");
}

lua_State* StateWithRoom() {
    lua_State* L = GetState();
    RequireRoom(L);
    return L;
}

} // namespace Detail
} // namespace BrelkEngine::Lua
