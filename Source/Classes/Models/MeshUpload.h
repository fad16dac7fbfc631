#pragma once

#include "Classes/Rendering/GPURecords.h"

#include <vector>

namespace BrelkEngine {

class Mesh;

/// A mesh as the GPU takes it.
struct PackedMesh {
    std::vector<Render::GPUVertex> vertices;
    std::vector<uint32_t> indices;
    std::vector<Render::GPUPrimitive> primitives; ///< one per polygon in the order of `indices`, or none
};

/// Triangles come out reordered for the GPU's vertex cache. An incomplete last polygon is left out.
PackedMesh PackMesh(const Mesh& mesh);

} // namespace BrelkEngine
