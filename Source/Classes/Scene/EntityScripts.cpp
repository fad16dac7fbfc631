#include "Classes/Scene/Entity.h"

#include "Classes/Core/Report.h"
#include "Classes/Files/FileSystem.h"
#include "Classes/Materials/Material.h"
#include "Classes/Scene/Actors/ActorBase.h"
#include "Classes/Scene/EntityScripts.h"
#include "Classes/Scene/World.h"
#include "Classes/Scripting/Lua.h"
#include "Classes/Scripting/ScopedGlobal.h"
#include "Classes/Scripting/ScriptFields.h"

#include <optional>
#include <utility>

namespace BrelkEngine {
namespace {

/// The global table that a script file fills with its members.
constexpr const char* SCRIPT_TABLE = "entity";

/// Runs the file and has the start-up scripts' attachment function hand its members to the entity. That function is
/// told whether the component starts now; its older ones have started already.
bool RunEntityScript(const std::shared_ptr<Entity>& entity, const WString& path, bool start) {
    const Lua::StackGuard guard;
    const Lua::ComponentStart attaching;
    Lua::NewTable();
    const Lua::ScopedGlobal members(SCRIPT_TABLE); // one script may attach another as it loads
    if (!RunScript(path)) return false;
    Lua::GetGlobal("__AttachScript__");
    if (!Lua::IsFunction()) {
        Print("Error: Script attachment function not found.");
        return false;
    }
    Lua::PushObject(entity);
    Lua::PushBool(start);
    return Lua::Call(2, 0);
}

/// Assigns as a script would, so that properties and hooks take effect.
template <class Push, class Value>
void AssignField(Entity& entity, const std::string& field, Push push, const Value& value) {
    const Lua::StackGuard guard;
    Lua::PushObject(entity.Self());
    push(value);
    Lua::SetField(field, -2);
}

} // namespace

bool Entity::AttachScript(const WString& path, bool start) {
    if (!CanReadFile(path)) {
        Print("Error: Failed to run script \"" + path + "\".");
        return false;
    }
    scripts.paths.push_back(path);
    if (!RunEntityScript(Self<Entity>(), path, start)) return false;
    if (start) CallScriptMethod("Start");
    return true;
}

bool Entity::CallScriptMethod(const std::string& method) {
    std::optional<Lua::ComponentStart> starting;
    if (method == "Start") starting.emplace();
    return Lua::CallMethod(*this, method);
}

bool Entity::Collide(const std::shared_ptr<Entity>& other, const Vec3& point, const Vec3& normal, float speed,
                     const std::shared_ptr<Material>& material) {
    const auto listener = GetActor();
    if (listener) listener->Collide(other, point, normal, speed, material);

    if (Lua::HasMethod(*this, "Collision")) {
        constexpr int ARGUMENT_COUNT = 5;
        Lua::PushObject(other);
        Lua::PushVec3(point);
        Lua::PushVec3(normal);
        Lua::PushNumber(speed);
        Lua::PushObject(material);
        return Lua::CallMethod(*this, "Collision", ARGUMENT_COUNT);
    }

    if (!listener) SetCollisionReporting(false);
    return listener != nullptr;
}

void Entity::SetField(const std::string& field, double value) {
    AssignField(*this, field, Lua::PushNumber, value);
}

void Entity::SetField(const std::string& field, bool value) {
    AssignField(*this, field, Lua::PushBool, value);
}

void Entity::SetField(const std::string& field, const std::string& value) {
    AssignField(*this, field, Lua::PushString, value);
}

void Entity::SetField(const std::string& field, const std::shared_ptr<Object>& value) {
    AssignField(*this, field, Lua::PushObject, value);
}

void Entity::SetField(const std::string& field, const Vec2& value) {
    AssignField(*this, field, Lua::PushVec2, value);
}

void Entity::SetField(const std::string& field, const Vec3& value) {
    AssignField(*this, field, Lua::PushVec3, value);
}

void Entity::SetField(const std::string& field, const Vec4& value) {
    AssignField(*this, field, Lua::PushVec4, value);
}

std::string Entity::GetField(const std::string& field) {
    const Lua::StackGuard guard;
    Lua::PushObject(Self());
    Lua::GetField(field, -1);
    return Lua::GetTypeName();
}

void Entity::OnFieldAssigned(const std::string& field, bool isFunction) {
    if (isFunction && field == "Update") RegisterUpdate();
    if (isFunction && field == "Collision") SetCollisionReporting(true);
}

std::shared_ptr<ActorBase> Entity::GetActor() const {
    return scripts.actor.lock();
}

void Entity::RegisterUpdate() {
    if (const auto home = GetWorld()) home->updatedEntities.Add(*this);
}

} // namespace BrelkEngine
