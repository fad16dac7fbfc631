#pragma once

#include "Classes/Scene/Light.h"

namespace BrelkEngine {

/// Shines into a cone, at first 10 units long, whatever its scale.
class SpotLight : public Light {
public:
    /// Use CreateSpotLight().
    SpotLight();

    const EntitySettings& GetSettings() const override;

    /// Degrees from the axis: the light fades out from `inner` to `outer`. An inner angle above the outer is lowered.
    void SetConeAngles(float outer, float inner) { SetShape({outer, Min(inner, outer)}); }

    /// Outer, then inner; at first 45 and 35.
    Vec2 GetConeAngles() const { return GetDescriptor().shape; }

    bool IntersectsPoint(const Vec3& point, float margin = 0) const override;
};

std::shared_ptr<SpotLight> CreateSpotLight(const std::shared_ptr<World>& world);

} // namespace BrelkEngine
