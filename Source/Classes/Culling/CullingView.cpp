#include "Classes/Culling/CullingView.h"

#include "Classes/Core/IDSystem.h"
#include "Classes/Culling/CullingLight.h"
#include "Classes/Culling/CullingMaterial.h"
#include "Classes/Culling/CullingSurface.h"
#include "Classes/Images/TextureFormat.h"
#include "PluginSDK/HalfFloat.h"

#include <algorithm>
#include <cstring>
#include <map>

namespace BrelkEngine::Culling {

using namespace Render;

namespace {

// Where the first three view classes end.
constexpr std::array<float, 3> VIEW_DISTANCES{15, 30, 100};
constexpr int SKY_ORDER = std::numeric_limits<int>::min();
constexpr int TRIANGLE = 3, QUAD = 4;

// In pixels across. What is smaller hides too little to repay drawing its triangles twice.
constexpr float MIN_OCCLUDER_SIZE = 16;

std::array<uint16_t, 3> ToHalves(const Vec3& v) {
    return {FloatToHalf(v.x), FloatToHalf(v.y), FloatToHalf(v.z)};
}

} // namespace

CullingView::CullingView(const CullingPass& pass, const Settings& settings)
    : pass(pass), settings(settings), inverseView(settings.matrix.Inverse()),
      mirrored(settings.matrix.GetDeterminant() < 0 && !IsCube()) {}

int CullingView::GetViewClass(const Aabb& cell) const {
    if (!settings.perspective) return 0;
    const float distance = cell.DistanceToPoint(GetPosition());
    const auto limit = std::ranges::upper_bound(VIEW_DISTANCES, distance);
    const bool beyondRange = limit == VIEW_DISTANCES.end() && distance >= settings.far;
    return int(limit - VIEW_DISTANCES.begin()) + beyondRange;
}

const CullingMaterial* CullingView::FindDrawableMaterial(const CullingSurface& surface) const {
    if (!surface.geometry || (surface.renderMask & settings.renderMask) == 0) return nullptr;
    if (surface.drawKind == (settings.tessellation > 0 ? DRAW_UNTESSELLATED : DRAW_TESSELLATED)) return nullptr;

    const CullingMaterial* material = surface.material ? surface.material.get() : pass.defaultMaterial;
    if (!material || !material->index || material->settings.shaderFamily.expired()) return nullptr;
    if (IsLight() && (!material->castShadows || material->settings.transparent)) return nullptr;
    if (IsLight() && !IsProbe() && !material->settings.depthWrite) return nullptr;
    return material;
}

uint64_t CullingView::Digest(const CullingSurface& surface, const CullingMaterial& material,
                             const Instance& instance) const {
    const std::array<uint64_t, 7> identity{surface.geometry->revision,
                                           material.stamp.Get(),
                                           instance.nodeId,
                                           instance.stamp,
                                           material.settings.IsMasked() ? instance.maskStamp : 0,
                                           IsProbe() ? material.colorStamp.Get() : 0,
                                           IsProbe() ? instance.colorStamp : 0};
    return std::hash<std::string_view>()({reinterpret_cast<const char*>(identity.data()), sizeof identity});
}

void CullingView::AddSurface(const CullingSurface& surface, const Instance& instance) {
    const CullingMaterial* material = FindDrawableMaterial(surface);
    if (!material) return;

    const BatchGroup kind = IsLight() && !IsProbe() && instance.isStatic ? BATCHES_STATIC : BATCHES_MAIN;
    Group& group = groups[kind];
    // A sum, so that the order in which the walk finds the instances does not matter.
    if (IsLight()) casterDigests[kind] += Digest(surface, *material, instance);
    tessellated |= settings.tessellation > 0 && material->settings.tessellation;
    const bool isMirrored = instance.isMirrored != mirrored;
    if (material->settings.transparent || !material->settings.depthWrite) {
        const float depth = settings.perspective ? GetPosition().DistanceToPoint(instance.position)
                                                 : (inverseView * instance.position).z;
        group.batches.push_back(
            {&surface, material, {{depth, instance.nodeId}}, isMirrored, true, instance.order, depth});
        return;
    }
    const auto [entry, isNew] = group.batchOfSurface[isMirrored].try_emplace(&surface, group.batches.size());
    if (isNew) group.batches.push_back({&surface, material, {}, isMirrored});
    const float pixelSize =
        2 * instance.radius * settings.pixelsPerUnit / (settings.perspective ? instance.distance : 1);
    group.batches[entry->second].instances.push_back(
        {instance.distance, instance.nodeId, pixelSize, instance.isClipped});
}

void CullingView::AddSky(const CullingSurface& surface) {
    if (const CullingMaterial* material = FindDrawableMaterial(surface))
        groups[BATCHES_MAIN].batches.push_back({&surface, material, {{0, 0}}, false, false, SKY_ORDER});
}

CameraVisibilityList& CullingView::Build() {
    CameraVisibilityList& list = pass.list.cameraLists.emplace_back();
    list.staticCasters = casterDigests[BATCHES_STATIC];
    list.refraction = std::ranges::any_of(groups[BATCHES_MAIN].batches,
                                          [](const SurfaceBatch& batch) { return batch.material->refraction; });
    for (int group = 0; group < BATCH_GROUP_COUNT; ++group) {
        list.shaderBatches[group] = BuildGroup(groups[group]);
        for (const ShaderBatch& batch : list.shaderBatches[group])
            if (batch.settings.tessellation) list.tessellation = settings.tessellation;
    }
    std::ranges::stable_sort(lights, {}, &CullingLight::GetKind);
    ++(IsLight() ? pass.list.stats.shadows : pass.list.stats.cameras);
    return list;
}

RenderPipelineSettings CullingView::GetBatchKey(const SurfaceBatch& batch) const {
    RenderPipelineSettings key = batch.material->settings;
    key.order = batch.order;
    key.depthSorted = batch.sorted;
    key.sortDistance = std::isnan(batch.depth) ? 0 : batch.depth;
    key.skinned = batch.surface->skinned;
    key.primitive = batch.surface->geometry->polygonSize;
    key.tessellation = key.tessellation && settings.tessellation > 0 && key.primitive >= TRIANGLE;
    if (key.primitive == QUAD && !key.tessellation) key.primitive = TRIANGLE;
    if (settings.backfaceCulling != -1) key.cullBackFaces = settings.backfaceCulling != 0;
    key.mirrored = batch.mirrored;
    return key;
}

std::vector<ShaderBatch> CullingView::BuildGroup(Group& group) {
    std::map<RenderPipelineSettings, std::vector<SurfaceBatch*>> byKey;
    for (SurfaceBatch& batch : group.batches) byKey[GetBatchKey(batch)].push_back(&batch);

    std::vector<ShaderBatch> shaderBatches;
    for (const auto& [key, batches] : byKey) {
        ShaderBatch& shaderBatch = shaderBatches.emplace_back(ShaderBatch{.settings = key});
        shaderBatch.commands = {uint32_t(pass.list.drawCommands.size()), uint32_t(batches.size())};
        for (SurfaceBatch* batch : batches) {
            WriteDraw(*batch, key.tessellation);
            CountDraw(*batch);
        }
        shaderBatch.depthCommands = WriteDepthDraws(shaderBatch, batches);
    }
    pass.list.stats.pipelines += int(shaderBatches.size());
    return shaderBatches;
}

void CullingView::WriteDraw(SurfaceBatch& batch, bool patches) {
    const MeshGeometry& mesh = *batch.surface->geometry;
    const BufferRun& indices = mesh.polygonSize == QUAD && !patches ? mesh.triangleIndices : mesh.indices;
    auto& data = pass.list.drawData;
    pass.list.drawCommands.push_back({.indexCount = indices.count,
                                      .instanceCount = uint32_t(batch.instances.size()),
                                      .firstIndex = indices.first,
                                      .vertexOffset = int32_t(mesh.vertices.first),
                                      .firstInstance = uint32_t(data.size())});

    const DrawBlock block{.material = uint16_t(batch.material->index->GetID()),
                          .surface = batch.surface->id,
                          .boundsMin = ToHalves(mesh.boundsMin),
                          .boundsMax = ToHalves(mesh.boundsMax),
                          .firstPrimitive = mesh.primitives.first};
    const auto words = std::bit_cast<std::array<uint16_t, sizeof block / sizeof(uint16_t)>>(block);
    data.insert(data.end(), words.begin(), words.end());

    // Nearest first lets the depth test discard the most, and the pre-pass draws no clipped ones. The bits of a
    // distance sort like it, and so does NaN's.
    std::ranges::sort(batch.instances, {}, [](const auto& instance) {
        return std::pair(instance.isClipped, FloatBitsToInt(instance.distance));
    });
    for (const auto& instance : batch.instances) data.push_back(instance.nodeId);
    data.resize((data.size() + DRAW_BLOCK_ALIGNMENT - 1) / DRAW_BLOCK_ALIGNMENT * DRAW_BLOCK_ALIGNMENT);

    pass.list.reservations.push_back(batch.surface->geometry);
    pass.list.reservations.push_back(batch.material->index);
}

CommandRange CullingView::WriteDepthDraws(const ShaderBatch& shaderBatch, const std::vector<SurfaceBatch*>& batches) {
    const RenderPipelineSettings& key = shaderBatch.settings;
    if (IsLight() || key.transparent || !key.depthWrite) return shaderBatch.commands;

    auto& commands = pass.list.drawCommands;
    const auto first = uint32_t(commands.size());
    bool shortened = false;
    for (size_t i = 0; i < batches.size(); ++i) {
        DrawCommand command = commands[shaderBatch.commands.first + i];
        command.instanceCount = CountOccluders(*batches[i], key.IsMasked());
        shortened |= command.instanceCount < batches[i]->instances.size();
        if (command.instanceCount > 0) commands.push_back(command);
    }
    if (shortened) return {first, uint32_t(commands.size()) - first};
    commands.resize(first);
    return shaderBatch.commands;
}

// How many of the sorted instances the pre-pass draws. Those it leaves out may be shaded and then covered, so together
// they get no more than the area of the picture. Masked surfaces need the pre-pass at any size: discarding while
// writing depth defeats early depth tests.
uint32_t CullingView::CountOccluders(const SurfaceBatch& batch, bool masked) {
    const float allowedArea = settings.pictureSize.x * settings.pictureSize.y;
    auto count = uint32_t(batch.instances.size());
    for (; count > 0; --count) {
        const SurfaceBatch::Instance& last = batch.instances[count - 1];
        if (last.isClipped) continue;
        const float size = last.pixelSize;
        const bool spared = size < MIN_OCCLUDER_SIZE && areaWithoutPrepass + size * size <= allowedArea;
        if (masked || !spared) break;
        areaWithoutPrepass += size * size;
    }
    return count;
}

void CullingView::CountDraw(const SurfaceBatch& batch) {
    const auto add = [](int& total, int64_t amount) {
        total = int(Min(total + amount, std::numeric_limits<int>::max()));
    };
    const MeshGeometry& mesh = *batch.surface->geometry;
    const auto instances = int64_t(batch.instances.size());
    const int faces = IsCube() ? CUBE_FACE_COUNT : 1;
    const int64_t polygons = instances * faces * (mesh.indices.count / mesh.polygonSize);

    RenderStats& stats = pass.list.stats;
    ++stats.meshbatches;
    add(stats.instances, instances);
    add(stats.vertices, instances * mesh.vertices.count);
    add(stats.polygons, polygons);
    if (IsLight()) add(stats.shadowpolygons, polygons);
}

} // namespace BrelkEngine::Culling
