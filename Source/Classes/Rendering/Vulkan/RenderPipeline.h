#pragma once

#include "Classes/Rendering/Vulkan/RenderShader.h"
#include "Classes/Rendering/Vulkan/VulkanDevice.h"

namespace BrelkEngine::Render {

class VulkanShaderModule : public DeviceObject<VkShaderModule, vkDestroyShaderModule> {
public:
    using DeviceObject::DeviceObject;
};

/// A graphics or compute pipeline. Viewport, scissor and depth bias are left to the command buffer.
class RenderPipeline : public DeviceObject<VkPipeline, vkDestroyPipeline> {
public:
    using DeviceObject::DeviceObject;

    /// Null when there is neither a vertex nor a compute stage, or the stages cannot draw the settings' primitive.
    static std::shared_ptr<RenderPipeline> Build(const std::shared_ptr<VulkanDevice>& device,
                                                 const ShaderStages& stages, const RenderPipelineSettings& settings);
};

} // namespace BrelkEngine::Render
