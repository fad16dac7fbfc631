#pragma once

#include "Classes/Math/Vector.h"

#include <cstdint>

namespace BrelkEngine {

/// The settings of an entity's looks that no subclass needs.
struct EntityAppearance {
    unsigned renderMask = 1;
    uint8_t cullingValue = 2;
    bool occlusionCulling = false;
    Vec2 textureOffset;
    Vec2 textureScale;
    Vec4 textureMapping = Vec4(0, 0, 1, 1);
};

} // namespace BrelkEngine
