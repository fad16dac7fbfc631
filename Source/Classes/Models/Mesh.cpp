#include "Classes/Models/Mesh.h"

#include "Classes/Core/Report.h"
#include "Classes/Core/ThreadManager.h"
#include "Classes/Materials/Material.h"
#include "Classes/Rendering/RenderMesh.h"

#include <algorithm>
#include <numeric>

namespace BrelkEngine {

namespace {

bool AllBelow(std::span<const uint32_t> values, size_t limit) {
    return std::ranges::all_of(values, [&](uint32_t value) { return value < limit; });
}

bool HasRepeat(std::span<const uint32_t> corners) {
    for (size_t i = 1; i < corners.size(); ++i)
        for (size_t j = 0; j < i; ++j)
            if (corners[i] == corners[j]) return true;
    return false;
}

void CheckTexCoordSet(uint32_t set) {
    if (set > 1) RuntimeError("Index out of range");
}

} // namespace

std::shared_ptr<Mesh> CreateMesh(MeshPrimitives polygonPoints, std::vector<Vertex> vertices,
                                 std::vector<uint32_t> indices) {
    if (polygonPoints < MESH_POINTS || polygonPoints > MESH_QUADS) return nullptr;
    auto mesh = std::make_shared<Mesh>(polygonPoints);
    return mesh->SetGeometry(std::move(vertices), std::move(indices)) ? mesh : nullptr;
}

Mesh::Mesh(MeshPrimitives polygonPoints) : mirror(std::make_shared<Render::RenderMesh>(polygonPoints)) {
    data.polygonPoints = polygonPoints;
}

Mesh::~Mesh() {
    if (material) material->RemoveWearer(*this);
    Post(&Render::RenderMesh::CancelUpload, renderMesh);
    Render::RenderMesh::GetThreadManager()->Release(std::move(mirror));
}

uint32_t Mesh::CountPrimitives() const {
    return static_cast<uint32_t>((indices.empty() ? vertices.size() : indices.size()) / polygonPoints);
}

std::vector<uint32_t> Mesh::ListCorners() const {
    std::vector<uint32_t> corners = indices;
    corners.resize(size_t{CountPrimitives()} * polygonPoints);
    if (indices.empty()) std::iota(corners.begin(), corners.end(), 0);
    return corners;
}

void Mesh::ShapeChanged() {
    ClearPickGeometry();
    Finalize();
}

const Vertex& Mesh::GetVertex(uint32_t vertex) const {
    Assert(vertex < vertices.size());
    return data.vertices[vertex];
}

Vertex& Mesh::GetVertex(uint32_t vertex) {
    Assert(vertex < vertices.size());
    return data.vertices[vertex];
}

Mesh::Corners Mesh::GetCorners(uint32_t polygon) const {
    Assert(polygon < CountPrimitives());
    Corners corners{{}, polygonPoints};
    const size_t first = size_t(polygon) * polygonPoints;
    for (int i = 0; i < polygonPoints; ++i)
        corners.vertices[i] = indices.empty() ? uint32_t(first + i) : indices[first + i];
    return corners;
}

uint32_t Mesh::AddVertex(const Vertex& vertex) {
    const uint32_t index = CountVertices();
    data.vertices.push_back(vertex);
    EncloseVertices(index);
    if (polygonPoints == MESH_POINTS) data.indices.push_back(index);
    ShapeChanged();
    return index;
}

uint32_t Mesh::AddVertex(const Vec3& position, const Vec3& normal, const Vec2& texcoords, float displacement) {
    return AddVertex(Vertex(position, normal, texcoords, displacement));
}

uint32_t Mesh::AddVertex(float x, float y, float z, float nx, float ny, float nz, float u, float v,
                         float displacement) {
    return AddVertex(Vec3(x, y, z), Vec3(nx, ny, nz), Vec2(u, v), displacement);
}

uint32_t Mesh::AddUniqueVertex(const Vec3& position, const Vec3& normal, const Vec2& texcoords) {
    constexpr float MAX_DISTANCE = 0.01f, MIN_COSINE = 0.99f;
    const auto match = std::ranges::find_if(vertices, [&](const Vertex& vertex) {
        return vertex.position.DistanceToPoint(position) <= MAX_DISTANCE && vertex.normal.Dot(normal) >= MIN_COSINE &&
               vertex.texcoords.xy().DistanceToPoint(texcoords) <= MAX_DISTANCE;
    });
    if (match != vertices.end()) return static_cast<uint32_t>(match - vertices.begin());
    return AddVertex(position, normal, texcoords);
}

uint32_t Mesh::AddIndice(uint32_t vertex) {
    Assert(vertex < vertices.size());
    ClearPickGeometry();
    data.indices.push_back(vertex);
    return static_cast<uint32_t>(indices.size() - 1);
}

uint32_t Mesh::AddPolygon(std::initializer_list<uint32_t> corners, int flags) {
    if (std::ssize(corners) != polygonPoints) RuntimeError("Wrong number of polygon indices.");
    if (HasRepeat(corners)) {
        Print("Error: Polygon uses same vertex multiple times");
        return NO_PRIMITIVE;
    }
    Assert(AllBelow(corners, vertices.size()));

    data.indices.insert(indices.end(), corners);
    data.primitives.resize(CountPrimitives());
    data.primitives.back().flags = flags;
    ShapeChanged();
    return CountPrimitives() - 1;
}

uint32_t Mesh::AddPrimitive(uint32_t a, uint32_t b, uint32_t c, uint32_t d, int flags) {
    return AddPolygon({a, b, c, d}, flags);
}

uint32_t Mesh::AddPrimitive(uint32_t a, uint32_t b, uint32_t c, int flags) {
    return AddPolygon({a, b, c}, flags);
}

uint32_t Mesh::AddPrimitive(uint32_t a, uint32_t b, int flags) {
    return AddPolygon({a, b}, flags);
}

Vec3 Mesh::GetVertexPosition(uint32_t vertex) const {
    return GetVertex(vertex).position;
}

Vec3 Mesh::GetVertexNormal(uint32_t vertex) const {
    return GetVertex(vertex).normal;
}

Vec3 Mesh::GetVertexTangent(uint32_t vertex) const {
    return GetVertex(vertex).tangent;
}

Vec4 Mesh::GetVertexColor(uint32_t vertex) const {
    return GetVertex(vertex).color;
}

Vec2 Mesh::GetVertexTexCoords(uint32_t vertex, uint32_t set) const {
    const Vec4& texcoords = GetVertex(vertex).texcoords;
    CheckTexCoordSet(set);
    return set == 0 ? texcoords.xy() : Vec2(texcoords.z, texcoords.w);
}

void Mesh::SetVertexPosition(uint32_t vertex, const Vec3& position) {
    GetVertex(vertex).position = position;
    ShapeChanged();
}

void Mesh::SetVertexPosition(uint32_t vertex, float x, float y, float z) {
    SetVertexPosition(vertex, Vec3(x, y, z));
}

void Mesh::SetVertexNormal(uint32_t vertex, const Vec3& normal) {
    GetVertex(vertex).normal = normal;
    Finalize();
}

void Mesh::SetVertexNormal(uint32_t vertex, float x, float y, float z) {
    SetVertexNormal(vertex, Vec3(x, y, z));
}

void Mesh::SetVertexColor(uint32_t vertex, const Vec4& color) {
    GetVertex(vertex).color = color;
    Finalize();
}

void Mesh::SetVertexColor(uint32_t vertex, float r, float g, float b, float a) {
    SetVertexColor(vertex, Vec4(r, g, b, a));
}

void Mesh::SetVertexTexCoords(uint32_t vertex, const Vec2& texcoords, uint32_t set) {
    SetVertexTexCoords(vertex, texcoords.x, texcoords.y, set);
}

void Mesh::SetVertexTexCoords(uint32_t vertex, float u, float v, uint32_t set) {
    CheckTexCoordSet(set);
    Vec4& texcoords = GetVertex(vertex).texcoords;
    texcoords[2 * set] = u;
    texcoords[2 * set + 1] = v;
}

std::span<Vertex> Mesh::EditVertices() {
    ShapeChanged();
    return data.vertices;
}

uint32_t Mesh::GetPolygonVertex(uint32_t polygon, uint32_t corner) const {
    Assert(corner < uint32_t(polygonPoints));
    return GetCorners(polygon)[corner];
}

void Mesh::SetPolygonVertex(uint32_t polygon, uint32_t corner, uint32_t vertex) {
    Assert(polygon < CountPrimitives() && corner < uint32_t(polygonPoints) && vertex < vertices.size());
    NumberCorners();
    SetIndice(polygon * polygonPoints + corner, vertex);
}

void Mesh::SetIndice(uint32_t index, uint32_t vertex) {
    Assert(index < indices.size() && vertex < vertices.size());
    data.indices[index] = vertex;
    ClearPickGeometry();
}

int Mesh::GetPrimitiveFlags(uint32_t polygon) const {
    Assert(polygon < primitives.size());
    return primitives[polygon].flags;
}

void Mesh::SetPrimitiveFlags(uint32_t polygon, int flags) {
    Assert(polygon < primitives.size());
    data.primitives[polygon].flags = flags;
}

void Mesh::SetVertices(const std::vector<Vertex>& source) {
    if (source.size() > vertices.size()) RuntimeError("Vertex array too big");
    if (&source != &vertices) std::ranges::copy(source, data.vertices.begin());
    UpdateBounds();
    ShapeChanged();
}

void Mesh::SetIndices(const std::vector<uint32_t>& source) {
    if (source.size() > indices.size()) RuntimeError("Indice array too big");
    Assert(AllBelow(source, vertices.size()));
    const size_t count = indices.size();
    data.indices = source;
    data.indices.resize(count);
    ShapeChanged();
}

bool Mesh::SetGeometry(std::vector<Vertex> newVertices, std::vector<uint32_t> newIndices,
                       std::vector<PrimitiveInfo> newPrimitives) {
    if (newIndices.size() % polygonPoints != 0 || !AllBelow(newIndices, newVertices.size())) return false;
    data.vertices = std::move(newVertices);
    data.indices = std::move(newIndices);
    data.primitives = std::move(newPrimitives);
    data.primitives.resize(std::min<size_t>(primitives.size(), CountPrimitives()));
    UpdateBounds();
    ClearPickGeometry();
    if (uploaded) Finalize();
    return true;
}

void Mesh::SetMaterial(std::shared_ptr<Material> value) {
    if (value == material) return;
    if (material) material->RemoveWearer(*this);
    if (value) value->AddWearer(*this);
    data.material = std::move(value);
    if (material && material->IsDisplacing()) OnDisplacement();
    Post(&Render::RenderMesh::SetMaterial, renderMesh, material ? material->GetRenderMaterial() : nullptr);
}

void Mesh::SetSkinned(bool value) {
    if (value == skinned) return;
    skinned = value;
    Finalize();
    Post(&Render::RenderMesh::SetSkinned, renderMesh, value);
}

void Mesh::SetSurfaceValue(int value) {
    if (value == surfaceValue) return;
    surfaceValue = value;
    Post(&Render::RenderMesh::SetRenderMask, renderMesh, static_cast<uint32_t>(value));
}

std::shared_ptr<Mesh> Mesh::Copy() const {
    auto copy = CreateMesh(polygonPoints);
    copy->data.vertices = vertices;
    copy->data.indices = indices;
    copy->data.primitives = primitives;
    copy->data.bounds = bounds;
    copy->SetSkinned(skinned);
    copy->SetMaterial(material);
    copy->Finalize();
    return copy;
}

std::shared_ptr<Mesh> Mesh::CopyIn(std::shared_ptr<Material> value) const {
    auto copy = Copy();
    copy->name = name;
    copy->SetSurfaceValue(surfaceValue);
    copy->SetMaterial(std::move(value));
    return copy;
}

std::shared_ptr<Mesh> Mesh::GetTwin(const std::shared_ptr<Material>& wanted) {
    if (original) return original->GetTwin(wanted);
    if (material == wanted) return Self<Mesh>();
    for (auto& twin : twins.Lock())
        if (twin->material == wanted) return std::move(twin);
    auto twin = CopyIn(wanted);
    twin->original = Self<Mesh>();
    twins.Add(twin);
    return twin;
}

const Mesh& Mesh::GetOriginal() const {
    return original ? *original : *this;
}

bool Mesh::Validate() const {
    const auto fail = [](const char* message) {
        Print(message);
        return false;
    };
    if (indices.size() % polygonPoints != 0) return fail("Error: Invalid mesh indices array size.");
    for (uint32_t polygon = 0; polygon < indices.size() / polygonPoints; ++polygon) {
        if (!AllBelow(GetCorners(polygon), vertices.size())) return fail("Error: Indice out of range.");
        if (HasRepeat(GetCorners(polygon))) return fail("Error: Polygon uses vertex more than once.");
    }
    return true;
}

} // namespace BrelkEngine
