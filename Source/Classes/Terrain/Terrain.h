#pragma once

#include "Classes/Files/Flags.h"
#include "Classes/Scene/Entity.h"
#include "Classes/Terrain/SampleRegion.h"

namespace BrelkEngine {

class Pixmap;
class TerrainPatch;
class TerrainSurface;
namespace Navigation {
struct Surface;
}

/// A height field with painted materials and holes. Main thread only.
///
/// Sample (x, y) lies at (x - width / 2, height, y - height / 2) in the terrain's space, with heights from 0 to 1; the
/// scale gives it its real size. Cell (x, y) reaches from that sample to (x + 1, y + 1). Edits outside the grid or of
/// a static terrain are ignored. The others are drawn by the next World::Render() and felt from the next
/// World::Update().
class Terrain : public Entity {
    const std::shared_ptr<TerrainSurface> surface; ///< Shared with instances.

public:
    static constexpr int MIN_RESOLUTION = 64;
    static constexpr int MAX_RESOLUTION = 4096;

    /// A terrain without samples. Use CreateTerrain().
    Terrain();
    explicit Terrain(std::shared_ptr<TerrainSurface> surface);

    const iVec2& resolution;
    /// 16 bits to a sample; null until a height is above 0.
    const std::shared_ptr<Pixmap>& heightmap;
    /// X and Z of the normals in red and green, as last drawn; null while the terrain is flat, and once it is static.
    const std::shared_ptr<Pixmap>& normalMap;
    /// Carries the data textures, and gives unpainted ground its colour.
    const std::shared_ptr<Material>& material;

    // Heights (TerrainHeights.cpp). An elevation is a height times the vertical scale, above the terrain's position.

    /// Takes an R16 image of the terrain's resolution. False, with nothing changed, for any other.
    bool LoadHeightmap(const WString& path, int flags = LOAD_DEFAULT);

    void SetHeight(int x, int y, float height);
    void SetElevation(int x, int y, float elevation);
    void SetElevation(const iVec2& sample, float elevation) { SetElevation(sample.x, sample.y, elevation); }

    /// Outside the grid the ground reads as level, at height 0.
    float GetHeight(int x, int y) const;
    float GetHeight(const iVec2& sample) const { return GetHeight(sample.x, sample.y); }
    float GetElevation(int x, int y) const;
    float GetElevation(const iVec2& sample) const { return GetElevation(sample.x, sample.y); }
    /// Smoothed over the neighbours. It takes the terrain's scale into account, but not its rotation.
    Vec3 GetNormal(int x, int y) const;
    Vec3 GetNormal(const iVec2& sample) const { return GetNormal(sample.x, sample.y); }
    /// In degrees.
    float GetSlope(int x, int y) const;
    float GetSlope(const iVec2& sample) const { return GetSlope(sample.x, sample.y); }

    /// The same for the triangle above or below a point of the world. The normal is in world space.
    float GetElevation(const Vec3& point) const;
    float GetElevation(float x, float y, float z) const { return GetElevation(Vec3(x, y, z)); }
    Vec3 GetNormal(const Vec3& point) const;
    Vec3 GetNormal(float x, float y, float z) const { return GetNormal(Vec3(x, y, z)); }
    float GetSlope(float x, float y, float z) const;
    /// `point` holds X and Z.
    float GetSlope(const Vec2& point) const { return GetSlope(point.x, matrix.GetPosition().y, point.y); }

    // Two fractions are no sample, but X and Z of a point that wants a vector.
    template <std::floating_point Number>
    float GetElevation(Number x, Number z) const = delete;
    template <std::floating_point Number>
    Vec3 GetNormal(Number x, Number z) const = delete;
    template <std::floating_point Number>
    float GetSlope(Number x, Number z) const = delete;

    /// A hole is not drawn, and bodies and picks pass through it.
    void SetHole(int x, int y, bool hole);
    bool GetHole(int x, int y) const;

    // For code that writes into `heightmap` itself. These announce a rectangle of samples, which the next Render()
    // draws and the next Update() takes over; the setters do it by themselves.

    void InvalidateHeights(int x, int y, int width, int height);
    void InvalidateCollision(int x, int y, int width, int height);
    void InvalidateHoles(int x, int y, int width, int height);
    void InvalidateMaterialIndices(int x, int y, int width, int height);
    void InvalidateMaterialWeights(int x, int y, int width, int height);
    void InvalidateMaterialList() { QueueRenderUpdate(); }
    void InvalidateRegion(int /*x*/, int /*y*/, int /*width*/, int /*height*/) { QueueRenderUpdate(); }

    /// Recomputes normals now, instead of with the next frame.
    void UpdateNormals(int x, int y, int width, int height);
    void UpdateNormals() { UpdateNormals(0, 0, resolution.x, resolution.y); }

    /// Brings the form in which shaders read the painting up to date now.
    void PackMaterialLayers(int x, int y, int width, int height);

