#include "Classes/Models/MeshSeams.h"

#include "Classes/Models/Mesh.h"

#include <bit>
#include <string_view>
#include <unordered_map>

namespace BrelkEngine {

namespace {

constexpr float MIN_DISPLACEMENT_NORMAL = 0.01f;
constexpr float MIN_SAME_DIRECTION = 0.999f;
constexpr float MAX_TEXCOORD_GAP = 1e-3f;
constexpr int FIRST_EDGE_BIT = 4;

/// Numbers the vertices so that those in the same place get the same number.
std::vector<uint32_t> NumberPlaces(std::span<const Vertex> vertices) {
    std::unordered_map<std::string_view, uint32_t> numbers;
    std::vector<Vec3> positions;
    positions.reserve(vertices.size());
    std::vector<uint32_t> places;
    for (const Vertex& vertex : vertices) {
        const Vec3& position = positions.emplace_back(vertex.position + Vec3()); // makes -0 an ordinary 0
        const std::string_view bytes(reinterpret_cast<const char*>(&position), sizeof position);
        places.push_back(numbers.try_emplace(bytes, uint32_t(numbers.size())).first->second);
    }
    return places;
}

/// A texture that repeats has the same height at both.
bool MeetsTexture(const Vec2& a, const Vec2& b) {
    const Vec2 gap = a - b;
    return Abs(gap.x - std::round(gap.x)) < MAX_TEXCOORD_GAP && Abs(gap.y - std::round(gap.y)) < MAX_TEXCOORD_GAP;
}

bool MovesAlike(const Vertex& a, const Vertex& b) {
    return GetDisplacementNormal(a).Dot(GetDisplacementNormal(b)) > MIN_SAME_DIRECTION &&
           a.displacement == b.displacement && MeetsTexture(a.texcoords.xy(), b.texcoords.xy());
}

} // namespace

Vec3 GetDisplacementNormal(const Vertex& vertex) {
    const bool isSet = vertex.displacementNormal.Length() >= MIN_DISPLACEMENT_NORMAL;
    return isSet ? vertex.displacementNormal : vertex.normal;
}

std::vector<uint32_t> FindSeams(const Mesh& mesh) {
    struct Edge {
        const Vertex *low, *high; ///< as the first of its polygons has them
        bool isSeam = false;
    };
    const uint32_t sides = mesh.polygonPoints, corners = mesh.CountPrimitives() * sides;
    if (sides < MESH_TRIANGLES || mesh.indices.size() < corners) return {};
    const auto places = NumberPlaces(mesh.vertices);
    std::unordered_map<uint64_t, Edge> edges;
    const auto forEachEdge = [&](auto visit) {
        for (uint32_t corner = 0; corner < corners; ++corner) {
            const uint32_t next = corner % sides + 1 == sides ? corner + 1 - sides : corner + 1;
            const bool swapped = places[mesh.indices[corner]] > places[mesh.indices[next]];
            const uint32_t low = mesh.indices[swapped ? next : corner], high = mesh.indices[swapped ? corner : next];
            visit(corner, low, high, uint64_t(places[low]) << 32 | places[high]);
        }
    };

    std::vector<bool> isOnSeam(mesh.vertices.size()); // by place
    forEachEdge([&](uint32_t, uint32_t low, uint32_t high, uint64_t key) {
        const Vertex &a = mesh.vertices[low], &b = mesh.vertices[high];
        Edge& edge = edges.try_emplace(key, Edge{&a, &b}).first->second;
        if (MovesAlike(*edge.low, a) && MovesAlike(*edge.high, b)) return;
        edge.isSeam = isOnSeam[places[low]] = isOnSeam[places[high]] = true;
    });

    std::vector<uint32_t> seams(mesh.CountPrimitives());
    bool found = false;
    forEachEdge([&](uint32_t corner, uint32_t, uint32_t, uint64_t key) {
        uint32_t& bits = seams[corner / sides];
        if (isOnSeam[places[mesh.indices[corner]]]) bits |= 1u << corner % sides;
        if (edges.at(key).isSeam) bits |= 1u << (FIRST_EDGE_BIT + corner % sides);
        found |= bits != 0;
    });
    return found ? seams : std::vector<uint32_t>();
}

} // namespace BrelkEngine
