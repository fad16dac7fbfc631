#pragma once

#include "Classes/Core/Json.h"
#include "Classes/Core/Object.h"
#include "Classes/Core/String.h"
#include "Classes/Core/WeakList.h"
#include "Classes/Materials/MaterialWearer.h"
#include "Classes/Math/Aabb.h"
#include "Classes/Math/Mat4.h"
#include "Classes/Models/Vertex.h"

#include <array>
#include <memory>
#include <span>
#include <vector>

namespace BrelkEngine {

class Material;
class MeshCollider;
class Model;
class Scene;
class Stream;
struct PickInfo;
namespace Core {
template <class T>
class SettingTable;
}
namespace Render {
class RenderMesh;
}

/// Points per polygon. Seen from the front, triangles list their corners clockwise and quads anticlockwise.
using MeshPrimitives = int;
inline constexpr MeshPrimitives MESH_POINTS = 1;
inline constexpr MeshPrimitives MESH_LINES = 2;
inline constexpr MeshPrimitives MESH_TRIANGLES = 3;
inline constexpr MeshPrimitives MESH_QUADS = 4;

/// Bits of PrimitiveInfo::flags. Bits 0 to 3 each mark one edge as a crease.
inline constexpr int PRIMITIVE_ALL_CREASES = 15;
inline constexpr int PRIMITIVE_FLAT = 16;

/// What tessellation needs to know about one polygon.
struct PrimitiveInfo {
    int flags = 0;
    Vec4 param = Vec4(0, 0, 0, 0); ///< reaches the GPU as four fractions
};

/// Renderable geometry: vertices, polygons of one size and a material. Main thread only.
///
/// Edits queue the mesh, and the next render uploads it once. Every index is always below the vertex count; passing
/// a vertex, polygon or index that does not exist raises a runtime error and changes nothing.
class Mesh : public Object, private MaterialWearer {
    struct Data {
        MeshPrimitives polygonPoints = MESH_TRIANGLES;
        std::vector<Vertex> vertices;
        std::vector<uint32_t> indices;
        std::vector<PrimitiveInfo> primitives;
        Aabb bounds;
        std::shared_ptr<Material> material;
    } data;
    std::shared_ptr<Render::RenderMesh> mirror;

public:
    /// What AddPrimitive() returns for a refused polygon.
    static constexpr uint32_t NO_PRIMITIVE = 0xFFFFFFFF;

    /// Use CreateMesh().
    explicit Mesh(MeshPrimitives polygonPoints);
    Mesh(const Mesh&) = delete;
    ~Mesh() override;

    WString name;
    std::shared_ptr<Object> editorData;

    const MeshPrimitives& polygonPoints = data.polygonPoints;
    const std::vector<Vertex>& vertices = data.vertices;
    const std::vector<uint32_t>& indices = data.indices;
    const std::vector<PrimitiveInfo>& primitives = data.primitives; ///< may be shorter than the polygon count
    const Aabb& bounds = data.bounds;
    const std::shared_ptr<Material>& material = data.material;

    /// The mirror; only commands posted to the rendering thread may touch it.
    const std::shared_ptr<Render::RenderMesh>& renderMesh = mirror;

    uint32_t CountVertices() const { return static_cast<uint32_t>(data.vertices.size()); }
    /// The number of polygons. In a mesh without indices, the vertices in their order are the corners.
    uint32_t CountPrimitives() const;
    /// The vertices of all polygons, one after the other, with or without indices.
    std::vector<uint32_t> ListCorners() const;
    Aabb GetBounds() const { return data.bounds; }

    /// Returns the new vertex's index. In a point mesh the vertex also becomes a point.
    uint32_t AddVertex(const Vertex& vertex);
    uint32_t AddVertex(const Vec3& position, const Vec3& normal = {}, const Vec2& texcoords = {},
                       float displacement = 1);
    uint32_t AddVertex(float x, float y, float z, float nx = 0, float ny = 0, float nz = 0, float u = 0, float v = 0,
                       float displacement = 1);
    /// Returns the first vertex that nearly matches, or adds one. Searches linearly.
    uint32_t AddUniqueVertex(const Vec3& position, const Vec3& normal, const Vec2& texcoords);
    /// Returns the position of the new index. Does not queue an upload.
    uint32_t AddIndice(uint32_t vertex);

    /// Append a quad, a triangle or a line, which must be the mesh's kind of polygon; `flags` is always last.
    /// They return the polygon's index, or NO_PRIMITIVE when it uses a vertex twice.
    uint32_t AddPrimitive(uint32_t a, uint32_t b, uint32_t c, uint32_t d, int flags);
    uint32_t AddPrimitive(uint32_t a, uint32_t b, uint32_t c, int flags);
    uint32_t AddPrimitive(uint32_t a, uint32_t b, int flags);

