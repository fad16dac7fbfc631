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

    /// White without a diffuse image.
    Color DiffuseSample(const Vec2& uv) const {
        return diffuse.IsEmpty() ? Color{255, 255, 255, 255} : diffuse.SampleBilinear(uv);
    }

    /// The light that the surface gives off, from 0 to 255.
    Vec3 EmissionSample(const Vec2& uv) const {
        const Color texel = emissionMap.IsEmpty() ? Color{255, 255, 255, 255} : emissionMap.SampleBilinear(uv);
        return Vec3(texel[0], texel[1], texel[2]) * emission;
    }

    /// The normal map's direction along u, along v and out of the surface. Green points up, which is against v.
    Vec3 NormalSample(const Vec2& uv) const {
        const Color texel = normalMap.SampleBilinear(uv);
        const Vec3 bend = Vec3(texel[0], texel[1], texel[2]) / 255.0f * 2.0f - 1.0f;
        return {bend.x, -bend.y, bend.z};
    }

    std::span<const RasterVertex> vertices;

    /// Three for each face, each below the number of vertices.
    std::span<const uint32_t> indices;

    /// Either may be empty.
    Image diffuse, normalMap;

    /// Multiplies the diffuse image.
    Vec3 color{1, 1, 1};

    /// Added whatever the light, and multiplied by its image unless that is empty.
    Vec3 emission{};
    Image emissionMap{};
};

} // namespace BrelkEngine::softraster
