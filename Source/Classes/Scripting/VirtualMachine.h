#pragma once

#include "Classes/Core/GameEngine.h"
#include "Classes/Core/Report.h"
#include "Classes/Core/WeakList.h"
#include "Classes/Scripting/Binding.h"

#include <lua.hpp>
#include <nlohmann/json.hpp>

#include <array>
#include <atomic>
#include <deque>
#include <map>
#include <set>
#include <typeindex>
#include <unordered_map>
#include <unordered_set>

// The inside of the scripting layer. Nothing outside this folder includes it.

namespace BrelkEngine {

class Entity;

namespace Lua::Detail {

/// The forms of one name, in the order in which they are tried.
struct Overloads {
    struct Entry {
        Form form;
        int requiredCount;
        std::vector<int> defaults; ///< Registry references, for the parameters after the required ones.
    };

    std::string name;
    bool needsSelf = false;
    bool selfCanBeNil = false; ///< A method's form takes a shared_ptr, so its parameter alone would let nil pass.
    std::vector<Entry> entries;
};

struct Property {
    Overloads getter, setter;
};

struct BoundClass;

/// A property that a key has led to. The addresses of such keys stay theirs, as the registry holds them.
struct FoundProperty {
    const char* key = nullptr;
    const BoundClass* boundClass = nullptr;
    const Property* property = nullptr;
};

struct CompiledScript {
    std::string code;
    Reference function;
};

/// A class as the current state knows it.
struct BoundClass {
    ClassInfo* info = nullptr;
    BoundClass* base = nullptr;
    std::string name;

    /// Registry references: the table of methods and properties that scripts see, and the instances' metatable.
    int members = LUA_NOREF, metatable = LUA_NOREF;

    Overloads constructors, debugHook, fieldHook;
};

/// The value in an object's userdata.
struct ObjectOwner {
    std::shared_ptr<Object> object;
    size_t place;   ///< In VirtualMachine::owners.
    size_t weight;  ///< In VirtualMachine::weight.
    bool isCounted; ///< In FieldTable::owners.
};

/// What components have given an entity that was loaded to be edited, as LuaFieldsToJson() writes it.
struct DefaultFields {
    Json values = Json::object(), types = Json::object();
};

/// What Object::scriptFields points to. The table is also the environment of the object's userdata.
struct FieldTable {
    FieldTable() { ++count; }
    FieldTable(const FieldTable&) = delete;
    ~FieldTable() { --count; }

    Reference table;
    int owners = 0; ///< The userdata that own the object. Lua may have found some unreachable, but not ended them yet.

    /// What scripts have set to nil of the InitialFields. Some may have a value again.
    std::set<std::string> removed;

    /// For LeaveOutDefaults(), without the fields that somebody has set since.
    std::shared_ptr<DefaultFields> defaults;

    /// While garbage is collected, the table is only one value in the environment. See GarbageCollection.cpp.
    bool isHanging = false;
    static constexpr int HANGING_PLACE = 1;

    inline static std::atomic<size_t> count = 0;
};

/// The fields that components give a value as they start. Since a load starts them anew, a saved scene has to say which
/// of these were removed.
struct InitialFields {
    std::set<std::string> names;

    /// What the component that starts now has set, unless its name is known.
    std::set<std::pair<const FieldTable*, std::string>> latest;
};

/// Null when scripts have stored no fields on the object.
inline FieldTable* GetFieldTable(const Object& object) {
    return static_cast<FieldTable*>(object.scriptFields.get());
}

/// The start of each of our userdata.
struct Instance {
    static constexpr uint64_t ALIVE = 0x42726C6B4C756121;

    uint64_t mark;
    BoundClass* boundClass;
    void* data; ///< The value, or an ObjectOwner. It follows this header, except in a view.

    bool IsObject() const { return boundClass->info->isInstance != nullptr; }
    Object& GetObject() const { return *static_cast<ObjectOwner*>(data)->object; }

    bool IsA(const ClassInfo& wanted) const {
        for (const BoundClass* bound = boundClass; bound; bound = bound->base)
            if (bound->info == &wanted) return true;
        return wanted.isInstance && IsObject() && wanted.isInstance(&GetObject());
    }
};

/// Null for anything but a living instance, such as a userdata of Lua's own libraries.
inline Instance* ToInstance(lua_State* L, int index) {
    auto* instance = static_cast<Instance*>(lua_touserdata(L, index));
    return instance && lua_objlen(L, index) >= sizeof(Instance) && instance->mark == Instance::ALIVE ? instance
                                                                                                     : nullptr;
}

/// The finalizer of instances.
int DestroyInstance(lua_State* L);

/// Pushes the userdata of an object, or of a value that owns objects; false, with nothing pushed, when scripts cannot
/// reach one.
bool PushUserdata(lua_State* L, const Object& object);
bool PushUserdata(lua_State* L, const void* value);

/// When the next full collection is due. GarbageCollection.cpp decides.
struct CollectionSchedule {
    /// A script has stopped the collector.
    bool isStopped = false;

    /// How many objects only scripts kept alive at the last count, and how many userdata and tables there were. The
    /// more nodes it had to visit, the later is the next.
    size_t scriptOwned = 0, userdata = 0, fieldTables = 0, nodes = 0;

    /// The objects that only new userdata owned when these were made since.
    size_t madeAlone = 0;

    /// How often the loop of frames or events has asked since.
    size_t frames = 0;

    /// A collection is due at this many such objects, or at this many bytes of them.
    size_t collectAt = 256, collectAtWeight = 192 << 20;