    Vec3 GetVertexPosition(uint32_t vertex) const;
    Vec3 GetVertexNormal(uint32_t vertex) const;
    Vec3 GetVertexTangent(uint32_t vertex) const;
    Vec4 GetVertexColor(uint32_t vertex) const;
    Vec2 GetVertexTexCoords(uint32_t vertex, uint32_t set = 0) const;

    /// Leaves the bounds as they are until UpdateBounds() or the next upload.
    void SetVertexPosition(uint32_t vertex, const Vec3& position);
    void SetVertexPosition(uint32_t vertex, float x, float y, float z);
    void SetVertexNormal(uint32_t vertex, const Vec3& normal);
    void SetVertexNormal(uint32_t vertex, float x, float y, float z);
    void SetVertexColor(uint32_t vertex, const Vec4& color);
    void SetVertexColor(uint32_t vertex, float r, float g, float b, float a);
    /// `set` is 0 or 1. Does not queue an upload.
    void SetVertexTexCoords(uint32_t vertex, const Vec2& texcoords, uint32_t set = 0);
    void SetVertexTexCoords(uint32_t vertex, float u, float v, uint32_t set = 0);
    /// Write access for bulk edits, valid until the next call on the mesh. Queues an upload; leaves the bounds.
    std::span<Vertex> EditVertices();

    uint32_t GetPolygonVertex(uint32_t polygon, uint32_t corner) const;
    int GetPrimitiveFlags(uint32_t polygon) const;
    /// These three do not queue an upload.
    void SetPolygonVertex(uint32_t polygon, uint32_t corner, uint32_t vertex);
    void SetIndice(uint32_t index, uint32_t vertex);
    void SetPrimitiveFlags(uint32_t polygon, int flags);

    /// Overwrites the first vertices; the count never changes.
    void SetVertices(const std::vector<Vertex>& source);
    /// Overwrites the first indices and zeroes the rest; the count never changes.
    void SetIndices(const std::vector<uint32_t>& source);
    /// Replaces all geometry. False, with nothing changed, when an index is out of range or a polygon is incomplete.
    bool SetGeometry(std::vector<Vertex> vertices, std::vector<uint32_t> indices,
                     std::vector<PrimitiveInfo> primitives = {});

    void SetMaterial(std::shared_ptr<Material> material);
    std::shared_ptr<Material> GetMaterial() const { return data.material; }
    /// Whether the bones of the model's skeleton move the vertices.
    void SetSkinned(bool skinned);
    bool GetSkinned() const { return skinned; }
    /// The render mask of the surface; -1 shows it to every camera.
    void SetSurfaceValue(int value);
    int GetSurfaceValue() const { return surfaceValue; }

    /// Copies geometry, material and skinning, but not the name or the surface value.
    std::shared_ptr<Mesh> Copy() const;
    /// A copy that differs in the material alone.
    std::shared_ptr<Mesh> CopyIn(std::shared_ptr<Material> material) const;
    /// For one of the models that share the mesh, to show it in another material: the mesh itself if it is in that, or
    /// else a twin, which all who ask for the same share.
    std::shared_ptr<Mesh> GetTwin(const std::shared_ptr<Material>& material);
    /// The mesh that this is a twin of, or itself.
    const Mesh& GetOriginal() const;
    /// Append this mesh's vertices and indices to a mesh of the same polygon size: unchanged, transformed by
    /// `matrix`, or carried from the space `from` into the space `to`.
    void AddTo(const std::shared_ptr<Mesh>& target) const;
    void AddTo(const std::shared_ptr<Mesh>& target, const Mat4& matrix) const;
    void AddTo(const std::shared_ptr<Mesh>& target, const Mat4& from, const Mat4& to) const;
    void AddTo(const std::shared_ptr<Mesh>& target, const dMat4& matrix) const;
    void AddTo(const std::shared_ptr<Mesh>& target, const dMat4& from, const dMat4& to) const;
    /// Triangles to quads or quads to triangles, without material or flags; null for any other pair of sizes.
    /// Only consecutive triangles that share an edge become a quad, and the rest are dropped.
    std::shared_ptr<Mesh> ConvertPolygons(MeshPrimitives size) const;

    /// Prints the first defect of the index array and returns false when there is one.
    bool Validate() const;

    void UpdateBounds();
    /// Brings the bounds of every model that shows the mesh up to date. Uploads do that too.
    void FitModels() const;
    /// The model has come to show the mesh.
    void AddModel(std::weak_ptr<Model> model) { models.Add(std::move(model)); }
    /// Adds the normals of the surrounding polygons to each vertex's normal and normalises the sum.
    void UpdateNormals();
    /// False for points and lines.
    bool UpdateTangents();
    /// Allows displacement only at the ends of edges that two polygons share.
    void UpdateDisplacementMask();
    /// Fills the polygon flags and the displacement normals, so that displaced seams stay closed.
    void UpdateCreases(float tolerance = 0.01f);
    /// Updates bounds, tangents and the displacement mask.
    void Rebuild();

