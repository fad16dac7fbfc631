#pragma once

#include "Classes/Scene/Light.h"

#include <map>

namespace BrelkEngine {

class BoxLight;
class Camera;
class Framebuffer;

/// A sun: parallel rays that reach everything.
///
/// Its shadows must follow each camera, so it shines through stand-ins: one unlisted directional light per camera,
/// whose four box lights hold the shadows of ever longer slices of that camera's view, up to 150 units away.
class DirectionalLight : public Light {
public:
    static constexpr int CASCADE_COUNT = 4;

    /// Use CreateDirectionalLight().
    DirectionalLight();

    const EntitySettings& GetSettings() const override;

    /// Cascades other than 0 to 3 are ignored.
    void SetCascadeShadowBias(float constant, float slope, int cascade);
    void SetCascadeShadowQuality(int level, int cascade);

    /// Applies to the nearest cascade.
    void SetShadowBias(float constant, float slope) override;

    bool IntersectsPoint(const Vec3&, float = 0) const override { return true; }

    /// Brings the stand-ins in line with this light and the world's cameras. World::Render() calls it.
    void UpdateCameraLights(const std::shared_ptr<Framebuffer>& framebuffer);

    /// The cascades that follow a camera, nearest first; none before the first frame with that camera.
    std::vector<std::shared_ptr<BoxLight>> GetCascades(const std::shared_ptr<Camera>& camera) const;

private:
    struct CascadeSettings {
        Vec2 bias;
        int quality = 0;
    };

    static std::shared_ptr<DirectionalLight> CreateCameraLight(const std::shared_ptr<Camera>& camera);

    /// For a stand-in: takes over the state of the sun.
    void Follow(const DirectionalLight& sun);
    /// For a stand-in: gives its cascades the sun's shadow settings.
    void UpdateAttachedLights(const DirectionalLight& sun);

    /// For a stand-in: fits each cascade around its slice of the view.
    void UpdateCascades(const Camera& camera, const Framebuffer& framebuffer);
    void FitCascade(BoxLight& cascade, const Vec3& center, float radius) const;

    std::array<CascadeSettings, CASCADE_COUNT> cascadeSettings;
    std::map<std::weak_ptr<Camera>, std::shared_ptr<DirectionalLight>, std::owner_less<>> cameraLights;
    std::vector<std::shared_ptr<BoxLight>> cascades;
    Quat aim; // the sun's global rotation as a stand-in last took it over
};

std::shared_ptr<DirectionalLight> CreateDirectionalLight(const std::shared_ptr<World>& world);

} // namespace BrelkEngine
