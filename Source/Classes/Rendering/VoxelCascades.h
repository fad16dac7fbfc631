#pragma once

#include "Classes/Math/Vector.h"

#include <memory>
#include <optional>
#include <vector>

namespace BrelkEngine::Render {

class RenderCamera;
class RenderMaterial;
class RenderTexture;

/// Nested cubes of voxels that follow a camera, each with an orthographic camera and the volume textures to draw the
/// scene into. Rendering thread only.
class VoxelCascades {
public:
    static constexpr int MAX_LEVELS = 8;

    struct Level {
        std::shared_ptr<RenderCamera> camera;
        std::shared_ptr<RenderMaterial> material; ///< textures 0 to 5 hold colour per direction, 6 the occupancy
        float voxelSize = 0;
        std::optional<iVec3> cell; ///< its centre in voxels, always a multiple of 8
        bool needsRender = true;
    };

    /// Working images that all cascades of one resolution share.
    struct SharedImages {
        std::shared_ptr<RenderTexture> volume, slice;
    };

    /// `resolution` is the voxels per edge and `voxelSize` that of the innermost level.
    VoxelCascades(RenderCamera& parent, int resolution, float voxelSize, int levelCount, int value);
    VoxelCascades(const VoxelCascades&) = delete;
    ~VoxelCascades();

    /// Moves each level whose cell the position has left, and marks it for drawing.
    void Follow(const Vec3& position);

    /// Marks every level for drawing, as when a shadow has changed.
    void InvalidateCascades();

    std::vector<Level>& GetLevels() { return levels; }
    const SharedImages& GetSharedImages() const { return *sharedImages; }
    float GetVoxelSize() const { return voxelSize; }
    int GetValue() const { return value; }

    /// The node id of the innermost level's camera, or -1.
    int GetFirstID() const;

private:
    Level MakeLevel(RenderCamera& parent, int index, int levelCount) const;
    static void UpdateCascadePosition(Level& level, const Vec3& position);

    const int resolution;
    const float voxelSize;
    const int value;
    const std::shared_ptr<const SharedImages> sharedImages;
    std::vector<Level> levels;
};

} // namespace BrelkEngine::Render
