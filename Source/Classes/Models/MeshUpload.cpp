#include "Classes/Models/MeshUpload.h"

#include "Classes/Core/GameEngine.h"
#include "Classes/Core/ThreadManager.h"
#include "Classes/Core/WeakList.h"
#include "Classes/Materials/Material.h"
#include "Classes/Math/Mat3.h"
#include "Classes/Models/Mesh.h"
#include "Classes/Models/MeshSeams.h"
#include "Classes/Rendering/RenderMesh.h"

#include <meshoptimizer.h>

#include <algorithm>

namespace BrelkEngine {

namespace {

struct UploadQueue : WeakList<Mesh> {};

constexpr float MIN_BONE_WEIGHT = 0.01f;

uint8_t ToByte(float value) {
    return static_cast<uint8_t>(Clamp(value, 0.0f, 1.0f) * 255 + 0.5f);
}

int8_t ToSignedByte(float value) {
    return static_cast<int8_t>(Clamp(Round(value * 127.5f), -128, 127));
}

void PackBones(const Vertex& vertex, Render::GPUVertex& packed) {
    const Vec4 weights = Max(vertex.boneweights, Vec4());
    const float sum = weights.x + weights.y + weights.z + weights.w;
    std::array<std::pair<float, uint8_t>, 4> influences;
    for (int i = 0; i < 4; ++i) {
        const float weight = weights[i] / sum;
        influences[i] = {weight >= MIN_BONE_WEIGHT ? weight : 0, vertex.boneindices[i]};
    }
    std::sort(influences.begin(), influences.end(), [](const auto& a, const auto& b) { return a.first > b.first; });
    for (int i = 0; i < 4; ++i) packed.bonesOrColor[i] = influences[i].second;
    for (int i = 0; i < 3; ++i) packed.weights[i] = ToByte(influences[i].first);

    const auto pair = [](float low, float high) { return static_cast<float>(ToByte(low) + 256 * ToByte(high)); };
    packed.colorOrAxis = {pair(vertex.color.r, vertex.color.g), pair(vertex.color.b, vertex.color.a)};
}

/// Projects a direction onto an octahedron, whose lower half is then folded over the upper. UnfoldDirection() in
/// Geometry.glsl is the inverse.
Vec2 FoldDirection(const Vec3& direction) {
    const float size = Abs(direction.x) + Abs(direction.y) + Abs(direction.z);
    if (size == 0) return {};
    const Vec2 flat = direction.xy() / size;
    return direction.z >= 0 ? flat : Vec2((1 - Abs(flat.y)) * Sign(flat.x), (1 - Abs(flat.x)) * Sign(flat.y));
}

Render::GPUVertex PackVertex(const Vertex& vertex, bool skinned) {
    Render::GPUVertex packed;
    packed.position = vertex.position;
    packed.texCoords = vertex.texcoords.xy();
    packed.displacement = ToByte(vertex.displacement);
    if (!skinned) packed.colorOrAxis = FoldDirection(GetDisplacementNormal(vertex));

    Mat3 frame;
    if (vertex.normal != Vec3()) frame.AlignToVector(vertex.normal);
    const Quat rotation = frame.GetQuaternion();
    for (int i = 0; i < 4; ++i) packed.frame[i] = ToSignedByte(rotation[i]);

    if (skinned)
        PackBones(vertex, packed);
    else
        for (int i = 0; i < 4; ++i) packed.bonesOrColor[i] = ToByte(vertex.color[i]);
    return packed;
}

bool IsDisplaced(const Mesh& mesh) {
    const auto canMove = [](const Vertex& vertex) { return vertex.displacement != 0; };
    return mesh.material && mesh.material->IsDisplacing() && std::ranges::any_of(mesh.vertices, canMove);
}

/// Tells the vertices about the seams. One whose polygons differ in that is doubled.
void MarkSeams(const Mesh& mesh, PackedMesh& packed) {
    const auto seams = FindSeams(mesh);
    std::unordered_map<uint32_t, uint32_t> doubles;
    for (size_t corner = 0; corner < std::min(seams.size(), packed.indices.size()); ++corner) {
        uint32_t& vertex = packed.indices[corner];
        if (seams[corner] & SEAM_EDGE) {
            const auto [entry, isNew] = doubles.try_emplace(vertex, uint32_t(packed.vertices.size()));
            if (isNew) packed.vertices.push_back(Render::GPUVertex(packed.vertices[vertex]));
            vertex = entry->second;
        }
        packed.vertices[vertex].seam = seams[corner];
    }
}

/// Creases on every edge are what the shaders assume without records.
std::vector<Render::GPUPrimitive> PackPrimitives(const Mesh& mesh) {
    if (mesh.primitives.empty()) return {};
    std::vector<Render::GPUPrimitive> packed(mesh.CountPrimitives());
    for (size_t i = 0; i < std::min(packed.size(), mesh.primitives.size()); ++i) {
        packed[i].flags = mesh.primitives[i].flags;
        for (int k = 0; k < 4; ++k) packed[i].param[k] = ToByte(Mod(mesh.primitives[i].param[k], 1.0f));
    }
    if (std::ranges::all_of(packed, [](const auto& record) { return record.flags == PRIMITIVE_ALL_CREASES; }))
        return {};
    return packed;
}

/// The triangles' numbers, ordered by their corners.
std::vector<uint32_t> SortTriangles(const std::vector<uint32_t>& indices) {
    std::vector<std::array<uint32_t, 4>> keyed(indices.size() / 3);
    for (uint32_t i = 0; i < keyed.size(); ++i) keyed[i] = {indices[3 * i], indices[3 * i + 1], indices[3 * i + 2], i};
    std::sort(keyed.begin(), keyed.end());
    std::vector<uint32_t> order(keyed.size());
    std::ranges::transform(keyed, order.begin(), [](const auto& key) { return key[3]; });
    return order;
}

void OptimizeTriangleOrder(PackedMesh& packed) {
    const auto indices = packed.indices;
    meshopt_optimizeVertexCache(packed.indices.data(), indices.data(), indices.size(), packed.vertices.size());

    auto& records = packed.primitives;
    const auto differ = [](const auto& a, const auto& b) { return a.flags != b.flags || a.param != b.param; };
    if (std::ranges::adjacent_find(records, differ) == records.end()) return;

    // The optimiser does not say where each triangle went, but it keeps their corners in order.
    const auto before = SortTriangles(indices), after = SortTriangles(packed.indices);
    const auto original = records;
    for (size_t i = 0; i < after.size(); ++i) records[after[i]] = original[before[i]];
}

} // namespace

PackedMesh PackMesh(const Mesh& mesh) {
    PackedMesh packed;
    packed.vertices.reserve(mesh.vertices.size());
    for (const Vertex& vertex : mesh.vertices) packed.vertices.push_back(PackVertex(vertex, mesh.GetSkinned()));
    packed.primitives = PackPrimitives(mesh);
    packed.indices = mesh.ListCorners();
    if (IsDisplaced(mesh)) MarkSeams(mesh, packed);
    if (mesh.polygonPoints == MESH_TRIANGLES && !packed.indices.empty()) OptimizeTriangleOrder(packed);
    return packed;
}

void Mesh::Finalize() {
    if (!std::exchange(queued, true)) Core::Global<UploadQueue>().Add(Self<Mesh>());
}

void Mesh::OnDisplacement() {
    if (uploaded && !seamsUploaded && IsDisplaced(*this)) Finalize();
}

void Mesh::Upload() {
    uploaded = true;
    EncloseVertices(0);
    if (std::exchange(uploadedBounds, bounds) != bounds) FitModels();
    for (Vertex& vertex : data.vertices) vertex.boneweights = Max(vertex.boneweights, Vec4());
    if (!primitives.empty() && primitives.size() < CountPrimitives()) data.primitives.resize(CountPrimitives());

    seamsUploaded = IsDisplaced(*this);
    PackedMesh packed = PackMesh(*this);
    Post(&Render::RenderMesh::SetVertices, renderMesh, std::move(packed.vertices), std::move(packed.indices),
         bounds.min, bounds.max, std::move(packed.primitives));
}

void Mesh::UploadPending() {
    for (const auto& mesh : Core::Global<UploadQueue>().Take()) {
        mesh->queued = false;
        mesh->Upload();
    }
}

} // namespace BrelkEngine
