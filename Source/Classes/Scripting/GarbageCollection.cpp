#include "Classes/Scripting/GarbageCollection.h"

#include "Classes/Scripting/Lua.h"
#include "Classes/Scripting/OwnedObjects.h"
#include "Classes/Scripting/VirtualMachine.h"

#include <algorithm>
#include <unordered_map>
#include <vector>

namespace BrelkEngine::Lua {
namespace {

/// Scripts may own this many more objects before the next collection, however few they own.
constexpr size_t MIN_GROWTH = 256;

/// The larger the heap, the longer a collection takes and the more objects it waits for. In KiB for each.
constexpr size_t HEAP_PER_OBJECT = 32;

/// While this many bytes of objects are made, or a share of what there is, Lua's own collector goes round once.
constexpr size_t MIN_WEIGHT_PER_ROUND = 64 << 20;
constexpr size_t ROUNDS_PER_WEIGHT = 4, STEPS_PER_ROUND = 64;

/// Two entities that are connected both ways would outlive their userdata. Kids may have other owners.
void Disconnect(Entity& entity) {
    for (const auto& kid : std::vector(entity.GetKids())) kid->SetParent(nullptr);
    entity.Remove();
}

/// The registry holds the script fields of every object, so by itself Lua would never release one that its own fields
/// lead back to, such as a component with a coroutine. Nor can it see that parents, joints, scenes and connections own
/// objects. While this collects, the fields of objects that only scripts keep hang on their userdata instead, together
/// with the userdata of what those objects own, so that Lua sees the circles.
class Collection {
public:
    explicit Collection(lua_State* L) : L(L), machine(Core::GetVirtualMachine()) {
        machine.finalizedObjects = &finalized;
        lua_gc(L, LUA_GCSTOP, 0); // until the full collection
    }

    ~Collection() { machine.finalizedObjects = nullptr; }

    void Run() {
        if (MayHaveCircles()) {
            FindObjects();
            FindHeld();
            FindScripted();
        }
        for (const Node& node : nodes)
            if (node.MayBeInCircle()) HangFields(node);
        lua_gc(L, LUA_GCCOLLECT, 0);
        for (const Node& node : nodes)
            if (node.MayBeInCircle()) TakeFieldsBack(node);
        for (Entity* entity : released) Disconnect(*entity);
    }

private:
    /// An object of a userdata, or one that such an object owns.
    struct Node {
        Object* object;
        long strangers; ///< Owners that are neither userdata nor nodes.
        size_t ownedBegin = 0, ownedEnd = 0;
        bool isHeld = false;     ///< By a stranger, or by an owner that is.
        bool isScripted = false; ///< It has script fields or connections, or owns an object that does.

        bool MayBeInCircle() const { return isScripted && !isHeld; }
    };

    /// What hangs on a userdata meanwhile: its environment, which is the table of the object's fields if it has any,
    /// and the userdata of owned objects.
    enum Hanging { ENVIRONMENT = 1, FIRST_OWNED };

    bool MayHaveCircles() const {
        const auto hasFields = [](const Detail::ObjectOwner* owner) { return owner->object->scriptFields != nullptr; };
        return std::ranges::any_of(machine.owners, hasFields) || !machine.connectedEntities.Lock().empty();
    }

    size_t FindNode(Object* object) {
        const auto [place, isNew] = places.try_emplace(object, nodes.size());
        if (isNew) nodes.push_back({object, object->weak_from_this().use_count()});
        return place->second;
    }

    void FindObjects() {
        places.reserve(machine.owners.size());
        for (const Detail::ObjectOwner* owner : machine.owners) --nodes[FindNode(owner->object.get())].strangers;
        std::vector<Object*> connected;
        for (const auto& entity : machine.connectedEntities.Lock()) connected.push_back(entity.get());
        for (Object* entity : connected) FindNode(entity);

        const auto addOwned = [this](const auto& object) {
            if (!object) return;
            owned.push_back(FindNode(object.get()));
            --nodes[owned.back()].strangers;
        };
        for (size_t i = 0; i < nodes.size(); ++i) {
            nodes[i].ownedBegin = owned.size();
            Detail::VisitLinks(*nodes[i].object, addOwned);
            Detail::VisitScriptedParts(*nodes[i].object, addOwned);
            nodes[i].ownedEnd = owned.size();
        }
    }

    void FindHeld() {
        std::vector<size_t> held;
        const auto hold = [&](size_t i) {
            if (!std::exchange(nodes[i].isHeld, true)) held.push_back(i);
        };
        for (size_t i = 0; i < nodes.size(); ++i)
            if (nodes[i].strangers > 0) hold(i);
        while (!held.empty()) {
            const Node node = nodes[held.back()];
            held.pop_back();
            for (size_t edge = node.ownedBegin; edge < node.ownedEnd; ++edge) hold(owned[edge]);
        }
    }

