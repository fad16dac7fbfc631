#include "Classes/Scripting/GarbageCollection.h"

#include "Classes/Core/Event.h"
#include "Classes/Core/Report.h"
#include "Classes/Scene/Entity.h"
#include "Classes/Scripting/Lua.h"
#include "Classes/Scripting/ObjectGraph.h"
#include "Classes/Scripting/VirtualMachine.h"

#include <algorithm>
#include <optional>
#include <vector>

namespace BrelkEngine::Lua {
namespace {

using Detail::ObjectGraph;

/// Scripts may own this many more objects before the next collection, however few they own.
constexpr size_t MIN_GROWTH = 256;

/// The larger the heap, the longer a collection takes and the more objects it waits for. In KiB for each.
constexpr size_t HEAP_PER_OBJECT = 32;

/// Counting what only scripts own takes time for each object, so it waits for a few new ones, or until there are more
/// by such a share than at the last count.
constexpr size_t MIN_GROWTH_PER_COUNT = 32, COUNTS_PER_DOUBLING = 4;

/// While this many bytes of objects are made, or a share of what there is, Lua's own collector goes round once. What
/// is still there after two rounds more is probably something that it cannot end.
constexpr size_t MIN_WEIGHT_PER_ROUND = 64 << 20;
constexpr size_t ROUNDS_PER_WEIGHT = 4, STEPS_PER_ROUND = 64, ROUNDS_PER_COLLECTION = 3;

size_t WeightPerRound(size_t weight) {
    return std::max(MIN_WEIGHT_PER_ROUND, weight / ROUNDS_PER_WEIGHT);
}

/// Two entities that are connected both ways would outlive their userdata. Kids may have other owners.
void Disconnect(Entity& entity) {
    for (const auto& kid : std::vector(entity.GetKids())) kid->SetParent(nullptr);
    entity.Remove();
}

/// The registry holds the script fields of every object, so by itself Lua would never release one that its own fields
/// lead back to, such as a component with a coroutine. While this collects, the fields of objects that only scripts
/// keep hang on their userdata instead, together with the userdata of what those objects own, so that Lua sees the
/// circles. Values that own objects are treated alike.
class Collection {
public:
    /// `graph` is there already if it has shown the collection to be due.
    Collection(lua_State* L, std::optional<ObjectGraph>& graph)
        : L(L), machine(Core::GetVirtualMachine()), graph(graph) {
        if (!graph && ObjectGraph::MayHaveCircles()) graph.emplace();
        machine.finalizedObjects = &finalized;
        lua_gc(L, LUA_GCSTOP, 0); // until the full collection
    }

    ~Collection() {
        machine.finalizedObjects = nullptr;
        if (machine.schedule.isStopped) lua_gc(L, LUA_GCSTOP, 0); // the full collection has started it again
    }

    void Run() {
        VisitCircles([this](const Node& node) { HangFields(node); });
        Collect();
        VisitCircles([this](const Node& node) { TakeFieldsBack(node); });
        for (Entity* entity : released) Disconnect(*entity);
    }

    /// How many objects there still are that only scripts keep.
    size_t CountSurvivors() {
        if (!graph) graph.emplace();
        return graph->CountSurvivors();
    }

private:
    using Node = ObjectGraph::Node;

    template <class Visitor>
    void VisitCircles(const Visitor& visit) const {
        if (!graph) return;
        for (const Node& node : graph->GetNodes())
            if (node.MayBeInCircle()) visit(node);
    }

    /// What hangs on a userdata meanwhile: its environment, which is the table of the object's fields if it has any,
    /// and the userdata of owned objects.
    enum Hanging { ENVIRONMENT = Detail::FieldTable::HANGING_PLACE, FIRST_OWNED };

