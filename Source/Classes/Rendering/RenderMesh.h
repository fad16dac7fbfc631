#pragma once

#include "Classes/Culling/RenderTypes.h"
#include "Classes/Rendering/GPURecords.h"
#include "Classes/Rendering/Mirror.h"

#include <memory>
#include <optional>
#include <vector>

namespace BrelkEngine::Culling {
struct CullingSurface;
}

namespace BrelkEngine::Render {

struct MeshGeometry;
class RenderMaterial;

/// The rendering thread's mirror of a mesh. Its geometry lives in runs of the device's shared buffers.
///
/// Made on the main thread, which afterwards only posts to it. Post CancelUpload() to end it.
class RenderMesh : public Mirror {
public:
    /// `polygonSize` is the number of corners of each polygon, 1 to 4.
    explicit RenderMesh(int polygonSize = 3);

    /// Replaces the geometry with the next frame; of several calls before it the last wins. Data without vertices
    /// or without indices leaves nothing to draw.
    void SetVertices(std::vector<GPUVertex> vertices, std::vector<uint32_t> indices, const Vec3& boundsMin,
                     const Vec3& boundsMax, std::vector<GPUPrimitive> primitives);

    /// Drops data that has not reached the device yet.
    void CancelUpload();

    /// Null selects the default material.
    void SetMaterial(const std::shared_ptr<RenderMaterial>& value);
    void SetSkinned(bool skinned);
    void SetRenderMask(uint32_t mask);

    /// A 16-bit value that the shaders find in the mesh's draw blocks.
    void SetId(uint32_t id);

    /// `kind` is a DrawKind.
    void SetDrawKind(int kind);

    /// Null for a mesh that uses the default material.
    const std::shared_ptr<RenderMaterial>& GetMaterial() const { return material; }

    /// Where the mesh lies in the device's buffers; null while there is nothing to draw.
    const std::shared_ptr<const MeshGeometry>& GetGeometry() const { return geometry; }
    const std::shared_ptr<Culling::CullingSurface>& GetCullingSurface() const { return cullingSurface; }

    /// Writes the data of the latest SetVertices() into the device's buffers. Called by the frame.
    void Upload();

private:
    struct Data {
        std::vector<GPUVertex> vertices;
        std::vector<uint32_t> indices;
        std::vector<GPUPrimitive> primitives;
        Vec3 boundsMin, boundsMax;
    };

    std::shared_ptr<const MeshGeometry> Store(const Data& data) const;

    const int polygonSize;
    const std::shared_ptr<Culling::CullingSurface> cullingSurface;
    std::shared_ptr<RenderMaterial> material;
    std::shared_ptr<const MeshGeometry> geometry;
    std::optional<Data> pending;
};

} // namespace BrelkEngine::Render
