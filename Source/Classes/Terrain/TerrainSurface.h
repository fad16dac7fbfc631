#pragma once

#include "Classes/Terrain/HeightField.h"
#include "Classes/Terrain/MaterialLayers.h"

namespace BrelkEngine {

class Collider;
class Terrain;
namespace Physics {
class PhysicsThreadManager;
}

/// The slots of a terrain's material.
enum TerrainTexture : int {
    TERRAIN_NORMALS = 1,
    TERRAIN_HOLES = 2,
    TERRAIN_HEIGHTS = 3,
    TERRAIN_MATERIAL_NUMBERS = 6,
    TERRAIN_MATERIAL_WEIGHTS = 7,
    TERRAIN_SECOND_NORMALS = 8, ///< Spare, for custom shader families.
};

/// All that a terrain shares with its instances: the samples, the textures and the collider that mirror them, and the
/// regions in which those are out of date.
class TerrainSurface {
public:
    /// A size of 0 gives a surface without material or collider.
    explicit TerrainSurface(const iVec2& size);

    HeightField field;
    MaterialLayers layers;
    std::shared_ptr<Pixmap> normalMap;
    Vec3 normalScale{1, 1, 1}; ///< The normal map shows the grid stretched by this.
    std::shared_ptr<Material> material;
    std::shared_ptr<Collider> collider;
    std::vector<std::weak_ptr<Terrain>> terrains;

    /// Where the textures are out of date, and where the collider is.
    SampleRegions staleHeights, staleNormals, staleHoles, staleLayers;
    SampleRegions staleCollisionHeights, staleCollisionHoles;

    void UpdateTextures();
    void UpdateCollider(Physics::PhysicsThreadManager& thread);

    /// Compresses the weight texture and lets go of the maps that only edits need. A later edit makes them anew.
    void Compact();

    /// For a sample of the grid; from the normal map where that is made for this scale.
    Vec3 GetNormal(int x, int y, const Vec3& scale) const;

private:
    void UpdateNormals(SampleRegion region);
    void UpdateLayers(SampleRegion region);
    /// Creates the texture from the whole map unless the slot has a suitable one.
    void Upload(TerrainTexture slot, const std::shared_ptr<Pixmap>& map, const SampleRegion& region);
};

} // namespace BrelkEngine
