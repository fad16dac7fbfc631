#include "Classes/Models/Model.h"
#include "Classes/Physics/Collider.h"
#include "Classes/Physics/Joint.h"
#include "Classes/Scripting/Binding.h"

namespace BrelkEngine::Lua {
namespace {

using EntityPointer = std::shared_ptr<Entity>;

void BindRoundCollider(const char* name,
                       std::shared_ptr<Collider> (*fromNumbers)(float, float, float, float, float, float, float, float),
                       std::shared_ptr<Collider> (*fromVectors)(float, float, const Vec3&, const Vec3&)) {
    Function(name, fromNumbers, 0, 0, 0, 0, 0, 0);
    Function(name, fromVectors, Vec3());
}

void BindColliders() {
    Class<Collider, Asset>("Collider");
    Function("LoadCollider", &LoadCollider, LOAD_DEFAULT);
    Function(
        "CreateBoxCollider",
        [](const Vec3& size, const Vec3& offset, const Vec3& rotation) {
            return CreateBoxCollider(size, offset, rotation);
        },
        Vec3(), Vec3());
    Function(
        "CreateBoxCollider",
        [](float width, float height, float depth, float x, float y, float z, float pitch, float yaw, float roll) {
            return CreateBoxCollider(width, height, depth, x, y, z, pitch, yaw, roll);
        },
        0, 0, 0, 0, 0, 0);
    BindRoundCollider("CreateCylinderCollider", &CreateCylinderCollider, &CreateCylinderCollider);
    BindRoundCollider("CreateConeCollider", &CreateConeCollider, &CreateConeCollider);
    Function(
        "CreateSphereCollider",
        [](float radius, float x, float y, float z) { return CreateSphereCollider(radius, x, y, z); }, 0, 0, 0);
    Function("CreateSphereCollider",
             [](float radius, const Vec3& offset) { return CreateSphereCollider(radius, offset); });
    Function("CreateConvexHullCollider", [](Mesh& mesh) { return CreateConvexHullCollider(mesh.Self<Mesh>()); });
    Function("CreateConvexHullCollider", [](Model& model) { return CreateConvexHullCollider(model.Self<Model>()); });
    Function("CreateConvexHullCollider",
             [](const std::vector<Vec3>& points) { return CreateConvexHullCollider(points); });
}

void BindJoints() {
    Class<Joint>("Joint")
        .Factory([] { return std::make_shared<Joint>(); })
        .Method("GetLimits", &Joint::GetLimits)
        .Method("SetLimits", &Joint::SetLimits)
        .Property("parent", [](Joint& joint) { return joint.GetParent(); })
        .Property("child", [](Joint& joint) { return joint.GetChild(); });

    Function("CreateHingeJoint", [](float x, float y, float z, float axisX, float axisY, float axisZ,
                                    EntityPointer parent, std::shared_ptr<Object> child) {
        return CreateHingeJoint(x, y, z, axisX, axisY, axisZ, std::move(parent), Cast<Entity>(child));
    });
    Function("CreateHingeJoint",
             [](float x, float y, float z, float axisX, float axisY, float axisZ, EntityPointer child) {
                 return CreateHingeJoint(x, y, z, axisX, axisY, axisZ, nullptr, std::move(child));
             });
    Function("CreateKinematicJoint",
             [](const Vec3& point, EntityPointer child) { return CreateKinematicJoint(point, std::move(child)); });
    Function("CreateKinematicJoint", [](float x, float y, float z, EntityPointer child) {
        return CreateKinematicJoint(x, y, z, std::move(child));
    });
    Function("CreatePlaneJoint", [](float x, float y, float z, float normalX, float normalY, float normalZ,
                                    EntityPointer parent, EntityPointer child) {
        return CreatePlaneJoint(x, y, z, normalX, normalY, normalZ, std::move(parent), std::move(child));
    });
}

} // namespace

void BindPhysics() {
    BindColliders();
    BindJoints();
}

} // namespace BrelkEngine::Lua
