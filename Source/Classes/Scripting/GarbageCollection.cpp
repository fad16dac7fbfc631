#include "Classes/Scripting/GarbageCollection.h"

#include "Classes/Core/Event.h"
#include "Classes/Core/Report.h"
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

/// The engine hands its own objects to scripts in every frame, such as entities whose Update() it calls. Lua ends their
/// userdata by itself, so where a collection finds mostly these, the next may wait for many times as many.
constexpr size_t HARMLESS_PER_COLLECTION = 8;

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
/// objects, and so do values such as events. While this collects, the fields of objects that only scripts keep hang on
/// their userdata instead, together with the userdata of what those objects own, so that Lua sees the circles. Values
/// are treated alike.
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
            FindOwned();
            FindHeld();
            FindScripted();
        }
        for (const Node& node : nodes)
            if (node.MayBeInCircle()) HangFields(node);
        Collect();
        for (const Node& node : nodes)
            if (node.MayBeInCircle()) TakeFieldsBack(node);
        for (Entity* entity : released) Disconnect(*entity);
    }

    /// The userdata that ended while the engine goes on holding their objects.
    size_t CountHarmless() const {
        return std::ranges::count_if(finalized, [this](const auto& object) {
            const auto place = places.find(object.get());
            return place != places.end() && nodes[place->second].isHeld;
        });
    }

private:
    /// An object of a userdata, or one that such an object owns, or else a value that owns objects.
    struct Node {
        Object* object;
        void* value;
        const Detail::ClassInfo* valueClass;
        long strangers; ///< Owners that are neither userdata nor nodes.
        size_t ownedBegin = 0, ownedEnd = 0;
        bool isHeld = false;     ///< By a stranger, or by an owner that is.
        bool isScripted = false; ///< It has script fields or connections, or owns an object that does.

        bool MayBeInCircle() const { return isScripted && !isHeld; }
        Detail::FieldTable* GetFields() const { return object ? Detail::GetFieldTable(*object) : nullptr; }
    };

    /// What hangs on a userdata meanwhile: its environment, which is the table of the object's fields if it has any,
    /// and the userdata of owned objects.
    enum Hanging { ENVIRONMENT = Detail::FieldTable::HANGING_PLACE, FIRST_OWNED };

    bool MayHaveCircles() const { return Detail::FieldTable::count > 0 || !machine.connectedEntities.Lock().empty(); }

    size_t FindNode(Object* object) {
        const auto [place, isNew] = places.try_emplace(object, nodes.size());
        if (isNew) nodes.push_back({object, nullptr, nullptr, object->weak_from_this().use_count()});
        return place->second;
    }

    void FindObjects() {
        places.reserve(machine.owners.size());
        for (const Detail::ObjectOwner* owner : machine.owners) --nodes[FindNode(owner->object.get())].strangers;
        std::vector<Object*> connected;
        for (const auto& entity : machine.connectedEntities.Lock()) connected.push_back(entity.get());
        for (Object* entity : connected) FindNode(entity);

        for (const Detail::Instance* instance : machine.owningValues)
            nodes.push_back({nullptr, instance->data, instance->boundClass->info, 0});
    }

    void FindOwned() {
        const auto addOwned = [this](Object* object) {
            if (!object) return;
            owned.push_back(FindNode(object));
            --nodes[owned.back()].strangers;
        };
        const auto addPointer = [&](const auto& object) { addOwned(object.get()); };
        for (size_t i = 0; i < nodes.size(); ++i) {
            const Node node = nodes[i];
            nodes[i].ownedBegin = owned.size();
            if (node.object) {
                Detail::VisitLinks(*node.object, addPointer);
                Detail::VisitScriptedParts(*node.object, addPointer);
            } else {
                node.valueClass->visitOwned(node.value, addOwned);
            }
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
            node.isScripted = node.GetFields() || (entity && !entity->GetConnections().empty());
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

    /// A script's own finalizer may fail, but the fields must come back.
    void Collect() {
        const auto collect = [](lua_State* L) {
            lua_gc(L, LUA_GCCOLLECT, 0);
            return 0;
        };
        if (lua_cpcall(L, collect, nullptr) == 0) return;
        Print("Error: " + Detail::ErrorText(L));
        lua_pop(L, 1);
    }

    void HangFields(const Node& node) {
        if (node.object)
            Detail::WriteObject(L, node.object);
        else if (!Detail::PushUserdata(L, node.value))
            return; // it only waits for its finalizer
        lua_createtable(L, FIRST_OWNED, 0);
        lua_getfenv(L, -2);
        lua_rawseti(L, -2, ENVIRONMENT);
        if (auto* fields = node.GetFields()) {
            fields->table = {};
            fields->isHanging = true;
        }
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
        if (!Detail::PushUserdata(L, node.value ? node.value : node.object)) {
            auto* entity = dynamic_cast<Entity*>(node.object);
            if (entity && !entity->GetConnections().empty()) released.push_back(entity);
            return;
        }
        lua_getfenv(L, -1);
        lua_rawgeti(L, -1, ENVIRONMENT);
        if (auto* fields = node.GetFields(); fields && std::exchange(fields->isHanging, false))
            fields->table = Reference(L, -1);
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
    Collection collection(L);
    collection.Run();
    const size_t count = machine.owners.size(), heap = lua_gc(L, LUA_GCCOUNT, 0);
    machine.collectAt = count + std::max({MIN_GROWTH, count / 2, heap / HEAP_PER_OBJECT,
                                          HARMLESS_PER_COLLECTION * collection.CountHarmless()});
}

Detail::EngineCall::EngineCall() {
    ++Core::GetVirtualMachine().engineCalls;
}

Detail::EngineCall::~EngineCall() {
    --Core::GetVirtualMachine().engineCalls;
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
    if (!IsInitialized()) return;
    auto& machine = Core::GetVirtualMachine();
    machine.collectAgain = machine.engineCalls > 0 || Core::HasQueuedEvents();
    Detail::CollectGarbage(GetState());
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
    auto& machine = Core::GetVirtualMachine();
    const bool isAgainDue = machine.collectAgain && machine.engineCalls == 0 && !Core::HasQueuedEvents();
    if (!isAgainDue && (machine.owners.size() < machine.collectAt || machine.isCollectorStopped)) return;
    if (isAgainDue) machine.collectAgain = false;
    Detail::CollectGarbage(machine.state);
}

} // namespace BrelkEngine::Lua
