#include "Classes/Core/Report.h"
#include "Classes/Models/Mesh.h"
#include "Classes/Models/MeshSeams.h"

#include <algorithm>
#include <bit>
#include <numeric>

namespace BrelkEngine {

namespace {

constexpr float MIN_DISPLACEMENT_NORMAL = 0.01f;
constexpr float MIN_FLAT_COSINE = 0.99f;

/// The flag for edge i of a polygon that lies along another polygon's crease.
constexpr int SEAM_FLAGS[] = {1, 8, 4, 2};

bool HasDisplacementNormal(const Vertex& vertex) {
    return vertex.displacementNormal.Length() >= MIN_DISPLACEMENT_NORMAL;
}

/// Finds the polygon corners near a point through a hashed grid. A corner is a position in the index array, and also
/// stands for the edge that starts there.
class CornerGrid {
public:
    CornerGrid(const Mesh& mesh, uint32_t cornerCount, float reach)
        : mesh(mesh), reach(reach), mask(std::bit_ceil(cornerCount) - 1), bucketStart(size_t(mask) + 2),
          corners(cornerCount) {
        const auto bucketOf = [&](uint32_t corner) { return Hash(CellOf(GetPosition(corner))); };
        for (uint32_t corner = 0; corner < cornerCount; ++corner) ++bucketStart[bucketOf(corner)];
        std::partial_sum(bucketStart.begin(), bucketStart.end(), bucketStart.begin());
        for (uint32_t corner = 0; corner < cornerCount; ++corner) corners[--bucketStart[bucketOf(corner)]] = corner;
    }

    /// May report a corner twice, when two cells share a bucket.
    template <class Visit>
    void ForEachNear(const Vec3& point, Visit visit) const {
        const iVec3 low = CellOf(point - reach), high = CellOf(point + reach);
        for (int neighbour = 0; neighbour < 8; ++neighbour) {
            const iVec3 step(neighbour & 1, neighbour >> 1 & 1, neighbour >> 2);
            if ((step.x && low.x == high.x) || (step.y && low.y == high.y) || (step.z && low.z == high.z)) continue;
            const uint32_t bucket = Hash({step.x ? high.x : low.x, step.y ? high.y : low.y, step.z ? high.z : low.z});
            for (uint32_t i = bucketStart[bucket]; i < bucketStart[bucket + 1]; ++i)
                if (GetPosition(corners[i]).DistanceToPoint(point) < reach) visit(corners[i]);
        }
    }

private:
    const Vec3& GetPosition(uint32_t corner) const { return mesh.vertices[mesh.indices[corner]].position; }

    /// Cells are wider than the search, which therefore spans two at most on each axis.
    iVec3 CellOf(const Vec3& point) const {
        const double size = 2.5 * reach;
        return {Floor(point.x / size), Floor(point.y / size), Floor(point.z / size)};
    }

    uint32_t Hash(const iVec3& cell) const {
        return (uint32_t(cell.x) * 73856093u ^ uint32_t(cell.y) * 19349663u ^ uint32_t(cell.z) * 83492791u) & mask;
    }

    const Mesh& mesh;
    float reach;
    uint32_t mask;
    std::vector<uint32_t> bucketStart;
    std::vector<uint32_t> corners;
};

/// Spreads creases to the edges that lie along them with vertices of their own, and has those vertices displaced in
/// the same direction as the crease's, so that the seam stays closed.
class SeamFinder {
public:
    SeamFinder(const Mesh& mesh, std::span<Vertex> vertices, std::span<PrimitiveInfo> primitives, float tolerance)
        : mesh(mesh), vertices(vertices), primitives(primitives), tolerance(tolerance), sides(mesh.polygonPoints),
          isCrease(mesh.CountPrimitives() * sides) {}

    void Run() {
        std::vector<uint32_t> creases = FlagCreases();
        if (creases.empty() || !(tolerance > 0)) return;

        const CornerGrid grid(mesh, static_cast<uint32_t>(isCrease.size()), tolerance);
        while (!creases.empty()) creases = Join(FindMatches(grid, creases));

        std::ranges::sort(partners, {}, [&](const Match& match) { return GetKey(match.edge); });
        for (const Match& match : partners) {
            vertices[From(match.edge)].displacementNormal = GetDisplacementNormal(vertices[match.fromPartner]);
            vertices[To(match.edge)].displacementNormal = GetDisplacementNormal(vertices[match.toPartner]);
        }
    }

private:
    using EdgeKey = std::array<uint32_t, 3>; // polygon, lower vertex, higher vertex

    struct Match {
        uint32_t edge;
        EdgeKey crease;
        uint32_t fromPartner, toPartner;

        auto operator<=>(const Match&) const = default;
    };

    uint32_t From(uint32_t edge) const { return mesh.indices[edge]; }
    uint32_t To(uint32_t edge) const { return mesh.indices[edge - edge % sides + (edge + 1) % sides]; }
    EdgeKey GetKey(uint32_t edge) const { return {edge / sides, Min(From(edge), To(edge)), Max(From(edge), To(edge))}; }
    bool Coincide(uint32_t a, uint32_t b) const {
        return vertices[a].position.DistanceToPoint(vertices[b].position) < tolerance;
    }

