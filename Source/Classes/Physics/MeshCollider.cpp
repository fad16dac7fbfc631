#include "Classes/Physics/MeshCollider.h"

#include "Classes/Core/Report.h"
#include "Classes/Files/BinaryReader.h"
#include "Classes/Models/PickInfo.h"
#include "Classes/Physics/Sweep.h"

#include <algorithm>

namespace BrelkEngine {

namespace {

constexpr size_t MAX_LEAF_TRIANGLES = 16;

/// Median splits halve the triangles at each level, so no honest tree comes near this.
constexpr int MAX_LOAD_DEPTH = 64;

int LongestAxis(const Vec3& extent) {
    if (extent.y >= extent.x && extent.y >= extent.z) return 1;
    return extent.z >= extent.x ? 2 : 0;
}

void ReverseTriples(std::span<uint32_t> values) {
    for (size_t i = 0; i + 2 < values.size(); i += 3) std::swap(values[i], values[i + 2]);
}

bool AllBelow(std::span<const uint32_t> values, size_t limit) {
    return std::ranges::all_of(values, [&](uint32_t value) { return value < limit; });
}

/// Whether an edge of `other` passes through `triangle`, from either side.
bool EdgePierces(const std::array<Vec3, 3>& triangle, const std::array<Vec3, 3>& other) {
    const Vec3 normal = (triangle[1] - triangle[0]).Cross(triangle[2] - triangle[0]);
    for (int i = 0; i < 3; ++i) {
        const Vec3 &from = other[i], edge = other[(i + 1) % 3] - from;
        const float s = normal.Dot(triangle[0] - from) / normal.Dot(edge);
        if (!(s >= 0 && s <= 1)) continue;
        const Vec3 point = from + edge * s;
        const auto inside = [&](int a, int b) {
            return normal.Cross(triangle[b] - triangle[a]).Dot(point - triangle[a]) >= 0;
        };
        if (inside(0, 1) && inside(1, 2) && inside(2, 0)) return true;
    }
    return false;
}

bool WriteBytes(Stream& stream, const void* data, size_t size) {
    return size == 0 || stream.Write(data, size) == size;
}

/// The count, then the values.
template <class T>
bool WriteArray(Stream& stream, const std::vector<T>& values) {
    const auto count = static_cast<uint32_t>(values.size());
    return WriteBytes(stream, &count, sizeof count) && WriteBytes(stream, values.data(), values.size() * sizeof(T));
}

} // namespace

struct MeshCollider::Centroid {
    std::array<float, 3> position;
    uint32_t triangle;
};

struct MeshCollider::Query {
    Query(const Vec3& start, const Vec3& end, float radius, bool closest, const Mat4& placement)
        : sweep{start, end - start}, radius(radius), closest(closest), placement(placement),
          mirrored(placement.GetDeterminant() < 0) {
        const Mat4 inverse = placement.Inverse();
        const Vec3 from = inverse * start, to = inverse * end;
        local = {from, to - from};

        // Seen from the triangles' space, the sphere may be an ellipsoid. This is the box around it.
        localRadius = Vec3(Vec3(inverse.i.x, inverse.j.x, inverse.k.x).Length(),
                           Vec3(inverse.i.y, inverse.j.y, inverse.k.y).Length(),
                           Vec3(inverse.i.z, inverse.j.z, inverse.k.z).Length()) *
                      radius;
        reach = {Min(from, to) - localRadius, Max(from, to) + localRadius};
    }

    /// Whether the sphere can touch anything in `box` before the present hit. Errs towards yes.
    bool CanTouch(const Box& box) const {
        if (!box.Overlaps(reach)) return false;
        constexpr float MARGIN = 0.002f, SLACK = 1e-5f;
        float enter = 0, leave = hit.t;
        for (int axis = 0; axis < 3; ++axis) {
            const float step = local.direction[axis], margin = localRadius[axis] + MARGIN;
            if (step == 0) continue;
            const float low = (box.min[axis] - local.origin[axis] - margin) / step;
            const float high = (box.max[axis] - local.origin[axis] + margin) / step;
            enter = Max(enter, Min(low, high));
            leave = Min(leave, Max(low, high));
        }
        return enter <= Max(leave, 0) + SLACK;
    }

    bool Touches(const Corners& corners) {
        const Vec3 a = placement * corners[0], b = placement * corners[1], c = placement * corners[2];
        return SweepTriangle(hit, sweep, radius, a, mirrored ? c : b, mirrored ? b : c);
    }

