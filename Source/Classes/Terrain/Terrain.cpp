#include "Classes/Terrain/Terrain.h"

#include "Classes/Core/Report.h"
#include "Classes/Core/ThreadManager.h"
#include "Classes/Materials/Material.h"
#include "Classes/Math/Transform.h"
#include "Classes/Rendering/RenderMesh.h"
#include "Classes/Rendering/RenderTerrain.h"
#include "Classes/Scene/Actors/ActorBase.h"
#include "Classes/Scene/World.h"
#include "Classes/Terrain/PatchMesh.h"
#include "Classes/Terrain/TerrainPatch.h"
#include "Classes/Terrain/TerrainSurface.h"

#include <bit>

namespace BrelkEngine {
namespace {

constexpr float DEFAULT_LOD_DISTANCE = 64;

/// Turning a terrain changes the scale that its matrix yields by rounding errors, which are no reason for new normals.
constexpr float SCALE_TOLERANCE = 1e-5f;

bool IsValidSide(int samples) {
    return samples >= Terrain::MIN_RESOLUTION && samples <= Terrain::MAX_RESOLUTION &&
           std::has_single_bit(unsigned(samples));
}

bool IsSameScale(const Vec3& a, const Vec3& b) {
    return Abs(a.x - b.x) <= SCALE_TOLERANCE * Abs(b.x) && Abs(a.y - b.y) <= SCALE_TOLERANCE * Abs(b.y) &&
           Abs(a.z - b.z) <= SCALE_TOLERANCE * Abs(b.z);
}

/// Two meshes for each level of detail, of which a camera draws one.
std::vector<std::shared_ptr<Mesh>> CreatePatchMeshes(const std::shared_ptr<Material>& material) {
    std::vector<std::shared_ptr<Mesh>> meshes;
    const auto add = [&](const std::shared_ptr<Mesh>& mesh, Render::DrawKind kind) {
        mesh->SetMaterial(material);
        for (Vertex& vertex : mesh->EditVertices()) vertex.displacement = 0; // the shaders give the terrain its shape
        mesh->UpdateBounds();
        mesh->Finalize();
        Post(&Render::RenderMesh::SetDrawKind, mesh->renderMesh, kind);
        meshes.push_back(mesh);
    };
    for (int level = 0; level < PATCH_LEVELS; ++level) {
        add(CreateQuadPatchMesh(level), Render::DRAW_TESSELLATED);
        add(LoadPatchMesh(level), Render::DRAW_UNTESSELLATED);
    }
    return meshes;
}

} // namespace

std::shared_ptr<Terrain> CreateTerrain(std::shared_ptr<World> world, int width, int height) {
    if (!IsValidSide(width) || !IsValidSide(height)) {
        Print("Error: The sides of a terrain must be powers of two from 64 to 4096.");
        return nullptr;
    }
    auto terrain = std::make_shared<Terrain>(std::make_shared<TerrainSurface>(iVec2(width, height)));
    terrain->Initialize(world);
    terrain->SetCollider(terrain->surface->collider);
    return terrain;
}

std::shared_ptr<Terrain> CreateTerrain(std::shared_ptr<World> world, const iVec2& size) {
    return CreateTerrain(std::move(world), size.x, size.y);
}

Terrain::Terrain() : Terrain(std::make_shared<TerrainSurface>(iVec2(0, 0))) {}

Terrain::Terrain(std::shared_ptr<TerrainSurface> shared)
    : surface(std::move(shared)), resolution(surface->field.size), heightmap(surface->field.heights),
      normalMap(surface->normalMap), material(surface->material) {
    renderNode = std::make_shared<Render::RenderTerrain>();
    pickMode = PICK_MESH;
    SetCollisionType(COLLISION_SCENE);
    navigationMode = true;
    shadows = true;
    // Being visited by the culling keeps the record alive that the patches of a visibility list read.
    rendersItself = true;
    renderableCount = 1;
}

void Terrain::Initialize(const std::shared_ptr<World>& home) {
    std::erase_if(surface->terrains, [](const auto& terrain) { return terrain.expired(); });
    surface->terrains.push_back(Self<Terrain>());
    JoinWorld(home);
    SetTop(0);
    if (home) CreatePatches(home);
    SetLodDistance(DEFAULT_LOD_DISTANCE);
    QueueRenderUpdate();
}

void Terrain::CreatePatches(const std::shared_ptr<World>& home) {
    const auto meshes = CreatePatchMeshes(material);
    for (int x = 0; x < resolution.x; x += PATCH_SIZE) {
        for (int y = 0; y < resolution.y; y += PATCH_SIZE) {
            const auto patch = patches.emplace_back(std::make_shared<TerrainPatch>());
            patch->JoinWorld(home, false);
            for (size_t i = 0; i < meshes.size(); ++i) patch->AddMesh(meshes[i], int(i / 2));
            Post(&Render::RenderNode::SetRecordParent, patch->GetRenderNode(), renderNode, iVec2(x, y) / PATCH_SIZE);
            patch->SetPosition(x - resolution.x / 2, 0, y - resolution.y / 2);
            patch->SetParent(Self<Entity>(), false);
        }
    }
}

std::shared_ptr<Entity> Terrain::CopyInto(std::shared_ptr<World> home, bool, bool start) {
    const auto copy = IsStatic() ? nullptr : CreateTerrain(std::move(home), resolution);
    if (!copy) return nullptr;
    copy->surface->layers.materials = surface->layers.materials;
    CopyState(copy, CopyMode::Copy);
    copy->UpdateTransform();
    if (GetCollider() == surface->collider) copy->SetCollider(copy->surface->collider); // it has heights of its own
    if (start) {
        copy->CallScriptMethod("Start");
        if (const auto copyActor = copy->GetActor()) copyActor->Start();
    }
    return copy;
}

std::shared_ptr<Entity> Terrain::InstantiateInto(std::shared_ptr<World> home, bool, bool) {
    if (IsStatic() || !material) return nullptr;
    const auto instance = std::make_shared<Terrain>(surface);
    instance->Initialize(home);
    CopyState(instance, CopyMode::Instance);
    instance->UpdateTransform();
    if (!patches.empty()) instance->SetLodDistance(patches.front()->GetLodDistance());
    instance->NoteHeights(SampleRegion::Whole(resolution));
    instance->SetTop(localBounds.max.y);
    if (surface->field.holes) {
        for (int y = 0; y < resolution.y; ++y)
            for (int x = 0; x < resolution.x; ++x)
                if (GetHole(x, y)) instance->NoteHole(x, y, true);
    }
    return instance;
}

void Terrain::MakeStatic() {
    UpdateRender();
    surface->Compact();
    Entity::MakeStatic();
}

void Terrain::SetLodDistance(float distance) {
    for (const auto& patch : patches) patch->SetLodDistance(distance);
}

void Terrain::SetShadows(bool value) {
    Entity::SetShadows(value);
    for (const auto& patch : patches) patch->SetShadows(value);
}

void Terrain::SetRenderMask(unsigned mask) {
    Entity::SetRenderMask(mask);
    for (const auto& patch : patches) patch->SetRenderMask(mask);
}

Aabb Terrain::ComputeLocalBounds() {
    return {Vec3(-resolution.x / 2, 0, -resolution.y / 2), Vec3(resolution.x / 2, 1, resolution.y / 2)};
}

void Terrain::SetTop(float top) {
    GetBounds(BOUNDS_GLOBAL); // notes a move, if there was one
    localBounds = ComputeLocalBounds();
    localBounds.max.y = top;
    localBounds.Update();
    QueueBoundsSync(BOUNDS_LOCAL);

    // Not UpdateBounds(), which has every navigation tile on the terrain rebuilt.
    bounds = TransformAABB(localBounds, matrix);
    InvalidateRecursiveBounds();
    QueueBoundsSync(BOUNDS_GLOBAL);
}

Vec3 Terrain::GetSteadyScale() const {
    const Vec3 scale = matrix.GetScale();
    return IsSameScale(scale, lastScale) ? lastScale : scale;
}

// Every change of the global matrix ends here, whether it comes from the terrain or from an ancestor.
void Terrain::UpdateBounds(int flags) {
    Entity::UpdateBounds(flags);
    if (GetSteadyScale() == lastScale) return;
    lastScale = matrix.GetScale();
    normalsStale = true;
    QueueRenderUpdate();
}

bool Terrain::IsEditable(int x, int y) const {
    return !IsStatic() && surface->field.Contains(x, y);
}

bool Terrain::SetMaterial(int x, int y, std::shared_ptr<Material> layer, float weight, bool normalize) {
    if (!IsEditable(x, y) || !surface->layers.Paint(x, y, layer, weight, normalize)) return false;
    if (surface->layers.IsPainted()) InvalidateMaterialWeights(SampleRegion::At(x, y).Widen(1, 0, resolution));
    return true;
}

void Terrain::SetMaterial(std::shared_ptr<Material> layer, bool recursive) {
    if (!IsEditable(0, 0)) return;
    surface->layers.Fill(layer);
    InvalidateMaterialWeights(SampleRegion::Whole(resolution));
    Entity::SetMaterial(std::move(layer), recursive);
}

std::vector<std::shared_ptr<Material>> Terrain::GetMaterials(int x, int y) const {
    return surface->layers.GetMaterials(x, y);
}

float Terrain::GetMaterialWeight(int x, int y, const std::shared_ptr<Material>& layer) const {
    return surface->layers.GetWeight(x, y, layer);
}

} // namespace BrelkEngine
