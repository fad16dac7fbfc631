#pragma once

#include "Classes/Rendering/Vulkan/VulkanDevice.h"

namespace BrelkEngine::Render {

class GPUDevice;
class RenderTextureCore;

/// The one descriptor set through which all shaders reach the device's buffers and textures. Its layout is mirrored by
/// Data/Shaders/Include/Bindings.glsl.
class DescriptorSet {
public:
    /// Sized by the project's texture limits.
    static std::vector<VkDescriptorSetLayoutBinding> GetLayoutBindings();
    static uint64_t CountDescriptors(VkDescriptorType type);

    explicit DescriptorSet(std::shared_ptr<VulkanDevice> device);

    VkDescriptorSet GetHandle() const { return handle; }

    /// Points every descriptor at its buffer or texture, or at the default texture of its kind. When that changes
    /// anything, it first waits for the frames in flight.
    void UpdateDescriptors(GPUDevice& gpu);

    /// What one image descriptor holds. The reference keeps the image alive while the set names it.
    struct Entry {
        std::shared_ptr<RenderTextureCore> image;
        VkImageView view = VK_NULL_HANDLE;
        VkSampler sampler = VK_NULL_HANDLE;

        bool operator==(const Entry&) const = default;
    };

private:
    std::shared_ptr<VulkanDevice> device;
    std::vector<std::vector<Entry>> written; ///< by image binding, then slot
    std::vector<std::shared_ptr<const void>> writtenBuffers;
    DeviceObject<VkDescriptorPool, vkDestroyDescriptorPool> pool;
    VkDescriptorSet handle = VK_NULL_HANDLE;
};

} // namespace BrelkEngine::Render
