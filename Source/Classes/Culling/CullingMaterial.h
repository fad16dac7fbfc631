#pragma once

#include "Classes/Culling/Mirror.h"
#include "Classes/Culling/RenderPipelineSettings.h"

namespace BrelkEngine::Core {
class IDHandle;
}

namespace BrelkEngine::Culling {

/// What batching needs to know of a material.
struct CullingMaterial : Mirror {
    explicit CullingMaterial(std::shared_ptr<Core::IDHandle> index) : index(std::move(index)) {}

    void SetPipelineSettings(const Render::RenderPipelineSettings& value) {
        settings = value;
        revision = ++casterEdits;
    }

    void SetCastShadows(bool value) {
        castShadows = value;
        ++casterEdits;
    }

    void SetRefraction(bool value) { refraction = value; }

    const std::shared_ptr<Core::IDHandle> index; ///< of its record; null for a material that got none
    Render::RenderPipelineSettings settings;     ///< transparent surfaces are drawn one by one, from far to near
    uint64_t revision = 0;                       ///< changes with the shape of its shadows
    bool castShadows = true;
    bool refraction = false;
};

} // namespace BrelkEngine::Culling
