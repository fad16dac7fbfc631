#pragma once

#include "Classes/Culling/RenderPipelineSettings.h"

#include <cstdint>
#include <vector>

namespace BrelkEngine::Culling {

struct CullingMaterial;
struct CullingSurface;

/// The visible instances of one surface that have the same handedness, which become one draw command. Lives for one
/// view of one culling pass.
struct SurfaceBatch {
    struct Instance {
        float distance;
        uint16_t nodeId;
        float pixelSize = 0;    ///< the diameter of its bounds in the picture
        bool isClipped = false; ///< only the main pass can leave out what lies outside its clip region
    };

    const CullingSurface* surface = nullptr;
    const CullingMaterial* material = nullptr;
    std::vector<Instance> instances;
    bool mirrored = false;

    // A surface that hides nothing gets a batch for each instance, placed among the others by these.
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
    /// The material's, with `order`, `depthSorted`, `sortDistance`, `skinned`, `tessellation`, `primitive`,
    /// `cullBackFaces` and `mirrored` as they apply to these draws.
    Render::RenderPipelineSettings settings;
    CommandRange commands{};
    CommandRange depthCommands{}; ///< for the depth pre-pass: `commands`, or copies without the smallest instances
};

} // namespace BrelkEngine::Culling
