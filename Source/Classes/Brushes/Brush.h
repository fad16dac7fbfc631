#pragma once

#include "Classes/Brushes/ConvexHull.h"
#include "Classes/Scene/Entity.h"

namespace BrelkEngine {

/// What LockTextures() makes up for.
enum TextureLockMode : int {
    TEXTURELOCK_TRANSLATION = 0,
    TEXTURELOCK_PITCH = 1,
    TEXTURELOCK_YAW = 2,
    TEXTURELOCK_ROLL = 3,
};

/// A convex solid with a material and a texture mapping for each face. Add vertices and faces, then call Build().
/// Vertices are in the brush's own space, while textures are mapped in world space.
class Brush : public Entity {
public:
    /// Use CreateBrush().
    Brush();

    /// Degrees. UpdateNormals() blends the faces whose normals have a dot product of at least angle / 90 - 1.
    float smoothingAngle = 45;

    /// Whether the reader of legacy maps may merge the faces into the level's shared models.
    bool collapse = true;

    const std::shared_ptr<Core::ConvexHull>& GetHull() const { return hull; }

    /// What is drawn: one mesh per material. Empty until Build().
    const std::vector<std::shared_ptr<Mesh>>& GetMeshes() const { return meshes; }

    /// Returns the new vertex's index.
    int AddVertex(float x, float y, float z) { return hull->AddVertex(x, y, z); }
    int AddVertex(const Vec3& point) { return AddVertex(point.x, point.y, point.z); }
    int AddVertex(const dVec3& point) { return AddVertex(Vec3(point)); }

    /// The first vertex nearer to the point than `tolerance`, or else a new one.
    int FindVertex(const Vec3& point, float tolerance);
    Vec3 GetVertex(int index) const { return hull->GetVertex(index); }
    void SetVertex(int index, float x, float y, float z);

    std::shared_ptr<Face> AddFace();
    int CountFaces() const { return hull->CountFaces(); }
    std::shared_ptr<Face> GetFace(int index) const { return hull->GetFace(index); }

    /// Turns the faces outwards and makes meshes, bounds and collider. Call it after any edit.
    void Build();
    void ClearMeshes();

    /// Appends a face of this brush to a triangle mesh, in the brush's space or with `global` in world space.
    void AddFaceTo(const Face& face, Mesh& mesh, bool global) const;

    /// Sets a collider around the hull's point mesh; false without one. See ConvexHull::BuildMeshes().
    bool BuildCollider();
    using Entity::BuildCollider;

    /// A mesh for tools to fill, one per material and made on first request. It is not drawn.
    std::shared_ptr<Mesh> GetSurfaceMesh(const std::shared_ptr<Material>& material);

    /// Derives the faces' mappings afresh and applies them to the faces' own meshes, where they have one.
    void UpdateTexCoords();

    // Slicing (BrushSlicing.cpp)

    /// Writes the parts behind and in front of a plane in world space into two empty brushes, of which one may be null,
    /// and closes them with a face that looks like `capFace`. False, with nothing changed, unless vertices lie more
    /// than `tolerance` away on both sides.
    bool Slice(const Plane& plane, const std::shared_ptr<Brush>& back, const std::shared_ptr<Brush>& front,
               const std::shared_ptr<Face>& capFace = {}, float tolerance = 0.001f) const;

    /// Gives `target` a face of those of its vertices, which lie in the plane in any order. False below three.
    static bool AddPolygon(const Plane& plane, const std::vector<int>& indices, const std::shared_ptr<Brush>& target,
                           const std::shared_ptr<Face>& templateFace = {});

    // Queries and tools (BrushTools.cpp). The tools change the hull; what is drawn follows with the next Build().

    /// The point is in world space.
    bool ContainsPoint(const Vec3& point, double radius = 0) const;

    /// Whether the other brush, or only the given face of it, touches this one.
    bool Intersects(const std::shared_ptr<Brush>& other, const std::shared_ptr<Face>& face = {},
                    float tolerance = 0.001f) const;
    bool IntersectsModel(const std::shared_ptr<Model>& model) const;

    /// Smooths the normals of the faces' own meshes, also across touching brushes, where smoothing groups share a bit.
    void UpdateNormals();

    void TranslateVertices(float x, float y, float z);
    void ScaleVertices(float x, float y, float z);
    void ScaleAboutCenter(float x, float y, float z);

    /// These two move the entity's origin and leave the solid where it is.
    void CenterPivot();
    void BakeTransform();

    /// These, and LockTextures(), work on the faces' axes, and fix those that would follow the normal.
    void BakeTextureRotation();
    void TransformTextureAxes(const Mat4& from, const Mat4& to);

    /// Keeps the textures in place on a brush that moves by (x, y, z), or turns by one of them in degrees: about its
    /// origin, or with `usePivot` about the point (px, py, pz).
    void LockTextures(float x, float y, float z, TextureLockMode mode = TEXTURELOCK_TRANSLATION, bool usePivot = false,
                      float px = 0, float py = 0, float pz = 0);

    void Remove() override;
    void SetMaterial(std::shared_ptr<Material> material, bool recursive = false) override;
    void UpdateBounds(int flags = BOUNDS_ALL) override;

    void GatherMeshes(std::vector<std::shared_ptr<Mesh>>& gathered, const std::shared_ptr<Entity>& space, bool separate,
                      bool recursive) override;

    /// With PICK_MESH, finds the face that the segment enters by; the radius is ignored.
    bool Pick(const Vec3& start, const Vec3& end, PickInfo& info, float radius = 0, bool closest = false,
              bool recursive = true, const PickFilter& filter = {}, const std::shared_ptr<Object>& extra = {}) override;

    /// A copy is built afresh; an instance shares the meshes until either is built again.
    std::shared_ptr<Entity> CopyInto(std::shared_ptr<World> world, bool recursive = true, bool start = true) override;
    std::shared_ptr<Entity> InstantiateInto(std::shared_ptr<World> world, bool recursive = true,
                                            bool start = true) override;

protected:
    Aabb ComputeLocalBounds() override { return hull->bounds; }
    bool TransformGeometry(const Mat4&) override { return false; }

private:
    void AddMesh(std::shared_ptr<Mesh> mesh);
    void CopyTo(Brush& target, CopyMode mode) const;
    void MoveVertices(const Mat4& change);
    void HullChanged();

    std::shared_ptr<Core::ConvexHull> hull = CreateConvexHull();
    std::vector<std::shared_ptr<Mesh>> meshes;
    std::vector<std::shared_ptr<Mesh>> surfaceMeshes;
};

/// An empty brush. `world` may be null.
std::shared_ptr<Brush> CreateBrush(const std::shared_ptr<World>& world);

/// A built box, centred on its origin.
std::shared_ptr<Brush> CreateBoxBrush(const std::shared_ptr<World>& world, float width, float height, float depth);

} // namespace BrelkEngine
