#pragma once

#include "Classes/Math/Vector.h"

#include <cstdint>
#include <vector>

namespace BrelkEngine {

class Mesh;
struct Vertex;

/// The direction in which displacement moves a vertex.
Vec3 GetDisplacementNormal(const Vertex& vertex);

/// For each polygon, bit i marks its corner i and bit 4 + i its edge from corner i to the next, when they lie on a
/// seam: an edge whose two polygons would be displaced differently, and so come apart. Empty for a mesh without seams.
std::vector<uint32_t> FindSeams(const Mesh& mesh);

} // namespace BrelkEngine
