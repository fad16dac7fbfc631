#pragma once

#include "Classes/Math/Vector.h"

#include <cstdint>
#include <memory>

namespace BrelkEngine::Core {
class IDHandle;
}

namespace BrelkEngine::Render {

/// Consecutive elements of one of the device's buffers. They stay reserved while any copy of the run lives.
struct BufferRun {
    uint32_t first = 0;
    uint32_t count = 0;
    std::shared_ptr<Core::IDHandle> handle;
};

/// Where one upload of a mesh lies in the device's buffers. Never changed once made, so the rendering thread, the
/// culling thread and visibility lists can share it.
struct MeshGeometry {
    uint64_t revision = 0; ///< no two uploads have the same
    int polygonSize = 3;
    Vec3 boundsMin, boundsMax;
    BufferRun vertices, indices, primitives;
    BufferRun triangleIndices; ///< a mesh of quads as triangles, for drawing without tessellation
};

} // namespace BrelkEngine::Render
