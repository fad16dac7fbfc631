#include "Classes/Navigation/NavTile.h"

#include "Classes/Core/Report.h"
#include "Classes/Core/Thread.h"
#include "Classes/Math/Transform.h"
#include "Classes/Models/Model.h"
#include "Classes/Navigation/Detour.h"
#include "Classes/Physics/Collider.h"
#include "Classes/Scene/EntityPlacement.h"
#include "Classes/Scene/World.h"
#include "Classes/Terrain/Terrain.h"

#include <numeric>

namespace BrelkEngine::Navigation {

namespace {

/// In the space of the entity. Only `area` is needed.
Surface GetSurface(Entity& entity, const Aabb& area) {
    if (const auto terrain = entity.As<Terrain>()) return terrain->GetNavigationSurface(area);
    const auto collider = entity.GetCollider();
    if (!collider) return {};
    const auto shape = collider->GetShape();
    return {[shape](const Aabb& box) { return shape->FindTriangles(box); }, shape->GetSurfaceBounds()};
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
    auto surface = GetSurface(entity, TransformAABB(area, matrix.Inverse()));
    if (surface.findTriangles && TransformAABB(surface.bounds, matrix).IntersectsAabb(area)) {
        input.obstacles.push_back({std::move(surface), matrix});
        entity.placement.navigationTiles.AddOnce(Self<NavTile>());
    }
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
        if (!input.obstacles.empty()) *output = BuildTile(input);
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
