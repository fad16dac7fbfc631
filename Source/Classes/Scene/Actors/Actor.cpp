#include "Classes/Scene/Actors/Actor.h"

#include "Classes/Core/Report.h"
#include "Classes/Scene/Actors/CameraControls.h"
#include "Classes/Scene/Actors/CollisionCallback.h"
#include "Classes/Scene/Actors/Mover.h"
#include "Classes/Scene/Entity.h"

#include <nlohmann/json.hpp>

namespace BrelkEngine {
namespace {

struct ComponentClass {
    const char* name;
    std::shared_ptr<Component> (*create)();
    bool (*matches)(const Component&);
};

template <class T>
constexpr ComponentClass Describe(const char* name) {
    return {name, []() -> std::shared_ptr<Component> { return std::make_shared<T>(); },
            [](const Component& component) { return dynamic_cast<const T*>(&component) != nullptr; }};
}

constexpr std::array COMPONENT_CLASSES = {
    Describe<CameraControls>("CameraControls"),
    Describe<CollisionCallback>("CollisionCallback"),
    Describe<Mover>("Mover"),
};

/// The index of the class that a saved component names, or the number of classes.
size_t FindClass(const Json& saved) {
    const Json& name = Member(saved, "class");
    return std::ranges::find_if(COMPONENT_CLASSES, [&](const auto& kind) { return name == kind.name; }) -
           COMPONENT_CLASSES.begin();
}

} // namespace

Actor::~Actor() {
    for (const auto& base : GetComponents())
        if (const auto component = Cast<Component>(base); component && component->actor == this)
            component->actor = nullptr;
}

void Actor::AddComponent(std::shared_ptr<Component> component) {
    static_assert(COMPONENT_CLASSES.size() == COMPONENT_CLASS_COUNT);
    ActorBase::AddComponent(component);
    GetEntity()->RegisterUpdate();
    component->entity = GetEntity();
    component->actor = this;
    for (size_t i = 0; i < active.size(); ++i)
        if (COMPONENT_CLASSES[i].matches(*component)) active[i] = component;
}

bool Actor::Update() {
    Start();
    for (const auto& component : active)
        if (component) component->Update();
    return std::ranges::any_of(active, [](const auto& component) { return component != nullptr; });
}

bool Actor::Load(const Json& json) {
    const auto list = json.find("components");
    if (list == json.end() || !list->is_array()) return true;

    auto present = active; // each takes one record, since the game may hold it
    for (const Json& saved : *list) {
        const size_t kind = FindClass(saved);
        if (kind == active.size()) continue;
        const auto existing = std::exchange(present[kind], nullptr);
        const auto component = existing ? existing : COMPONENT_CLASSES[kind].create();
        if (!component->Load(saved)) return false;
        if (!existing) AddComponent(component);
    }
    return true;
}

bool Actor::Save(Json& json) {
    Json& list = json["components"] = Json::array();
    for (size_t i = 0; i < active.size(); ++i) {
        if (!active[i]) continue;
        Json saved = Json::object();
        if (!active[i]->Save(saved)) return false;
        saved["class"] = COMPONENT_CLASSES[i].name;
        list.push_back(std::move(saved));
    }
    return true;
}

void Actor::Collide(std::shared_ptr<Entity> other, const Vec3& position, const Vec3& normal, float speed,
                    std::shared_ptr<Object>) {
    Start();
    const auto ownActor = other ? other->GetActor() : nullptr;
    const auto otherActor = Cast<Actor>(ownActor) ? Cast<Actor>(ownActor) : CreateActor(other);
    if (ownActor) ownActor->SetEntity(other); // an actor of the game's own class keeps its place

    for (const auto& component : active)
        if (component) component->Collide(otherActor, position, normal, speed);
}

std::shared_ptr<Actor> Actor::Instantiate() const {
    Assert(GetEntity(), "Entity must not be NULL");
    auto instance = CreateActor(GetEntity()->Instantiate());
    for (const auto& component : active)
        if (component) instance->AddComponent(component->Copy());
    return instance;
}

std::shared_ptr<Actor> CreateActor(std::shared_ptr<Entity> entity) {
    auto actor = std::make_shared<Actor>();
    actor->SetEntity(std::move(entity));
    return actor;
}

std::shared_ptr<Actor> GetActor(const std::shared_ptr<Entity>& entity) {
    Assert(entity, "Entity must not be NULL");
    return Cast<Actor>(entity->GetActor());
}

} // namespace BrelkEngine
