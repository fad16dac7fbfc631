#include "Classes/Models/MeshSeams.h"

#include "Classes/Models/Mesh.h"

#include <cmath>
#include <optional>
#include <unordered_map>

namespace BrelkEngine {

namespace {

constexpr float MIN_DISPLACEMENT_NORMAL = 0.01f;
/// As a share of the mesh's radius.
constexpr float SAME_PLACE = 1e-5f;

constexpr float MIN_SAME_DIRECTION = 0.999f;
constexpr float MAX_TEXCOORD_GAP = 1e-3f;

/// Numbers the vertices so that those in the same place, but for rounding, get the same number.
std::vector<uint32_t> NumberPlaces(std::span<const Vertex> vertices, float tolerance) {
    struct Place {
        Vec3 position;
        uint32_t number;
    };
    std::unordered_multimap<uint64_t, Place> cells;
    const float cellSize = 4 * tolerance;
    const auto hash = [&](const Vec3& point) {
        const auto cell = [&](float position) { return uint64_t(int64_t(std::floor(position / cellSize))); };
        return cell(point.x) * 73856093 ^ cell(point.y) * 19349663 ^ cell(point.z) * 83492791;
    };

    uint32_t count = 0;
    std::vector<uint32_t> places;
    for (const Vertex& vertex : vertices) {
        std::optional<uint32_t> found;
        for (int corner = 0; corner < 8 && !found; ++corner) {
            const Vec3 side(corner & 1 ? 1 : -1, corner & 2 ? 1 : -1, corner & 4 ? 1 : -1);
            const auto [first, last] = cells.equal_range(hash(vertex.position + side * tolerance));
            for (auto place = first; place != last && !found; ++place)
                if (place->second.position.DistanceToPoint(vertex.position) <= tolerance) found = place->second.number;
        }
        if (!found) cells.emplace(hash(vertex.position), Place{vertex.position, found.emplace(count++)});
        places.push_back(*found);
    }
    return places;
}

/// A texture that repeats has the same height at both.
bool MeetsTexture(const Vec2& a, const Vec2& b) {
    const Vec2 gap = a - b;
    return Abs(gap.x - std::round(gap.x)) < MAX_TEXCOORD_GAP && Abs(gap.y - std::round(gap.y)) < MAX_TEXCOORD_GAP;
}

bool MovesAlike(const Vertex& a, const Vertex& b) {
    if (a.displacement == 0 && b.displacement == 0) return true;
    return GetDisplacementNormal(a).Dot(GetDisplacementNormal(b)) > MIN_SAME_DIRECTION &&
           a.displacement == b.displacement && MeetsTexture(a.texcoords.xy(), b.texcoords.xy());
}

} // namespace

Vec3 GetDisplacementNormal(const Vertex& vertex) {
    const bool isSet = vertex.displacementNormal.Length() >= MIN_DISPLACEMENT_NORMAL;
    return isSet ? vertex.displacementNormal : vertex.normal;
}

std::vector<uint8_t> FindSeams(const Mesh& mesh) {
    struct Edge {
        const Vertex *low, *high; ///< as the first of its polygons has them
        bool isSeam = true;       ///< until another polygon joins it
    };
    const uint32_t sides = mesh.polygonPoints;
    if (sides < MESH_TRIANGLES) return {};
    const auto corners = mesh.ListCorners();
    const auto places = NumberPlaces(mesh.vertices, Max(mesh.bounds.radius, 1e-3f) * SAME_PLACE);
    std::unordered_map<uint64_t, Edge> edges;
    const auto forEachEdge = [&](auto visit) {
        for (uint32_t corner = 0; corner < corners.size(); ++corner) {
            const uint32_t next = corner % sides + 1 == sides ? corner + 1 - sides : corner + 1;
            const bool swapped = places[corners[corner]] > places[corners[next]];
            const uint32_t low = corners[swapped ? next : corner], high = corners[swapped ? corner : next];
            visit(corner, low, high, uint64_t(places[low]) << 32 | places[high]);
        }
    };

    std::vector<bool> isOnSeam(mesh.vertices.size()); // by place
    forEachEdge([&](uint32_t, uint32_t low, uint32_t high, uint64_t key) {
        const Vertex &a = mesh.vertices[low], &b = mesh.vertices[high];
        const auto [entry, isFirst] = edges.try_emplace(key, Edge{&a, &b});
        Edge& edge = entry->second;
        edge.isSeam = isFirst || !MovesAlike(*edge.low, a) || !MovesAlike(*edge.high, b);
    });
    forEachEdge([&](uint32_t, uint32_t low, uint32_t high, uint64_t key) {
        if (edges.at(key).isSeam) isOnSeam[places[low]] = isOnSeam[places[high]] = true;
    });

    std::vector<uint8_t> seams(corners.size());
    forEachEdge([&](uint32_t corner, uint32_t, uint32_t, uint64_t key) {
        if (isOnSeam[places[corners[corner]]]) seams[corner] |= SEAM_CORNER;
        if (edges.at(key).isSeam) seams[corner] |= SEAM_EDGE;
    });
    return std::ranges::count(isOnSeam, true) ? seams : std::vector<uint8_t>();
}

} // namespace BrelkEngine
