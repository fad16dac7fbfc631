#pragma once

#include "Classes/Rendering/Vulkan/RenderPipelineSettings.h"

#include <cstdint>
#include <vector>

namespace BrelkEngine::Culling {

struct CullingMaterial;
struct CullingSurface;

/// The visible instances of one surface, which become one draw command. Lives for one view of one culling pass.
struct SurfaceBatch {
    struct Instance {
        float distance;
        uint16_t nodeId;
        float pixelSize = 0; ///< the diameter of its bounds in the picture
    };

    const CullingSurface* surface = nullptr;
    const CullingMaterial* material = nullptr;
    std::vector<Instance> instances;

    // A transparent surface gets a batch for each instance, placed among the others by these.
    bool sorted = false;
    int order = 0;
    float depth = 0;
};

/// A part of VisibilityList::drawCommands.
struct CommandRange {
    uint32_t first = 0;
    uint32_t count = 0;

    bool operator==(const CommandRange&) const = default;
};

/// Consecutive draw commands that share one pipeline. Never empty.
struct ShaderBatch {
    /// The material's, with `order`, `depthSorted`, `sortDistance`, `skinned`, `tessellation`, `primitive` and
    /// `cullBackFaces` as they apply to these draws.
    Render::RenderPipelineSettings settings;
    CommandRange commands{};
    CommandRange depthCommands{}; ///< for the depth pre-pass: `commands`, or copies without the smallest instances
};

} // namespace BrelkEngine::Culling
