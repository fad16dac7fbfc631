#include "Classes/Terrain/Terrain.h"

#include "Classes/Core/ThreadManager.h"
#include "Classes/Materials/Material.h"
#include "Classes/Math/Transform.h"
#include "Classes/Navigation/NavMesh.h"
#include "Classes/Rendering/RenderTerrain.h"
#include "Classes/Scene/World.h"
#include "Classes/Terrain/PatchMesh.h"
#include "Classes/Terrain/TerrainPatch.h"
#include "Classes/Terrain/TerrainSurface.h"

namespace BrelkEngine {
namespace {

template <class Visit>
void ForEachTerrain(const TerrainSurface& surface, Visit visit) {
    for (const auto& entry : surface.terrains)
        if (const auto terrain = entry.lock()) visit(*terrain);
}

} // namespace

void Terrain::InvalidateHeights(const SampleRegion& region) {
    surface->staleHeights.Add(region);
    surface->staleCollisionHeights.Add(region);
    ForEachTerrain(*surface, [&](Terrain& terrain) { terrain.NoteHeights(region); });
}

void Terrain::InvalidateHoles(int x, int y, bool hole) {
    surface->staleHoles.Add(SampleRegion::At(x, y));
    surface->staleCollisionHoles.Add(SampleRegion::At(x, y));
    ForEachTerrain(*surface, [&](Terrain& terrain) { terrain.NoteHole(x, y, hole); });
}

void Terrain::InvalidateMaterialWeights(const SampleRegion& cells) {
    surface->staleLayers.Add(cells);
    ForEachTerrain(*surface, [](Terrain& terrain) { terrain.QueueRenderUpdate(); });
}

SampleRegion Terrain::GetEditableRegion(int x, int y, int width, int height) const {
    if (IsStatic()) return {};
    return {Max(iVec2(x, y), iVec2(0, 0)), Min(iVec2(x + width, y + height), resolution) - 1};
}

void Terrain::InvalidateHeights(int x, int y, int width, int height) {
    const SampleRegion region = GetEditableRegion(x, y, width, height);
    if (heightmap && !region.IsEmpty()) InvalidateHeights(region);
}

void Terrain::InvalidateCollision(int x, int y, int width, int height) {
    const SampleRegion region = GetEditableRegion(x, y, width, height);
    if (!heightmap || region.IsEmpty()) return;
    surface->staleCollisionHeights.Add(region);
    ForEachTerrain(*surface, [&](Terrain& terrain) { terrain.NoteCollision(region); });
}

void Terrain::InvalidateHoles(int x, int y, int width, int height) {
    const SampleRegion region = GetEditableRegion(x, y, width, height);
    if (!surface->field.holes || region.IsEmpty()) return;
    surface->staleHoles.Add(region);
    surface->staleCollisionHoles.Add(region);
    ForEachTerrain(*surface, [](Terrain& terrain) { terrain.NoteShapeChange(); });
}

void Terrain::InvalidateMaterialIndices(int x, int y, int width, int height) {
    InvalidateMaterialWeights(x, y, width, height);
}

void Terrain::InvalidateMaterialWeights(int x, int y, int width, int height) {
    const SampleRegion region = GetEditableRegion(x, y, width, height);
    if (surface->layers.IsPainted() && !region.IsEmpty()) InvalidateMaterialWeights(region);
}

void Terrain::UpdateNormals(int x, int y, int width, int height) {
    const SampleRegion region = GetEditableRegion(x, y, width, height);
    if (region.IsEmpty()) return;
    surface->staleNormals.Add(region);
    UpdateRender();
}

void Terrain::PackMaterialLayers(int x, int y, int width, int height) {
    const SampleRegion region = GetEditableRegion(x, y, width, height);
    if (surface->layers.IsPainted() && !region.IsEmpty()) surface->layers.PackMaterialLayers(region);
}

void Terrain::NoteHeights(const SampleRegion& region) {
    const float top = surface->field.GetRange(region).y;
    const bool whole = iVec2(region.Width(), region.Height()) == resolution;
    if (whole || top > localBounds.max.y) SetTop(top);
    NoteShapeChange();
    NoteCollision(region);
    if (patches.empty()) return;

    // The first samples of a patch are also the last of the one before.
    const SampleRegion cells = region.Widen(1, 0, resolution);
    for (int column = cells.min.x / PATCH_SIZE; column <= cells.max.x / PATCH_SIZE; ++column)
        for (int row = cells.min.y / PATCH_SIZE; row <= cells.max.y / PATCH_SIZE; ++row)
            boundsQueue.insert({column, row});
}

void Terrain::NoteHole(int x, int y, bool hole) {
    NoteShapeChange();
    if (!patches.empty()) patches[GetPatchIndex(x / PATCH_SIZE, y / PATCH_SIZE)]->CountHole(hole);
}

void Terrain::NoteShapeChange() {
    shadowsStale = true;
    QueueRenderUpdate();
    InvalidateCollision();
}

void Terrain::NoteCollision(const SampleRegion& region) {
    changedGround.Add(region);
    InvalidateCollision();
}

void Terrain::InvalidateCollision() {
    if (const auto home = GetWorld()) home->terrainsToCollide.Add(*this);
}

void Terrain::QueueRenderUpdate() {
    if (const auto home = GetWorld()) home->terrainsToRender.Add(*this);
}

void Terrain::UpdateRender() {
    if (std::exchange(normalsStale, false) && surface->normalScale != lastScale) {
        surface->normalScale = lastScale;
        surface->staleNormals.Add(SampleRegion::Whole(resolution));
        ForEachTerrain(*surface, [](Terrain& terrain) { terrain.SendRecord(); });
    } else {
        SendRecord();
    }
    surface->UpdateTextures();
    UpdatePatchBounds();
    if (std::exchange(shadowsStale, false)) RecordShadowBounds();
}

void Terrain::UpdateCollision() {
    const auto home = GetWorld();
    if (!home) return;
    surface->UpdateCollider(*home->GetPhysicsThread());

    // Only the tiles around the change are built again.
    for (const SampleRegion& ground : changedGround.Take()) {
        const SampleRegion cells = ground.Widen(1, 1, resolution);
        const Vec3 low = Vec3(cells.min.x, 0, cells.min.y) - GetGridOffset(),
                   high = Vec3(cells.max.x, 1, cells.max.y) - GetGridOffset();
        for (const auto& mesh : home->navMeshes.Lock()) mesh->Invalidate(TransformAABB({low, high}, matrix));
    }
}

int Terrain::GetPatchIndex(int column, int row) const {
    return column * (resolution.y / PATCH_SIZE) + row;
}

void Terrain::UpdatePatchBounds() {
    for (const auto& [column, row] : std::exchange(boundsQueue, {})) {
        const auto samples = SampleRegion::At(column * PATCH_SIZE, row * PATCH_SIZE).Widen(0, PATCH_SIZE, resolution);
        patches[GetPatchIndex(column, row)]->SetHeightRange(surface->field.GetRange(samples));
    }
}

void Terrain::SendRecord() {
    std::vector<std::shared_ptr<Render::RenderMaterial>> mirrors;
    for (const auto& layer : surface->layers.materials) mirrors.push_back(layer->GetRenderMaterial());
    const auto mirror = std::static_pointer_cast<Render::RenderTerrain>(renderNode);
    Post(&Render::RenderTerrain::SetMaterials, mirror, std::move(mirrors));
    Post(&Render::RenderTerrain::SetGrid, mirror, resolution, PATCH_SIZE, surface->normalScale);
}

} // namespace BrelkEngine
