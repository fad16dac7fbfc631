#include "Classes/Scene/Entity.h"
#include "Classes/Scripting/Lua.h"
#include "Classes/Scripting/Reference.h"
#include "Classes/Scripting/VirtualMachine.h"

#include <map>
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
    }

    ~Collection() {
        lua_remove(L, objects);
        machine.finalizedObjects = nullptr;
    }

    void Run() {
        FindScriptOwned();
        HangFieldsOnUserdata();
        lua_gc(L, LUA_GCCOLLECT, 0);
        TakeFieldsBack();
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

    void FindScriptOwned() {
        for (lua_pushnil(L); lua_next(L, objects); lua_pop(L, 1)) {
            const Detail::Instance* instance = Detail::ToInstance(L, -1);
            Object* object = instance ? &instance->GetObject() : nullptr;
            if (!object || !Detail::PushFieldTable(L, *object)) continue;
            lua_pop(L, 1);
            Object* root = FindRoot(object);
            if (root) owners.push_back(object);
            if (root && root != object) families[root].push_back(object);
        }
    }

    void HangFieldsOnUserdata() {
        for (Object* owner : owners) {
            PushUserdata(owner);
            Detail::PushFieldTable(L, *owner);
            lua_setfenv(L, -2);
            lua_pop(L, 1);
            owner->scriptFields.reset();
        }

        // As long as a root lives, so do its descendants.
        for (const auto& [root, descendants] : families) {
            PushUserdata(root);
            lua_newtable(L);
            lua_getfenv(L, -2);
            lua_rawseti(L, -2, 1);
            int place = 1;
            for (Object* descendant : descendants)
                if (PushUserdata(descendant)) lua_rawseti(L, -2, ++place);
            lua_setfenv(L, -2);
            lua_pop(L, 1);
        }
    }

    void TakeFieldsBack() {
        for (const auto& [root, descendants] : families) {
            if (!PushUserdata(root)) continue;
            lua_getfenv(L, -1);
            lua_rawgeti(L, -1, 1);
            lua_setfenv(L, -3);
            lua_pop(L, 2);
        }
        for (Object* owner : owners) {
            if (!PushUserdata(owner)) continue;
            lua_getfenv(L, -1);
            owner->scriptFields = std::make_shared<Reference>(L, -1);
            lua_pop(L, 2);
        }
    }

    lua_State* L;
    Core::VirtualMachine& machine;
    const int objects = lua_gettop(L) + 1;            ///< The stack index of the table of userdata.
    std::vector<Object*> owners;                      ///< Of script fields, and kept by scripts alone.
    std::map<Object*, std::vector<Object*>> families; ///< The owners among the descendants of a root.
    std::vector<std::shared_ptr<Object>> finalized;   ///< They end after the collection, when no fields are missing.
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
