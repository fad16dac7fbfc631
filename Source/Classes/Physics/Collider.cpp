#include "Classes/Physics/Collider.h"

#include "Classes/Core/Report.h"
#include "Classes/Models/Model.h"

#include <numeric>

namespace BrelkEngine {
namespace {

using Physics::PhysicsShape;

constexpr size_t MIN_HULL_POINTS = 4;

/// Null, with an error line, for numbers that would bring the solver down.
std::shared_ptr<Collider> FinishCollider(std::shared_ptr<PhysicsShape> shape, std::shared_ptr<Mesh> source = {}) {
    if (shape->HasUsableNumbers()) return std::make_shared<Collider>(std::move(shape), std::move(source));
    Print("Error: A collider holds a number that is out of range.");
    return nullptr;
}

std::shared_ptr<Collider> ReportTooFewPoints() {
    Print("Error: A convex hull needs at least four points.");
    return nullptr;
}

std::shared_ptr<Collider> CreatePrimitive(ShapeKind kind, const Vec3& size, const Vec3& offset, const Vec3& rotation) {
    auto shape = std::make_shared<PhysicsShape>(kind);
    shape->size = size;
    shape->offset = offset;
    shape->rotation = rotation;
    return FinishCollider(std::move(shape));
}

void AddPoint(PhysicsShape& shape, const Vec3& point) {
    shape.vertices.insert(shape.vertices.end(), {point.x, point.y, point.z});
}

std::shared_ptr<Mesh> BuildSurfaceMesh(const PhysicsShape& shape) {
    const auto corners = shape.FindTriangles(shape.GetSurfaceBounds());
    std::vector<Vertex> vertices;
    for (size_t i = 0; i + 2 < corners.size(); i += 3) {
        const Vec3 normal = (corners[i + 1] - corners[i]).Cross(corners[i + 2] - corners[i]).Normalize();
        for (const size_t corner : {i, i + 1, i + 2}) vertices.emplace_back(corners[corner], normal, Vec2());
    }
    std::vector<uint32_t> indices(vertices.size());
    std::iota(indices.begin(), indices.end(), 0);
    return CreateMesh(MESH_TRIANGLES, std::move(vertices), std::move(indices));
}

/// The coarsest level of the model and its children as one mesh, or null.
std::shared_ptr<Mesh> MergeMeshes(std::shared_ptr<Model> model) {
    if (!model) return nullptr;
    if (!model->GetKids().empty()) {
        model = model->CopyInto(nullptr, true, false)->Self<Model>();
        model->Collapse();
    }

    const auto& meshes = model->lods.back()->meshes;
    if (meshes.size() <= 1) return meshes.empty() ? nullptr : meshes.front();
    const auto merged = CreateMesh(MESH_TRIANGLES);
    for (const auto& mesh : meshes)
        if (const auto triangles = mesh->polygonPoints == MESH_TRIANGLES ? mesh : mesh->ConvertPolygons(MESH_TRIANGLES))
            triangles->AddTo(merged);
    return merged;
}

} // namespace

Collider::Collider() : shape(std::make_shared<PhysicsShape>()) {}

Collider::Collider(std::shared_ptr<PhysicsShape> shape, std::shared_ptr<Mesh> source)
    : shape(std::move(shape)), mesh(std::move(source)) {
    this->shape->GetSurfaceBounds(); // measured now, so that no frame has to wait for it
}

Collider::Collider(const std::vector<std::shared_ptr<Collider>>& members) {
    SetMembers(members);
}

void Collider::SetMembers(const std::vector<std::shared_ptr<Collider>>& members) {
    Collider::Unload();
    for (const auto& member : members) {
        if (!member) continue;
        if (member->GetKind() == ShapeKind::Compound)
            subShapes.insert(subShapes.end(), member->subShapes.begin(), member->subShapes.end());
        else
            subShapes.push_back(member);
    }
    shape = std::make_shared<PhysicsShape>(ShapeKind::Compound);
    for (const auto& member : subShapes) shape->subShapes.push_back(member->shape);
}

std::vector<std::shared_ptr<Mesh>> Collider::GetMeshes() {
    const bool hasSurface =
        GetKind() == ShapeKind::Box || GetKind() == ShapeKind::Mesh || GetKind() == ShapeKind::ConvexHull;
    if (!mesh && hasSurface) mesh = BuildSurfaceMesh(*shape);
    if (mesh) return {mesh};

    std::vector<std::shared_ptr<Mesh>> meshes;
    for (const auto& member : subShapes) std::ranges::copy(member->GetMeshes(), std::back_inserter(meshes));
    return meshes;
}

std::shared_ptr<Collider> Collider::Scale(const Vec3& factor) {
    if (GetKind() == ShapeKind::Heightfield) return Self<Collider>();
    if (GetKind() == ShapeKind::Compound) {
        std::vector<std::shared_ptr<Collider>> members;
        for (const auto& member : subShapes) members.push_back(member->Scale(factor));
        return std::make_shared<Collider>(members);
    }

    auto scaled = std::make_shared<PhysicsShape>(GetKind());
    scaled->size = shape->size * factor;
    scaled->offset = shape->offset * factor;
    scaled->rotation = shape->rotation;
    scaled->vertices = shape->vertices;
    scaled->faceAttributes = shape->faceAttributes;
    const int axes = GetKind() == ShapeKind::Polygon2D ? 2 : 3;
    for (size_t i = 0; i < scaled->vertices.size(); ++i) scaled->vertices[i] *= factor[i % axes];

    const auto scaledMesh = mesh ? CreateMesh(mesh->polygonPoints) : nullptr;
    if (mesh) mesh->AddTo(scaledMesh, Mat4::MakeScale(factor));
    return std::make_shared<Collider>(std::move(scaled), scaledMesh);
}

void Collider::Unload() {
    shape = std::make_shared<PhysicsShape>();
    subShapes.clear();
    mesh.reset();
    queryShape.reset();
    polygonPickMesh.reset();
}

std::shared_ptr<Asset> Collider::Copy() {
    return std::make_shared<Collider>(*this);
}

std::shared_ptr<Collider> CreateBoxCollider(const Vec3& size, const Vec3& offset, const Vec3& rotation) {
    return CreatePrimitive(ShapeKind::Box, size, offset, rotation);
}

std::shared_ptr<Collider> CreateBoxCollider(float width, float height, float depth, float x, float y, float z,
                                            float pitch, float yaw, float roll) {
    return CreateBoxCollider(Vec3(width, height, depth), Vec3(x, y, z), Vec3(pitch, yaw, roll));
}

std::shared_ptr<Collider> CreateCylinderCollider(float radius, float height, const Vec3& offset, const Vec3& rotation) {
    return CreatePrimitive(ShapeKind::Cylinder, Vec3(2 * radius, height, 2 * radius), offset, rotation);
}

std::shared_ptr<Collider> CreateCylinderCollider(float radius, float height, float x, float y, float z, float pitch,
                                                 float yaw, float roll) {
    return CreateCylinderCollider(radius, height, Vec3(x, y, z), Vec3(pitch, yaw, roll));
}

std::shared_ptr<Collider> CreateConeCollider(float radius, float height, const Vec3& offset, const Vec3& rotation) {
    return CreatePrimitive(ShapeKind::Cone, Vec3(2 * radius, height, 2 * radius), offset, rotation);
}

std::shared_ptr<Collider> CreateConeCollider(float radius, float height, float x, float y, float z, float pitch,
                                             float yaw, float roll) {
    return CreateConeCollider(radius, height, Vec3(x, y, z), Vec3(pitch, yaw, roll));
}

std::shared_ptr<Collider> CreateSphereCollider(float radius, const Vec3& offset) {
    return CreatePrimitive(ShapeKind::Sphere, Vec3(2 * radius), offset, {});
}

std::shared_ptr<Collider> CreateSphereCollider(float radius, float x, float y, float z) {
    return CreateSphereCollider(radius, Vec3(x, y, z));
}

std::shared_ptr<Collider> CreateConvexHullCollider(const std::vector<Vec3>& points) {
    if (points.size() < MIN_HULL_POINTS) return ReportTooFewPoints();
    auto shape = std::make_shared<PhysicsShape>(ShapeKind::ConvexHull);
    for (const Vec3& point : points) AddPoint(*shape, point);
    return FinishCollider(std::move(shape));
}

std::shared_ptr<Collider> CreateConvexHullCollider(const std::shared_ptr<Mesh>& mesh) {
    if (!mesh || mesh->vertices.empty()) return ReportTooFewPoints();
    auto shape = std::make_shared<PhysicsShape>(ShapeKind::ConvexHull);
    for (const Vertex& vertex : mesh->vertices) AddPoint(*shape, vertex.position);
    return FinishCollider(std::move(shape), mesh);
}

std::shared_ptr<Collider> CreateConvexHullCollider(const std::shared_ptr<Model>& model) {
    const auto mesh = MergeMeshes(model);
    return mesh && mesh->CountVertices() >= MIN_HULL_POINTS ? CreateConvexHullCollider(mesh) : ReportTooFewPoints();
}

std::shared_ptr<Collider> CreateMeshCollider(const std::shared_ptr<Mesh>& mesh, std::vector<int> faceAttributes) {
    if (!mesh || mesh->polygonPoints < MESH_TRIANGLES || mesh->CountPrimitives() == 0) return nullptr;
    auto shape = std::make_shared<PhysicsShape>(ShapeKind::Mesh);
    shape->faceAttributes = std::move(faceAttributes);
    for (uint32_t polygon = 0; polygon < mesh->CountPrimitives(); ++polygon) {
        const auto addCorner = [&](uint32_t corner) {
            const size_t index = size_t{polygon} * mesh->polygonPoints + corner;
            AddPoint(*shape, mesh->vertices[mesh->indices.empty() ? index : mesh->indices[index]].position);
        };
        if (mesh->polygonPoints == MESH_TRIANGLES)
            for (const uint32_t corner : {0, 1, 2}) addCorner(corner);
        else // quads run the other way round
            for (const uint32_t corner : {0, 2, 1, 2, 0, 3}) addCorner(corner);
    }
    return FinishCollider(std::move(shape), mesh);
}

std::shared_ptr<Collider> CreateMeshCollider(const std::shared_ptr<Model>& model) {
    return CreateMeshCollider(MergeMeshes(model));
}

std::shared_ptr<Collider> CreateCompoundCollider(const std::vector<std::shared_ptr<Collider>>& members) {
    return std::make_shared<Collider>(members);
}

std::shared_ptr<Collider> CreateHeightfieldCollider(std::shared_ptr<Pixmap> heightmap, const Vec3& scale) {
    auto shape = std::make_shared<PhysicsShape>(ShapeKind::Heightfield);
    shape->size = scale;
    shape->gridWidth = Round(scale.x);
    shape->gridHeight = Round(scale.z);
    shape->heightData = std::move(heightmap);
    return FinishCollider(std::move(shape));
}

} // namespace BrelkEngine
