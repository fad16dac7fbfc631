#include "Classes/Rendering/Vulkan/RenderShader.h"

#include "Classes/Core/Report.h"
#include "Classes/Rendering/Vulkan/GPUDevice.h"
#include "Classes/Rendering/Vulkan/RenderPipeline.h"

namespace BrelkEngine::Render {

void RenderShader::SetModule(const std::shared_ptr<RenderShaderModule>& module, int stage) {
    Assert(stage >= 0 && stage < SHADER_STAGE_COUNT);
    if (module && module->GetStage() >= 0 && module->GetStage() != stage)
        Print("Error: Shader module \"" + module->GetPath() + "\" is used for another stage than its own.");
    modules[stage] = module;
}

void RenderShader::Clear() {
    modules = {};
    builtStages = {};
    pipelines.clear();
}

std::shared_ptr<RenderPipeline> RenderShader::GetPipeline(const RenderPipelineSettings& settings) {
    for (int stage = 0; stage < SHADER_STAGE_COUNT; ++stage) {
        const auto& module = modules[stage];
        if (module && (module->GetStage() != stage || !module->GetHandle())) return nullptr;
        auto handle = module ? module->GetHandle() : nullptr;
        if (handle == builtStages[stage]) continue;
        builtStages[stage] = std::move(handle);
        pipelines.clear();
    }

    if (const auto cached = pipelines.find(settings); cached != pipelines.end()) return cached->second;
    return pipelines[settings] = BuildPipeline(settings);
}

std::shared_ptr<RenderPipeline> RenderShader::BuildPipeline(const RenderPipelineSettings& settings) const {
    try {
        return RenderPipeline::Build(GPUDevice::Get().GetVulkan(), builtStages, settings);
    } catch (const VulkanError& error) {
        if (error.IsFatal()) throw;
        Warn("Error: A shader could not be prepared, and what it draws is missing. " + String(error.what()));
        return nullptr;
    }
}

} // namespace BrelkEngine::Render
