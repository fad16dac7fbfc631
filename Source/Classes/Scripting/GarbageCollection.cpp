#include "Classes/Scene/Entity.h"
#include "Classes/Scripting/Lua.h"
#include "Classes/Scripting/Reference.h"
#include "Classes/Scripting/VirtualMachine.h"

#include <map>
#include <set>
#include <vector>

namespace BrelkEngine::Lua {
namespace {

/// The registry holds the script fields of every object, so by itself Lua would never release one that its own fields
/// lead back to, such as a component with a coroutine. While this collects, the fields of objects that only scripts
/// keep hang on their userdata instead, where Lua sees the circle.
class Collection {
public:
    explicit Collection(lua_State* L) : L(L), machine(Core::GetVirtualMachine()) {
        machine.finalizedObjects = &finalized;
        lua_gc(L, LUA_GCSTOP, 0); // until the full collection
        lua_rawgeti(L, LUA_REGISTRYINDEX, machine.objects);
        objects = lua_gettop(L);
    }

    ~Collection() {
        lua_remove(L, objects);
        machine.finalizedObjects = nullptr;
    }

    void Run() {
        FindTrees();
        for (const auto& [root, members] : trees) HangFieldsOnUserdata(root, members);
        lua_gc(L, LUA_GCCOLLECT, 0);
        for (const auto& [root, members] : trees)
            for (Object* member : members) TakeFieldsBack(*member);
    }

private:
    /// Leaves the stack alone when there is none.
    bool PushUserdata(const Object* object) {
        lua_pushlightuserdata(L, const_cast<Object*>(object));
        lua_rawget(L, objects);
        if (Detail::ToInstance(L, -1)) return true;
        lua_pop(L, 1);
        return false;
    }

    /// The object, or the topmost entity above it, provided that nothing but userdata and parents owns the whole line.
    Object* FindRoot(Object* object) {
        for (;;) {
            const bool hasUserdata = PushUserdata(object);
            if (hasUserdata) lua_pop(L, 1);
            const auto* entity = dynamic_cast<const Entity*>(object);
            Object* parent = entity ? entity->GetParent().get() : nullptr;
            if (object->weak_from_this().use_count() != hasUserdata + (parent ? 1 : 0)) return nullptr;
            if (!parent) return object;
            object = parent;
        }
    }

    void FindTrees() {
        for (lua_pushnil(L); lua_next(L, objects); lua_pop(L, 1)) {
            const Detail::Instance* instance = Detail::ToInstance(L, -1);
            if (!instance || !instance->GetObject().scriptFields) continue;
            if (Object* root = FindRoot(&instance->GetObject())) trees[root].insert({root, &instance->GetObject()});
        }
    }

    void HangFieldsOnUserdata(Object* root, const std::set<Object*>& members) {
        for (Object* member : members) {
            PushUserdata(member);
            lua_newtable(L);
            if (Detail::PushFieldTable(L, *member)) lua_rawseti(L, -2, FIELDS);
            member->scriptFields.reset();
            lua_setfenv(L, -2);
            lua_pop(L, 1);
        }

        // As long as the root lives, so do the others.
        PushUserdata(root);
        lua_getfenv(L, -1);
        for (int place = FIELDS; Object * member : members)
            if (member != root && PushUserdata(member)) lua_rawseti(L, -2, ++place);
        lua_pop(L, 2);
    }

    void TakeFieldsBack(Object& member) {
        if (!PushUserdata(&member)) return;
        lua_getfenv(L, -1);
        lua_rawgeti(L, -1, FIELDS);
        if (lua_istable(L, -1)) member.scriptFields = std::make_shared<Reference>(L, -1);
        lua_pop(L, 2);
        lua_pushvalue(L, LUA_GLOBALSINDEX);
        lua_setfenv(L, -2);
        lua_pop(L, 1);
    }

    /// Where the environment of a userdata holds the object's fields.
    static constexpr int FIELDS = 1;

    lua_State* L;
    Core::VirtualMachine& machine;
    int objects;
    std::map<Object*, std::set<Object*>> trees;     ///< With their members that have userdata and fields.
    std::vector<std::shared_ptr<Object>> finalized; ///< They end after the collection, when no fields are missing.
};

} // namespace

void Detail::CollectGarbage(lua_State* L) {
    if (Core::GetVirtualMachine().finalizedObjects) return; // called by a finalizer
    RequireRoom(L);
    Collection(L).Run();
}

void CollectGarbage() {
    if (IsInitialized()) Detail::CollectGarbage(GetState());
}

} // namespace BrelkEngine::Lua
