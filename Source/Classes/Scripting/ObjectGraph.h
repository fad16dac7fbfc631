#pragma once

#include "Classes/Scripting/VirtualMachine.h"

#include <memory_resource>
#include <unordered_map>
#include <vector>

namespace BrelkEngine::Lua::Detail {

/// The objects that scripts can reach at this moment, and who owns whom. Lua itself cannot see that parents, joints,
/// scenes and connections own objects, and that so do values such as events.
class ObjectGraph {
public:
    /// An object of a userdata, or one that such an object owns, or else a value that owns objects.
    struct Node {
        Object* object;
        const void* value;
        const ClassInfo* valueClass;
        long strangers; ///< Owners that are neither userdata nor nodes.
        size_t ownedBegin = 0, ownedEnd = 0;
        bool isHeld = false;     ///< By a stranger, or by an owner that is.
        bool isScripted = false; ///< It has script fields or connections, or owns an object that does.

        /// Whether only scripts keep it, and Lua would never end it by itself.
        bool MayBeInCircle() const { return isScripted && !isHeld; }
        FieldTable* GetFields() const { return object ? GetFieldTable(*object) : nullptr; }
    };

    ObjectGraph();

    /// Whether objects may lead back to themselves by script fields or connections.
    static bool MayHaveCircles();

    const std::vector<Node>& GetNodes() const { return nodes; }

    template <class Visitor>
    void VisitOwned(const Node& node, const Visitor& visit) const {
        for (size_t edge = node.ownedBegin; edge < node.ownedEnd; ++edge) visit(nodes[owned[edge]]);
    }

    /// Those that only scripts keep alive. A mesh that a script has asked an entity for is not among them.
    size_t CountScriptOwned() const { return scriptOwned; }

    /// How many of them userdata still lead to, after a collection.
    size_t CountSurvivors();

private:
    size_t FindNode(Object* object);
    void FindObjects();
    void FindOwned();
    void FindHeld();
    void FindScripted();

    /// Marks these nodes, and all that they lead to, as held.
    void Hold(std::vector<size_t> waiting);

    Core::VirtualMachine& machine;
    std::vector<Node> nodes;
    std::pmr::monotonic_buffer_resource memory;
    std::pmr::unordered_map<const Object*, size_t> places{&memory}; ///< Of the objects among the nodes.
    std::vector<size_t> owned;                                      ///< The nodes that each node owns.
    size_t scriptOwned = 0;
};

} // namespace BrelkEngine::Lua::Detail
