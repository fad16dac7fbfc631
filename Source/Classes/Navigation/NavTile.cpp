#include "Classes/Navigation/NavTile.h"

#include "Classes/Core/Report.h"
#include "Classes/Core/Thread.h"
#include "Classes/Math/Transform.h"
#include "Classes/Models/Model.h"
#include "Classes/Navigation/Detour.h"
#include "Classes/Scene/World.h"

#include <numeric>

namespace BrelkEngine::Navigation {

namespace {

/// Appends the polygons that reach into `area`, as triangles. False when none does.
bool AppendTriangles(const Mesh& mesh, const Mat4& matrix, const Aabb& area, std::vector<Vec3>& triangles) {
    if (mesh.polygonPoints < MESH_TRIANGLES) return false;
    const size_t before = triangles.size();
    const bool mirrored = matrix.i.xyz().Cross(matrix.j.xyz()).Dot(matrix.k.xyz()) < 0;
    const bool reversed = mirrored != (mesh.polygonPoints == MESH_QUADS);
    for (uint32_t polygon = 0; polygon < mesh.CountPrimitives(); ++polygon) {
        const auto corner = [&](int i) { return matrix * mesh.GetVertexPosition(mesh.GetPolygonVertex(polygon, i)); };
        for (int last = 2; last < mesh.polygonPoints; ++last) {
            const Vec3 a = corner(0), b = corner(reversed ? last : last - 1), c = corner(reversed ? last - 1 : last);
            Aabb box(a, a);
            box.Expand(b);
            box.Expand(c);
            if (area.IntersectsAabb(box)) triangles.insert(triangles.end(), {a, b, c});
        }
    }
    return triangles.size() > before;
}

std::shared_ptr<Mesh> MakeDebugMesh(MeshPrimitives kind, const std::vector<Vec3>& points,
                                    const std::shared_ptr<Material>& material) {
    std::vector<Vertex> vertices(points.size());
    std::vector<uint32_t> indices(points.size());
    for (size_t i = 0; i < points.size(); ++i) vertices[i].position = points[i];
    std::iota(indices.begin(), indices.end(), 0);
    auto mesh = CreateMesh(kind, std::move(vertices), std::move(indices));
    mesh->SetMaterial(material);
    mesh->UpdateBounds();
    mesh->Finalize();
    return mesh;
}

} // namespace

void NavTile::Gather(Entity& entity, const Mat4& toMesh, TileInput& input) {
    if (!entity.GetNavigationMode()) return;
    const Mat4 matrix = toMesh * entity.GetMatrix(true);
    const Aabb area = input.settings.Widen(bounds);
    bool touched = false;
    for (const auto& mesh : entity.GetNavigationMeshes(TransformAABB(area, matrix.Inverse())))
        touched |= AppendTriangles(*mesh, matrix, area, input.triangles);
    if (touched) entity.navigationTiles.AddOnce(Self<NavTile>());
    for (const auto& kid : entity.GetKids()) Gather(*kid, toMesh, input);
}

void NavTile::StartBuild(World* world, const BuildSettings& settings, const Mat4& placement) {
    queued = false;
    TileInput input{settings, index, bounds, {}};
    if (world) {
        for (const auto& entity : world->GetEntitiesInArea(TransformAABB(settings.Widen(bounds), placement)))
            Gather(*entity, placement.Inverse(), input);
    }
    next = std::make_shared<TileOutput>();
    thread = CreateThread([input = std::move(input), output = next] {
        if (!input.triangles.empty()) *output = BuildTile(input);
    });
}

bool NavTile::IsBuildDone() const {
    return thread && thread->GetState() == THREAD_FINISHED;
}

bool NavTile::AddTile(Detour& detour) {
    Clear(detour);
    current = std::move(*std::exchange(next, nullptr));
    if (current.data.empty()) return false;
    if (dtStatusFailed(detour.mesh.addTile(current.data.data(), std::ssize(current.data), 0, 0, &reference)))
        RuntimeError("dtNavMesh::addTile failed");
    return true;
}

void NavTile::Clear(Detour& detour) {
    thread = nullptr;
    if (reference) detour.mesh.removeTile(std::exchange(reference, 0), nullptr, nullptr);
    current = {};
    debugModel = nullptr;
}

void NavTile::BuildDebugModel(const std::shared_ptr<World>& world, const Mat4& placement,
                              const std::shared_ptr<Material>& edges, const std::shared_ptr<Material>& faces) {
    if (!world || current.debugTriangles.empty()) return debugModel.reset();
    if (!debugModel) {
        // Unlisted, so that scene files and picks never meet it, and no input to itself.
        debugModel = CreateModel();
        debugModel->SetNavigationMode(false);
        debugModel->SetPickMode(PICK_NONE);
        debugModel->SetShadows(false);
        debugModel->JoinWorld(world, false);
        debugModel->AddMesh(MakeDebugMesh(MESH_LINES, current.debugLines, edges));
        debugModel->AddMesh(MakeDebugMesh(MESH_TRIANGLES, current.debugTriangles, faces));
        debugModel->UpdateBounds();
    }
    debugModel->SetMatrix(placement, true);
    debugModel->Sync();
}

} // namespace BrelkEngine::Navigation