    void FindScripted() {
        for (Node& node : nodes) {
            const auto* entity = dynamic_cast<const Entity*>(node.object);
            node.isScripted = node.object->scriptFields || (entity && !entity->GetConnections().empty());
        }
        // Owners mostly come before what they own, so this ends after a pass or two.
        for (bool changed = true; std::exchange(changed, false);) {
            for (size_t i = nodes.size(); i-- > 0;) {
                Node& node = nodes[i];
                for (size_t edge = node.ownedBegin; !node.isScripted && edge < node.ownedEnd; ++edge)
                    changed |= node.isScripted = nodes[owned[edge]].isScripted;
            }
        }
    }

    void HangFields(const Node& node) {
        Detail::WriteObject(L, node.object);
        lua_createtable(L, FIRST_OWNED, 0);
        lua_getfenv(L, -2);
        lua_rawseti(L, -2, ENVIRONMENT);
        if (auto* fields = Detail::GetFieldTable(*node.object)) fields->table = {};
        int place = FIRST_OWNED;
        for (size_t edge = node.ownedBegin; edge < node.ownedEnd; ++edge) {
            const Node& other = nodes[owned[edge]];
            if (!other.MayBeInCircle()) continue;
            Detail::WriteObject(L, other.object);
            lua_rawseti(L, -2, place++);
        }
        lua_setfenv(L, -2);
        lua_pop(L, 1);
    }

    void TakeFieldsBack(const Node& node) {
        if (!Detail::PushUserdata(L, *node.object)) {
            auto* entity = dynamic_cast<Entity*>(node.object);
            if (entity && !entity->GetConnections().empty()) released.push_back(entity);
            return;
        }
        lua_getfenv(L, -1);
        lua_rawgeti(L, -1, ENVIRONMENT);
        if (auto* fields = Detail::GetFieldTable(*node.object)) fields->table = Reference(L, -1);
        if (lua_istable(L, -1)) // or else a script's own finalizer has fetched the object again
            lua_setfenv(L, -3);
        else
            lua_pop(L, 1);
        lua_pop(L, 2);
    }

    lua_State* L;
    Core::VirtualMachine& machine;
    std::vector<Node> nodes;
    std::unordered_map<Object*, size_t> places; ///< Of the objects among the nodes.
    std::vector<size_t> owned;                  ///< The nodes that each node owns.
    std::vector<Entity*> released;
    std::vector<std::shared_ptr<Object>> finalized; ///< They end after the collection, when no fields are missing.
};

} // namespace

void Detail::CollectGarbage(lua_State* L) {
    auto& machine = Core::GetVirtualMachine();
    if (machine.finalizedObjects) return; // called by a finalizer
    RequireRoom(L);
    Collection(L).Run();
    const size_t count = machine.owners.size(), heap = lua_gc(L, LUA_GCCOUNT, 0);
    machine.collectAt = count + std::max({MIN_GROWTH, count / 2, heap / HEAP_PER_OBJECT});
}

void Detail::PayForWeight(lua_State* L, size_t weight) {
    auto& machine = Core::GetVirtualMachine();
    machine.weight += weight;
    machine.unpaidWeight += weight;
    const size_t round = std::max(MIN_WEIGHT_PER_ROUND, machine.weight / ROUNDS_PER_WEIGHT);
    if (machine.unpaidWeight < round / STEPS_PER_ROUND || machine.finalizedObjects || machine.isCollectorStopped)
        return;
    const double share = double(std::exchange(machine.unpaidWeight, 0)) / round;
    lua_gc(L, LUA_GCSTEP, 1 + int(std::min(share, 1.0) * lua_gc(L, LUA_GCCOUNT, 0)));
}

void CollectGarbage() {
    if (IsInitialized()) Detail::CollectGarbage(GetState());
}

bool IsDropped(const Object& object, int borrowers) {
    const Detail::FieldTable* fields = Detail::GetFieldTable(object);
    if (!fields || object.weak_from_this().use_count() != fields->owners + borrowers) return false;
    lua_State* L = Detail::StateWithRoom();
    if (!Detail::PushUserdata(L, object)) return true;
    lua_pop(L, 1);
    return false;
}

void CollectGarbageWhenDue() {
    const auto& machine = Core::GetVirtualMachine();
    if (machine.owners.size() >= machine.collectAt && !machine.isCollectorStopped) CollectGarbage();
}

} // namespace BrelkEngine::Lua
