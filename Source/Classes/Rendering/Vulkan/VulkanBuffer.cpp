#include "Classes/Rendering/Vulkan/VulkanBuffer.h"

#include <vk_mem_alloc.h>

namespace BrelkEngine::Render {

VulkanBuffer::VulkanBuffer(std::shared_ptr<VulkanDevice> owner, uint64_t size, VkBufferUsageFlags usage, Memory memory)
    : device(std::move(owner)), size(size) {
    auto info = MakeInfo<VkBufferCreateInfo>(VK_STRUCTURE_TYPE_BUFFER_CREATE_INFO);
    info.size = size;
    info.usage = usage;

    VmaAllocationCreateInfo request{};
    request.usage = memory == Memory::Staging ? VMA_MEMORY_USAGE_CPU_ONLY : VMA_MEMORY_USAGE_GPU_ONLY;
    if (memory == Memory::Staging) request.flags = VMA_ALLOCATION_CREATE_MAPPED_BIT;

    VmaAllocationInfo allocated;
    CheckVulkanResult(vmaCreateBuffer(device->allocator, &info, &request, &handle, &allocation, &allocated));
    mapping = static_cast<std::byte*>(allocated.pMappedData);
}

VulkanBuffer::~VulkanBuffer() {
    vmaDestroyBuffer(device->allocator, handle, allocation);
}

} // namespace BrelkEngine::Render
