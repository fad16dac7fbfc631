#pragma once

#include "Classes/Culling/RenderTypes.h"
#include "Classes/Scene/Entity.h"

namespace BrelkEngine {

class Framebuffer;
class PostEffect;
class TextureBuffer;

namespace Core {
class ConvexHull;
}
namespace Render {
class RenderCamera;
}

/// The entity through which a world is seen. It looks along its +Z axis. Main thread only.
class Camera : public Entity {
public:
    /// Use CreateCamera(). A camera made directly has no mirror and draws nothing.
    Camera();

    void SetProjectionMode(CameraProjectionMode mode);
    CameraProjectionMode GetProjectionMode() const { return projectionMode; }

    /// The nearest and farthest distance that is drawn.
    void SetRange(float nearRange, float farRange);
    Vec2 GetRange() const { return range; }

    /// In perspective 1 / tan(half the field of view); orthographic, pixels per world unit.
    void SetZoom(float value);
    float GetZoom() const { return zoom; }

    /// The vertical field of view in degrees.
    void SetFOV(float degrees);
    float GetFOV() const;

    /// In pixels of the target. Four zeros return to the whole target, and are what GetViewport() then gives.
    void SetViewport(const iVec4& rectangle);
    void SetViewport(int x, int y, int width, int height) { SetViewport(iVec4(x, y, width, height)); }
    void SetViewport(const iVec2& position, const iVec2& size) { SetViewport(position.x, position.y, size.x, size.y); }
    iVec4 GetViewport() const { return viewport; }

    /// Null draws into the window.
    void SetRenderTarget(std::shared_ptr<TextureBuffer> target);
    const std::shared_ptr<TextureBuffer>& GetRenderTarget() const { return renderTarget; }

    /// Takes ClearMode bits.
    void SetClearMode(int mode);
    ClearMode GetClearMode() const { return clearMode; }
    void SetClearColor(const Vec4& value);
    void SetClearColor(float r, float g, float b, float a = 1) { SetClearColor(Vec4(r, g, b, a)); }
    Vec4 GetClearColor() const { return clearColor; }

    void SetGamma(float value);
    float GetGamma() const { return gamma; }
    void SetWireframe(bool value);
    bool GetWireframe() const { return wireframe; }
    void SetRefraction(bool value);
    bool GetRefraction() const { return refraction; }
    void SetDepthPrepass(bool value);
    bool GetDepthPrepass() const { return depthPrepass; }

    /// 0 turns tessellation off.
    void SetTessellation(float value);
    float GetTessellation() const { return tessellation; }

    /// -1 leaves it to each material; 0 draws back faces and any other value culls them.
    void SetBackfaceCulling(int mode);
    int GetBackfaceCulling() const { return backfaceCulling; }

    /// Cameras draw by ascending order.
    void SetOrder(int value);
    int GetOrder() const { return order; }

    /// A camera that is not real-time draws once after each call of Render(), and its picture stays meanwhile.
    void SetRealtime(bool value);
    bool GetRealtime() const { return realtime; }
    void Render();

    /// Appends to the chain of effects and returns the new one's index.
    int AddPostEffect(std::shared_ptr<PostEffect> effect);
    void ClearPostEffects();

    /// Between world space and pixels from the top left of the target, with the distance along the view axis in z.
    Vec3 Project(const Vec3& point, const std::shared_ptr<Framebuffer>& framebuffer) const;
    Vec3 Unproject(const Vec3& point, const std::shared_ptr<Framebuffer>& framebuffer) const;

    /// What lies under a pixel, with the texture coordinates of the hit.
    PickInfo Pick(const std::shared_ptr<Framebuffer>& framebuffer, float x, float y, float radius = 0,
                  bool closest = false, const PickFilter& filter = {}, const std::shared_ptr<Object>& extra = {});
    PickInfo Pick(const std::shared_ptr<Framebuffer>& framebuffer, const Vec2& pixel, float radius = 0,
                  bool closest = false, const PickFilter& filter = {}, const std::shared_ptr<Object>& extra = {}) {
        return Pick(framebuffer, pixel.x, pixel.y, radius, closest, filter, extra);
    }
    using Entity::Pick;

    /// Whether the entity is outside a square view of this camera, or beyond its own view distance.
    bool IsCulled(const std::shared_ptr<Entity>& entity);

    const EntitySettings& GetSettings() const override;

    std::shared_ptr<Entity> CopyInto(std::shared_ptr<World> world, bool recursive = true, bool start = true) override;
    std::shared_ptr<Entity> InstantiateInto(std::shared_ptr<World> world, bool recursive = true,
                                            bool start = true) override;

    /// Only for handing to commands: the mirror belongs to the rendering thread.
    std::shared_ptr<Render::RenderCamera> GetRenderCamera() const;

protected:
    /// The box around the frustum.
    Aabb ComputeLocalBounds() override;

private:
    friend std::shared_ptr<Camera> CreateCamera(const std::shared_ptr<World>& world, CameraProjectionMode mode);

    /// Where the view axis meets the target, in pixels, and half the height of the picture.
    struct Lens {
        Vec2 center;
        float halfHeight;
    };
    Lens GetLens(const std::shared_ptr<Framebuffer>& framebuffer) const;

    /// In the camera's own space, in the corner order of a box hull.
    std::array<Vec3, 8> GetFrustumCorners() const;
    const Core::ConvexHull& UpdateFrustum();
    void SendPostEffects();

    // For scene files, which know effects by their path and a target by its size and its numbers of colour and depth
    // attachments.
    std::vector<WString> GetPostEffectFiles() const;
    void SetPostEffectFiles(const std::vector<WString>& files);
    iVec4 GetTargetLayout() const;
    void SetTargetLayout(const iVec4& layout);
    std::shared_ptr<Entity> Duplicate(const std::shared_ptr<World>& world, CopyMode mode, bool recursive, bool start);

    CameraProjectionMode projectionMode = PROJECTION_PERSPECTIVE;
    Vec2 range{0.1f, 1000};
    float zoom = 1;
    iVec4 viewport;
    ClearMode clearMode = CLEAR_ALL;
    Vec4 clearColor{0, 0, 0, 0};
    float gamma = 1;
    float tessellation = 0;
    int order = 0;
    bool wireframe = false;
    bool refraction = false;
    bool depthPrepass = true;
    int backfaceCulling = -1;
    bool realtime = true;
    std::shared_ptr<TextureBuffer> renderTarget;
    std::vector<std::shared_ptr<PostEffect>> postEffects;
    std::shared_ptr<Core::ConvexHull> frustumHull;
};

/// An orthographic camera starts with the range -1 to 1. Null, with an error line, for any other mode.
std::shared_ptr<Camera> CreateCamera(const std::shared_ptr<World>& world,
                                     CameraProjectionMode mode = PROJECTION_PERSPECTIVE);

} // namespace BrelkEngine
