#pragma once

#include "Editor/softraster/Image.h"

#include <span>

namespace BrelkEngine::softraster {

struct RasterVertex {
    Vec3 position, normal;
    Vec2 texCoords;
};

/// What the rasteriser draws. It views its geometry, which must outlive it.
struct RasterMesh {
    int FaceCount() const { return int(indices.size() / 3); }
    const RasterVertex& Corner(int face, int corner) const { return vertices[indices[size_t(face) * 3 + corner]]; }

    std::span<const RasterVertex> vertices;

    /// Three for each face, each below the number of vertices.
    std::span<const uint32_t> indices;

    /// Either may be empty.
    Image diffuse, normalMap;

    /// Multiplies the diffuse image.
    Vec3 color{1, 1, 1};
};

} // namespace BrelkEngine::softraster
