#pragma once

#include "Classes/Rendering/CameraTargets.h"
#include "Classes/Rendering/RenderNode.h"

namespace BrelkEngine::Culling {
class CullingCamera;
struct CameraVisibilityList;
struct Lens;
} // namespace BrelkEngine::Culling

namespace BrelkEngine::Render {

class VoxelCascades;

/// How a camera draws; the device layer reads this.
struct CameraSettings {
    CameraProjectionMode projectionMode = PROJECTION_PERSPECTIVE;
    Vec2 range{0.1f, 1000};
    float zoom = 1;                ///< 1 / tan(half the vertical field of view), or pixels per unit when orthographic
    std::optional<iVec4> viewport; ///< x, y, width, height in pixels
    int clearMode = CLEAR_ALL;
    Vec4 clearColor;
    float gamma = 1;
    float tessellation = 0;
    int multisample = 0;
    int64_t order = 0;
    bool wireframe = false;
    bool depthPrepass = true;
    bool refraction = false;
    bool realtime = true;
    std::shared_ptr<RenderBuffer> renderTarget; ///< null for the window; a light's shadow buffer
};

/// How long edges look, by which tessellation splits them; see DrawConstants.
struct DetailView {
    Vec3 eye;
    float scale = 0;
    CameraProjectionMode projectionMode = PROJECTION_PERSPECTIVE;
};

/// The rendering thread's mirror of a camera, and the base of lights, which see the scene to draw its shadows.
class RenderCamera : public RenderNode {
public:
    RenderCamera();
    ~RenderCamera() override;

    void Initialize(const std::shared_ptr<RenderWorld>& world) override;
    void Release() override;

    void SetProjectionMode(int mode);
    void SetRange(float near, float far);
    void SetZoom(float zoom);

    /// Four zeros return to the whole target.
    void SetViewport(int x, int y, int width, int height);
    void SetRenderTarget(const std::shared_ptr<RenderBuffer>& target);
    void SetClearMode(int mode);
    void SetClearColor(const Vec4& color) { settings.clearColor = color; }
    void SetGamma(float gamma);
    void SetTessellation(float factor);
    void SetRefraction(bool value) { settings.refraction = value; }
    void SetWireframe(bool value) { settings.wireframe = value; }
    void SetDepthPrepass(bool value) { settings.depthPrepass = value; }
    void SetMultisample(int samples) { settings.multisample = samples; }

    /// Cameras draw by ascending order, then in the order they were made.
    void SetOrder(int order) { settings.order = order; }

    /// -1 leaves it to each material; 0 draws back faces and any other value culls them.
    void SetBackfaceCulling(int mode);
    void SetPostEffects(const std::vector<std::shared_ptr<RenderPostEffect>>& chain) { postEffects = chain; }

    /// A camera that is not real-time draws once more, and then only after each RequestRender().
    void SetRealtime(bool value);
    void RequestRender();

    /// Surrounds the camera with nested voxel volumes, each with voxels twice the size of the one before. Does nothing
    /// on a device without conservative rasterization.
    void SetVoxelCascades(bool enabled, int resolution, float voxelSize, int cascades, int value);

    /// Null while the cascades are off.
    VoxelCascades* GetVoxelCascades() const { return voxelCascades.get(); }

    const CameraSettings& GetSettings() const { return settings; }
    uint64_t GetSerial() const { return serial; }

    /// As the latest Render() left them.
    CameraTargets& GetTargets() { return targets; }

    /// False for a camera that is hidden, switched off, or not real-time and already drawn.
    virtual bool NeedsRender() const;

    /// A window's images do not last, so a camera that clears them and is not real-time draws into its own, from which
    /// the frames in between show it. True once it has.
    bool HasKeptPicture() const;

    /// Tells the culling thread where the camera is shown, unless that is where it is.
    void SendShownMatrix() const;

    /// Whether a list holds all that the camera shows now. False for a camera that is off by now, since whatever took
    /// its place is missing, and after a cut.
    bool IsServedBy(const Culling::CameraVisibilityList& list, const RenderBuffer& window) const;

    /// Prepares a frame: the off-screen images and the projection. `window` is the frame's target.
    virtual void Render(const RenderBuffer& window, const Culling::CameraVisibilityList& list);

    /// The frame that was culled by request number `cullingSerial` has been submitted with this camera in it.
    virtual void FinishRender(uint64_t cullingSerial);

    /// Camera space to clip space, for a target of that size.
    Mat4 GetProjection(const iVec2& targetSize) const;

    CameraRecord GetCameraRecord() const;

    /// `height` is that of the picture in pixels.
    virtual DetailView GetDetailView(float height) const;

    /// In pixels, as of the latest Render().
    float GetPictureHeight() const { return pictureHeight; }

protected:
    explicit RenderCamera(std::shared_ptr<Culling::CullingCamera> twin);

    static Mat4 MakePerspective(float aspect, float zoom, const Vec2& range);
    static Mat4 MakeOrthographic(const Vec2& extent, const Vec2& range);

    void UpdateRecord() override;

    CameraSettings settings;

private:
    friend class VoxelCascades;

    /// What a camera that is a voxel cascade adds to its record.
    struct CascadeRole {
        int parentId = -1;
        int materialIndex = -1;
        int count = 0;
        float voxelSize = 0;
    };

    std::shared_ptr<Culling::CullingCamera> GetCullingCamera() const;
    bool IsActive() const;
    bool KeepsPicture() const;
    iVec2 GetTargetSize(const RenderBuffer& window) const;
    Vec2 GetPictureSize(const iVec2& targetSize) const;
    /// The part of the target that shows the picture: x, y, width and height.
    iVec4 GetPictureArea(const iVec2& targetSize) const;
    Culling::Lens GetLens(const iVec2& targetSize) const;

    const uint64_t serial;
    std::vector<std::shared_ptr<RenderPostEffect>> postEffects;
    CameraTargets targets;
    Mat4 projection, cullingView;
    Mat4 drawnMatrix; // where the latest picture shows the camera
    float pictureHeight = 0;
    std::optional<uint64_t> requestedSerial; // the culling request that a single render is waiting for
    std::unique_ptr<VoxelCascades> voxelCascades;
    std::optional<CascadeRole> cascadeRole;
};

} // namespace BrelkEngine::Render
