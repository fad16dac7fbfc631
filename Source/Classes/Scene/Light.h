#pragma once

#include "Classes/Culling/LightDescriptor.h"
#include "Classes/Scene/Entity.h"

namespace BrelkEngine {

namespace Core {
template <class T>
struct Setting;
}
namespace Render {
class RenderLight;
}

/// Base of the light sources. A light shines along its +Z axis with the entity's colour, whose channels may reach 8.
/// Its shadow map is drawn again only when the light, or a caster within its reach, has changed. Main thread only.
class Light : public Entity {
public:
    LightKind GetKind() const { return descriptor.kind; }

    /// Shadows start at `nearRange` and the light ends at `farRange`. A directional light ignores this.
    void SetRange(float nearRange, float farRange);

    /// The far range of a point, spot or box light, with a near range to match. Other kinds ignore it.
    void SetRange(float range);
    Vec2 GetRange() const { return descriptor.range; }

    /// The edge in texels: a power of two up to 16384, else a runtime error.
    void SetShadowMapSize(int size);
    int GetShadowMapSize() const { return shadowMapSize; }

    /// Vulkan's constant and slope factors of the depth bias that the shadow map is drawn with.
    virtual void SetShadowBias(float constant, float slope);
    Vec2 GetShadowBias() const { return descriptor.depthBias; }

    /// How widely shadow edges are filtered; clamped to 1 to 4.
    void SetShadowQuality(int level);
    int GetShadowQuality() const { return descriptor.shadowQuality; }

    /// A free value that shaders find in the light's record.
    void SetRenderMode(int mode);
    int GetRenderMode() const { return descriptor.renderMode; }

    /// Has the shadows of a spot or box light fall along parallel rays or spread from a point. Other kinds ignore it.
    void SetProjectionMode(CameraProjectionMode mode);

    void Unhide() { SetHidden(false); }

    /// A number for the game's own use.
    void SetExtraValue(float value) { extraValue = value; }
    float GetExtraValue() const { return extraValue; }

    /// Whether the light reaches a sphere of radius `margin` around a point in world space.
    virtual bool IntersectsPoint(const Vec3& point, float margin = 0) const;

    void InvalidateShadows() override;
    void SetShadows(bool value) override;
    void SetRenderMask(unsigned mask) override;
    void UpdateBounds(int flags = BOUNDS_ALL) override;

    std::shared_ptr<Entity> CopyInto(std::shared_ptr<World> world, bool recursive = true, bool start = true) override;
    std::shared_ptr<Entity> InstantiateInto(std::shared_ptr<World> world, bool recursive = true,
                                            bool start = true) override;

    /// Only for handing to commands: the mirror belongs to the rendering thread.
    std::shared_ptr<Render::RenderLight> GetRenderLight() const;

protected:
    Light(const Core::LightDescriptor& descriptor, int shadowMapSize);

    const Core::LightDescriptor& GetDescriptor() const { return descriptor; }

    /// Stores a changed descriptor, and brings the bounds, the mirror and the shadows up to date.
    void SetDescriptor(const Core::LightDescriptor& value);

    /// The cone angles of a spot light or the area of a box light.
    void SetShape(const Vec2& shape);

    /// Gives a copy what is no setting.
    virtual void CopyLightState(Light&) const {}

    /// Those of every kind, for GetSettings().
    static std::vector<Core::Setting<Light>> ListSettings();

    Aabb ComputeLocalBounds() override { return descriptor.GetLocalBounds(); }

private:
    std::shared_ptr<Entity> Duplicate(const std::shared_ptr<World>& world, CopyMode mode, bool recursive, bool start);

    Core::LightDescriptor descriptor;
    int shadowMapSize;
    float extraValue = 0;
    Mat4 shadowMatrix; // the global matrix that the shadows were last asked for
};

/// Takes a LightKind; any other number is a runtime error.
std::shared_ptr<Light> CreateLight(const std::shared_ptr<World>& world, int kind);

} // namespace BrelkEngine
