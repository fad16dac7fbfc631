#pragma once

#include "Classes/Math/Mat4.h"
#include "Classes/Math/Vector.h"

#include <array>
#include <functional>
#include <memory>

namespace BrelkEngine {

class Entity;
class Mesh;
class Object;

/// Decides whether an entity and its descendants take part in a pick. Empty accepts all.
using PickFilter = std::function<bool(std::shared_ptr<Entity> entity, std::shared_ptr<Object> extra)>;

/// The result of a ray pick. Positions and normals are in world space.
struct PickInfo {
    bool success = false;
    Vec3 position;
    float distance = -1; ///< From the start of the segment; -1 without a hit.
    Mat4 matrix;         ///< Global matrix of `entity` at the time of the pick.
    Vec3 normal;
    std::array<Vec2, 2> texcoords{};
    std::shared_ptr<Entity> entity;
    std::shared_ptr<Mesh> mesh;  ///< Null unless the entity picks by mesh.
    std::weak_ptr<Object> extra; ///< A further object of the hit, such as the face of a brush.
    int face = -1;               ///< Index of the polygon in `mesh`.

    /// For an entity that has been hit: fills everything but `success` and `texcoords`.
    void Set(std::shared_ptr<Entity> hitEntity, const Vec3& start, const Vec3& hitPosition, const Vec3& hitNormal,
             std::shared_ptr<Mesh> hitMesh = {}, int hitFace = -1, std::weak_ptr<Object> hitExtra = {});

    /// Fills `texcoords` from the first three corners of the hit polygon; does nothing without one.
    void CalculateTexCoords();
};

} // namespace BrelkEngine
