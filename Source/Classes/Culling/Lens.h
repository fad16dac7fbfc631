#pragma once

#include "Classes/Culling/ConvexVolume.h"

namespace BrelkEngine::Culling {

/// The shape of a camera's view, in the camera's own space.
struct Lens {
    bool perspective = true;
    Vec2 halfSize; ///< half the width and height of the view; in perspective, at a depth of 1
    Vec2 range;

    ConvexVolume GetVolume() const {
        if (perspective) return ConvexVolume::MakeFrustum(halfSize, range);
        return ConvexVolume::MakeBox(Aabb(-halfSize.x, -halfSize.y, range.x, halfSize.x, halfSize.y, range.y));
    }
};

} // namespace BrelkEngine::Culling
