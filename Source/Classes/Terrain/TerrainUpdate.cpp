#include "Classes/Terrain/Terrain.h"

#include "Classes/Core/ThreadManager.h"
#include "Classes/Materials/Material.h"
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

void Terrain::NoteHeights(const SampleRegion& region) {
    const float top = surface->field.GetRange(region).y;
    const bool whole = iVec2(region.Width(), region.Height()) == resolution;
    if (whole || top > localBounds.max.y) SetTop(top);
    NoteShapeChange();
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

void Terrain::InvalidateCollision() {
    if (std::exchange(collisionUpdateQueued, true)) return;
    if (const auto home = GetWorld()) home->terrainsToCollide.Add(Self<Terrain>());
}

void Terrain::QueueRenderUpdate() {
    if (std::exchange(renderUpdateQueued, true)) return;
    if (const auto home = GetWorld()) home->terrainsToRender.Add(Self<Terrain>());
}

void Terrain::UpdateRender() {
    if (std::exchange(normalsStale, false) && surface->normalScale != lastScale) {
        surface->normalScale = lastScale;
        surface->staleNormals = SampleRegion::Whole(resolution);
        ForEachTerrain(*surface, [](Terrain& terrain) { terrain.SendRecord(); });
    } else {
        SendRecord();
    }
    renderUpdateQueued = false;
    surface->UpdateTextures();
    UpdatePatchBounds();
    if (std::exchange(shadowsStale, false)) RecordShadowBounds();
}

void Terrain::UpdateCollision() {
    collisionUpdateQueued = false;
    const auto home = GetWorld();
    if (!home) return;
    surface->UpdateCollider(*home->GetPhysicsThread());
    UpdateNavigation();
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
