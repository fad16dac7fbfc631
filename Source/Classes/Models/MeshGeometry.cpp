#include "Classes/Core/Report.h"
#include "Classes/Models/Mesh.h"
#include "Classes/Models/Model.h"
#include "Classes/Models/PickInfo.h"
#include "Classes/Physics/MeshCollider.h"

#include <algorithm>
#include <numeric>
#include <optional>

namespace BrelkEngine {

namespace {

Vec3 TriangleNormal(const Vec3& a, const Vec3& b, const Vec3& c) {
    return (b - a).Cross(c - a).Normalize();
}

/// The direction in which u grows across a triangle, unless its mapping is degenerate.
std::optional<Vec3> TriangleTangent(const Vertex& a, const Vertex& b, const Vertex& c) {
    const Vec3 edge1 = b.position - a.position, edge2 = c.position - a.position;
    const Vec2 step1 = b.texcoords.xy() - a.texcoords.xy(), step2 = c.texcoords.xy() - a.texcoords.xy();
    const float determinant = step2.y * step1.x - step1.y * step2.x;
    const Vec3 tangent = edge1 * step2.y - edge2 * step1.y, bitangent = edge2 * step1.x - edge1 * step2.x;
    if (determinant == 0 || tangent.LengthSquared() == 0 || bitangent.LengthSquared() == 0) return std::nullopt;
    return tangent.Normalize() * Sign(determinant);
}

/// With `normalize`, directions keep their length and normals stay square to a stretched surface.
template <class T>
void TransformVertices(std::span<Vertex> vertices, const Matrix4<T>& matrix, bool normalize) {
    using Vector3 = Vector<T, 3>;
    const auto turn = [&](Vec3& direction) {
        direction = Vec3(matrix.TransformVector(Vector3(direction)));
        if (normalize) direction = direction.Normalize();
    };
    const Matrix4<T> back = matrix.Inverse();
    const auto turnNormal = [&](Vec3& normal) {
        if (!normalize || matrix.GetDeterminant() == 0) return turn(normal);
        const Vector3 n(normal);
        normal = Vec3(Vector3(back.i.xyz().Dot(n), back.j.xyz().Dot(n), back.k.xyz().Dot(n)).Normalize());
    };
    for (Vertex& vertex : vertices) {
        vertex.position = Vec3(matrix * Vector3(vertex.position));
        turnNormal(vertex.normal);
        turn(vertex.tangent);
        turn(vertex.bitangent);
        turnNormal(vertex.displacementNormal);
    }
}

/// Turns triangles or quads to face the other way.
void ReverseCorners(std::span<uint32_t> corners, MeshPrimitives polygonPoints) {
    if (polygonPoints < MESH_TRIANGLES) return;
    for (size_t first = 0; first + polygonPoints <= corners.size(); first += polygonPoints)
        std::swap(corners[first], corners[first + 2]);
}

/// Two triangles that share exactly one edge.
struct TrianglePair {
    std::array<uint32_t, 4> cycle; // lower unshared, lower shared, higher unshared, higher shared
    bool windsLikeTriangles;
};

std::optional<TrianglePair> PairTriangles(std::span<const uint32_t> first, std::span<const uint32_t> second) {
    const auto unshared = [](std::span<const uint32_t> triangle, std::span<const uint32_t> other) {
        const auto isOwn = [&](uint32_t vertex) { return std::ranges::count(other, vertex) == 0; };
        const bool usable = std::ranges::count_if(triangle, isOwn) == 1;
        return usable ? static_cast<int>(std::ranges::find_if(triangle, isOwn) - triangle.begin()) : -1;
    };
    const int tip = unshared(first, second), otherTip = unshared(second, first);
    if (tip < 0 || otherTip < 0) return std::nullopt;
    const uint32_t next = first[(tip + 1) % 3], last = first[(tip + 2) % 3];
    if (next == last) return std::nullopt;

    const auto [lowTip, highTip] = std::minmax(first[tip], second[otherTip]);
    return TrianglePair{{lowTip, std::min(next, last), highTip, std::max(next, last)},
                        (lowTip == first[tip]) == (next < last)};
}

std::shared_ptr<Mesh> TrianglesToQuads(const Mesh& mesh) {
    std::vector<Vertex> vertices;
    std::vector<uint32_t> indices;
    const auto corners = mesh.ListCorners();
    for (size_t i = 0; i + 6 <= corners.size(); i += 6) {
        const auto pair = PairTriangles({&corners[i], 3}, {&corners[i + 3], 3});
        if (!pair) continue;
        const auto base = static_cast<uint32_t>(vertices.size());
        for (const uint32_t vertex : pair->cycle) vertices.push_back(mesh.vertices[vertex]);
        if (pair->windsLikeTriangles)
            indices.insert(indices.end(), {base, base + 3, base + 2, base + 1});
        else
            indices.insert(indices.end(), {base, base + 1, base + 2, base + 3});
    }
    return CreateMesh(MESH_QUADS, std::move(vertices), std::move(indices));
}

std::shared_ptr<Mesh> QuadsToTriangles(const Mesh& mesh) {
    const auto corners = mesh.ListCorners();
    std::vector<uint32_t> indices;
    indices.reserve(corners.size() / 4 * 6);
    const auto add = [&](uint32_t a, uint32_t b, uint32_t c) {
        if (a != b && b != c && c != a) indices.insert(indices.end(), {a, b, c});
    };
    for (size_t i = 0; i < corners.size(); i += 4) {
        const uint32_t* quad = &corners[i];
        add(quad[0], quad[2], quad[1]);
        add(quad[2], quad[0], quad[3]);
    }
    return CreateMesh(MESH_TRIANGLES, mesh.vertices, std::move(indices));
}

} // namespace

void Mesh::EncloseVertices(size_t first) {
    if (first >= vertices.size()) return;
    Vec3 low = first == 0 ? vertices[0].position : bounds.min, high = first == 0 ? low : bounds.max;
    for (const Vertex& vertex : std::span(vertices).subspan(first)) {
        low = Min(low, vertex.position);
        high = Max(high, vertex.position);
    }
    data.bounds = Aabb(low, high);
}

void Mesh::UpdateBounds() {
    data.bounds = Aabb();
    if (vertices.empty()) return;
    EncloseVertices(0);
    Finalize();
}

void Mesh::FitModels() const {
    for (const auto& model : models.Lock()) model->FitMeshes();
}

Vec3 Mesh::GetPolygonNormal(uint32_t polygon, int sub) const {
    if (polygonPoints == MESH_POINTS) return {};
    const auto corners = GetCorners(polygon);
    const auto at = [&](int corner) -> const Vec3& { return vertices[corners[corner]].position; };
    if (polygonPoints == MESH_LINES) return (at(0) - at(1)).Normalize();
    if (polygonPoints == MESH_TRIANGLES) return TriangleNormal(at(0), at(1), at(2));
    if (sub == 0) return TriangleNormal(at(0), at(3), at(1));
    return sub == 1 ? TriangleNormal(at(1), at(3), at(2)) : Vec3();
}

void Mesh::UpdateNormals() {
    if (polygonPoints < MESH_TRIANGLES) return;
    for (uint32_t polygon = 0, count = CountPrimitives(); polygon < count; ++polygon) {
        const Vec3 normal = GetPolygonNormal(polygon);
        for (const uint32_t vertex : GetCorners(polygon)) data.vertices[vertex].normal += normal;
    }

    bool isMapped = false;
    for (Vertex& vertex : data.vertices) {
        vertex.normal = vertex.normal.Normalize();
        isMapped |= vertex.texcoords.xy() != Vec2();
    }
    if (isMapped) UpdateTangents();
    Finalize();
}

bool Mesh::UpdateTangents() {
    if (polygonPoints < MESH_TRIANGLES) return false;
    std::vector<uint8_t> done(vertices.size());
    for (uint32_t polygon = 0, count = CountPrimitives(); polygon < count; ++polygon) {
        const auto corners = GetCorners(polygon);
        if (std::ranges::all_of(corners, [&](uint32_t vertex) { return done[vertex] != 0; })) continue;
        const auto tangent = TriangleTangent(vertices[corners[0]], vertices[corners[1]], vertices[corners[2]]);
        if (!tangent) continue;
        for (const uint32_t vertex : corners)
            if (!std::exchange(done[vertex], 1)) data.vertices[vertex].tangent = *tangent;
    }
    Finalize();
    return true;
}

void Mesh::UpdateDisplacementMask() {
    if (polygonPoints < MESH_TRIANGLES) return;
    const auto forEachEdge = [&, count = CountPrimitives()](auto visit) {
        for (uint32_t polygon = 0; polygon < count; ++polygon) {
            const auto corners = GetCorners(polygon);
            for (int i = 0; i < 3; ++i) {
                const auto [low, high] = std::minmax({corners[i], corners[(i + 1) % 3]});
                visit(low, high);
            }
        }
    };

    // A counting sort groups the edges by their lower end; a repeat within a group is a shared edge.
    std::vector<uint32_t> groupStart(vertices.size() + 1);
    forEachEdge([&](uint32_t low, uint32_t) { ++groupStart[low]; });
    std::partial_sum(groupStart.begin(), groupStart.end(), groupStart.begin());
    std::vector<uint32_t> highEnds(groupStart.back());
    forEachEdge([&](uint32_t low, uint32_t high) { highEnds[--groupStart[low]] = high; });

    for (Vertex& vertex : data.vertices) vertex.displacement = 0;
    std::vector<uint32_t> lastSeenFrom(vertices.size(), UINT32_MAX);
    for (uint32_t low = 0; low < vertices.size(); ++low)
        for (uint32_t i = groupStart[low]; i < groupStart[low + 1]; ++i)
            if (std::exchange(lastSeenFrom[highEnds[i]], low) == low)
                data.vertices[low].displacement = data.vertices[highEnds[i]].displacement = 1;
}

void Mesh::Rebuild() {
    UpdateBounds();
    UpdateTangents();
    UpdateDisplacementMask();
    Finalize();
}

float Mesh::GetAverageEdgeLength() const {
    const auto corners = ListCorners();
    const size_t count = corners.size() / 3;
    if (count == 0) return NAN;
    double sum = 0;
    for (size_t i = 0; i < count * 3; i += 3) {
        const Vec3 &a = vertices[corners[i]].position, &b = vertices[corners[i + 1]].position,
                   &c = vertices[corners[i + 2]].position;
        sum += std::max({a.DistanceToPoint(b), b.DistanceToPoint(c), c.DistanceToPoint(a)});
    }
    return static_cast<float>(sum / count);
}

void Mesh::FlipNormals() {
    Assert(CountPrimitives() == 0 || polygonPoints >= MESH_TRIANGLES);
    NumberCorners();
    ReverseCorners(data.indices, polygonPoints);
    for (Vertex& vertex : data.vertices) vertex.normal = -vertex.normal;
    ClearPickGeometry();
}

void Mesh::Transform(const Mat4& matrix) {
    TransformVertices(data.vertices, matrix, false);
    if (matrix.GetDeterminant() < 0 && polygonPoints >= MESH_TRIANGLES) {
        NumberCorners();
        ReverseCorners(data.indices, polygonPoints);
    }
    EncloseVertices(0);
    ShapeChanged();
}

void Mesh::Translate(float x, float y, float z) {
    const Vec3 offset(x, y, z);
    for (Vertex& vertex : data.vertices) vertex.position += offset;
    data.bounds = Aabb(bounds.min + offset, bounds.max + offset);
    ShapeChanged();
}

void Mesh::Rotate(float pitch, float yaw, float roll) {
    Transform(Mat4(Vec3(), Quat(Vec3(pitch, yaw, roll))));
}

void Mesh::Scale(float x, float y, float z) {
    Transform(Mat4::MakeScale(Vec3(x, y, z)));
}

void Mesh::Center(bool x, bool y, bool z) {
    EncloseVertices(0);
    const Vec3 center = bounds.center;
    if (x || y || z) Translate(x ? -center.x : 0, y ? -center.y : 0, z ? -center.z : 0);
}

void Mesh::NumberCorners() {
    if (indices.empty()) data.indices = ListCorners();
}

template <class T>
void Mesh::AppendTo(const std::shared_ptr<Mesh>& target, const Matrix4<T>& matrix) const {
    Assert(target, "Mesh must not be NULL");
    if (target->polygonPoints != polygonPoints) RuntimeError("Mesh polygon vertices do not match.");
    target->NumberCorners();

    // By position rather than by iterator, since a mesh may be appended to itself.
    const size_t base = target->vertices.size(), vertexCount = vertices.size();
    const size_t indexBase = target->indices.size();
    const auto corners = ListCorners();
    target->data.vertices.resize(base + vertexCount);
    std::copy_n(vertices.begin(), vertexCount, target->data.vertices.begin() + base);
    for (const uint32_t corner : corners) target->data.indices.push_back(static_cast<uint32_t>(base + corner));

    if (matrix != Matrix4<T>()) TransformVertices(std::span(target->data.vertices).subspan(base), matrix, true);
    if (matrix.GetDeterminant() < 0) ReverseCorners(std::span(target->data.indices).subspan(indexBase), polygonPoints);
    target->EncloseVertices(base);
    target->ShapeChanged();
}

void Mesh::AddTo(const std::shared_ptr<Mesh>& target) const {
    AppendTo(target, Mat4());
}

void Mesh::AddTo(const std::shared_ptr<Mesh>& target, const Mat4& matrix) const {
    AppendTo(target, matrix);
}

void Mesh::AddTo(const std::shared_ptr<Mesh>& target, const Mat4& from, const Mat4& to) const {
    AppendTo(target, from == to ? Mat4() : to.Inverse() * from);
}

void Mesh::AddTo(const std::shared_ptr<Mesh>& target, const dMat4& matrix) const {
    AppendTo(target, matrix);
}

void Mesh::AddTo(const std::shared_ptr<Mesh>& target, const dMat4& from, const dMat4& to) const {
    AppendTo(target, from == to ? dMat4() : to.Inverse() * from);
}

std::shared_ptr<Mesh> Mesh::ConvertPolygons(MeshPrimitives size) const {
    const bool toQuads = polygonPoints == MESH_TRIANGLES && size == MESH_QUADS;
    if (!toQuads && !(polygonPoints == MESH_QUADS && size == MESH_TRIANGLES)) return nullptr;
    auto converted = toQuads ? TrianglesToQuads(*this) : QuadsToTriangles(*this);
    converted->data.bounds = bounds;
    return converted;
}

bool Mesh::BuildPickGeometry() {
    // The collider takes the side from which corners run clockwise for the front; a quad's run the other way.
    auto corners = ListCorners();
    if (polygonPoints == MESH_QUADS)
        for (size_t i = 0; i < corners.size(); i += 4) std::swap(corners[i + 1], corners[i + 3]);
    pickGeometry = std::make_shared<MeshCollider>();
    if (!pickGeometry->Build(vertices, corners, polygonPoints)) pickGeometry.reset();
    return pickGeometry != nullptr;
}

bool Mesh::Pick(const Vec3& p0, const Vec3& p1, PickInfo& result, float radius, bool closest, const Mat4& placement) {
    if (polygonPoints < MESH_TRIANGLES || (!pickGeometry && !BuildPickGeometry())) return false;
    if (!pickGeometry->Pick(p0, p1, radius, closest, result, placement)) return false;
    if (polygonPoints == MESH_QUADS) result.face /= 2;
    result.mesh = Self<Mesh>();
    return true;
}

} // namespace BrelkEngine
