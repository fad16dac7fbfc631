#include "Classes/Models/PickInfo.h"

#include "Classes/Models/Mesh.h"
#include "Classes/Scene/Entity.h"

namespace BrelkEngine {

void PickInfo::Set(std::shared_ptr<Entity> hitEntity, const Vec3& start, const Vec3& hitPosition, const Vec3& hitNormal,
                   std::shared_ptr<Mesh> hitMesh, int hitFace, std::weak_ptr<Object> hitExtra) {
    matrix = hitEntity->GetMatrix(true);
    entity = std::move(hitEntity);
    position = hitPosition;
    distance = start.DistanceToPoint(hitPosition);
    normal = hitNormal;
    mesh = std::move(hitMesh);
    face = hitFace;
    extra = std::move(hitExtra);
}

void PickInfo::CalculateTexCoords() {
    if (!mesh || mesh->polygonPoints < MESH_TRIANGLES) return;
    if (face < 0 || static_cast<uint32_t>(face) >= mesh->CountPrimitives()) return;

    const uint32_t a = mesh->GetPolygonVertex(face, 0);
    const uint32_t b = mesh->GetPolygonVertex(face, 1);
    const uint32_t c = mesh->GetPolygonVertex(face, 2);
    const Vec3 origin = mesh->GetVertexPosition(a);
    const Vec3 ab = mesh->GetVertexPosition(b) - origin;
    const Vec3 ac = mesh->GetVertexPosition(c) - origin;
    const Vec3 normal = ab.Cross(ac);
    if (normal.LengthSquared() == 0) return;

    // Barycentric weights of the hit, projected onto the polygon's plane.
    const Vec3 offset = TransformPoint(position, nullptr, entity) - origin;
    const float weightB = offset.Cross(ac).Dot(normal) / normal.LengthSquared();
    const float weightC = ab.Cross(offset).Dot(normal) / normal.LengthSquared();

    for (uint32_t set = 0; set < texcoords.size(); ++set) {
        const Vec2 first = mesh->GetVertexTexCoords(a, set);
        texcoords[set] = first + (mesh->GetVertexTexCoords(b, set) - first) * weightB +
                         (mesh->GetVertexTexCoords(c, set) - first) * weightC;
    }
}

} // namespace BrelkEngine
