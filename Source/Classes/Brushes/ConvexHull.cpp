#include "Classes/Brushes/ConvexHull.h"

#include "Classes/Core/Report.h"
#include "Classes/Materials/Material.h"
#include "Classes/Models/Mesh.h"
#include "Classes/Models/PickInfo.h"

#include <algorithm>
#include <map>

namespace BrelkEngine::Core {

namespace {

/// How far in front of a neighbouring face a point of the surface may lie.
constexpr float SURFACE_TOLERANCE = 0.0001f;
constexpr int BOX_CORNERS = 8;

} // namespace

ConvexHull::~ConvexHull() {
    ClearSurfaces();
}

int ConvexHull::AddVertex(float x, float y, float z) {
    vertices.emplace_back(x, y, z);
    return static_cast<int>(vertices.size()) - 1;
}

void ConvexHull::SetVertex(int index, const Vec3& position, bool update) {
    vertices.at(index) = position;
    if (pointMesh && static_cast<uint32_t>(index) < pointMesh->CountVertices())
        pointMesh->SetVertexPosition(index, position);
    if (!update) return;
    for (const auto& face : faces)
        if (const int corner = face->FindVertex(index); corner >= 0) face->SetCornerPosition(corner, position);
}

void ConvexHull::SetVertex(int index, float x, float y, float z, bool update) {
    SetVertex(index, Vec3(x, y, z), update);
}

std::shared_ptr<Face> ConvexHull::AddFace() {
    auto face = std::make_shared<Face>();
    face->hull = Self<ConvexHull>();
    return faces.emplace_back(std::move(face));
}

std::shared_ptr<Face> ConvexHull::GetFace(int index) const {
    if (index < 0 || index >= CountFaces()) RuntimeError("Face index out of range.");
    return faces[index];
}

Edge* ConvexHull::FindEdge(int a, int b) {
    const auto edge = std::ranges::find_if(
        edges, [&](const Edge& other) { return std::minmax(other.a, other.b) == std::minmax(a, b); });
    return edge == edges.end() ? nullptr : &*edge;
}

void ConvexHull::Translate(float x, float y, float z) {
    const Vec3 offset(x, y, z);
    for (Vec3& vertex : vertices) vertex += offset;
    bounds = Aabb(bounds.min + offset, bounds.max + offset);
}

void ConvexHull::Scale(float x, float y, float z) {
    for (size_t i = 0; i < vertices.size(); ++i)
        SetVertex(static_cast<int>(i), bounds.center + (vertices[i] - bounds.center) * Vec3(x, y, z));
    UpdateBounds();
}

void ConvexHull::Update() {
    if (edges.empty()) BuildEdges();
    UpdatePlanes();
    UpdateBounds();
}

void ConvexHull::UpdateBounds() {
    if (!vertices.empty()) bounds.min = bounds.max = vertices.front();
    for (const Vec3& vertex : vertices) {
        bounds.min = Min(bounds.min, vertex);
        bounds.max = Max(bounds.max, vertex);
    }
    bounds.Update();
}

void ConvexHull::UpdatePlanes() {
    for (const auto& face : faces) face->UpdatePlane();
}

void ConvexHull::OrientFaces() {
    for (const auto& face : faces) face->Orient();
}

void ConvexHull::BuildEdges() {
    edges.clear();
    std::map<std::pair<int, int>, size_t> known;
    for (const auto& face : faces) {
        const auto& corners = face->indices;
        if (corners.size() < 2) continue;
        for (size_t i = 0; i < corners.size(); ++i) {
            const int a = corners[i], b = corners[(i + 1) % corners.size()];
            Assert(static_cast<size_t>(a) < vertices.size());
            const auto [entry, isNew] = known.emplace(std::minmax(a, b), edges.size());
            if (isNew)
                edges.push_back({a, b, face, nullptr});
            else
                edges[entry->second].secondFace = face;
        }
    }
}

std::shared_ptr<ConvexHull> ConvexHull::Copy() const {
    auto copy = CreateConvexHull();
    copy->bounds = bounds;
    copy->vertices = vertices;

    std::map<std::shared_ptr<Face>, std::shared_ptr<Face>> copyOf;
    for (const auto& face : faces) {
        copyOf[face] = copy->faces.emplace_back(face->Copy());
        copy->faces.back()->hull = copy;
    }
    for (const Edge& edge : edges)
        copy->edges.push_back({edge.a, edge.b, copyOf[edge.firstFace], copyOf[edge.secondFace]});

    if (pointMesh) copy->pointMesh = pointMesh->Copy();
    if (solidMesh) copy->solidMesh = solidMesh->Copy();
    copy->ClearSurfaces();
    return copy;
}

bool ConvexHull::ContainsPoint(const Vec3& point, float radius) const {
    for (const auto& face : faces)
        if (face->plane.DistanceToPoint(point) > radius) return false;
    return true;
}

bool ConvexHull::ContainsPoint(float x, float y, float z, float radius) const {
    return ContainsPoint(Vec3(x, y, z), radius);
}

bool ConvexHull::ContainsPoint(const dVec3& point, double radius) const {
    return ContainsPoint(Vec3(point), static_cast<float>(radius));
}

bool ConvexHull::ContainsAabb(const Aabb& box) const {
    for (int corner = 0; corner < BOX_CORNERS; ++corner)
        if (!ContainsPoint(box.GetCorner(corner))) return false;
    return true;
}

bool ConvexHull::ContainsAabb(const dAabb& box) const {
    return ContainsAabb(Aabb(box));
}

bool ConvexHull::IntersectsPlane(const Plane& plane, float tolerance) const {
    return std::ranges::any_of(vertices, [&](const Vec3& v) { return plane.DistanceToPoint(v) < -tolerance; }) &&
           std::ranges::any_of(vertices, [&](const Vec3& v) { return plane.DistanceToPoint(v) > tolerance; });
}

bool ConvexHull::EntersThrough(const Face& face, const Vec3& p0, const Vec3& p1, Vec3& entry) const {
    return face.plane.IntersectsLine(p0, p1, entry) && std::ranges::all_of(faces, [&](const auto& other) {
               return other.get() == &face || other->plane.DistanceToPoint(entry) <= SURFACE_TOLERANCE;
           });
}

bool ConvexHull::IntersectsLine(const Vec3& p0, const Vec3& p1) const {
    if (!bounds.IntersectsLine(p0, p1)) return false;
    if (ContainsPoint(p0) || ContainsPoint(p1)) return true;
    Vec3 entry;
    return std::ranges::any_of(faces, [&](const auto& face) { return EntersThrough(*face, p0, p1, entry); });
}

bool ConvexHull::IntersectsAabb(const Aabb& box) const {
    if (!bounds.IntersectsAabb(box)) return false;

    // Culling calls this for every octree node, so most boxes should leave here: wholly in front of some face.
    for (const auto& face : faces) {
        const float reach = Abs(face->plane.GetNormal()).Dot(box.size) / 2;
        if (face->plane.DistanceToPoint(box.center) > reach + SURFACE_TOLERANCE) return false;
    }

    if (ContainsPoint(box.center)) return true;
    for (int corner = 0; corner < BOX_CORNERS; ++corner)
        if (ContainsPoint(box.GetCorner(corner))) return true;
    if (std::ranges::any_of(vertices, [&](const Vec3& vertex) { return box.IntersectsPoint(vertex); })) return true;

    for (int corner = 0; corner < BOX_CORNERS; ++corner)
        for (const int axisBit : {1, 2, 4})
            if (!(corner & axisBit) && IntersectsLine(box.GetCorner(corner), box.GetCorner(corner | axisBit)))
                return true;
    return std::ranges::any_of(
        edges, [&](const Edge& edge) { return box.IntersectsLine(vertices[edge.a], vertices[edge.b]); });
}

bool ConvexHull::ReachesInto(const ConvexHull& other) const {
    return std::ranges::any_of(vertices, [&](const Vec3& vertex) { return other.ContainsPoint(vertex); }) ||
           std::ranges::any_of(
               edges, [&](const Edge& edge) { return other.IntersectsLine(vertices[edge.a], vertices[edge.b]); });
}

bool ConvexHull::IntersectsHull(const std::shared_ptr<ConvexHull>& other) const {
    return other && bounds.IntersectsAabb(other->bounds) && (ReachesInto(*other) || other->ReachesInto(*this));
}

bool ConvexHull::Pick(const Vec3& p0, const Vec3& p1, PickInfo& pick, bool shadowCastersOnly) const {
    for (const auto& face : faces) {
        const auto& material = face->material;
        if (material && (!material->GetSpareFlag() || (shadowCastersOnly && !material->GetShadow()))) continue;
        Vec3 entry;
        if (!EntersThrough(*face, p0, p1, entry)) continue;
        pick.extra = face;
        pick.position = entry;
        pick.normal = face->plane.GetNormal();
        return true;
    }
    return false;
}

void ConvexHull::BuildMeshes(const Mat4& matrix) {
    solidMesh = CreateMesh();
    for (const auto& face : faces) {
        if (face->mesh)
            face->UpdateTexCoords(matrix);
        else
            face->BuildMesh(matrix);
        face->solidBase = face->hidden ? -1 : static_cast<int>(solidMesh->CountVertices());
        if (!face->hidden) face->mesh->AddTo(solidMesh);
    }

    pointMesh = CreateMesh(MESH_POINTS);
    for (const Vec3& vertex : vertices) pointMesh->AddVertex(vertex);
    for (const Edge& edge : edges) {
        if (edge.firstFace->hidden && (!edge.secondFace || edge.secondFace->hidden)) continue;
        pointMesh->AddIndice(edge.a);
        pointMesh->AddIndice(edge.b);
    }
}

void ConvexHull::UpdateTexCoords(const Mat4& matrix) {
    for (const auto& face : faces) face->UpdateTexCoords(matrix);
}

void ConvexHull::BuildSurfaces() {
    ClearSurfaces();
    for (const auto& face : faces) {
        if (face->hidden || !face->mesh) continue;
        face->surfaceIndex = FindSurface(face->material);
        if (face->surfaceIndex < 0) {
            face->surfaceIndex = static_cast<int>(surfaces.size());
            surfaces.emplace_back(CreateMesh())->SetMaterial(face->material);
        }
        const auto& surface = surfaces[face->surfaceIndex];
        face->surfaceBase = static_cast<int>(surface->CountVertices());
        face->mesh->AddTo(surface);
    }
}

void ConvexHull::ClearSurfaces() {
    surfaces.clear();
    for (const auto& face : faces) face->surfaceIndex = face->surfaceBase = -1;
}

int ConvexHull::FindSurface(const std::shared_ptr<Material>& material) const {
    const auto surface = std::ranges::find(surfaces, material, &Mesh::GetMaterial);
    return surface == surfaces.end() ? -1 : static_cast<int>(surface - surfaces.begin());
}

} // namespace BrelkEngine::Core
