#include "Classes/Brushes/Face.h"

#include "Classes/Brushes/ConvexHull.h"
#include "Classes/Core/Report.h"
#include "Classes/Materials/Material.h"
#include "Classes/Math/Transform.h"
#include "Classes/Models/Mesh.h"

#include <algorithm>

namespace BrelkEngine {

namespace {

constexpr double ORIENT_TOLERANCE = 0.001;

/// A texture of this size repeats once per unit.
constexpr float TEXELS_PER_UNIT = 1024;

void CheckTexCoordSet(int set) {
    if (set != 0 && set != 1) RuntimeError("Index out of range.");
}

template <class Range, class Value>
int IndexOf(const Range& range, const Value& value) {
    const auto found = std::ranges::find(range, value);
    return found == range.end() ? -1 : static_cast<int>(found - range.begin());
}

} // namespace

int Face::AddVertex(int hullIndex) {
    const auto owner = hull.lock();
    Assert(owner && static_cast<size_t>(hullIndex) < owner->vertices.size());
    indices.push_back(hullIndex);
    return CountVertices();
}

int Face::FindVertex(int hullIndex) const {
    return IndexOf(indices, hullIndex);
}

int Face::GetIndex() const {
    const auto owner = hull.lock();
    return owner ? IndexOf(owner->faces, shared_from_this()) : -1;
}

void Face::UpdatePlane() {
    const auto owner = hull.lock();
    plane = owner && indices.size() >= 3
                ? Plane(owner->GetVertex(indices[0]), owner->GetVertex(indices[1]), owner->GetVertex(indices[2]))
                : Plane();
}

void Face::Orient() {
    const auto owner = hull.lock();
    if (!owner) return;

    // Rounding can tilt a small face until some of the hull pokes through, so the deeper side decides.
    float front = 0, back = 0;
    for (const Vec3& vertex : owner->vertices) {
        front = Max(front, plane.DistanceToPoint(vertex));
        back = Max(back, -plane.DistanceToPoint(vertex));
    }
    if (front > ORIENT_TOLERANCE && front > back) Flip();
}

void Face::Flip() {
    plane = -plane;
    std::ranges::reverse(indices);
}

void Face::SetMaterial(std::shared_ptr<Material> value) {
    if (value == material) return;
    material = std::move(value);
    if (mesh) mesh->SetMaterial(material);
    if (const auto owner = hull.lock()) owner->ClearSurfaces();
}

void Face::SetTextureAxis(const Plane& axis, int index) {
    if (index != 0 && index != 1) RuntimeError("Index out of range");
    textureAxes[index] = axis;
}

void Face::CopyAppearance(const Face& source) {
    SetMaterial(source.material);
    textureAxes = source.textureAxes;
    textureOffset = source.textureOffset;
    textureScale = source.textureScale;
    textureRotation = source.textureRotation;
    smoothGroups = source.smoothGroups;
}

Vec2 Face::GetSizeFactor(const std::shared_ptr<Material>& material) {
    const Vec2 size = material ? Vec2(material->GetTextureSize().xy()) : Vec2();
    return size.x != 0 && size.y != 0 ? size / TEXELS_PER_UNIT : Vec2(1, 1);
}

Face::TextureAxes Face::ChooseTextureAxes(const Vec3& normal) {
    const Vec3 size = Abs(normal);
    const Plane down(0, -1, 0, 0);
    if (size.x > size.y && size.x > size.z) return {Plane(0, 0, Sign(normal.x), 0), down};
    if (size.y > size.z) return {Plane(Sign(normal.y), 0, 0, 0), Plane(0, 0, -1, 0)};
    return {Plane(-Sign(normal.z), 0, 0, 0), down};
}

Face::TextureAxes Face::RotateTextureAxes(const TextureAxes& axes, float degrees) {
    const float cos = Cos(degrees), sin = Sin(degrees);
    const Vec3 u = axes[0].GetNormal() * cos + axes[1].GetNormal() * sin;
    const Vec3 v = axes[1].GetNormal() * cos - axes[0].GetNormal() * sin;
    return {Plane(u.x, u.y, u.z, axes[0].w), Plane(v.x, v.y, v.z, axes[1].w)};
}

void Face::BuildMesh(const Mat4& matrix) {
    const auto owner = hull.lock();
    Assert(owner != nullptr);
    mesh = CreateMesh();
    for (const int index : indices) {
        const uint32_t vertex = mesh->AddVertex(owner->GetVertex(index), plane.GetNormal());
        if (vertex >= 2) mesh->AddPrimitive(0, vertex, vertex - 1, 0);
    }
    mesh->SetMaterial(material);
    UpdateTexCoords(matrix);
}

Face::TextureAxes Face::GetUnrotatedAxes(const Mat4& matrix) const {
    TextureAxes axes = ChooseTextureAxes(TransformPlane(plane, matrix, Mat4()).GetNormal());
    for (int axis = 0; axis < 2; ++axis)
        if (textureAxes[axis] != Plane()) axes[axis] = textureAxes[axis];
    return axes;
}

void Face::FixTextureAxes(const Mat4& matrix) {
    textureAxes = GetUnrotatedAxes(matrix);
}

Face::TextureAxes Face::GetMapping(const Mat4& matrix, const Vec2& materialScale) const {
    TextureAxes axes = RotateTextureAxes(GetUnrotatedAxes(matrix), textureRotation);
    const Vec2 repeat = textureScale * GetSizeFactor(material) * materialScale;
    for (int axis = 0; axis < 2; ++axis) {
        for (int i = 0; i < 4 && repeat[axis] != 0; ++i) axes[axis][i] /= repeat[axis];
        axes[axis].w += textureOffset[axis];
    }
    return axes;
}

void Face::UpdateTexCoords(const Mat4& matrix) {
    FixTextureAxes(matrix);
    if (!mesh) return;

    const auto [u, v] = GetMapping(matrix, material ? Vec2(material->GetMappingScale().xy()) : Vec2(1, 1));
    const auto surface = GetSurface();
    for (uint32_t i = 0; i < mesh->CountVertices(); ++i) {
        const Vec3 point = matrix * mesh->GetVertexPosition(i);
        const Vec2 texcoords(u.DistanceToPoint(point), v.DistanceToPoint(point));
        mesh->SetVertexTexCoords(i, texcoords);
        if (!surface) continue;
        surface->SetVertexTexCoords(surfaceBase + i, texcoords);
        surface->EditVertices()[surfaceBase + i].tangent = u.GetNormal();
    }
    mesh->UpdateTangents();
}

std::shared_ptr<Mesh> Face::GetSurface() const {
    const auto owner = hull.lock();
    return owner && static_cast<size_t>(surfaceIndex) < owner->surfaces.size() ? owner->surfaces[surfaceIndex]
                                                                               : nullptr;
}

template <class Edit>
void Face::EditCorner(int position, Edit edit) {
    Assert(mesh != nullptr);
    edit(*mesh, position);
    if (const auto owner = hull.lock(); owner && owner->solidMesh && solidBase >= 0)
        edit(*owner->solidMesh, solidBase + position);
    if (const auto surface = GetSurface()) edit(*surface, surfaceBase + position);
}

void Face::SetCornerPosition(int position, const Vec3& point) {
    if (!mesh || static_cast<uint32_t>(position) >= mesh->CountVertices()) return;
    EditCorner(position, [&](Mesh& target, uint32_t vertex) { target.SetVertexPosition(vertex, point); });
}

Vec2 Face::GetTexCoords(int position, int set) const {
    CheckTexCoordSet(set);
    Assert(mesh != nullptr);
    return mesh->GetVertexTexCoords(position, set);
}

void Face::SetTexCoords(int position, float u, float v, int set) {
    CheckTexCoordSet(set);
    EditCorner(position, [&](Mesh& target, uint32_t vertex) { target.SetVertexTexCoords(vertex, u, v, set); });
}

void Face::SetVertexNormal(int position, float x, float y, float z) {
    EditCorner(position, [&](Mesh& target, uint32_t vertex) { target.SetVertexNormal(vertex, x, y, z); });
}

std::shared_ptr<Face> Face::Copy() const {
    auto copy = std::make_shared<Face>(*this);
    if (mesh) copy->mesh = mesh->Copy();
    copy->legacyTexCoords.clear();
    copy->flagged = false;
    return copy;
}

} // namespace BrelkEngine