    /// A script's own finalizer may fail, but the fields must come back.
    void Collect() {
        const auto collect = [](lua_State* L) {
            lua_gc(L, LUA_GCCOLLECT, 0);
            return 0;
        };
        lua_pushcfunction(L, collect);
        if (Detail::CallFromEngine(L, 0, 0) == 0) return;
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
        graph->VisitOwned(node, [&](const Node& other) {
            if (!other.MayBeInCircle()) return;
            Detail::WriteObject(L, other.object);
            lua_rawseti(L, -2, place++);
        });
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
    std::optional<ObjectGraph>& graph;
    std::vector<Entity*> released;
    std::vector<std::shared_ptr<Object>> finalized; ///< They end after the collection, when no fields are missing.
};

/// What asks for the collector.
enum class Occasion {
    Request,   ///< The game, with collectgarbage() or Lua::CollectGarbage().
    Frame,     ///< The loop of frames or events.
    NewObject, ///< A new userdata, since not every program has frames.
};

using Schedule = Detail::CollectionSchedule;

bool HaveCallsEnded(const Schedule& schedule) {
    return schedule.engineCalls < schedule.holdingCalls;
}

bool AreEventsGone(const Schedule& schedule) {
    return schedule.hadEvents && !Core::HasQueuedEvents();
}

/// Before a collection. What is dropped, but still held by calls and events, ends with another collection after them.
void NoteHolders(Schedule& schedule, Occasion occasion) {
    if (occasion == Occasion::Request || HaveCallsEnded(schedule)) {
        schedule.holdingCalls = schedule.engineCalls;
        schedule.hadEvents = Core::HasQueuedEvents();
    } else if (AreEventsGone(schedule)) {
        schedule.hadEvents = false;
    }
}

void NoteCount(Core::VirtualMachine& machine, size_t scriptOwned, const ObjectGraph& graph) {
    auto& schedule = machine.schedule;
    schedule.scriptOwned = scriptOwned;
    schedule.nodes = graph.GetNodes().size();
    schedule.madeAlone = schedule.frames = 0;
    schedule.userdata = machine.owners.size();
    schedule.fieldTables = Detail::FieldTable::count;
}

/// Whether scripts own enough for a full collection. The engine hands its own objects to scripts in every frame, such
/// as entities whose Update() it calls. Lua ends their userdata by itself, so they do not count. Once the engine has
/// let go of them they do, and then there are ever more userdata or tables of fields.
/// `graph` is set if they had to be counted.
bool DoScriptsOwnEnough(Core::VirtualMachine& machine, Occasion occasion, std::optional<ObjectGraph>& graph) {
    auto& schedule = machine.schedule;
    const size_t patience = occasion == Occasion::Frame ? 1 : 2;
    schedule.frames += occasion == Occasion::Frame;
    if (machine.weight >= patience * schedule.collectAtWeight) return true;
    const size_t missing =
        std::max(MIN_GROWTH_PER_COUNT, schedule.collectAt - std::min(schedule.collectAt, schedule.scriptOwned));
    const auto hasGrown = [&](size_t now, size_t before) {
        return now >= before + patience * std::max(missing, before / COUNTS_PER_DOUBLING);
    };
    if (schedule.madeAlone < patience * missing && !hasGrown(machine.owners.size(), schedule.userdata) &&
        !hasGrown(Detail::FieldTable::count, schedule.fieldTables) &&
        !hasGrown(schedule.nodes + schedule.frames, schedule.nodes)) // the engine may let go of what there is
        return false;
    graph.emplace();
    NoteCount(machine, graph->CountScriptOwned(), *graph);
    return schedule.scriptOwned >= schedule.collectAt;
}

/// Whether a collection is due. `graph` is set if that took a count of objects.
bool IsDue(Core::VirtualMachine& machine, Occasion occasion, std::optional<ObjectGraph>& graph) {
    if (machine.finalizedObjects) return false; // a finalizer asks, while a collection is under way
    // The game has asked, so it does not matter whether a script has stopped the collector.
    if (occasion == Occasion::Request) return true;
    if (occasion == Occasion::Frame && (HaveCallsEnded(machine.schedule) || AreEventsGone(machine.schedule)))
        return true;
    return !machine.schedule.isStopped && DoScriptsOwnEnough(machine, occasion, graph);
}

void CollectIfDue(lua_State* L, Occasion occasion) {
    auto& machine = Core::GetVirtualMachine();
    auto& schedule = machine.schedule;
    std::optional<ObjectGraph> graph;
    if (!IsDue(machine, occasion, graph)) return;
    Detail::RequireRoom(L);
    NoteHolders(schedule, occasion);
    Collection collection(L, graph);
    collection.Run();
    const size_t heap = lua_gc(L, LUA_GCCOUNT, 0);
    const size_t survivors = collection.CountSurvivors();
    NoteCount(machine, survivors, *graph);
    schedule.collectAt =
        schedule.scriptOwned + std::max({MIN_GROWTH, machine.owners.size() / 2, heap / HEAP_PER_OBJECT});
    schedule.collectAtWeight = machine.weight + ROUNDS_PER_COLLECTION * WeightPerRound(machine.weight);
}

} // namespace

void Detail::CountNewUserdata(lua_State* L, size_t ownedCount) {
    Core::GetVirtualMachine().schedule.madeAlone += ownedCount;
    CollectIfDue(L, Occasion::NewObject);
}

void Detail::PayForWeight(lua_State* L, size_t weight) {
    auto& machine = Core::GetVirtualMachine();
    machine.weight += weight;
    machine.unpaidWeight += weight;
    const size_t round = WeightPerRound(machine.weight);
    if (machine.unpaidWeight < round / STEPS_PER_ROUND || machine.finalizedObjects || machine.schedule.isStopped)
        return;
    const double share = double(std::exchange(machine.unpaidWeight, 0)) / round;
    lua_gc(L, LUA_GCSTEP, 1 + int(std::min(share, 1.0) * lua_gc(L, LUA_GCCOUNT, 0)));
}

void CollectGarbage() {
    if (IsInitialized()) CollectIfDue(GetState(), Occasion::Request);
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
    if (IsInitialized()) CollectIfDue(GetState(), Occasion::Frame);
}

} // namespace BrelkEngine::Lua
