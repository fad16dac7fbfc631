#pragma once

#include "Classes/Scene/Light.h"

namespace BrelkEngine {

/// Shines parallel rays through a rectangle, at first 10 units wide, high and deep.
class BoxLight : public Light {
public:
    /// Use CreateBoxLight().
    BoxLight();

    const EntitySettings& GetSettings() const override;

    void SetArea(float width, float height) { SetShape({width, height}); }
    Vec2 GetArea() const { return GetDescriptor().shape; }
};

std::shared_ptr<BoxLight> CreateBoxLight(const std::shared_ptr<World>& world);

} // namespace BrelkEngine
