#include "Classes/Scene/Entity.h"

#include "Classes/Animation/Skeleton.h"
#include "Classes/Models/Model.h"
#include "Classes/Scene/EntityPlacement.h"
#include "Classes/Scene/EntityScripts.h"
#include "Classes/Scene/World.h"

namespace BrelkEngine {

void Entity::Connect(const std::string& output, const std::string& input, std::shared_ptr<Entity> target) {
    Connection connection;
    connection.targetsSource = target.get() == this;
    if (!connection.targetsSource) connection.target = std::move(target);
    connection.source = Self<Entity>();
    connection.output = output;
    connection.input = input;
    scripts.connections.push_back(std::move(connection)); // last, as the texts may be another connection's
}

void Entity::FireOutputs(const std::string& output) {
    // What is fired may add connections, remove them all, or let go of this entity.
    const auto self = Self<Entity>();
    for (size_t i = 0; i < scripts.connections.size(); ++i)
        if (scripts.connections[i].output == output) Connection(scripts.connections[i]).Fire();
}

bool Entity::Attach(const std::shared_ptr<Model>& model, const std::shared_ptr<Bone>& bone) {
    Detach();
    const auto skeleton = model ? model->skeleton : nullptr;
    if (!skeleton || !bone) return false;
    const auto slot = std::ranges::find(skeleton->bones, bone);
    if (slot == skeleton->bones.end()) return false;

    FollowBone(bone, model);
    const auto index = static_cast<int>(slot - skeleton->bones.begin());
    bone->attachments.push_back({model, Self<Entity>(), bone, GetMatrix(false), index});
    bone->UpdateAttachments();
    return true;
}

bool Entity::Attach(const std::shared_ptr<Model>& model, const WString& boneName) {
    const auto skeleton = model ? model->skeleton : nullptr;
    return Attach(model, skeleton ? skeleton->FindBone(boneName) : nullptr);
}

void Entity::Detach() {
    DetachFromAgent();
    if (const auto bone = placement.attachedBone.lock()) {
        std::erase_if(bone->attachments, [this](const auto& entry) { return entry.entity.lock().get() == this; });
        FollowBone(nullptr, nullptr);
    }
}

void Entity::AddTag(const WString& tag) {
    scripts.tags.insert(tag);
    if (const auto home = GetWorld()) home->tagIndex[tag.Lower()].insert(Self<Entity>());
}

void Entity::RemoveTag(const WString& tag) {
    const WString key = tag.Lower();
    if (scripts.tags.erase(tag) == 0) return;
    if (std::ranges::none_of(scripts.tags, [&](const WString& other) { return other.Lower() == key; })) ForgetTag(key);
}

void Entity::ClearTags() {
    for (const WString& tag : scripts.tags) ForgetTag(tag.Lower());
    scripts.tags.clear();
}

/// Leaves the world's index of a lower-cased tag. Also works during destruction.
void Entity::ForgetTag(const WString& tag) {
    const auto home = GetWorld();
    if (!home) return;
    auto& tagged = home->tagIndex[tag];
    if (const auto entry = tagged.find(weak_from_this()); entry != tagged.end()) tagged.erase(entry);
    if (tagged.empty()) home->tagIndex.erase(tag);
}

} // namespace BrelkEngine