    const Sweep sweep; ///< In the space of the sphere.
    const float radius;
    const bool closest;
    const Mat4& placement;
    const bool mirrored;

    // In the space of the triangles.
    Sweep local;
    Vec3 localRadius;
    Box reach;

    SweepHit hit;
};

MeshCollider::Box MeshCollider::Box::Around(const Corners& corners) {
    return {Min(Min(corners[0], corners[1]), corners[2]), Max(Max(corners[0], corners[1]), corners[2])};
}

MeshCollider::Box MeshCollider::Box::Join(const Box& other) const {
    return {Min(min, other.min), Max(max, other.max)};
}

bool MeshCollider::Box::Overlaps(const Box& other) const {
    return min.x <= other.max.x && min.y <= other.max.y && min.z <= other.max.z && max.x >= other.min.x &&
           max.y >= other.min.y && max.z >= other.min.z;
}

MeshCollider::Corners MeshCollider::GetCorners(uint32_t triangle) const {
    const auto& [a, b, c] = triangles[triangle];
    return {positions[a], positions[b], positions[c]};
}

bool MeshCollider::Build(const std::vector<Vertex>& vertices, const std::vector<uint32_t>& indices, int polygonPoints) {
    Assert(positions.empty());
    if (indices.empty() || (polygonPoints != 3 && polygonPoints != 4) || !AllBelow(indices, vertices.size()))
        return false;

    positions.reserve(vertices.size());
    for (const Vertex& vertex : vertices) positions.push_back(vertex.position);

    triangles.reserve(indices.size() / polygonPoints * (polygonPoints - 2));
    for (size_t i = 0; i + polygonPoints <= indices.size(); i += polygonPoints) {
        triangles.push_back({indices[i], indices[i + 1], indices[i + 2]});
        if (polygonPoints == 4) triangles.push_back({indices[i + 2], indices[i + 3], indices[i]});
    }

    std::vector<Centroid> centroids(triangles.size());
    for (uint32_t i = 0; i < centroids.size(); ++i) {
        const auto [a, b, c] = GetCorners(i);
        const Vec3 center = (a + b + c) / 3;
        // NaN has no place in an order.
        centroids[i] = center == center ? Centroid{{center.x, center.y, center.z}, i} : Centroid{{}, i};
    }
    leafTriangles.reserve(triangles.size());
    if (!centroids.empty()) BuildNode(centroids);
    return true;
}

MeshCollider::Box MeshCollider::BuildNode(std::span<Centroid> centroids) {
    const size_t index = nodes.size();
    nodes.emplace_back();

    if (centroids.size() <= MAX_LEAF_TRIANGLES) {
        Node& leaf = nodes[index];
        leaf.first = static_cast<uint32_t>(leafTriangles.size());
        leaf.count = static_cast<uint32_t>(centroids.size());
        leaf.bounds = Box::Around(GetCorners(centroids[0].triangle));
        for (const Centroid& centroid : centroids) {
            leafTriangles.push_back(centroid.triangle);
            leaf.bounds = leaf.bounds.Join(Box::Around(GetCorners(centroid.triangle)));
        }
        return leaf.bounds;
    }

    Box spread{Vec3(INFINITY), Vec3(-INFINITY)};
    for (const Centroid& centroid : centroids) {
        const Vec3 point(centroid.position[0], centroid.position[1], centroid.position[2]);
        spread = spread.Join({point, point});
    }
    const int axis = LongestAxis(spread.max - spread.min);
    const size_t half = centroids.size() / 2;
    std::nth_element(centroids.begin(), centroids.begin() + half, centroids.end(),
                     [axis](const Centroid& a, const Centroid& b) { return a.position[axis] < b.position[axis]; });

    const Box left = BuildNode(centroids.first(half));
    nodes[index].first = static_cast<uint32_t>(nodes.size());
    const Box right = BuildNode(centroids.subspan(half));
    return nodes[index].bounds = left.Join(right);
}

bool MeshCollider::Pick(const Vec3& start, const Vec3& end, float radius, bool closest, PickInfo& pick,
                        const Mat4& placement) const {
    Assert(!positions.empty());
    Query query(start, end, radius, closest, placement);
    if (nodes.empty() || !Visit(0, query)) return false;
    pick.position = query.sweep.At(query.hit.t);
    pick.normal = query.hit.normal;
    pick.face = query.hit.face;
    return true;
}

bool MeshCollider::Visit(uint32_t index, Query& query) const {
    const Node& node = nodes[index];
    if (!query.CanTouch(node.bounds)) return false;

    if (node.count == 0) {
        const bool left = Visit(index + 1, query);
        if (left && !query.closest) return true;
        return Visit(node.first, query) || left;
    }

    bool touched = false;
    for (const uint32_t triangle : std::span(leafTriangles).subspan(node.first, node.count)) {
        const Corners corners = GetCorners(triangle);
        if (!Box::Around(corners).Overlaps(query.reach) || !query.Touches(corners)) continue;
        query.hit.face = static_cast<int>(triangle);
        touched = true;
        if (!query.closest) break;
    }
    return touched;
}

bool MeshCollider::Pierces(uint32_t index, const Box& bounds, const Corners& triangle) const {
    const Node& node = nodes[index];
    if (!node.bounds.Overlaps(bounds)) return false;
    if (node.count == 0) return Pierces(index + 1, bounds, triangle) || Pierces(node.first, bounds, triangle);
    return std::ranges::any_of(std::span(leafTriangles).subspan(node.first, node.count), [&](uint32_t own) {
        const Corners corners = GetCorners(own);
        return EdgePierces(corners, triangle) || EdgePierces(triangle, corners);
    });
}

bool MeshesIntersect(const MeshCollider& a, const MeshCollider& b, const Mat4& transform) {
    if (b.nodes.empty()) return false;
    for (uint32_t i = 0; i < a.triangles.size(); ++i) {
        auto corners = a.GetCorners(i);
        for (Vec3& corner : corners) corner = transform * corner;
        if (b.Pierces(0, MeshCollider::Box::Around(corners), corners)) return true;
    }
    return false;
}

bool MeshCollider::Save(Stream& stream, bool flip) const {
    return WriteArray(stream, positions) && WriteArray(stream, triangles) &&
           std::ranges::all_of(nodes, [&](const Node& node) { return SaveNode(node, stream, flip); });
}

bool MeshCollider::SaveNode(const Node& node, Stream& stream, bool flip) const {
    std::vector<uint32_t> leaf;
    if (node.count > 0) leaf.assign(&leafTriangles[node.first], &leafTriangles[node.first] + node.count);
    if (flip) ReverseTriples(leaf);
    return WriteBytes(stream, &node.bounds, sizeof node.bounds) && WriteArray(stream, leaf);
}

bool MeshCollider::Load(Stream& stream, bool flip) {
    const auto clear = [&] {
        positions.clear();
        triangles.clear();
        leafTriangles.clear();
        nodes.clear();
    };
    clear();

    const uint64_t start = stream.GetPosition();
    BinaryReader in(stream);
    try {
        Read(in, flip);
    } catch (const FormatError& error) {
        Print(String("Error: Invalid pick geometry: ") + error.what());
        clear();
        return false;
    }
    stream.Seek(start + in.GetPosition());
    return !positions.empty();
}

void MeshCollider::Read(BinaryReader& in, bool flip) {
    positions = in.Array<Vec3>(in.Read<uint32_t>());
    if (positions.empty()) return;
    triangles = in.Array<std::array<uint32_t, 3>>(in.Read<uint32_t>());
    for (const auto& triangle : triangles)
        if (!AllBelow(triangle, positions.size())) throw FormatError("vertex index out of range");
    if (!triangles.empty()) LoadNode(in, flip, 0);
}

void MeshCollider::LoadNode(BinaryReader& in, bool flip, int depth) {
    if (depth > MAX_LOAD_DEPTH) throw FormatError("tree too deep");
    const size_t index = nodes.size();
    nodes.push_back({in.Read<Box>(), static_cast<uint32_t>(leafTriangles.size()), in.Read<uint32_t>()});

    if (nodes[index].count == 0) {
        LoadNode(in, flip, depth + 1);
        nodes[index].first = static_cast<uint32_t>(nodes.size());
        LoadNode(in, flip, depth + 1);
        return;
    }

    auto leaf = in.Array<uint32_t>(nodes[index].count);
    if (!AllBelow(leaf, triangles.size())) throw FormatError("triangle index out of range");
    if (flip) ReverseTriples(leaf);
    leafTriangles.insert(leafTriangles.end(), leaf.begin(), leaf.end());
}

} // namespace BrelkEngine