    /// With PICK_MESH, tests the ground from above and ignores the radius.
    bool Pick(const Vec3& start, const Vec3& end, PickInfo& info, float radius = 0, bool closest = false,
              bool recursive = true, const PickFilter& filter = {}, const std::shared_ptr<Object>& extra = {}) override;

    /// What navigation meshes see of the ground under a box in the terrain's space.
    Navigation::Surface GetNavigationSurface(const Aabb& area) const;

    /// The cells under a box, holes included, all in the terrain's space. Null when there are none.
    std::shared_ptr<Mesh> BuildMesh(const Aabb& area) const;

    // Materials

    /// Paints one sample, or with null erases it; `normalize` has its other materials give way. A sample that has four
    /// others stays as it is. False for an ignored edit and for a 256th material.
    bool SetMaterial(int x, int y, std::shared_ptr<Material> layer, float weight = 1, bool normalize = true);
    /// Replaces all painting.
    void SetMaterial(std::shared_ptr<Material> layer, bool recursive = false) override;
    std::vector<std::shared_ptr<Material>> GetMaterials(int x, int y) const;
    float GetMaterialWeight(int x, int y, const std::shared_ptr<Material>& layer) const;

    // The entity

    /// Full detail reaches this far from the camera, and each coarser level twice as far as the one before.
    void SetLodDistance(float distance);

    /// The child models that draw the ground, column by column. None without a world.
    const std::vector<std::shared_ptr<TerrainPatch>>& GetPatches() const { return patches; }

    void SetShadows(bool value) override;
    void SetRenderMask(unsigned mask) override;
    void UpdateBounds(int flags = BOUNDS_ALL) override;

    /// Also ends editing, and compresses the material weights.
    void MakeStatic() override;

    /// A copy is flat and unpainted. An instance shares heights, painting and holes, so an edit of one shows in all.
    /// Neither takes the children along. Null for a static terrain.
    std::shared_ptr<Entity> CopyInto(std::shared_ptr<World> world, bool recursive = true, bool start = true) override;
    std::shared_ptr<Entity> InstantiateInto(std::shared_ptr<World> world, bool recursive = true,
                                            bool start = true) override;

    /// For the world: send the edits since the last call to the rendering thread and to the physics thread.
    void UpdateRender();
    void UpdateCollision();

protected:
    Aabb ComputeLocalBounds() override;
    bool TransformGeometry(const Mat4&) override { return false; } // a grid cannot take up a scale

private:
    friend class World;
    friend std::shared_ptr<Terrain> CreateTerrain(std::shared_ptr<World> world, int width, int height);

    void Initialize(const std::shared_ptr<World>& home);
    void CreatePatches(const std::shared_ptr<World>& home);
    bool IsEditable(int x, int y) const;
    /// The part of a rectangle that lies on the grid; empty for a static terrain.
    SampleRegion GetEditableRegion(int x, int y, int width, int height) const;
    /// The global scale, or the last one that bounds were made for where rounding is all that tells them apart.
    Vec3 GetSteadyScale() const;
    /// Sets how high the terrain's own box reaches.
    void SetTop(float top);

    /// The cells under a box in the terrain's space, each named after its first sample.
    SampleRegion FindCells(const Aabb& area) const;

    /// Between the terrain's space and that of its HeightField.
    Vec3 GetGridOffset() const { return Vec3(resolution.x / 2, 0, resolution.y / 2); }
    Vec3 GetWorldNormal(const std::array<Vec3, 3>& face) const;

    // Edits on their way (TerrainUpdate.cpp)

    /// These record an edit, for the terrain and all that share its surface.
    void InvalidateHeights(const SampleRegion& region);
    void InvalidateHoles(int x, int y, bool hole);
    void InvalidateMaterialWeights(const SampleRegion& cells); ///< And with them the materials' numbers.

    /// These tell one terrain of it.
    void NoteHeights(const SampleRegion& region);
    void NoteHole(int x, int y, bool hole);
    void NoteShapeChange();
    void NoteCollision(const SampleRegion& region);
    void InvalidateCollision();
    void QueueRenderUpdate();

    int GetPatchIndex(int column, int row) const;
    void UpdatePatchBounds();
    void SendRecord();

    std::vector<std::shared_ptr<TerrainPatch>> patches;
    SampleRegions changedGround;               ///< Since the last UpdateCollision().
    std::set<std::pair<int, int>> boundsQueue; ///< Column and row of the patches whose heights changed.
    Vec3 lastScale{1, 1, 1};
    bool normalsStale = false;
    bool shadowsStale = false;
    PendingMark renderMark, collisionMark;
};

/// A flat terrain. Null unless each side is a power of two from 64 to 4096. `world` may be null.
std::shared_ptr<Terrain> CreateTerrain(std::shared_ptr<World> world, int width, int height);
std::shared_ptr<Terrain> CreateTerrain(std::shared_ptr<World> world, const iVec2& size);

} // namespace BrelkEngine
