#pragma once

#include "Classes/Core/Object.h"
#include "Classes/Math/Mat4.h"
#include "Classes/Math/Plane.h"
#include "Classes/Math/Vector.h"

#include <array>
#include <memory>
#include <vector>

namespace BrelkEngine {

class Material;
class Mesh;
namespace Core {
class ConvexHull;
}

/// One polygon of a convex hull, with a material and a planar texture mapping. Made by ConvexHull::AddFace().
/// A "position" is a place in the face's own list of vertices.
class Face : public Object {
public:
    /// The U and V axes of a mapping: a direction in x, y, z and a constant in w.
    using TextureAxes = std::array<Plane, 2>;

    /// Through the first three vertices; stale after they move, until UpdatePlane().
    Plane plane;

    /// In world space, before rotation, scale and offset. A zero axis is chosen from the normal.
    TextureAxes textureAxes;
    /// One pair per vertex, as old map files store them.
    std::vector<Vec2> legacyTexCoords;

    /// Appends a vertex of the hull and returns the new count.
    int AddVertex(int hullIndex);
    int CountVertices() const { return static_cast<int>(indices.size()); }
    /// The hull's index of the vertex at a position.
    int GetVertex(int position) const { return indices.at(position); }
    const std::vector<int>& GetIndices() const { return indices; }
    /// The position of a hull vertex in this face, or -1.
    int FindVertex(int hullIndex) const;
    /// This face's place in its hull, or -1.
    int GetIndex() const;

    void UpdatePlane();
    /// Flips the face if part of the hull lies in front of it.
    void Orient();
    void Flip();

    /// A new material clears the hull's surfaces.
    void SetMaterial(std::shared_ptr<Material> material);
    const std::shared_ptr<Material>& GetMaterial() const { return material; }
    void Hide() { hidden = true; }
    void Show() { hidden = false; }
    bool GetHidden() const { return hidden; }
    void SetFlagged(bool value) { flagged = value; }
    bool GetFlagged() const { return flagged; }
    /// A bit mask; brushes smooth the normals of faces that share a bit.
    void SetSmoothGroups(int groups) { smoothGroups = groups; }
    int GetSmoothGroups() const { return smoothGroups; }

    void SetTextureOffset(float u, float v) { textureOffset = Vec2(u, v); }
    Vec2 GetTextureOffset() const { return textureOffset; }
    void SetTextureScale(float u, float v) { textureScale = Vec2(u, v); }
    Vec2 GetTextureScale() const { return textureScale; }
    void SetTextureRotation(float degrees) { textureRotation = degrees; }
    /// The angle in both components.
    Vec2 GetTextureRotation() const { return Vec2(textureRotation, textureRotation); }
    /// Index 0 is U and 1 is V.
    void SetTextureAxis(const Plane& axis, int index);
    Plane GetTextureAxis(int index) const { return textureAxes.at(index); }

    /// Takes over another face's material, mapping and smoothing groups.
    void CopyAppearance(const Face& source);

    /// The planes whose distances from a point in world space are its texture coordinates. `matrix` is the owner's.
    /// `materialScale` stretches the texture; what brushes draw has none.
    TextureAxes GetMapping(const Mat4& matrix, const Vec2& materialScale = Vec2(1, 1)) const;
    /// Settles the axes that are still to be chosen, which then no longer follow the normal.
    void FixTextureAxes(const Mat4& matrix);

    /// The units of length that a material's first texture covers at scale 1; (1, 1) for null.
    static Vec2 GetSizeFactor(const std::shared_ptr<Material>& material);
    /// The axes that project a texture along the dominant component of a normal.
    static TextureAxes ChooseTextureAxes(const Vec3& normal);
    /// Turns the directions of two axes within their plane.
    static TextureAxes RotateTextureAxes(const TextureAxes& axes, float degrees);

    /// Makes the face's own mesh. `matrix` is the owner's world matrix, since textures are mapped in world space.
    void BuildMesh(const Mat4& matrix);
    /// Null until BuildMesh().
    const std::shared_ptr<Mesh>& GetMesh() const { return mesh; }
    /// Fixes the texture axes and applies the mapping to the mesh, if there is one.
    void UpdateTexCoords(const Mat4& matrix);
    /// The hull surface that holds this face, or -1.
    int GetSurfaceIndex() const { return surfaceIndex; }

    /// These need the mesh. The setters also write the copies in the hull's solid mesh and surface.
    Vec2 GetTexCoords(int position, int set = 0) const;
    void SetTexCoords(int position, float u, float v, int set = 0);
    void SetVertexNormal(int position, float x, float y, float z);

    /// A face of the same hull that is not in its list, with a mesh of its own.
    std::shared_ptr<Face> Copy() const;

private:
    friend class Core::ConvexHull;

    /// Calls edit(mesh, vertex) for each copy of a corner: in the face's mesh, the solid mesh and the surface.
    template <class Edit>
    void EditCorner(int position, Edit edit);
    void SetCornerPosition(int position, const Vec3& point);
    TextureAxes GetUnrotatedAxes(const Mat4& matrix) const;
    std::shared_ptr<Mesh> GetSurface() const;

    std::weak_ptr<Core::ConvexHull> hull;
    std::vector<int> indices;
    std::shared_ptr<Mesh> mesh;
    std::shared_ptr<Material> material;
    Vec2 textureOffset = Vec2(0, 0);
    Vec2 textureScale = Vec2(1, 1);
    float textureRotation = 0;
    int smoothGroups = 0;
    int surfaceIndex = -1;
    int surfaceBase = -1; // the face's first vertex in its surface
    int solidBase = -1;   // and in the hull's solid mesh
    bool hidden = false;
    bool flagged = false;
};

} // namespace BrelkEngine
