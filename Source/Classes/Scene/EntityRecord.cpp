#include "Classes/Scene/Entity.h"

#include "Classes/Files/Path.h"
#include "Classes/Navigation/NavAgent.h"
#include "Classes/Physics/Collider.h"
#include "Classes/Scene/Actors/ActorBase.h"
#include "Classes/Scene/Actors/ActorFactory.h"
#include "Classes/Scene/EntityPhysics.h"
#include "Classes/Scene/EntityPlacement.h"
#include "Classes/Scene/EntityScripts.h"
#include "Classes/Scene/EntitySettings.h"
#include "Classes/Scene/Scene.h"
#include "Classes/Scripting/LuaJson.h"

#include <nlohmann/json.hpp>

#include <bit>
#include <charconv>
#include <cmath>
#include <optional>
#include <unordered_map>

namespace BrelkEngine {
namespace {

/// Floats are stored as the hexadecimal text of their bits, so that they come back exactly.
template <class T>
Json ToExactJson(const T& value) {
    const auto floats = std::bit_cast<std::array<uint32_t, sizeof(T) / sizeof(float)>>(value);
    Json::array_t list;
    list.reserve(floats.size());
    for (const uint32_t bits : floats) list.emplace_back(std::string(Hex(bits)));
    return list;
}

uint32_t ReadBits(const std::string& text) {
    uint32_t bits = 0;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), bits, 16);
    const bool isPlain = error == std::errc() && end == text.data() + text.size();
    return isPlain ? bits : static_cast<uint32_t>(String(text).HexToInt());
}

/// Also takes plain numbers. Nothing unless there are enough elements, all of them finite.
template <class T>
std::optional<T> FromExactJson(const Json& list) {
    std::array<float, sizeof(T) / sizeof(float)> values;
    if (!list.is_array() || list.size() < values.size()) return std::nullopt;
    for (size_t i = 0; i < values.size(); ++i) {
        values[i] = list[i].is_string() ? std::bit_cast<float>(ReadBits(list[i].get_ref<const std::string&>()))
                                        : ValueOr(list[i], NAN);
        if (!std::isfinite(values[i])) return std::nullopt;
    }
    return std::bit_cast<T>(values);
}

std::shared_ptr<Collider> ResolveCollider(const Json& reference, const std::shared_ptr<Stream>& side,
                                          const Scene& scene, int flags) {
    if (const WString path = Core::JsonToScenePath(reference); !path.empty()) {
        if (auto collider = LoadCollider(path)) return collider;
        auto standIn = std::make_shared<Collider>(); // so that the next save still names the file
        standIn->SetPath(AbsolutePath(path));
        return standIn;
    }
    if (!reference.is_object()) return scene.GetColliders().Get(ValueOr(reference, 0));
    const auto collider = std::make_shared<Collider>();
    return collider->ReadJson(reference, side, flags) ? collider : nullptr;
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
    if (const auto leaning = FindLeaningMatrix()) record["leaningMatrix"] = ToExactJson(*leaning);
    record["velocity"] = ToExactJson(GetVelocity());
    record["omega"] = ToExactJson(GetOmega());
    record["static"] = isStatic;
    if (extras && extras->is_object() && !extras->empty()) record["extras"] = *extras;
    GetSettings().Write(*this, record);

    if (physics.collider && !physics.collider->GetPath().empty()) {
        record["collider"] = Core::ScenePathToJson(physics.collider->GetPath());
    } else if (physics.collider &&
               physics.collider->GetKind() != ShapeKind::Heightfield) { // files have no form for those
        const int index = scene.AddCollider(physics.collider, side, flags);
        if (index == 0) return false;
        record["collider"] = index;
    }

    if (physics.lacksCollider) scene.Refuse("The collider of \"" + name + "\"");

    for (const WString& path : scripts.paths) record["scripts"].push_back(Core::ScenePathToJson(path));
    Json fields = Json::object(), types = Json::object();
    LuaFieldsToJson(
        fields, Lua::GetFieldsToSave(*this), [&](const auto& entity) { return scene.uuids.Identify(entity); }, &types);
    LeaveOutDefaults(*this, fields, types);
    scene.WriteMissingReferences(Self<Entity>(), fields, types);
    if (!fields.empty() || !scripts.paths.empty()) record["luaState"] = std::move(fields);
    if (!types.empty()) record["luaTypes"] = std::move(types);
    if (const auto driver = GetActor()) {
        scene.NoteActor(driver);
        if (!driver->Save(record["actor"] = Json::object())) return false;
    }

    for (const auto& kid : ownKids)
        if (Json kidRecord = Json::object(); kid->Save(kidRecord, side, scene, flags))
            record["kids"].push_back(std::move(kidRecord));
    scene.WriteKeptRecords(record["kids"], Self<Entity>(), side, flags);
    if (record["kids"].empty()) record.erase("kids");
    return true;
}

bool Entity::SaveBinary(const WString& path, int flags) {
    Scene scene;
    scene.entities = {Self<Entity>()};
    return scene.Save(path, flags);
}

