#pragma once

#include "Classes/Culling/RenderPipelineSettings.h"
#include "Classes/Culling/ShadowState.h"

namespace BrelkEngine::Core {
class IDHandle;
}

namespace BrelkEngine::Culling {

/// What batching needs to know of a material.
struct CullingMaterial : Mirror {
    explicit CullingMaterial(std::shared_ptr<Core::IDHandle> index) : index(std::move(index)) {}

    void SetPipelineSettings(const Render::RenderPipelineSettings& value) {
        settings = value;
        stamp.Renew();
    }

    void SetCastShadows(bool value) {
        castShadows = value;
        CasterStamp::ReportChange();
    }

    /// The material's record has changed, which only probes see.
    void InvalidateColors() { colorStamp.Renew(); }

    void SetRefraction(bool value) { refraction = value; }

    const std::shared_ptr<Core::IDHandle> index; ///< of its record; null for a material that got none
    Render::RenderPipelineSettings settings;     ///< transparent surfaces are drawn one by one, from far to near
    CasterStamp stamp;
    ColorStamp colorStamp;
    bool castShadows = true;
    bool refraction = false;
};

} // namespace BrelkEngine::Culling
