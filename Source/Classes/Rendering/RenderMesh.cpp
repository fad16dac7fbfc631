#include "Classes/Rendering/RenderMesh.h"

#include "Classes/Core/IDSystem.h"
#include "Classes/Culling/CullingSurface.h"
#include "Classes/Rendering/RenderMaterial.h"
#include "Classes/Rendering/RenderingThreadManager.h"
#include "Classes/Rendering/Vulkan/GPUDevice.h"

#include <atomic>

namespace BrelkEngine::Render {

using Culling::CullingSurface;

namespace {

constexpr int QUAD = 4;

std::vector<uint32_t> TriangulateQuads(const std::vector<uint32_t>& quads) {
    std::vector<uint32_t> triangles;
    for (size_t first = 0; first + QUAD <= quads.size(); first += QUAD)
        for (const int corner : {0, 3, 1, 1, 3, 2}) triangles.push_back(quads[first + corner]);
    return triangles;
}

// Writes the elements into `run`, or into a new run when `reuse` is false.
template <class Element>
void WriteRun(BufferRun& run, bool reuse, IDSystem& slots, DeviceBuffer buffer, const std::vector<Element>& elements) {
    if (!reuse) run = {};
    if (elements.empty()) return;
    if (!reuse) {
        run.handle = slots.Allocate(int(elements.size()));
        run.first = uint32_t(run.handle->GetID());
        run.count = uint32_t(elements.size());
    }
    GPUDevice::Get().GetBuffer(buffer).Write(elements.data(), uint64_t(run.first) * sizeof(Element),
                                             elements.size() * sizeof(Element));
}

} // namespace

RenderMesh::RenderMesh(int polygonSize)
    : polygonSize(polygonSize), cullingSurface(std::make_shared<CullingSurface>()) {}

void RenderMesh::SetVertices(std::vector<GPUVertex> vertices, std::vector<uint32_t> indices, const Vec3& boundsMin,
                             const Vec3& boundsMax, std::vector<GPUPrimitive> primitives) {
    if (!pending) GetRenderingThreadManager()->QueueUpload(Self<RenderMesh>());
    pending = {std::move(vertices), std::move(indices), std::move(primitives), boundsMin, boundsMax};
}

void RenderMesh::CancelUpload() {
    pending.reset();
}

void RenderMesh::Upload() {
    if (!pending) return;
    const bool drawable = !pending->vertices.empty() && pending->indices.size() >= size_t(polygonSize);
    geometry = drawable ? Store(*pending) : nullptr;
    pending.reset();
    Post(&CullingSurface::SetGeometry, cullingSurface, geometry);
}

// With unchanged counts the mesh stays where it is, so that the list being drawn shows the new data at once. Otherwise
// it moves, and that list keeps drawing the old runs.
std::shared_ptr<const MeshGeometry> RenderMesh::Store(const Data& data) const {
    static std::atomic<uint64_t> revisions;
    const bool reuse = geometry && geometry->vertices.count == data.vertices.size() &&
                       geometry->indices.count == data.indices.size() &&
                       geometry->primitives.count == data.primitives.size();
    auto stored = reuse ? std::make_shared<MeshGeometry>(*geometry) : std::make_shared<MeshGeometry>();
    stored->revision = ++revisions;
    stored->polygonSize = polygonSize;
    stored->boundsMin = data.boundsMin;
    stored->boundsMax = data.boundsMax;

    const RenderingThreadManager& manager = *GetRenderingThreadManager();
    WriteRun(stored->vertices, reuse, *manager.vertexSlots, BUFFER_VERTICES, data.vertices);
    WriteRun(stored->indices, reuse, *manager.indexSlots, BUFFER_INDICES, data.indices);
    WriteRun(stored->primitives, reuse, *manager.primitiveSlots, BUFFER_PRIMITIVES, data.primitives);
    if (polygonSize == QUAD)
        WriteRun(stored->triangleIndices, reuse, *manager.indexSlots, BUFFER_INDICES, TriangulateQuads(data.indices));
    return stored;
}

void RenderMesh::SetMaterial(const std::shared_ptr<RenderMaterial>& value) {
    if (value == material) return;
    material = value;
    Post(&CullingSurface::SetMaterial, cullingSurface, material ? material->GetCullingMaterial() : nullptr);
}

void RenderMesh::SetSkinned(bool skinned) {
    Post(&CullingSurface::SetSkinned, cullingSurface, skinned);
}
void RenderMesh::SetRenderMask(uint32_t mask) {
    Post(&CullingSurface::SetRenderMask, cullingSurface, mask);
}
void RenderMesh::SetId(uint32_t id) {
    Post(&CullingSurface::SetId, cullingSurface, id);
}
void RenderMesh::SetDrawKind(int kind) {
    Post(&CullingSurface::SetDrawKind, cullingSurface, kind);
}

} // namespace BrelkEngine::Render
