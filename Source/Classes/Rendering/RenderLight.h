#pragma once

#include "Classes/Culling/LightDescriptor.h"
#include "Classes/Rendering/RenderCamera.h"
#include "Classes/Rendering/TextureUser.h"
#include "Classes/Rendering/Vulkan/TextureSlots.h"

namespace BrelkEngine::Culling {
class CullingLight;
}

namespace BrelkEngine::Render {

/// The rendering thread's mirror of a light: a camera whose render target is its shadow map, or for a probe the cube
/// that captures its surroundings. It appears in a visibility list only when that picture must be drawn again.
class RenderLight : public RenderCamera, public TextureUser, public SlotWaiter {
public:
    RenderLight(const Core::LightDescriptor& descriptor, int shadowMapSize);

    void Initialize(const std::shared_ptr<RenderWorld>& world) override;
    void Release() override;
    void SetShadows(bool value) override;
    void SetStatic(bool value) override;

    /// The kind never changes.
    void SetDescriptor(const Core::LightDescriptor& value);

    /// The edge in texels.
    void SetShadowMapSize(int size);

    /// Has the shadow map drawn again once a camera sees the light.
    void InvalidateShadows();

    /// Until it hears of the pass that has seen the latest change, the culling thread keeps listing the light.
    void ReportDrawn(uint64_t cullingSerial);

    /// Makes a directional light serve one camera.
    void SetCamera(const std::shared_ptr<RenderCamera>& camera);

    /// Appends a box light as the next shadow cascade of a directional light. It then lights nothing itself.
    void AddChildLight(const std::shared_ptr<RenderLight>& light);

    /// Makes a probe filter its cubes from a given cube texture instead of capturing the scene; null returns to that.
    void SetTexture(const std::shared_ptr<RenderTexture>& texture);

    const Core::LightDescriptor& GetDescriptor() const { return descriptor; }

    /// Depth only, but for a probe, which has mipmapped colour too. Six layers for the cube kinds.
    const std::shared_ptr<RenderBuffer>& GetShadowBuffer() const { return settings.renderTarget; }

    /// A static light's cache of the depth of static casters, laid out like the shadow buffer; else null.
    const std::shared_ptr<RenderBuffer>& GetStaticShadowBuffer() const { return staticShadowBuffer; }

    /// Whether this frame must draw the list's static batches into the cache before copying from it.
    bool NeedsStaticShadowRefresh() const { return staticShadowBuffer && cachedCasters != staticCasters; }

    /// A probe's given cube texture, or null when it captures the scene into its shadow buffer.
    const std::shared_ptr<RenderTexture>& GetBakedTexture() const { return bakedTexture; }

    /// What a probe's capture is filtered into: a full-size cube with mipmaps, and a half-size cube without.
    const std::shared_ptr<RenderTexture>& GetSpecularCube() const { return specularCube; }
    const std::shared_ptr<RenderTexture>& GetDiffuseCube() const { return diffuseCube; }

    /// False for a hidden light and for one that has nothing to draw into or to filter from.
    bool NeedsRender() const override;
    void Render(const RenderBuffer& window, const Culling::CameraVisibilityList& list) override;
    void FinishRender(uint64_t cullingSerial) override;
    bool OnNewPixels(const RenderTexture& texture) override;
    bool OnFreeSlot() override;

    DetailView GetDetailView(float height) const override;

    LightRecord GetLightRecord() const;

protected:
    Mat4 GetRecordMatrix() const override { return descriptor.GetSpace(GetMatrix()); }
    void UpdateRecord() override;

private:
    int CountSlots() const;
    std::shared_ptr<Culling::CullingLight> GetCullingLight() const;
    void CreateShadowMap();
    void CreateProbeCubes(int edge);
    bool HasRoomForShadowMap();
    void ApplyDescriptor();
    void ReleaseShadowMap();
    /// Fixes the views that the shadow map is drawn, and later sampled, with.
    void UpdateProjection();

    Core::LightDescriptor descriptor;
    int shadowMapSize;
    bool castShadows = true;
    std::vector<std::shared_ptr<RenderLight>> childLights;
    std::weak_ptr<RenderCamera> servedCamera; ///< of a directional light and its cascades

    std::shared_ptr<RenderBuffer> staticShadowBuffer;
    uint64_t staticCasters = 0;
    std::optional<uint64_t> cachedCasters;
    std::shared_ptr<RenderTexture> bakedTexture, specularCube, diffuseCube;

    // The light as it was when its shadow map was drawn.
    Mat4 capturedMatrix;
    Vec2 capturedRange;
    std::array<Mat4, CUBE_FACE_COUNT> projectionView;
};

} // namespace BrelkEngine::Render