void Entity::FollowMove(const WString& from, const WString& to) {
    for (WString& path : scripts.paths) path = BrelkEngine::FollowMove(AbsolutePath(path), from, to).value_or(path);
    if (physics.collider) physics.collider->FollowMove(from, to);
}

void Entity::LoadTransform(const Json& record) {
    const auto angles = FromExactJson<Vec3>(Member(record, "rotation"));
    const auto turn = FromExactJson<Quat>(Member(record, "quaternion"));
    BeginUpdate();
    SetPosition(FromExactJson<Vec3>(Member(record, "position")).value_or(ownPosition));
    if (angles || turn) RestoreRotation(turn ? *turn : Quat(*angles), angles ? *angles : turn->ToEuler());
    SetScale(FromExactJson<Vec3>(Member(record, "scale")).value_or(ownScale));
    EndUpdate();
    if (parent || !record.contains("parent")) {
        if (const auto leaning = FromExactJson<Mat4>(Member(record, "leaningMatrix"))) SetLocalMatrix(*leaning);
    } else if (const auto placed = FromExactJson<Mat4>(Member(record, "matrix"))) {
        SetMatrix(*placed);
    }
}

void Entity::LoadSettings(const Json& record, const std::shared_ptr<Stream>& side, Scene& scene, int flags) {
    const bool reuses = flags & LOAD_REUSE_ENTITIES;
    ChangePhysics([&] {
        if (!record.contains("physicsMode")) SetPhysicsMode(PHYSICS_DISABLED);
        const Json& reference = Member(record, "collider");
        if (auto shape = ResolveCollider(reference, side, scene, flags))
            SetCollider(std::move(shape));
        else if (reference.is_object() || scene.GetColliders().Lacks(ValueOr(reference, 0)))
            physics.lacksCollider = !physics.collider;
        else if (reuses && physics.collider && physics.collider->GetKind() != ShapeKind::Heightfield)
            DropCollider();
        GetSettings().Read(*this, record, reuses);
    });

    // Only now is there a body to take the motion.
    if (const auto v = FromExactJson<Vec3>(Member(record, "velocity")); v && *v != GetVelocity()) SetVelocity(*v);
    if (const auto w = FromExactJson<Vec3>(Member(record, "omega")); w && *w != GetOmega()) SetOmega(*w);
    if (reuses) ResetBody();
    if (const Json& custom = Member(record, "extras"); custom.is_object()) extras = std::make_shared<Json>(custom);
}

void Entity::LoadKids(const Json& records, const std::shared_ptr<Stream>& side, Scene& scene, int flags) {
    if (!records.is_array()) return;
    std::unordered_map<const Entity*, size_t> order;
    for (const Json& record : records)
        if (const auto kid = LoadEntity(GetWorld(), record, side, scene, flags, Self<Entity>()))
            order.try_emplace(kid.get(), order.size());

    // Those that the file does not know come last.
    std::ranges::stable_sort(ownKids, {}, [&](const auto& kid) {
        const auto place = order.find(kid.get());
        return place == order.end() ? order.size() : place->second;
    });
}

bool Entity::LoadActor(const Json& record, Scene& scene) {
    if (!record.is_object()) return true;
    auto driver = GetActor();
    if (!driver) driver = scene.FindActor(*this); // Remove() has parted them
    if (driver && !GetActor()) {
        driver->SetEntity(Self<Entity>());
        RegisterUpdate();
    }
    if (const auto factory = driver ? nullptr : Core::GetActorFactory(); factory && (driver = factory->Create())) {
        driver->SetEntity(Self<Entity>());
        scene.KeepActor(driver);
    }
    return !driver || driver->Load(record);
}

bool Entity::Load(const Json& record, const std::shared_ptr<Stream>& side, Scene& scene, int flags) {
    if (!GetSettings().Fit(record)) return false;
    // Every saved record has a UUID, and then the lack of a name is one too.
    if (record.contains("name") || record.contains("uuid")) name = JsonToWString(Member(record, "name"));
    LoadTransform(record);
    if (const auto agent = placement.attachedAgent.lock()) agent->ReturnWith(*this);
    LoadSettings(record, side, scene, flags);
    LoadKids(Member(record, "kids"), side, scene, flags);

    if (const Json& files = Member(record, "scripts"); files.is_array() && !(flags & LOAD_REUSE_ENTITIES)) {
        for (const Json& script : files) {
            const WString path = Core::JsonToScenePath(script);
            const size_t count = scripts.paths.size();
            if (!(flags & LOAD_SKIP_SCRIPTS) && !path.empty()) AttachScript(path, false);
            if (scripts.paths.size() == count) scripts.paths.push_back(path); // for the next save
        }
    }
    if (Member(record, "luaState").is_object()) scene.DeferLuaState(Self<Entity>(), record);
    if (!LoadActor(Member(record, "actor"), scene)) return false;

    UpdateBounds();
    Sync();
    if (!ValueOr(Member(record, "static"), false)) return true;
    if (!record.contains("uuid")) { // written by hand, where the word stands for the children too
        MakeStatic();
    } else {
        isStatic = true;
        QueueRenderSync();
    }
    return true;
}

} // namespace BrelkEngine
