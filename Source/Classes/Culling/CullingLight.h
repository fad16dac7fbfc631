#pragma once

#include "Classes/Culling/CullingCamera.h"
#include "Classes/Culling/LightDescriptor.h"

namespace BrelkEngine::Culling {

class ConvexVolume;
class LightGrid;

/// The culling thread's mirror of a light. Cameras collect it for their light grids, and it culls its shadow casters
/// when a camera sees it and its shadows are out of date.
class CullingLight : public CullingCamera {
public:
    explicit CullingLight(const Core::LightDescriptor& descriptor);

    /// A light does not join the world's cameras.
    void SetWorld(const std::shared_ptr<CullingWorld>& value) override { CullingNode::SetWorld(value); }
    void Release() override;

    void SetDescriptor(const Core::LightDescriptor& value) { descriptor = value; }
    void InvalidateShadows() { shadows.Invalidate(); }

    /// The rendering thread has drawn the light's part of a list, with all things where that pass has seen them.
    void SetDrawn(uint64_t serial) { shadows.SetDrawn(serial); }

    /// Makes a box light a shadow cascade of this directional light. Cameras no longer collect it.
    void AddCascade(std::shared_ptr<CullingLight> cascade);

    LightKind GetKind() const { return descriptor.kind; }
    void AssignToLightGrid(LightGrid& grid) const;

    /// Adds the light's list to the pass when its shadows are out of date; likewise for its cascades. `tessellation` is
    /// that of the camera and `eye` its position, so that surfaces cast the shadows that suit them.
    void CullShadows(const CullingWorld& culledWorld, const CullingPass& pass, float tessellation, const Vec3& eye);

protected:
    void Visit(CullingView& view) override;

private:
    Mat4 GetSpace() const { return descriptor.GetSpace(matrix); }

    /// In world space. Point and directional lights have none.
    ConvexVolume GetVolume() const;
    ConvexVolume GetShadowVolume() const;

    /// What casts all of its shadows where pixels ask this cascade and no farther one.
    ConvexVolume GetDecidedVolume() const;

    /// The same for one shadow map. A cascade leaves out what only casts shadows inside the `nearer` one.
    void CullShadowMap(const CullingWorld& culledWorld, const CullingPass& pass, float newTessellation,
                       const Vec3& newEye, const CullingLight* nearer = nullptr);

    Core::LightDescriptor descriptor;
    std::vector<std::shared_ptr<CullingLight>> cascades;
    bool isCascade = false;
    ShadowState shadows;
    float tessellation = 0; // of the latest look
    Vec3 eye;               // likewise; only cascades serve a single camera, and follow it
    uint64_t culledSerial = 0;
};

} // namespace BrelkEngine::Culling
