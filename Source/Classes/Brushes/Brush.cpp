#include "Classes/Brushes/Brush.h"

#include "Classes/Core/ThreadManager.h"
#include "Classes/Materials/Material.h"
#include "Classes/Math/Transform.h"
#include "Classes/Models/Mesh.h"
#include "Classes/Physics/Collider.h"
#include "Classes/Rendering/RenderModel.h"

namespace BrelkEngine {
namespace {

using Render::RenderModel;

std::shared_ptr<Mesh> FindByMaterial(const std::vector<std::shared_ptr<Mesh>>& meshes,
                                     const std::shared_ptr<Material>& material) {
    const auto found = std::ranges::find(meshes, material, &Mesh::GetMaterial);
    return found == meshes.end() ? nullptr : *found;
}

std::shared_ptr<Mesh> CreateMeshOf(const std::shared_ptr<Material>& material) {
    auto mesh = CreateMesh(MESH_TRIANGLES);
    mesh->SetMaterial(material);
    return mesh;
}

} // namespace

Brush::Brush() {
    renderNode = std::make_shared<RenderModel>();
    SetCollisionType(COLLISION_SCENE);
    pickMode = PICK_MESH;
    shadows = true;
    navigationMode = true;
    rendersItself = true;
    renderableCount = 1;
}

int Brush::FindVertex(const Vec3& point, float tolerance) {
    for (int i = 0; i < std::ssize(hull->vertices); ++i)
        if (hull->vertices[i].DistanceToPoint(point) < tolerance) return i;
    return AddVertex(point);
}

void Brush::SetVertex(int index, float x, float y, float z) {
    hull->SetVertex(index, x, y, z);
    UpdateNavigation();
}

std::shared_ptr<Face> Brush::AddFace() {
    ClearMeshes();
    return hull->AddFace();
}

void Brush::ClearMeshes() {
    surfaceMeshes.clear();
    if (meshes.empty()) return;
    meshes.clear();
    Post(&RenderModel::ClearMeshes, std::static_pointer_cast<RenderModel>(renderNode));
}

void Brush::AddMesh(std::shared_ptr<Mesh> mesh) {
    Post(&RenderModel::AddMesh, std::static_pointer_cast<RenderModel>(renderNode), mesh->renderMesh, 0);
    meshes.push_back(std::move(mesh));
}

void Brush::AddFaceTo(const Face& face, Mesh& mesh, bool global) const {
    const Vec3 worldNormal = TransformPlane(face.plane, matrix, Mat4()).GetNormal();
    const auto [u, v] = face.GetMapping(matrix);
    const uint32_t first = mesh.CountVertices();
    for (const int index : face.GetIndices()) {
        const Vec3 local = hull->GetVertex(index), point = matrix * local;
        mesh.AddVertex(global ? point : local, global ? worldNormal : face.plane.GetNormal(),
                       Vec2(u.DistanceToPoint(point), v.DistanceToPoint(point)));
    }

    const bool mirrored = global && matrix.GetDeterminant() < 0;
    for (uint32_t last = first + 2; last < mesh.CountVertices(); ++last)
        mesh.AddPrimitive(first, mirrored ? last : last - 1, mirrored ? last - 1 : last, 0);
}

void Brush::Build() {
    ClearMeshes();
    hull->Update();
    hull->OrientFaces();
    hull->BuildEdges();

    for (const auto& face : hull->faces) {
        if (face->GetHidden() || face->CountVertices() == 0) continue;
        auto mesh = FindByMaterial(meshes, face->GetMaterial());
        if (!mesh) AddMesh(mesh = CreateMeshOf(face->GetMaterial()));
        AddFaceTo(*face, *mesh, false);
    }
    for (const auto& mesh : meshes) {
        mesh->UpdateTangents();
        mesh->UpdateBounds();
        mesh->Finalize();
    }
    HullChanged();
    SetCollider(CreateConvexHullCollider(hull->vertices));
}

void Brush::HullChanged() {
    hull->Update();
    UpdateBounds();
    UpdateOctree();
}

bool Brush::BuildCollider() {
    const auto shape = hull->pointMesh ? CreateConvexHullCollider(hull->pointMesh) : nullptr;
    if (shape) SetCollider(shape);
    return shape != nullptr;
}

std::shared_ptr<Mesh> Brush::GetSurfaceMesh(const std::shared_ptr<Material>& material) {
    const auto mesh = FindByMaterial(surfaceMeshes, material);
    return mesh ? mesh : surfaceMeshes.emplace_back(CreateMeshOf(material));
}

void Brush::UpdateTexCoords() {
    ClearMeshes();
    hull->UpdateTexCoords(matrix);
}

void Brush::Remove() {
    ClearMeshes();
    Entity::Remove();
}

void Brush::SetMaterial(std::shared_ptr<Material> material, bool recursive) {
    for (const auto& face : hull->faces) face->SetMaterial(material);
    for (const auto& mesh : meshes) mesh->SetMaterial(material);
    Entity::SetMaterial(std::move(material), recursive);
}

void Brush::UpdateBounds(int flags) {
    Entity::UpdateBounds(flags & ~BOUNDS_RECURSIVE);
    if ((flags & BOUNDS_GLOBAL) && !hull->vertices.empty()) { // tighter than the turned local box
        Vec3 low = matrix * hull->vertices[0], high = low;
        for (const Vec3& vertex : hull->vertices) {
            low = Min(low, matrix * vertex);
            high = Max(high, matrix * vertex);
        }
        bounds = Aabb(low, high);
    }
    if (flags & BOUNDS_RECURSIVE) Entity::UpdateBounds(BOUNDS_RECURSIVE);
}

bool Brush::Pick(const Vec3& start, const Vec3& end, PickInfo& info, float radius, bool closest, bool recursive,
                 const PickFilter& filter, const std::shared_ptr<Object>& extra) {
    if (pickMode != PICK_MESH) return Entity::Pick(start, end, info, radius, closest, recursive, filter, extra);
    if (filter && !filter(Self<Entity>(), extra)) return false;

    const Mat4 toLocal = matrix.Inverse();
    PickInfo local;
    const bool hit = hull->Pick(toLocal * start, toLocal * end, local);
    if (hit)
        info.Set(Self<Entity>(), start, matrix * local.position,
                 TransformPlane(Plane(local.position, local.normal), matrix, Mat4()).GetNormal(), nullptr, -1,
                 local.extra);
    if (!recursive || (hit && !closest)) return hit;
    return PickChildren(start, hit ? info.position : end, info, radius, closest, filter, extra) || hit;
}

void Brush::GatherMeshes(std::vector<std::shared_ptr<Mesh>>& gathered, const std::shared_ptr<Entity>& space,
                         bool separate, bool recursive) {
    for (const auto& mesh : meshes) GatherMesh(mesh, gathered, space, separate);
    Entity::GatherMeshes(gathered, space, separate, recursive);
}

void Brush::CopyTo(Brush& target, CopyMode mode) const {
    target.hull = hull->Copy();
    target.smoothingAngle = smoothingAngle;
    target.collapse = collapse;
    if (mode == CopyMode::Copy) {
        target.SetMatrix(matrix); // textures are mapped in world space
        return target.Build();
    }
    target.surfaceMeshes = surfaceMeshes;
    for (const auto& mesh : meshes) target.AddMesh(mesh);
}

std::shared_ptr<Entity> Brush::CopyInto(std::shared_ptr<World> world, bool recursive, bool start) {
    const auto copy = CreateBrush(world);
    CopyTo(*copy, CopyMode::Copy);
    FinishCopy(copy, CopyMode::Copy, recursive, start);
    return copy;
}

std::shared_ptr<Entity> Brush::InstantiateInto(std::shared_ptr<World> world, bool recursive, bool start) {
    const auto instance = CreateBrush(world);
    CopyTo(*instance, CopyMode::Instance);
    FinishCopy(instance, CopyMode::Instance, recursive, start);
    return instance;
}

std::shared_ptr<Brush> CreateBrush(const std::shared_ptr<World>& world) {
    auto brush = std::make_shared<Brush>();
    brush->JoinWorld(world);
    return brush;
}

std::shared_ptr<Brush> CreateBoxBrush(const std::shared_ptr<World>& world, float width, float height, float depth) {
    constexpr int FACES[][4] = {{0, 1, 2, 3}, {4, 5, 6, 7}, {0, 1, 5, 4}, {2, 3, 7, 6}, {1, 2, 6, 5}, {0, 3, 7, 4}};
    auto brush = CreateBrush(world);
    for (const float y : {height / 2, -height / 2})
        for (const Vec2 side : {Vec2(1, 1), Vec2(-1, 1), Vec2(-1, -1), Vec2(1, -1)})
            brush->AddVertex(side.x * width / 2, y, side.y * depth / 2);
    for (const auto& corners : FACES) {
        const auto face = brush->AddFace();
        for (const int corner : corners) face->AddVertex(corner);
    }
    brush->Build();
    return brush;
}

} // namespace BrelkEngine
