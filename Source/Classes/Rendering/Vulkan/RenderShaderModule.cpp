#include "Classes/Rendering/Vulkan/RenderShaderModule.h"

#include "Classes/Core/Report.h"
#include "Classes/Files/Buffer.h"
#include "Classes/Rendering/Vulkan/GPUDevice.h"
#include "Classes/Rendering/Vulkan/RenderPipeline.h"

#include <cstring>

namespace BrelkEngine::Render {

namespace {

constexpr uint32_t SPIRV_MAGIC = 0x07230203;
constexpr size_t SPIRV_HEADER_WORDS = 5;
constexpr uint32_t SPIRV_OP_FUNCTION_END = 56;

/// Drivers trust what they are given, so files of another kind and cut-off files must not get that far.
bool LooksLikeSpirv(std::span<const uint32_t> words) {
    if (words.size() <= SPIRV_HEADER_WORDS || words[0] != SPIRV_MAGIC) return false;
    size_t position = SPIRV_HEADER_WORDS;
    uint32_t opcode = 0;
    while (position < words.size()) {
        const uint32_t length = words[position] >> 16;
        if (length == 0) return false;
        opcode = words[position] & 0xFFFF;
        position += length;
    }
    return position == words.size() && opcode == SPIRV_OP_FUNCTION_END;
}

} // namespace

void RenderShaderModule::SetData(const std::shared_ptr<Buffer>& newCode, int newStage) {
    Clear();
    if (!newCode) return;
    code = newCode;
    stage = newStage;
}

void RenderShaderModule::SetPath(const std::string& newPath) {
    path = newPath;
}

void RenderShaderModule::Clear() {
    stage = -1;
    code.reset();
    vulkanHandle = 0;
    handle.reset();
}

const std::shared_ptr<VulkanShaderModule>& RenderShaderModule::GetHandle() {
    const auto& device = GPUDevice::Get().GetVulkan();
    if (!code || !device) return handle;

    std::vector<uint32_t> words(code->GetSize() / sizeof(uint32_t));
    if (!words.empty()) std::memcpy(words.data(), code->Data(), std::span(words).size_bytes());
    code.reset();
    if (!LooksLikeSpirv(words)) {
        Print("Error: Shader module \"" + path + "\" is not valid SPIR-V.");
        return handle;
    }

    auto info = MakeInfo<VkShaderModuleCreateInfo>(VK_STRUCTURE_TYPE_SHADER_MODULE_CREATE_INFO);
    info.codeSize = std::span(words).size_bytes();
    info.pCode = words.data();
    handle = std::make_shared<VulkanShaderModule>(device, vkCreateShaderModule, info);
    vulkanHandle = reinterpret_cast<uint64_t>(VkShaderModule(*handle));
    return handle;
}

} // namespace BrelkEngine::Render