    /// `sub` picks one of a quad's two triangles. For a line the result is its direction.
    Vec3 GetPolygonNormal(uint32_t polygon, int sub = 0) const;
    /// The mean of each triangle's longest edge; NaN without a triangle.
    float GetAverageEdgeLength() const;
    bool IsCreaseEdge(uint32_t a, uint32_t b, float tolerance) const;
    bool IsPolygonCurved(uint32_t polygon, float tolerance) const;
    bool IsPolygonFlat(uint32_t polygon) const;
    bool IsVertexOnCurvedPolygon(uint32_t vertex, float tolerance) const;

    /// Turns triangles or quads inside out. Does not queue an upload.
    void FlipNormals();
    void Transform(const Mat4& matrix);
    void Translate(float x, float y, float z);
    /// Angles in degrees.
    void Rotate(float pitch, float yaw, float roll);
    void Scale(float x, float y, float z);
    /// Moves the centre of the bounds to the origin on the chosen axes.
    void Center(bool x = true, bool y = true, bool z = true);

    /// Sweeps a sphere from `p0` to `p1` against the front of the mesh's triangles or quads, which `placement` brings
    /// into the space of the sphere. Fills the position, normal, polygon and mesh of `result`.
    bool Pick(const Vec3& p0, const Vec3& p1, PickInfo& result, float radius = 0, bool closest = false,
              const Mat4& placement = {});
    /// The pick geometry is a cache: Pick() builds it when needed, and edits of positions or indices drop it.
    bool BuildPickGeometry();
    void ClearPickGeometry() { pickGeometry.reset(); }
    const std::shared_ptr<MeshCollider>& GetPickGeometry() const { return pickGeometry; }

    /// What users set besides the material and the geometry.
    static const Core::SettingTable<Mesh>& GetSettings();

    /// Write and read the mesh's record in a scene file. The geometry goes to `side`, or without one into the record.
    /// Load() expects the right polygon size, and changes nothing when the record is damaged.
    bool Save(Json& record, const std::shared_ptr<Stream>& side, Scene& scene) const;
    bool Load(const Json& record, const std::shared_ptr<Stream>& side, const Scene& scene);

    /// Queues the mesh for the next UploadPending().
    void Finalize();
    /// Packs the geometry into GPU records and posts them to the mirror.
    void Upload();
    bool IsUploaded() const { return uploaded; }
    bool IsQueued() const { return queued; }
    /// Uploads every queued mesh that is still alive. Part of each world render.
    static void UploadPending();

private:
    /// The vertices of one polygon.
    struct Corners {
        std::array<uint32_t, MESH_QUADS> vertices;
        int count;

        const uint32_t* begin() const { return vertices.data(); }
        const uint32_t* end() const { return vertices.data() + count; }
        uint32_t operator[](uint32_t corner) const { return vertices[corner]; }
    };

    const Vertex& GetVertex(uint32_t vertex) const;
    Vertex& GetVertex(uint32_t vertex);
    Corners GetCorners(uint32_t polygon) const;
    uint32_t AddPolygon(std::initializer_list<uint32_t> corners, int flags);
    template <class T>
    void AppendTo(const std::shared_ptr<Mesh>& target, const Matrix4<T>& matrix) const;
    /// Gives a mesh that uses its vertices in their order an index for each corner.
    void NumberCorners();
    /// Widens the bounds over the vertices from `first` on; with 0 it starts afresh.
    void EncloseVertices(size_t first);
    void OnDisplacement() override;
    /// Call after positions or indices changed.
    void ShapeChanged();

    std::shared_ptr<MeshCollider> pickGeometry;
    WeakList<Model> models;         ///< some may no longer show the mesh
    std::shared_ptr<Mesh> original; ///< of a twin
    WeakList<Mesh> twins;           ///< of an original
    Aabb uploadedBounds;
    int surfaceValue = -1;
    bool skinned = false;
    bool uploaded = false;
    bool seamsUploaded = false; ///< the latest upload has looked for them
    bool queued = false;
};

/// Null when `polygonPoints` is not 1 to 4, an index is out of range or the last polygon is incomplete.
/// Move large arrays in.
std::shared_ptr<Mesh> CreateMesh(MeshPrimitives polygonPoints = MESH_TRIANGLES, std::vector<Vertex> vertices = {},
                                 std::vector<uint32_t> indices = {});

} // namespace BrelkEngine
