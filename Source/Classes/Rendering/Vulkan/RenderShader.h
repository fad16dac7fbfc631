#pragma once

#include "Classes/Culling/RenderPipelineSettings.h"
#include "Classes/Rendering/Vulkan/RenderShaderModule.h"

#include <array>
#include <map>
#include <memory>

namespace BrelkEngine::Render {

class RenderPipeline;

/// The handles of a shader's modules, by stage.
using ShaderStages = std::array<std::shared_ptr<VulkanShaderModule>, SHADER_STAGE_COUNT>;

/// Up to one module for each stage, and the pipelines built from them. Rendering thread only.
class RenderShader : public Mirror {
public:
    /// Null empties the stage, which is a ShaderStage.
    void SetModule(const std::shared_ptr<RenderShaderModule>& module, int stage);

    void Clear();

    /// Built on first request and again after a module changed. Null when the modules and the settings make no
    /// valid pipeline, or the driver refuses it.
    std::shared_ptr<RenderPipeline> GetPipeline(const RenderPipelineSettings& settings);

private:
    std::shared_ptr<RenderPipeline> BuildPipeline(const RenderPipelineSettings& settings) const;

    std::array<std::shared_ptr<RenderShaderModule>, SHADER_STAGE_COUNT> modules;
    ShaderStages builtStages;
    std::map<RenderPipelineSettings, std::shared_ptr<RenderPipeline>, PipelineStateLess> pipelines;
};

} // namespace BrelkEngine::Render
