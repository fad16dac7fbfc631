#include "Classes/Brushes/Brush.h"

#include "Classes/Core/Report.h"
#include "Classes/Math/Transform.h"
#include "Classes/Math/Triangle.h"
#include "Classes/Models/Model.h"
#include "Classes/Scene/World.h"

namespace BrelkEngine {
namespace {

using Core::ConvexHull;

/// How far around a brush its neighbours are looked for, and how near their vertices must be to count as shared.
constexpr float NEIGHBOR_MARGIN = 0.1f;
constexpr float SHARED_VERTEX_DISTANCE = 0.01f;

/// A corner of a face, in the space of the brush that is being smoothed.
struct Corner {
    Vec3 position;
    Vec3 normal;
    const Face* face;
};

void CollectCorners(const Brush& brush, const Mat4& space, std::vector<Corner>& corners) {
    const Mat4 own = brush.GetMatrix(), toSpace = space.Inverse() * own;
    for (const auto& face : brush.GetHull()->faces) {
        const Vec3 normal = TransformPlane(face->plane, own, space).GetNormal();
        for (const int index : face->GetIndices())
            corners.push_back({toSpace * brush.GetVertex(index), normal, face.get()});
    }
}

void CollectBrushes(const std::shared_ptr<Entity>& entity, const Aabb& area, std::set<std::shared_ptr<Brush>>& found) {
    if (const auto brush = entity->As<Brush>(); brush && brush->GetBounds().IntersectsAabb(area)) found.insert(brush);
    for (const auto& kid : entity->GetKids())
        if (kid->GetBounds(BOUNDS_RECURSIVE).IntersectsAabb(area)) CollectBrushes(kid, area, found);
}

/// Whether a side of the polygon touches the solid.
bool TouchesOutline(const ConvexHull& hull, std::span<const Vec3> polygon) {
    for (size_t i = 0; i < polygon.size(); ++i)
        if (hull.IntersectsLine(polygon[i], polygon[(i + 1) % polygon.size()])) return true;
    return false;
}

/// From either side.
bool Pierces(const ConvexHull& hull, const Triangle& triangle) {
    return std::ranges::any_of(hull.edges, [&](const Core::Edge& edge) {
        const Vec3 &a = hull.vertices[edge.a], &b = hull.vertices[edge.b];
        Vec3 hit;
        return triangle.IntersectsLine(a, b, hit) || triangle.IntersectsLine(b, a, hit);
    });
}

bool TouchesMesh(const ConvexHull& hull, const Mesh& mesh, const Mat4& toHull) {
    std::vector<Vec3> points;
    for (const Vertex& vertex : mesh.vertices)
        if (hull.ContainsPoint(points.emplace_back(toHull * vertex.position))) return true;
    if (mesh.polygonPoints != MESH_TRIANGLES) return false;

    const auto corners = mesh.ListCorners();
    for (size_t i = 0; i < corners.size(); i += MESH_TRIANGLES) {
        const Vec3 ends[] = {points[corners[i]], points[corners[i + 1]], points[corners[i + 2]]};
        if (TouchesOutline(hull, ends) || Pierces(hull, Triangle(ends[0], ends[1], ends[2]))) return true;
    }
    return false;
}

/// Gives the points that a change has moved the coordinates that they had. `back` undoes the change.
Plane MoveTextureAxis(const Plane& axis, const Mat4& back) {
    const Vec3 direction = axis.GetNormal();
    return {back.i.xyz().Dot(direction), back.j.xyz().Dot(direction), back.k.xyz().Dot(direction),
            axis.w + back.GetPosition().Dot(direction)};
}

Mat4 TranslationBy(const Vec3& offset) {
    Mat4 translation;
    translation.SetPosition(offset);
    return translation;
}

} // namespace

bool Brush::ContainsPoint(const Vec3& point, double radius) const {
    return hull->ContainsPoint(matrix.Inverse() * point, static_cast<float>(radius));
}

bool Brush::Intersects(const std::shared_ptr<Brush>& other, const std::shared_ptr<Face>& face, float tolerance) const {
    Assert(other);
    const Mat4 toOwn = matrix.Inverse() * other->matrix, toOther = toOwn.Inverse();
    if (!face) {
        const auto moved = other->hull->Copy();
        for (Vec3& vertex : moved->vertices) vertex = toOwn * vertex;
        moved->Update();
        moved->OrientFaces(); // a mirrored space turns them inwards
        return hull->IntersectsHull(moved);
    }

    std::vector<Vec3> outline;
    for (const int index : face->GetIndices()) outline.push_back(toOwn * other->GetVertex(index));
    return TouchesOutline(*hull, outline) || std::ranges::any_of(hull->edges, [&](const Core::Edge& edge) {
               Vec3 hit;
               return face->plane.IntersectsLine(toOther * GetVertex(edge.a), toOther * GetVertex(edge.b), hit, true) &&
                      std::ranges::all_of(other->hull->faces, [&](const auto& side) {
                          return side == face || side->plane.DistanceToPoint(hit) <= tolerance;
                      });
           });
}

bool Brush::IntersectsModel(const std::shared_ptr<Model>& model) const {
    Assert(model);
    const Mat4 toOwn = matrix.Inverse() * model->GetMatrix();
    return std::ranges::any_of(model->lods[0]->meshes,
                               [&](const auto& mesh) { return TouchesMesh(*hull, *mesh, toOwn); });
}

void Brush::UpdateNormals() {
    ClearMeshes();
    if (std::ranges::any_of(hull->faces, [](const auto& face) { return !face->GetMesh(); })) hull->BuildMeshes(matrix);

    std::set<std::shared_ptr<Brush>> brushes = {Self<Brush>()};
    if (const auto home = GetWorld()) {
        const Aabb box = GetBounds(), area(box.min - NEIGHBOR_MARGIN, box.max + NEIGHBOR_MARGIN);
        for (const auto& entity : home->GetEntitiesInArea(area)) CollectBrushes(entity, area, brushes);
    }
    std::vector<Corner> corners;
    for (const auto& brush : brushes) CollectCorners(*brush, matrix, corners);

    const float threshold = smoothingAngle / 90 - 1;
    for (const auto& face : hull->faces) {
        const Vec3 flat = face->plane.GetNormal();
        for (int position = 0; position < face->CountVertices(); ++position) {
            const Vec3 point = GetVertex(face->GetVertex(position));
            Vec3 normal = flat;
            for (const Corner& corner : corners) {
                if (corner.face != face.get() && (corner.face->GetSmoothGroups() & face->GetSmoothGroups()) &&
                    corner.position.DistanceToPoint(point) < SHARED_VERTEX_DISTANCE &&
                    flat.Dot(corner.normal) >= threshold)
                    normal += corner.normal;
            }
            normal = normal.Normalize();
            face->SetVertexNormal(position, normal.x, normal.y, normal.z);
        }
    }
}

void Brush::MoveVertices(const Mat4& change) {
    for (int i = 0; i < std::ssize(hull->vertices); ++i) hull->SetVertex(i, change * GetVertex(i));
    if (change.GetDeterminant() < 0)
        for (const auto& face : hull->faces) face->Flip();
    HullChanged();
}

void Brush::TranslateVertices(float x, float y, float z) {
    MoveVertices(TranslationBy({x, y, z}));
}

void Brush::ScaleVertices(float x, float y, float z) {
    MoveVertices(Mat4::MakeScale({x, y, z}));
}

void Brush::ScaleAboutCenter(float x, float y, float z) {
    const Vec3 center = hull->bounds.center;
    MoveVertices(TranslationBy(center) * Mat4::MakeScale({x, y, z}) * TranslationBy(-center));
}

void Brush::CenterPivot() {
    const Mat4 before = matrix;
    SetPosition(GetBounds().center, true);
    MoveVertices(matrix.Inverse() * before);
}

void Brush::BakeTransform() {
    const Mat4 before = matrix;
    SetMatrix(Mat4());
    MoveVertices(matrix.Inverse() * before);
}

void Brush::BakeTextureRotation() {
    for (const auto& face : hull->faces) {
        face->FixTextureAxes(matrix);
        face->textureAxes = Face::RotateTextureAxes(face->textureAxes, face->GetTextureRotation().x);
        face->SetTextureRotation(0);
    }
}

void Brush::TransformTextureAxes(const Mat4& from, const Mat4& to) {
    const Mat4 back = from.Inverse() * to;
    for (const auto& face : hull->faces) {
        face->FixTextureAxes(matrix);

        // The constants of the axes belong to them as they are after the face's own rotation.
        const float rotation = face->GetTextureRotation().x;
        auto axes = Face::RotateTextureAxes(face->textureAxes, rotation);
        for (Plane& axis : axes) axis = MoveTextureAxis(axis, back);
        face->textureAxes = Face::RotateTextureAxes(axes, -rotation);
    }
}

void Brush::LockTextures(float x, float y, float z, TextureLockMode mode, bool usePivot, float px, float py, float pz) {
    if (mode == TEXTURELOCK_TRANSLATION) {
        for (const auto& face : hull->faces) {
            const auto [u, v] = face->GetMapping(matrix);
            const Vec2 offset = face->GetTextureOffset();
            face->SetTextureOffset(offset.x - u.GetNormal().Dot(Vec3(x, y, z)),
                                   offset.y - v.GetNormal().Dot(Vec3(x, y, z)));
        }
        return;
    }

    const Mat4 turn = mode == TEXTURELOCK_PITCH ? Mat4::MakeRotationX(x)
                      : mode == TEXTURELOCK_YAW ? Mat4::MakeRotationY(y)
                                                : Mat4::MakeRotationZ(z);
    const Mat4 space = usePivot ? TranslationBy({px, py, pz})
                                : Mat4(matrix.GetPosition(), matrix.GetQuaternion()); // scale comes first
    TransformTextureAxes(space * turn * space.Inverse(), Mat4());
}

} // namespace BrelkEngine
