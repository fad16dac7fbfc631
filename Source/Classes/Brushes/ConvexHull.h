#pragma once

#include "Classes/Brushes/Edge.h"
#include "Classes/Brushes/Face.h"
#include "Classes/Math/Aabb.h"

namespace BrelkEngine {

struct PickInfo;

namespace Core {

/// A convex polyhedron, for frustums, light volumes and brushes. Add vertices and faces, then call Update(),
/// OrientFaces() and BuildEdges(). All tests are in the hull's own space, and its surface counts as inside.
/// One thread at a time; the mesh operations belong to the main thread.
class ConvexHull : public Object {
public:
    ~ConvexHull() override;

    Aabb bounds;
    /// Positions may be overwritten in place; follow with Update().
    std::vector<Vec3> vertices;
    std::vector<std::shared_ptr<Face>> faces;
    std::vector<Edge> edges;

    /// From BuildMeshes(): every vertex and the ends of the visible edges, and all visible faces.
    std::shared_ptr<Mesh> pointMesh;
    std::shared_ptr<Mesh> solidMesh;
    /// From BuildSurfaces(): one mesh per material.
    std::vector<std::shared_ptr<Mesh>> surfaces;

    /// Returns the new vertex's index.
    int AddVertex(float x, float y, float z);
    Vec3 GetVertex(int index) const { return vertices.at(index); }
    /// With `update` the vertex also moves in the built meshes. Planes and bounds go stale.
    void SetVertex(int index, const Vec3& position, bool update = true);
    void SetVertex(int index, float x, float y, float z, bool update = true);

    std::shared_ptr<Face> AddFace();
    int CountFaces() const { return static_cast<int>(faces.size()); }
    std::shared_ptr<Face> GetFace(int index) const;
    /// The edge between two vertices in either order, or null. Valid until the next BuildEdges().
    Edge* FindEdge(int a, int b);

    /// Moves vertices and bounds; planes and meshes go stale.
    void Translate(float x, float y, float z);
    /// Scales about the centre of the bounds; planes go stale.
    void Scale(float x, float y, float z);

    /// Builds the edges if there are none, then updates planes and bounds.
    void Update();
    void UpdateBounds();
    void UpdatePlanes();
    /// Turns every face outwards.
    void OrientFaces();
    void BuildEdges();

    /// A deep copy, without the surfaces.
    std::shared_ptr<ConvexHull> Copy() const;

    /// Whether the point is at most `radius` in front of every face.
    bool ContainsPoint(const Vec3& point, float radius = 0) const;
    bool ContainsPoint(float x, float y, float z, float radius = 0) const;
    bool ContainsPoint(const dVec3& point, double radius) const;
    bool ContainsAabb(const Aabb& box) const;
    bool ContainsAabb(const dAabb& box) const;
    /// Whether vertices lie more than `tolerance` away on both sides.
    bool IntersectsPlane(const Plane& plane, float tolerance = 0) const;
    bool IntersectsLine(const Vec3& p0, const Vec3& p1) const;
    bool IntersectsAabb(const Aabb& box) const;
    /// False without a hull.
    bool IntersectsHull(const std::shared_ptr<ConvexHull>& other) const;

    /// Fills the position, normal and brush face of `pick` where the segment enters; from inside it never does.
    /// Faces whose material cannot be picked are skipped, and optionally those whose material casts no shadow.
    bool Pick(const Vec3& p0, const Vec3& p1, PickInfo& pick, bool shadowCastersOnly = false) const;
    /// The same: a hull's first hit is its closest, and the radius means nothing.
    bool Pick(const Vec3& p0, const Vec3& p1, PickInfo& pick, float /*radius*/, bool /*closest*/,
              bool shadowCastersOnly = false) const {
        return Pick(p0, p1, pick, shadowCastersOnly);
    }

    /// Builds the faces' meshes, the point mesh and the solid mesh. `matrix` is the owner's world matrix.
    void BuildMeshes(const Mat4& matrix);
    void UpdateTexCoords(const Mat4& matrix);
    /// Groups the visible faces that have a mesh by material.
    void BuildSurfaces();
    void ClearSurfaces();
    /// The index of the surface with that material, or -1.
    int FindSurface(const std::shared_ptr<Material>& material) const;

private:
    bool EntersThrough(const Face& face, const Vec3& p0, const Vec3& p1, Vec3& entry) const;
    bool ReachesInto(const ConvexHull& other) const;
};

} // namespace Core

std::shared_ptr<Core::ConvexHull> CreateConvexHull();

/// Finished hulls centred on the origin; the sizes are full extents along X, Y and Z.
/// The box has its four lower corners first, (-x, -z), (+x, -z), (+x, +z), (-x, +z), then the upper ones likewise.
std::shared_ptr<Core::ConvexHull> CreateBoxHull(float width, float height, float depth);
/// Slopes down towards +X.
std::shared_ptr<Core::ConvexHull> CreateWedgeHull(float width, float height, float depth);
/// The base's vertices come first and the apex last. Null below 3 sides.
std::shared_ptr<Core::ConvexHull> CreateConeHull(float width, float height, float depth, int sides);
/// Null below 3 sides.
std::shared_ptr<Core::ConvexHull> CreateCylinderHull(float width, float height, float depth, int sides);
/// Null below 4 segments.
std::shared_ptr<Core::ConvexHull> CreateSphereHull(float width, float height, float depth, int segments);

} // namespace BrelkEngine
