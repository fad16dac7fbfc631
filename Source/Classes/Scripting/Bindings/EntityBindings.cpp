#include "Classes/Animation/Bone.h"
#include "Classes/Audio/Sound.h"
#include "Classes/Audio/Speaker.h"
#include "Classes/Materials/Material.h"
#include "Classes/Models/Model.h"
#include "Classes/Navigation/NavAgent.h"
#include "Classes/Physics/Collider.h"
#include "Classes/Scene/Pivot.h"
#include "Classes/Scene/World.h"
#include "Classes/Scripting/Binding.h"
#include "Classes/Scripting/VirtualMachine.h"

namespace BrelkEngine::Lua {
namespace {

using EntityClass = Class<Entity>;
using EntityPtr = const std::shared_ptr<Entity>&;

void BindTransform(EntityClass& entity) {
    entity.Method("GetPosition", &Entity::GetPosition, false)
        .Method("SetPosition", Overload<float, float, float, bool>(&Entity::SetPosition), false)
        .Method("SetPosition", Overload<const Vec3&, bool>(&Entity::SetPosition), false)
        .Method("GetRotation", &Entity::GetRotation, false)
        .Method("GetQuaternion", &Entity::GetQuaternion, false)
        .Method("SetRotation", Overload<float, float, float, bool>(&Entity::SetRotation), false)
        .Method("SetRotation", Overload<const Vec3&, bool>(&Entity::SetRotation), false)
        .Method("SetRotation", Overload<const Quat&, bool>(&Entity::SetRotation))
        .Method("GetScale", &Entity::GetScale, false)
        .Method("SetScale", Overload<float, float, float>(&Entity::SetScale))
        .Method("SetScale", Overload<const Vec3&>(&Entity::SetScale))
        .Method("SetScale", Overload<float>(&Entity::SetScale))
        .Method("GetMatrix", &Entity::GetMatrix, true)
        .Method("SetMatrix", &Entity::SetMatrix, true)
        .Method("Translate", Overload<float, float, float, bool>(&Entity::Translate), false)
        .Method("Translate", Overload<const Vec3&, bool>(&Entity::Translate), false)
        .Method("Move", Overload<float, float, float>(&Entity::Move))
        .Method("Move", Overload<const Vec3&>(&Entity::Move))
        .Method("Turn", Overload<float, float, float, bool>(&Entity::Turn), false)
        .Method("Turn", Overload<const Vec3&, bool>(&Entity::Turn), false)
        .Method("Point", [](Entity& self, EntityPtr target) { self.Point(target); })
        .Method("AlignToVector", Overload<float, float, float, int, float, float>(&Entity::AlignToVector), 2, 1, 0)
        .Method("AlignToVector", Overload<const Vec3&, int, float, float>(&Entity::AlignToVector), 2, 1, 0)
        .Method("Sync", &Entity::Sync);

    // clang-format off
    entity
        .Property("position", [](Entity& self) { return self.GetPosition(); },
                  [](Entity& self, const Vec3& value) { self.SetPosition(value); })
        .Property("rotation", [](Entity& self) { return self.GetRotation(); },
                  [](Entity& self, const Vec3& value) { self.SetRotation(value); })
        .Property("scale", [](Entity& self) { return self.GetScale(); }, Overload<const Vec3&>(&Entity::SetScale))
        .Property("matrix", [](Entity& self) { return self.GetMatrix(); },
                  [](Entity& self, const Mat4& value) { self.SetMatrix(value); });
    // clang-format on
}

void BindHierarchy(EntityClass& entity) {
    const auto setParent = [](Entity& self, Reference parent, bool keepGlobal) {
        self.SetParent(ToObject<Entity>(parent), keepGlobal);
    };
    const auto copyInto = [](Entity& self, std::shared_ptr<World> world, bool recursive) {
        return self.CopyInto(world, recursive);
    };
    const auto instantiateInto = [](Entity& self, std::shared_ptr<World> world, bool recursive) {
        return self.InstantiateInto(world, recursive);
    };

    entity.Field("name", &Entity::name)
        .Method("GetWorld", &Entity::GetWorld)
        .Property("world", &Entity::GetWorld)
        .Method("GetParent", &Entity::GetParent)
        .Method("SetParent", setParent, true)
        .Property("kids", &Entity::GetKids)
        .Method("Copy", &Entity::Copy)
        .Method("Copy", copyInto, true)
        .Method("Instantiate", &Entity::Instantiate)
        .Method("Instantiate", instantiateInto, true)
        .Method("Attach", Overload<const std::shared_ptr<Model>&, const std::shared_ptr<Bone>&>(&Entity::Attach))
        .Method("Attach", Overload<const std::shared_ptr<Model>&, const WString&>(&Entity::Attach))
        .Method("Attach", Overload<const std::shared_ptr<NavAgent>&>(&Entity::Attach))
        .Method("Detach", &Entity::Detach);
}

void BindAppearance(EntityClass& entity) {
    const auto setMaterial = [](Entity& self, Reference material) { self.SetMaterial(ToObject<Material>(material)); };

    entity.Method("GetBounds", &Entity::GetBounds, BOUNDS_GLOBAL)
        .Method("UpdateBounds", &Entity::UpdateBounds, BOUNDS_ALL)
        .Property("bounds", [](Entity& self) { return self.GetBounds(BOUNDS_GLOBAL); })
        .Property("recursivebounds", [](Entity& self) { return self.GetBounds(BOUNDS_RECURSIVE); })
        .Method("SetHidden", &Entity::SetHidden)
        .Method("GetShadows", &Entity::GetShadows)
        .Method("SetShadows", &Entity::SetShadows)
        .Method("SetMaterial", &Entity::SetMaterial)
        .Method("SetMaterial", setMaterial)
        .Method("SetPickMode", &Entity::SetPickMode)
        .Method("GetColor", &Entity::GetColor)
        .Method("SetColor", Overload<float, float, float, float, bool>(&Entity::SetColor), 1, false)
        .Method("SetColor", Overload<float, bool>(&Entity::SetColor), false)
        .Property("color", &Entity::GetColor, [](Entity& self, const Vec4& value) { self.SetColor(value); })
        .Property("occlusionculling", &Entity::GetOcclusionCulling,
                  [](Entity& self, bool value) { self.SetOcclusionCulling(value); });

    Constants({BRELK_CONSTANT(BOUNDS_LOCAL), BRELK_CONSTANT(BOUNDS_GLOBAL), BRELK_CONSTANT(BOUNDS_RECURSIVE)});
}

void BindPhysics(EntityClass& entity) {
    entity.Method("SetPhysicsMode", &Entity::SetPhysicsMode)
        .Method("GetMass", &Entity::GetMass)
        .Method("SetMass", Overload<float>(&Entity::SetMass))
        // The centre of mass and the inertia always come from the collider.
        .Method("SetMass", Overload<float, float, float, float, float, float, float>(&Entity::SetMass))
        .Method("SetCollider",
                [](Entity& self, const Reference& value) { self.SetCollider(ToObject<Collider>(value)); })
        .Method("GetDamping", &Entity::GetDamping)
        .Method("SetDamping", &Entity::SetDamping)
        .Method("GetGravityMode", &Entity::GetGravityMode)
        .Method("SetGravityMode", &Entity::SetGravityMode)
        .Method("GetVelocity", &Entity::GetVelocity, true)
        .Property(
            "velocity", [](Entity& self) { return self.GetVelocity(); },
            [](Entity& self, const Vec3& value) { self.SetVelocity(value); })
        .Method("AddForce", Overload<const Vec3&, bool>(&Entity::AddForce), true)
        .Method("AddForce", Overload<float, float, float, bool>(&Entity::AddForce), true)
        .Method("AddTorque", Overload<const Vec3&, bool>(&Entity::AddTorque), true)
        .Method("AddTorque", Overload<float, float, float, bool>(&Entity::AddTorque), true)
        .Method("AddPointForce", Overload<const Vec3&, const Vec3&, bool>(&Entity::AddPointForce), true)
        .Method("AddPointForce", Overload<float, float, float, float, float, float, bool>(&Entity::AddPointForce), true)
        .Method("SetInput", &Entity::SetInput)
        .Method("GetAirborne", &Entity::GetAirborne)
        .Property("mass", &Entity::GetMass, Overload<float>(&Entity::SetMass))
        .Method("GetCollisionType", &Entity::GetCollisionType)
        .Method("SetCollisionType", &Entity::SetCollisionType)
        .Property("collisiontype", &Entity::GetCollisionType,
                  [](Entity& self, int type) { self.SetCollisionType(type); })
        .Method("GetNavigationMode", &Entity::GetNavigationMode)
        .Method("SetNavigationMode", &Entity::SetNavigationMode);

    Constants({BRELK_CONSTANT(PHYSICS_DISABLED), BRELK_CONSTANT(PHYSICS_RIGIDBODY), BRELK_CONSTANT(PHYSICS_PLAYER),
               BRELK_CONSTANT(PHYSICS_SOFTBODY), BRELK_CONSTANT(PHYSICS_KINEMATICBODY), BRELK_CONSTANT(COLLISION_PROP),
               BRELK_CONSTANT(COLLISION_SCENE), BRELK_CONSTANT(COLLISION_PLAYER)});
}

/// Two entities that are connected both ways own each other, which the garbage collector has to know.
void Connect(Entity& self, const std::string& output, const std::string& input, const std::shared_ptr<Entity>& target) {
    if (self.GetConnections().empty()) Core::GetVirtualMachine().connectedEntities.Add(self.Self<Entity>());
    self.Connect(output, input, target);
}

void BindScripts(EntityClass& entity) {
    entity.Method("AddComponent", [](Entity& self, const WString& path) { return self.AttachScript(path); })
        .Method("Connect", &Connect)
        .Method("FireOutputs", &Entity::FireOutputs)
        .OnFieldSet(&Entity::OnFieldAssigned);

    Class<Connection>("Connection");
}

void Describe(Entity& entity, const Table& table) {
    table.Set("name", entity.name)
        .Set("position", entity.GetPosition())
        .Set("rotation", entity.GetRotation())
        .Set("quaternion", entity.GetQuaternion())
        .Set("scale", entity.GetScale())
        .Set("matrix", entity.GetMatrix())
        .Set("bounds", entity.GetBounds())
        .Set("color", entity.GetColor())
        .Set("world", entity.GetWorld())
        .Set("parent", entity.GetParent())
        .Set("kids", entity.GetKids());
}

/// Binds a conversion between the spaces of two entities, for a vector and for its three numbers.
template <Vec3 (*Convert)(const Vec3&, EntityPtr, EntityPtr)>
void BindConversion(const char* name) {
    Function(name, Convert);
    Function(name,
             [](float x, float y, float z, EntityPtr from, EntityPtr to) { return Convert({x, y, z}, from, to); });
}

} // namespace

void BindEntities() {
    EntityClass entity("EntityClass");
    BindTransform(entity);
    BindHierarchy(entity);
    BindAppearance(entity);
    BindPhysics(entity);
    BindScripts(entity);
    entity.Method("EmitSound", &Entity::EmitSound, 50, 1, 1, false, true);
    entity.Debug(Describe);

    Class<Pivot, Entity>("Pivot").Factory([] { return CreatePivot(nullptr); });
    Function("CreatePivot", &CreatePivot);

    BindConversion<TransformPoint>("TransformPoint");
    BindConversion<TransformVector>("TransformVector");
    BindConversion<TransformNormal>("TransformNormal");
    BindConversion<TransformRotation>("TransformRotation");
    Function("TransformRotation", Overload<const Quat&, EntityPtr, EntityPtr>(&TransformRotation));
    Function("TransformPlane", Overload<const Plane&, EntityPtr, EntityPtr>(&TransformPlane));
    Function("TransformAABB", Overload<const Aabb&, EntityPtr, EntityPtr>(&TransformAABB));
}

} // namespace BrelkEngine::Lua