    std::vector<uint32_t> FlagCreases() {
        std::vector<uint32_t> creases;
        for (uint32_t edge = 0; edge < isCrease.size(); ++edge) {
            if (!mesh.IsCreaseEdge(From(edge), To(edge), tolerance)) continue;
            isCrease[edge] = true;
            primitives[edge / sides].flags |= 1 << edge % sides;
            creases.push_back(edge);
        }
        return creases;
    }

    std::vector<Match> FindMatches(const CornerGrid& grid, const std::vector<uint32_t>& creases) const {
        std::vector<Match> matches;
        for (const uint32_t crease : creases) {
            const EdgeKey key = GetKey(crease);
            const uint32_t low = key[1], high = key[2];
            const auto consider = [&](uint32_t edge) {
                const uint32_t from = From(edge), to = To(edge);
                if (isCrease[edge] || edge / sides == key[0] || from == low || from == high || to == low || to == high)
                    return;
                if (Coincide(from, low) && Coincide(to, high))
                    matches.push_back({edge, key, low, high});
                else if (Coincide(from, high) && Coincide(to, low))
                    matches.push_back({edge, key, high, low});
            };
            grid.ForEachNear(vertices[low].position, consider);
            grid.ForEachNear(vertices[high].position, consider);
        }
        std::sort(matches.begin(), matches.end());
        return matches;
    }

    /// Makes creases of the matched edges and returns them. An edge's last match names its partners.
    std::vector<uint32_t> Join(const std::vector<Match>& matches) {
        const auto inherit = [&](uint32_t vertex, uint32_t partner) {
            if (!HasDisplacementNormal(vertices[vertex]))
                vertices[vertex].displacementNormal = GetDisplacementNormal(vertices[partner]);
        };
        std::vector<uint32_t> joined;
        for (const Match& match : matches) {
            inherit(From(match.edge), match.fromPartner);
            inherit(To(match.edge), match.toPartner);
            if (isCrease[match.edge]) {
                partners.back() = match;
                continue;
            }
            isCrease[match.edge] = true;
            primitives[match.edge / sides].flags |= SEAM_FLAGS[match.edge % sides];
            partners.push_back(match);
            joined.push_back(match.edge);
        }
        return joined;
    }

    const Mesh& mesh;
    std::span<Vertex> vertices;
    std::span<PrimitiveInfo> primitives;
    float tolerance;
    uint32_t sides;
    std::vector<bool> isCrease;
    std::vector<Match> partners;
};

} // namespace

void Mesh::UpdateCreases(float tolerance) {
    if (polygonPoints < MESH_TRIANGLES) return;
    const uint32_t count = CountPrimitives();
    NumberCorners();
    if (primitives.size() < count) data.primitives.resize(count);

    for (Vertex& vertex : data.vertices) vertex.displacementNormal = Vec3();
    SeamFinder(*this, data.vertices, data.primitives, tolerance).Run();
    for (Vertex& vertex : data.vertices) vertex.displacementNormal = GetDisplacementNormal(vertex);

    for (uint32_t polygon = 0; polygon < count; ++polygon)
        if (IsPolygonFlat(polygon)) data.primitives[polygon].flags |= PRIMITIVE_FLAT;
}

bool Mesh::IsCreaseEdge(uint32_t a, uint32_t b, float tolerance) const {
    const Vertex &first = GetVertex(a), &second = GetVertex(b);
    if (first.normal.Dot(second.normal) < 1 - tolerance) return true;
    const Vec3 direction = (first.position - second.position).Normalize();
    const Vec3 carried = direction.Cross(GetDisplacementNormal(first)).Cross(-GetDisplacementNormal(second));
    return carried.Dot(direction) < 1 - tolerance;
}

bool Mesh::IsPolygonCurved(uint32_t polygon, float tolerance) const {
    if (polygonPoints < MESH_TRIANGLES) return false;
    const Vec3 normal = GetPolygonNormal(polygon);
    const auto deviates = [&](const Vec3& other) { return normal.Dot(other) <= 1 - tolerance; };
    if (polygonPoints == MESH_QUADS) {
        const Vec3 secondHalf = GetPolygonNormal(polygon, 1);
        if (secondHalf != normal && deviates(secondHalf)) return true;
    }
    return std::ranges::any_of(GetCorners(polygon), [&](uint32_t vertex) { return deviates(vertices[vertex].normal); });
}

bool Mesh::IsPolygonFlat(uint32_t polygon) const {
    if (polygonPoints < MESH_TRIANGLES) return false;
    const Vec3 normal = GetPolygonNormal(polygon);
    if (polygonPoints == MESH_QUADS && normal.Dot(GetPolygonNormal(polygon, 1)) < MIN_FLAT_COSINE) return false;
    return std::ranges::all_of(GetCorners(polygon), [&](uint32_t vertex) {
        return GetDisplacementNormal(vertices[vertex]).Dot(normal) >= MIN_FLAT_COSINE;
    });
}

bool Mesh::IsVertexOnCurvedPolygon(uint32_t vertex, float tolerance) const {
    const Vertex& wanted = GetVertex(vertex);
    const auto matches = [&](uint32_t other) {
        return other == vertex || (vertices[other].position.DistanceToPoint(wanted.position) <= tolerance &&
                                   vertices[other].normal.Dot(wanted.normal) >= 1 - tolerance);
    };
    for (uint32_t polygon = 0, count = CountPrimitives(); polygon < count; ++polygon)
        if (std::ranges::any_of(GetCorners(polygon), matches) && IsPolygonCurved(polygon, tolerance)) return true;
    return false;
}

} // namespace BrelkEngine
