#pragma once

#include "Classes/Math/Vector.h"

#include <cstdint>
#include <vector>

namespace BrelkEngine {

class Mesh;
struct Vertex;

/// The direction in which displacement moves a vertex.
Vec3 GetDisplacementNormal(const Vertex& vertex);

/// A seam is an edge whose two polygons would be displaced differently, and so come apart, or an open one, where
/// another mesh may join.
enum SeamFlags : uint8_t {
    SEAM_CORNER = 1, ///< the polygon's corner lies on a seam
    SEAM_EDGE = 2,   ///< so does the whole edge from there to the next corner
};

/// The flags of each corner of each polygon, in the order of the mesh's indices. Empty for a mesh without seams.
std::vector<uint8_t> FindSeams(const Mesh& mesh);

} // namespace BrelkEngine
