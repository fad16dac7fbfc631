#pragma once

#include "Classes/Core/Object.h"
#include "Classes/Math/Aabb.h"

#include <cstdint>
#include <map>
#include <mutex>
#include <vector>

namespace BrelkEngine {

class Pixmap;

/// The numbers are those of collider files.
enum class ShapeKind : int {
    None = 0,
    Box = 1,
    Cylinder = 2,
    Cone = 3,
    Sphere = 4,
    ConvexHull = 5,
    Mesh = 6,
    Compound = 7,
    Heightfield = 8,
    Rectangle2D = 11, ///< Covers `offset` to `offset + size`.
    Circle2D = 12,    ///< Fills the square from `offset` to `offset + size.x`.
    Polygon2D = 13,   ///< The convex outline of its corners.
};

namespace Physics {

class CollisionShape;
struct HeightSamples;

/// What a collider is made of. The public fields are filled before the shape is shared and never written again, so any
/// thread may read them; the functions are safe from the physics threads of several worlds at once.
class PhysicsShape : public Object {
public:
    explicit PhysicsShape(ShapeKind kind = ShapeKind::None) : kind(kind) {}

    /// The solver's form of the shape at that scale, shared by everyone who uses it at the time. Never null.
    std::shared_ptr<const CollisionShape> GetCollision(const Vec3& scale);

    /// Write a rectangle of a height field, given row by row; what lies outside the grid is skipped. Post them to the
    /// physics thread. An elevation of 65535 is the full height, and a cell whose attribute is not 0 is a hole.
    void SetElevations(int x, int y, int columns, int rows, std::shared_ptr<std::vector<uint16_t>> values);
    void SetAttributes(int x, int y, int columns, int rows, std::shared_ptr<std::vector<uint8_t>> values);

    /// The samples of a height field, all 0 at first.
    std::shared_ptr<HeightSamples> GetSamples();

    /// The triangles of a box, a hull, a mesh or a compound's members that may reach into a box: three corners each,
    /// clockwise from the front. Other shapes have none.
    std::vector<Vec3> FindTriangles(const Aabb& area) const;

    /// Holds all of those triangles.
    const Aabb& GetSurfaceBounds() const;

    /// Whether the solvers can work with its size, offset, rotation and vertices.
    bool HasUsableNumbers() const;

    bool Is2D() const { return kind >= ShapeKind::Rectangle2D; }

    const ShapeKind kind;
    Vec3 size; ///< Round shapes give their diameter.
    Vec3 offset;
    Vec3 rotation; ///< Pitch, yaw and roll in degrees.

    /// Three floats for each point of a hull, nine for each triangle of a mesh, two for each corner of a polygon.
    std::vector<float> vertices;

    /// What contacts report for each triangle of a mesh. Unless there is one for each, they report its index.
    std::vector<int> faceAttributes;

    std::vector<std::shared_ptr<PhysicsShape>> subShapes;

    int gridWidth = 0; ///< Cells of a height field; it has one sample more each way.
    int gridHeight = 0;
    std::shared_ptr<Pixmap> heightData; ///< Only kept alive.

private:
    std::recursive_mutex mutex;
    std::map<Vec3, std::weak_ptr<const CollisionShape>> collisions; ///< By scale.
    std::shared_ptr<HeightSamples> samples;
    mutable std::once_flag surfaceMeasured;
    mutable Aabb surfaceBounds;
};

} // namespace Physics
} // namespace BrelkEngine
