#pragma once

#include "Classes/Files/Asset.h"
#include "Classes/Math/Aabb.h"
#include "Classes/Math/Mat4.h"
#include "Classes/Physics/Collision.h"
#include "Classes/Physics/PhysicsShape.h"

#include <optional>
#include <vector>

namespace BrelkEngine {

class Mesh;
class MeshCollider;
class Model;
struct PickInfo;

/// A collision shape in an entity's own space, which any number of entities can share. Main thread only.
class Collider : public Asset {
public:
    /// An empty collider, ready for ReadJson().
    Collider();

    /// Takes a finished description of any kind but a compound, and the mesh that it was made from, if any.
    explicit Collider(std::shared_ptr<Physics::PhysicsShape> shape, std::shared_ptr<Mesh> source = {});

    /// A compound. Members that are compounds themselves are dissolved into it, and null ones left out.
    explicit Collider(const std::vector<std::shared_ptr<Collider>>& members);

    ShapeKind GetKind() const { return shape->kind; }

    /// Size, offset, rotation and points. Never null.
    const std::shared_ptr<Physics::PhysicsShape>& GetShape() const { return shape; }

    /// The members of a compound, none of which is a compound.
    const std::vector<std::shared_ptr<Collider>>& GetSubShapes() const { return subShapes; }

    /// A copy whose size, offsets and points are multiplied on each axis. A height field gives itself.
    std::shared_ptr<Collider> Scale(const Vec3& factor);

    /// The surface in the collider's space: that of a box, a hull or a mesh, or those of a
    /// compound's members. A hull gives the mesh that it was made from, if it was. Other shapes have none.
    std::vector<std::shared_ptr<Mesh>> GetMeshes();

    /// Bodies that use the old shape keep it.
    void Unload() override;

    /// A collider of the same shape, without a file.
    std::shared_ptr<Asset> Copy() override;

    // Files (ColliderFiles.cpp)

    bool Reload(int flags = LOAD_DEFAULT) override;

    /// Reads the binary or the JSON form. A failure leaves the collider as it was.
    bool Load(const std::shared_ptr<Stream>& stream, int flags = LOAD_DEFAULT) override;

    /// Writes the JSON form.
    bool Save(const WString& path, int flags = SAVE_DEFAULT) override;

    /// Becomes a compound of the object's "subShapes". `side` holds the vertex lists that are not inline.
    bool ReadJson(const Json& object, const std::shared_ptr<Stream>& side = {}, int flags = LOAD_DEFAULT);

    /// Vertex lists go to `side`, unless it is null or SAVE_ASCII is set.
    bool WriteJson(Json& object, const std::shared_ptr<Stream>& side = {}, int flags = SAVE_DEFAULT) const;

    // Queries (ColliderQueries.cpp). They know nothing of a height field, and a mesh has no inside.

    Aabb GetBounds();

    bool IntersectsPoint(const Vec3& point);
    bool IntersectsPoint(float x, float y, float z) { return IntersectsPoint(Vec3(x, y, z)); }

    /// The point itself when it lies inside.
    Vec3 ClosestPoint(const Vec3& point);
    Vec3 ClosestPoint(float x, float y, float z) { return ClosestPoint(Vec3(x, y, z)); }

    /// The nearest points of two placed colliders; false when they overlap or one is empty. The scale of a placement
    /// is ignored, here and below.
    bool ClosestPoint(const std::shared_ptr<Collider>& other, const Mat4& placement, const Mat4& otherPlacement,
                      Vec3& point, Vec3& otherPoint);

    /// A point inside the shape or on it.
    Vec3 GetRandomPoint();

    /// Fills the normal, face and `distance`, as a fraction of the segment. Only 2-D shapes use the radius, and only
    /// they fill the position.
    bool Pick(const Vec3& start, const Vec3& end, float radius, PickInfo& info);

    /// Overwrites the first records of `contacts`, whose length is the most that are wanted, and gives their number.
    /// An empty list still gives 1 when the colliders touch.
    int Collide(const std::shared_ptr<Collider>& other, const Mat4& placement, const Mat4& otherPlacement,
                std::vector<Collision>& contacts);

