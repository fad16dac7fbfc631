#pragma once

#include "Classes/Culling/RenderTypes.h"
#include "Classes/Math/Aabb.h"
#include "Classes/Math/Mat4.h"

#include <array>

namespace BrelkEngine::Core {

/// The shape of a light, which travels whole from the main thread to the rendering and culling threads.
struct LightDescriptor {
    LightKind kind = LIGHT_PROBE;
    Vec2 range{0.1f, 5};    ///< near and far; far is the radius of point and spot lights
    Vec2 shape{45, 35};     ///< spot: outer and inner angle in degrees; box: width and height
    Vec2 depthBias{400, 3}; ///< constant and slope factor of the shadow pass
    std::array<float, 6> faceValues{1, 1, 0, 0, 1, 1}; ///< of a probe: two each for x, y and z
    int renderMode = 1;
    int shadowQuality = 3;                                 ///< 1 to 4
    CameraProjectionMode projectionMode = PROJECTION_NONE; ///< none: the usual one of the kind

    /// Probes and point lights look in six directions.
    bool IsCube() const { return kind == LIGHT_PROBE || kind == LIGHT_POINT; }

    /// Whether the shadow map is drawn with parallel rays, as a box light's is unless asked otherwise.
    bool IsOrthographic() const;

    /// Half the extent of the shadow map's view at the far range: that of the light, or 90 degrees where that does not
    /// fit.
    Vec2 GetViewReach() const;

    /// A spot light's radius at a depth of 1.
    float GetConeSlope() const;

    /// The light's own space, in which its shape is measured. It follows the global matrix, but only boxes and probes
    /// are scaled by it: angles and ranges stay what they are.
    Mat4 GetSpace(const Mat4& global) const;

    /// What the light reaches, in its own space. A probe fills the unit cube, and a directional light has no extent.
    Aabb GetLocalBounds() const;

    bool operator==(const LightDescriptor&) const = default;
};

} // namespace BrelkEngine::Core
