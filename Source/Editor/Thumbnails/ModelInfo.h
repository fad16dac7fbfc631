#pragma once

#include "Classes/Math/Aabb.h"
#include "Editor/Thumbnails/MaterialInfo.h"
#include "Editor/softraster/RasterMesh.h"

#include <nlohmann/json.hpp>

namespace BrelkEngine::Editor {

struct MeshInfo {
    MaterialInfo material;
    Vec4 color{1, 1, 1, 1};
    std::vector<softraster::RasterVertex> vertices;

    /// Three for each triangle, clockwise from the front, each below the number of vertices.
    std::vector<uint32_t> indices;
};

/// What a preview shows of a model. Both loaders leave it unchanged, and answer false, for another format or a damaged
/// file.
struct ModelInfo {
    /// Takes the first level of detail of each node of a GMF2 container, in the mesh's own coordinates.
    bool Load(const std::shared_ptr<Stream>& stream);

    /// Takes the default scene, unposed, with each mesh in its place.
    bool LoadGLTF(Stream& stream);

    /// Of all vertices.
    Aabb GetBounds() const;

    /// The container's JSON block.
    Json json;
    std::vector<MeshInfo> meshes;
};

} // namespace BrelkEngine::Editor
