#pragma once

#include "Classes/Rendering/Vulkan/VulkanDevice.h"

#include <cstddef>

namespace BrelkEngine::Render {

/// A Vulkan buffer with its memory.
class VulkanBuffer {
public:
    enum class Memory { Device, Staging };

    VulkanBuffer(std::shared_ptr<VulkanDevice> device, uint64_t size, VkBufferUsageFlags usage, Memory memory);
    VulkanBuffer(const VulkanBuffer&) = delete;
    ~VulkanBuffer();

    VkBuffer GetHandle() const { return handle; }
    uint64_t GetSize() const { return size; }

    /// Where the CPU writes a staging buffer; what it writes needs no flush.
    std::byte* GetMapping() const { return mapping; }

private:
    std::shared_ptr<VulkanDevice> device;
    uint64_t size;
    VkBuffer handle = VK_NULL_HANDLE;
    VmaAllocation allocation = VK_NULL_HANDLE;
    std::byte* mapping = nullptr;
};

} // namespace BrelkEngine::Render
