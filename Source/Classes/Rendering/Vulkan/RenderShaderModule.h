#pragma once

#include "Classes/Rendering/Mirror.h"

#include <atomic>
#include <cstdint>
#include <memory>
#include <string>

namespace BrelkEngine {
class Buffer;
}

namespace BrelkEngine::Render {

class VulkanShaderModule;

enum ShaderStage : int {
    SHADER_STAGE_VERTEX,
    SHADER_STAGE_TESSELLATION_CONTROL,
    SHADER_STAGE_TESSELLATION_EVALUATION,
    SHADER_STAGE_GEOMETRY,
    SHADER_STAGE_FRAGMENT,
    SHADER_STAGE_COMPUTE,
    SHADER_STAGE_COUNT,
};

/// One SPIR-V stage on the rendering thread.
class RenderShaderModule : public Mirror {
public:
    /// Replaces the code; null empties the module. `stage` is a ShaderStage.
    void SetData(const std::shared_ptr<Buffer>& code, int stage);

    /// Names the module in error messages.
    void SetPath(const std::string& path);
    const std::string& GetPath() const { return path; }

    void Clear();

    /// -1 while empty.
    int GetStage() const { return stage; }

    /// Made on first request, after which the code is dropped. Null without a device or without valid code.
    const std::shared_ptr<VulkanShaderModule>& GetHandle();

    /// The Vulkan module; 0 until it is made. Any thread.
    uint64_t GetVulkanHandle() const { return vulkanHandle; }

private:
    int stage = -1;
    std::string path;
    std::shared_ptr<Buffer> code;
    std::shared_ptr<VulkanShaderModule> handle;
    std::atomic<uint64_t> vulkanHandle = 0;
};

} // namespace BrelkEngine::Render