    /// The same for the first touch within `timeStep` seconds. Angular velocities are radians per second.
    int CollideContinuous(const std::shared_ptr<Collider>& other, const Mat4& placement, const Mat4& otherPlacement,
                          const Vec3& velocity, const Vec3& otherVelocity, const Vec3& omega, const Vec3& otherOmega,
                          float timeStep, std::vector<Collision>& contacts);

private:
    void SetMembers(const std::vector<std::shared_ptr<Collider>>& members);
    bool LoadBinary(Stream& stream, int flags);
    const Physics::CollisionShape& GetQueryShape();
    bool Pick2D(const Vec3& start, const Vec3& end, float radius, PickInfo& info);

    std::shared_ptr<Physics::PhysicsShape> shape;
    std::vector<std::shared_ptr<Collider>> subShapes;
    std::shared_ptr<Mesh> mesh;

    // Made on first use.
    std::shared_ptr<const Physics::CollisionShape> queryShape;
    std::shared_ptr<MeshCollider> polygonPickMesh;
};

// Offsets are positions in the entity's space, rotations pitch, yaw and roll in degrees. Cylinders and cones stand
// along Y. All give null, with an error line, for numbers that no solver can work with.

std::shared_ptr<Collider> CreateBoxCollider(const Vec3& size, const Vec3& offset = {}, const Vec3& rotation = {});
std::shared_ptr<Collider> CreateBoxCollider(float width, float height, float depth, float x = 0, float y = 0,
                                            float z = 0, float pitch = 0, float yaw = 0, float roll = 0);

std::shared_ptr<Collider> CreateCylinderCollider(float radius, float height, const Vec3& offset,
                                                 const Vec3& rotation = {});
std::shared_ptr<Collider> CreateCylinderCollider(float radius, float height, float x = 0, float y = 0, float z = 0,
                                                 float pitch = 0, float yaw = 0, float roll = 0);

std::shared_ptr<Collider> CreateConeCollider(float radius, float height, const Vec3& offset, const Vec3& rotation = {});
std::shared_ptr<Collider> CreateConeCollider(float radius, float height, float x = 0, float y = 0, float z = 0,
                                             float pitch = 0, float yaw = 0, float roll = 0);

std::shared_ptr<Collider> CreateSphereCollider(float radius, const Vec3& offset);
std::shared_ptr<Collider> CreateSphereCollider(float radius, float x = 0, float y = 0, float z = 0);

/// Null for fewer than four points, or a mesh without vertices. A model gives its coarsest level, with its children.
std::shared_ptr<Collider> CreateConvexHullCollider(const std::vector<Vec3>& points);
std::shared_ptr<Collider> CreateConvexHullCollider(const std::shared_ptr<Mesh>& mesh);
std::shared_ptr<Collider> CreateConvexHullCollider(const std::shared_ptr<Model>& model);

/// For scenery: two mesh colliders never touch each other. Null without triangles or quads. `faceAttributes` may give
/// each triangle the number that its contacts report.
std::shared_ptr<Collider> CreateMeshCollider(const std::shared_ptr<Mesh>& mesh, std::vector<int> faceAttributes = {});
std::shared_ptr<Collider> CreateMeshCollider(const std::shared_ptr<Model>& model);

std::shared_ptr<Collider> CreateCompoundCollider(const std::vector<std::shared_ptr<Collider>>& members);

/// A flat field of round(scale.x) by round(scale.z) cells of one unit, from (-width / 2, -height / 2), which can rise
/// to `scale.y`. Its heights come from PhysicsShape::SetElevations(); `heightmap` may be null.
std::shared_ptr<Collider> CreateHeightfieldCollider(std::shared_ptr<Pixmap> heightmap, const Vec3& scale);

/// Null, with an error line, when the file is missing or damaged.
std::shared_ptr<Collider> LoadCollider(const WString& path, int flags = LOAD_DEFAULT);

} // namespace BrelkEngine