    /// The scripts that the engine has called and waits for. It may hold objects meanwhile.
    int engineCalls = 0;

    /// What may have held objects when the game last asked for a collection: that many such calls, and queued events.
    int holdingCalls = 0;
    bool hadEvents = false;
};

/// The bytes that an object takes, roughly. Lua sees none of them.
size_t WeighObject(const BoundClass& boundClass, const Object& object);

/// How many objects end with this one: itself, and all entities of a scene or below an entity.
size_t CountTree(const Object& object);

/// Collects garbage before a new userdata of an object if very much of it is due. `ownedCount` is the number of objects
/// that only the userdata will own.
void CountNewUserdata(lua_State* L, size_t ownedCount);

/// Drives Lua's collector on as if the object's memory were Lua's own.
void PayForWeight(lua_State* L, size_t weight);

/// For an object that a script has made larger or smaller.
void WeighAgain(const Object& object);

/// Pushes the table of an object's script fields; false, with nothing pushed, when it has none.
bool PushFieldTable(lua_State* L, const Object& object);

/// The same for the object of a userdata, which may be about to end.
bool PushFieldTable(lua_State* L, int userdata);

/// Gives the object a table if it has none.
void PushOrCreateFieldTable(lua_State* L, int userdata);

/// Pushes a script field, or nil.
void PushField(lua_State* L, const Object& object, std::string_view name);

/// A table that lives with an object. Unlike a Reference, it does not keep the object alive when it leads back there.
class OwnedTable {
public:
    /// For an object that has a userdata.
    OwnedTable(const Object& owner, const Table& table);

    /// nil after the end of the object or the state.
    Reference Get() const;

private:
    int key;
    uint32_t generation;
};

/// The class name of an instance, else the Lua type name.
std::string DescribeValue(lua_State* L, int index);
std::string DescribeParameter(const Parameter& parameter);

/// Calls the function below the arguments from engine code, and gives Lua's status. ErrorText() then knows the place
/// of any error.
int CallFromEngine(lua_State* L, int argumentCount, int resultCount);

/// The text of the error value on top of the stack.
std::string ErrorText(lua_State* L);

/// The message handler of every call from the engine. Lua puts its place in front of an error that is a text, and this
/// notes that of any other.
int NoteErrorPlace(lua_State* L);

/// A script's error on its way through engine code, to a script that may catch it.
struct PassingError : ReportedError {
    PassingError(const std::string& message, Reference value) : ReportedError(message), value(std::move(value)) {}

    Reference value; ///< nil when it was a text, which is the message.
};

/// The error value on top of the stack as a PassingError.
PassingError GetError(lua_State* L);

/// Pops the error value on top of the stack and raises it as a runtime error.
[[noreturn]] void RaiseError(lua_State* L);

/// Hands the error on to the script that has called the engine.
int PassOn(lua_State* L, const PassingError& error);

/// See Core::PlaceFinder.
String FindScriptPlace(const WString& message);

/// Raises a runtime error when the stack cannot take a few more values.
void RequireRoom(lua_State* L);

} // namespace Lua::Detail

namespace Core {

/// Everything that belongs to the current Lua state.
struct VirtualMachine {
    lua_State* state = nullptr;

    /// Counts the states, so that a Reference can tell whether its own is still open.
    uint32_t generation = 0;

    /// Registry reference to the weak table that maps the address of an Object, or of a value that owns objects, to its
    /// userdata.
    int objects = LUA_NOREF;

    /// The same for the weak table of every OwnedTable, and their number so far.
    int ownedTables = LUA_NOREF, ownedTableCount = 0;

    /// The userdata of objects that have not ended yet.
    std::vector<Lua::Detail::ObjectOwner*> owners;

    /// The values that own objects and have not ended yet.
    std::unordered_set<const Lua::Detail::Instance*> owningValues;

    /// The bytes of the objects that scripts alone own, and those that the collector has not been driven on for yet.
    size_t weight = 0, unpaidWeight = 0;

    Lua::Detail::CollectionSchedule schedule;

    /// Registry reference to Lua::Detail::NoteErrorPlace().
    int errorHandler = LUA_NOREF;

    /// What to report the latest error with that was no text, and the address of the latest that has been passed on.
    std::string errorText = "Unknown Lua error.";
    const void* passedError = nullptr;

    Lua::Detail::InitialFields initialFields;

    /// Those that scripts have given connections.
    WeakList<Entity> connectedEntities;

    /// While it is set, objects whose userdata has ended go there. See GarbageCollection.cpp.
    std::vector<std::shared_ptr<Object>>* finalizedObjects = nullptr;

    // Deques, since Lua holds pointers to the elements.
    std::deque<Lua::Detail::BoundClass> classes;
    std::deque<Lua::Detail::Overloads> functions;
    std::deque<Lua::Detail::Property> properties;
    std::unordered_map<std::type_index, Lua::Detail::BoundClass*> mostDerivedClasses;

    /// The latest, by a hash of key and class.
    std::array<Lua::Detail::FoundProperty, 256> foundProperties;

    std::set<WString> importedScripts;

    /// By file. Every entity with a component runs the component's script.
    std::map<WString, Lua::Detail::CompiledScript> compiledScripts;
};

inline VirtualMachine& GetVirtualMachine() {
    return Global<VirtualMachine>();
}

/// Fills a new state with the engine's classes, functions and constants.
void InitLuaBindings();

} // namespace Core
} // namespace BrelkEngine
