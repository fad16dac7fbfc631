#pragma once

#include "Classes/Math/Mat3.h"
#include "Editor/softraster/RasterMesh.h"
#include "Editor/softraster/Rasterizer.h"

#include <atomic>

namespace BrelkEngine::softraster {

/// Diffuse light from one direction and a little from all around, with an optional normal map. No gamma conversion.
class ThumbnailShader : public IShader {
public:
    /// `light` points towards the light, in the mesh's space.
    ThumbnailShader(const RasterMesh& mesh, const View& view, const Vec3& light);

    Vec4 Vertex(int face, int corner) override;
    bool Fragment(const Vec3& barycentric, Color& color) const override;

private:
    Vec3 ApplyNormalMap(const Vec3& normal, const Vec2& uv) const;

    const RasterMesh& mesh;
    const Mat4 transform;
    const Vec3 light;

    /// One row for each corner of the present face.
    Mat3 normals, positions;
    Vec3 u, v;
};

/// Draws every face with a ThumbnailShader, sharing the columns of a large target among threads. Gives up, and answers
/// false, once `cancelled` is set.
bool DrawMesh(const RasterMesh& mesh, const View& view, const Vec3& light, Target& target,
              const std::atomic<bool>& cancelled);

} // namespace BrelkEngine::softraster
