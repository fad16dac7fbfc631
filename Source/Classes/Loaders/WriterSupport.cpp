#include "Classes/Loaders/WriterSupport.h"

#include "Classes/Models/Mesh.h"

#include <numeric>

namespace BrelkEngine::Core {

WString UniqueNames::Take(const WString& stem, const WString& suffix) {
    WString name = stem + suffix;
    for (int number = 2; !taken.insert(name).second; ++number) name = stem + "_" + WString(number) + suffix;
    return name;
}

std::vector<uint32_t> GetMirroredCorners(const Mesh& mesh) {
    if (mesh.polygonPoints < MESH_TRIANGLES) return {};
    std::vector<uint32_t> corners = mesh.indices;
    corners.resize(size_t{mesh.CountPrimitives()} * mesh.polygonPoints);
    if (mesh.indices.empty()) std::iota(corners.begin(), corners.end(), 0);

    // Quads wind the other way already.
    if (mesh.polygonPoints == MESH_TRIANGLES)
        for (size_t i = 0; i < corners.size(); i += MESH_TRIANGLES) std::swap(corners[i], corners[i + 2]);
    return corners;
}

} // namespace BrelkEngine::Core
