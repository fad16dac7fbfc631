#pragma once

#include "Classes/Math/Vector.h"

#include <array>
#include <cstddef>
#include <cstdint>

// What a culling pass writes for the device. Data/Shaders/Include/Records.glsl is the other side of these layouts, and
// Docs/Shaders.md describes them.

namespace BrelkEngine::Render {

/// Cells of a camera's light grid across, up and in depth. A point at the fraction f of the view's depth lies in the
/// slice floor(z * pow(f, LIGHT_GRID_DEPTH_POWER)).
inline constexpr iVec3 LIGHT_GRID_SIZE{16, 8, 24};
inline constexpr float LIGHT_GRID_DEPTH_POWER = 0.55f;

/// Laid out as VkDrawIndexedIndirectCommand.
struct DrawCommand {
    uint32_t indexCount = 0;
    uint32_t instanceCount = 0;
    uint32_t firstIndex = 0;
    int32_t vertexOffset = 0;
    uint32_t firstInstance = 0; ///< position of the draw's DrawBlock, in 16-bit words
};
static_assert(sizeof(DrawCommand) == 20);

/// Heads the draw data of one command. The instances' node ids follow, padded to DRAW_BLOCK_ALIGNMENT words.
struct DrawBlock {
    uint16_t material = 0;
    uint16_t surface = 0;
    std::array<uint16_t, 3> boundsMin{}, boundsMax{}; ///< of the mesh, as half floats
    uint32_t firstPrimitive = 0;                      ///< 0 for a mesh without primitive records
    std::array<uint16_t, 6> reserved{};
};
static_assert(sizeof(DrawBlock) == 32 && offsetof(DrawBlock, firstPrimitive) == 16);

inline constexpr size_t DRAW_BLOCK_ALIGNMENT = 8;

} // namespace BrelkEngine::Render
