#include "Classes/Scene/Entity.h"

#include "Classes/Physics/Collider.h"
#include "Classes/Scene/Actors/ActorBase.h"
#include "Classes/Scene/Actors/ActorFactory.h"
#include "Classes/Scene/Scene.h"
#include "Classes/Scripting/LuaJson.h"

#include <nlohmann/json.hpp>

#include <bit>
#include <cmath>
#include <optional>

namespace BrelkEngine {
namespace {

/// Floats are stored as the hexadecimal text of their bits, so that they come back exactly.
template <class T>
Json ToExactJson(const T& value) {
    Json list = Json::array();
    for (const uint32_t bits : std::bit_cast<std::array<uint32_t, sizeof(T) / sizeof(float)>>(value))
        list.push_back(std::string(Hex(bits).Lower()));
    return list;
}

/// Also takes plain numbers. Nothing unless there are enough elements, all of them finite.
template <class T>
std::optional<T> FromExactJson(const Json& list) {
    std::array<float, sizeof(T) / sizeof(float)> values;
    if (!list.is_array() || list.size() < values.size()) return std::nullopt;
    for (size_t i = 0; i < values.size(); ++i) {
        values[i] = list[i].is_string()
                        ? std::bit_cast<float>(static_cast<uint32_t>(String(list[i].get<std::string>()).HexToInt()))
                        : ValueOr(list[i], NAN);
        if (!std::isfinite(values[i])) return std::nullopt;
    }
    return std::bit_cast<T>(values);
}

std::shared_ptr<Collider> ResolveCollider(const Json& reference, const std::shared_ptr<Stream>& side,
                                          const Scene& scene, int flags) {
    if (const WString path = Core::JsonToScenePath(reference); !path.empty()) return LoadCollider(path);
    if (!reference.is_object()) return scene.GetColliders().Get(ValueOr(reference, 0));
    const auto collider = std::make_shared<Collider>();
    return collider->ReadJson(reference, side, flags) ? collider : nullptr;
}

/// Removes and returns the existing child that a record describes, or null. A new entity has children only when its
/// model file brought them: those are matched in order, by name where possible, since one may have been taken away.
std::shared_ptr<Entity> TakeMatch(std::vector<std::shared_ptr<Entity>>& kids, const Json& record, int flags) {
    auto match = kids.end();
    if (flags & LOAD_REUSE_ENTITIES) {
        match = std::ranges::find(kids, String(JsonToWString(Member(record, "uuid"))), &Entity::GetUuid);
    } else if (ValueOr(Member(Member(record, "model"), "isLimb"), false)) {
        match = std::ranges::find(kids, JsonToWString(Member(record, "name")), &Entity::name);
        if (match == kids.end()) match = kids.begin();
    }
    if (match == kids.end()) return nullptr;
    auto kid = *match;
    kids.erase(match);
    return kid;
}

} // namespace

bool Entity::Save(Json& record, const std::shared_ptr<Stream>& side, Scene& scene, int flags) {
    if (!name.empty()) record["name"] = WStringToJson(name);
    record["uuid"] = std::string(GetUuid());
    record["position"] = ToExactJson(ownPosition);
    record["rotation"] = ToExactJson(ownRotation);
    record["quaternion"] = ToExactJson(ownQuaternion);
    record["scale"] = ToExactJson(ownScale);
    record["matrix"] = ToExactJson(ownMatrix);
    record["velocity"] = ToExactJson(GetVelocity());
    record["omega"] = ToExactJson(GetOmega());
    record["color"] = {ownColor.x, ownColor.y, ownColor.z, ownColor.w};
    record["pickMode"] = pickMode;
    record["hidden"] = hidden;
    record["castShadows"] = shadows;
    record["static"] = isStatic;
    record["mass"] = mass;
    record["collisionType"] = collisionType;
    record["physicsMode"] = physicsMode;

    if (ownCollider && !ownCollider->GetPath().empty()) {
        record["collider"] = Core::ScenePathToJson(ownCollider->GetPath());
    } else if (ownCollider && ownCollider->GetKind() != ShapeKind::Heightfield) { // files have no form for those
        const int index = scene.AddCollider(ownCollider, side, flags);
        if (index == 0) return false;
        record["collider"] = index;
    }

    for (const WString& path : scriptPaths) record["scripts"].push_back(Core::ScenePathToJson(path));
    Json fields = Json::object();
    LuaFieldsToJson(fields, Lua::GetFields(*this));
    if (!fields.empty() || !scriptPaths.empty()) record["luaState"] = std::move(fields);
    if (const auto driver = GetActor(); driver && !driver->Save(record["actor"] = Json::object())) return false;

    for (const auto& kid : ownKids)
        if (Json kidRecord = Json::object(); kid->Save(kidRecord, side, scene, flags))
            record["kids"].push_back(std::move(kidRecord));
    return true;
}

bool Entity::SaveBinary(const WString& path, int flags) {
    Scene scene;
    scene.entities = {Self<Entity>()};
    return scene.Save(path, flags);
}

void Entity::LoadTransform(const Json& record) {
    const auto angles = FromExactJson<Vec3>(Member(record, "rotation"));
    const auto turn = FromExactJson<Quat>(Member(record, "quaternion"));
    BeginUpdate();
    SetPosition(FromExactJson<Vec3>(Member(record, "position")).value_or(ownPosition));
    if (angles || turn) RestoreRotation(turn ? *turn : Quat(*angles), angles ? *angles : turn->ToEuler());
    SetScale(FromExactJson<Vec3>(Member(record, "scale")).value_or(ownScale));
    EndUpdate();
}

void Entity::LoadPhysics(const Json& record, const std::shared_ptr<Stream>& side, Scene& scene, int flags) {
    SetPhysicsMode(PHYSICS_DISABLED);
    SetPhysicsMode(PhysicsMode(ValueOr(Member(record, "physicsMode"), int{PHYSICS_DISABLED})));
    SetCollisionType(ValueOr(Member(record, "collisionType"), collisionType));
    SetMass(ValueOr(Member(record, "mass"), mass));
    if (auto shape = ResolveCollider(Member(record, "collider"), side, scene, flags)) SetCollider(std::move(shape));
    if (physicsMode == PHYSICS_KINEMATICBODY && ownCollider) BuildPhysicsBody();

    // Only now is there a body to take the motion.
    if (const auto v = FromExactJson<Vec3>(Member(record, "velocity")); v && *v != GetVelocity()) SetVelocity(*v);
    if (const auto w = FromExactJson<Vec3>(Member(record, "omega")); w && *w != GetOmega()) SetOmega(*w);
}

void Entity::LoadKids(const Json& records, const std::shared_ptr<Stream>& side, Scene& scene, int flags) {
    if (!records.is_array()) return;
    auto unmatched = ownKids;
    for (const Json& record : records) {
        if (const auto kid = TakeMatch(unmatched, record, flags)) {
            if (const Json& id = Member(record, "uuid"); id.is_string()) scene.Register(kid, id.get<std::string>());
            kid->Load(record, side, scene, flags);
        } else {
            LoadEntity(GetWorld(), record, side, scene, flags, Self<Entity>());
        }
    }
}

bool Entity::LoadActor(const Json& record, Scene& scene) {
    if (!record.is_object()) return true;
    auto driver = GetActor();
    if (!driver && Core::GetActorFactory()) {
        driver = Core::GetActorFactory()->Create();
        driver->SetEntity(Self<Entity>());
        scene.KeepActor(driver);
    }
    return !driver || driver->Load(record);
}

bool Entity::Load(const Json& record, const std::shared_ptr<Stream>& side, Scene& scene, int flags) {
    if (record.contains("name")) name = JsonToWString(record["name"]);
    LoadTransform(record);
    if (const auto c = JsonToFloats(Member(record, "color")); c.size() == 4) SetColor(c[0], c[1], c[2], c[3]);
    SetPickMode(PickMode(ValueOr(Member(record, "pickMode"), int{pickMode})));
    LoadPhysics(record, side, scene, flags);
    SetHidden(ValueOr(Member(record, "hidden"), hidden));
    SetShadows(ValueOr(Member(record, "castShadows"), shadows));
    LoadKids(Member(record, "kids"), side, scene, flags);

    if (const Json& scripts = Member(record, "scripts"); scripts.is_array() && !(flags & LOAD_REUSE_ENTITIES)) {
        for (const Json& script : scripts)
            if (const WString path = Core::JsonToScenePath(script); !path.empty()) AttachScript(path, false);
    }
    if (const Json& fields = Member(record, "luaState"); fields.is_object())
        scene.DeferLuaState(Self<Entity>(), fields);
    if (!LoadActor(Member(record, "actor"), scene)) return false;

    UpdateBounds();
    Sync();
    if (ValueOr(Member(record, "static"), false)) MakeStatic();
    return true;
}

} // namespace BrelkEngine
