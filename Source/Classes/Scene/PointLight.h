#pragma once

#include "Classes/Scene/Light.h"

namespace BrelkEngine {

/// Shines in all directions as far as its range, at first 5, whatever its rotation and scale.
class PointLight : public Light {
public:
    /// Use CreatePointLight().
    PointLight();

    const EntitySettings& GetSettings() const override;

    bool IntersectsPoint(const Vec3& point, float margin = 0) const override;
};

std::shared_ptr<PointLight> CreatePointLight(const std::shared_ptr<World>& world);

} // namespace BrelkEngine
