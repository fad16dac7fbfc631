#include "Classes/Scripting/ObjectGraph.h"

#include "Classes/Scripting/OwnedObjects.h"

namespace BrelkEngine::Lua::Detail {

ObjectGraph::ObjectGraph() : machine(Core::GetVirtualMachine()) {
    FindObjects();
    FindOwned();
    FindHeld();
    if (MayHaveCircles()) FindScripted();
}

bool ObjectGraph::MayHaveCircles() {
    return FieldTable::count > 0 || !Core::GetVirtualMachine().connectedEntities.Lock().empty();
}

size_t ObjectGraph::CountSurvivors() {
    const size_t before = scriptOwned;
    std::vector<size_t> survivors;
    for (const ObjectOwner* owner : machine.owners)
        if (const auto place = places.find(owner->object.get()); place != places.end())
            survivors.push_back(place->second);
    Hold(std::move(survivors));
    return before - scriptOwned;
}

size_t ObjectGraph::FindNode(Object* object) {
    const auto [place, isNew] = places.try_emplace(object, nodes.size());
    if (isNew) nodes.push_back({object, nullptr, nullptr, object->weak_from_this().use_count()});
    return place->second;
}

void ObjectGraph::FindObjects() {
    places.reserve(machine.owners.size());
    nodes.reserve(machine.owners.size());
    for (const ObjectOwner* owner : machine.owners) --nodes[FindNode(owner->object.get())].strangers;
    std::vector<Object*> connected;
    for (const auto& entity : machine.connectedEntities.Lock()) connected.push_back(entity.get());
    for (Object* entity : connected) FindNode(entity);

    for (const Instance* instance : machine.owningValues)
        nodes.push_back({nullptr, instance->data, instance->boundClass->info, 0});
}

void ObjectGraph::FindOwned() {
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
            VisitLinks(*node.object, addPointer);
            if (FieldTable::count > 0) VisitScriptedParts(*node.object, addPointer);
        } else {
            node.valueClass->visitOwned(node.value, addOwned);
        }
        nodes[i].ownedEnd = owned.size();
    }
}

void ObjectGraph::FindHeld() {
    scriptOwned = places.size();
    std::vector<size_t> held;
    for (size_t i = 0; i < nodes.size(); ++i)
        if (nodes[i].strangers > 0) held.push_back(i);
    Hold(std::move(held));
}

void ObjectGraph::Hold(std::vector<size_t> waiting) {
    while (!waiting.empty()) {
        Node& node = nodes[waiting.back()];
        waiting.pop_back();
        if (std::exchange(node.isHeld, true)) continue;
        if (node.object) --scriptOwned;
        waiting.insert(waiting.end(), owned.begin() + node.ownedBegin, owned.begin() + node.ownedEnd);
    }
}

void ObjectGraph::FindScripted() {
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

} // namespace BrelkEngine::Lua::Detail
