#include "Classes/Rendering/Vulkan/GPUCommandBuffer.h"

#include "Classes/Core/Report.h"
#include "Classes/Rendering/Vulkan/GPUBuffer.h"
#include "Classes/Rendering/Vulkan/RenderPipeline.h"
#include "Classes/Rendering/Vulkan/RenderTextureCore.h"
#include "Classes/Rendering/Vulkan/VulkanBuffer.h"

#include <algorithm>
#include <cstring>

namespace BrelkEngine::Render {

namespace {

constexpr uint64_t MIN_STAGING_SIZE = 256 << 10;
constexpr uint64_t MAX_KEPT_STAGING_SIZE = 16 << 20; // a burst of loading must not hold its memory for ever
constexpr uint64_t STAGING_ALIGNMENT = 96;
constexpr VkAccessFlags2 ANY_ACCESS = VK_ACCESS_2_MEMORY_READ_BIT | VK_ACCESS_2_MEMORY_WRITE_BIT;

VkOffset3D FarCorner(VkExtent3D extent) {
    return {int(extent.width), int(extent.height), int(extent.depth)};
}

} // namespace

GPUCommandBuffer::GPUCommandBuffer(std::shared_ptr<VulkanDevice> owner) : device(std::move(owner)) {
    auto info = MakeInfo<VkCommandBufferAllocateInfo>(VK_STRUCTURE_TYPE_COMMAND_BUFFER_ALLOCATE_INFO);
    info.commandPool = device->commandPool;
    info.commandBufferCount = 1;
    CheckVulkanResult(vkAllocateCommandBuffers(device->device, &info, &handle));
}

GPUCommandBuffer::~GPUCommandBuffer() {
    vkFreeCommandBuffers(device->device, device->commandPool, 1, &handle);
}

void GPUCommandBuffer::Begin() {
    CheckVulkanResult(vkResetCommandBuffer(handle, 0));
    retained.clear();
    stagingUsed = 0;
    if (staging && staging->GetSize() > MAX_KEPT_STAGING_SIZE) staging.reset();

    const auto info = MakeInfo<VkCommandBufferBeginInfo>(VK_STRUCTURE_TYPE_COMMAND_BUFFER_BEGIN_INFO);
    CheckVulkanResult(vkBeginCommandBuffer(handle, &info));
}

void GPUCommandBuffer::End() {
    SettleBarrier();
    CheckVulkanResult(vkEndCommandBuffer(handle));
}

void GPUCommandBuffer::Retain(std::shared_ptr<const void> object) {
    if (object) retained.push_back(std::move(object));
}

void GPUCommandBuffer::Bind(const std::shared_ptr<RenderPipeline>& pipeline, std::span<const std::byte> constants) {
    Retain(pipeline);
    vkCmdBindPipeline(handle, VK_PIPELINE_BIND_POINT_GRAPHICS, *pipeline);
    vkCmdPushConstants(handle, device->pipelineLayout, VK_SHADER_STAGE_ALL, 0, uint32_t(constants.size()),
                       constants.data());
}

void GPUCommandBuffer::MemoryBarrier() {
    auto barrier = MakeInfo<VkMemoryBarrier2>(VK_STRUCTURE_TYPE_MEMORY_BARRIER_2);
    barrier.srcStageMask = barrier.dstStageMask = VK_PIPELINE_STAGE_2_ALL_COMMANDS_BIT;
    barrier.srcAccessMask = barrier.dstAccessMask = ANY_ACCESS;

    auto dependency = MakeInfo<VkDependencyInfo>(VK_STRUCTURE_TYPE_DEPENDENCY_INFO);
    dependency.memoryBarrierCount = 1;
    dependency.pMemoryBarriers = &barrier;
    vkCmdPipelineBarrier2(handle, &dependency);
    barrierDue = false;
}

void GPUCommandBuffer::SettleBarrier() {
    if (barrierDue) MemoryBarrier();
}

void GPUCommandBuffer::TransitionLayout(const Image& image, VkImageLayout from, VkImageLayout to) {
    Retain(image);
    auto barrier = MakeInfo<VkImageMemoryBarrier2>(VK_STRUCTURE_TYPE_IMAGE_MEMORY_BARRIER_2);
    barrier.srcStageMask = barrier.dstStageMask = VK_PIPELINE_STAGE_2_ALL_COMMANDS_BIT;
    barrier.srcAccessMask = barrier.dstAccessMask = ANY_ACCESS;
    barrier.oldLayout = from;
    barrier.newLayout = to;
    barrier.srcQueueFamilyIndex = barrier.dstQueueFamilyIndex = VK_QUEUE_FAMILY_IGNORED;
    barrier.image = image->GetImage();
    barrier.subresourceRange = image->GetWholeRange();

    auto dependency = MakeInfo<VkDependencyInfo>(VK_STRUCTURE_TYPE_DEPENDENCY_INFO);
    dependency.imageMemoryBarrierCount = 1;
    dependency.pImageMemoryBarriers = &barrier;
    vkCmdPipelineBarrier2(handle, &dependency);
}

void GPUCommandBuffer::ClearImage(const Image& image) {
    Retain(image);
    const VkImageSubresourceRange range = image->GetWholeRange();
    if (image->IsDepth()) {
        const VkClearDepthStencilValue farPlane{1, 0};
        vkCmdClearDepthStencilImage(handle, image->GetImage(), VK_IMAGE_LAYOUT_GENERAL, &farPlane, 1, &range);
    } else {
        const VkClearColorValue zero{};
        vkCmdClearColorImage(handle, image->GetImage(), VK_IMAGE_LAYOUT_GENERAL, &zero, 1, &range);
    }
    MemoryBarrier();
}

void GPUCommandBuffer::CopyImage(const Image& source, const Image& destination, int firstLayer, int layerCount) {
    VkImageCopy region{};
    region.srcSubresource = region.dstSubresource = source->GetLayers(0, firstLayer, layerCount);
    region.extent = source->GetExtent(0);
    CopyRegion(source, destination, region);
}

void GPUCommandBuffer::CopyArea(const Image& source, const VkRect2D& area, const Image& destination,
                                VkOffset2D corner) {
    VkImageCopy region{};
    region.srcSubresource = region.dstSubresource = source->GetLayers(0, 0, 1);
    region.srcOffset = {area.offset.x, area.offset.y, 0};
    region.dstOffset = {corner.x, corner.y, 0};
    region.extent = {area.extent.width, area.extent.height, 1};
    CopyRegion(source, destination, region);
}

void GPUCommandBuffer::CopyRegion(const Image& source, const Image& destination, const VkImageCopy& region) {
    Assert(source != destination && source->GetInfo().format == destination->GetInfo().format);
    SettleBarrier();
    Retain(source);
    Retain(destination);
    vkCmdCopyImage(handle, source->GetImage(), VK_IMAGE_LAYOUT_GENERAL, destination->GetImage(),
                   VK_IMAGE_LAYOUT_GENERAL, 1, &region);
    MemoryBarrier();
}

void GPUCommandBuffer::BlitImage(const Image& source, const VkRect2D& area, const Image& destination, VkOffset2D corner,
                                 int level, int layer) {
    SettleBarrier();
    Retain(source);
    Retain(destination);
    VkImageBlit region{};
    region.srcSubresource = source->GetLayers(0, 0, 1);
    region.dstSubresource = destination->GetLayers(level, layer, 1);
    const int width = int(area.extent.width), height = int(area.extent.height);
    region.srcOffsets[0] = {area.offset.x, area.offset.y, 0};
    region.srcOffsets[1] = {area.offset.x + width, area.offset.y + height, 1};
    region.dstOffsets[0] = {corner.x, corner.y, 0};
    region.dstOffsets[1] = {corner.x + width, corner.y + height, 1};
    vkCmdBlitImage(handle, source->GetImage(), VK_IMAGE_LAYOUT_GENERAL, destination->GetImage(),
                   VK_IMAGE_LAYOUT_GENERAL, 1, &region, VK_FILTER_NEAREST);
    MemoryBarrier();
}

void GPUCommandBuffer::GenerateMipmaps(const Image& image, int firstLayer, int layerCount) {
    const VkImageCreateInfo& info = image->GetInfo();
    if (!device->Supports(info.format, VK_FORMAT_FEATURE_BLIT_SRC_BIT | VK_FORMAT_FEATURE_BLIT_DST_BIT)) return;
    const bool smooth =
        !image->IsDepth() && device->Supports(info.format, VK_FORMAT_FEATURE_SAMPLED_IMAGE_FILTER_LINEAR_BIT);

    Retain(image);
    for (int level = 1; level < int(info.mipLevels); ++level) {
        VkImageBlit region{};
        region.srcSubresource = image->GetLayers(level - 1, firstLayer, layerCount);
        region.dstSubresource = image->GetLayers(level, firstLayer, layerCount);
        region.srcOffsets[1] = FarCorner(image->GetExtent(level - 1));
        region.dstOffsets[1] = FarCorner(image->GetExtent(level));
        vkCmdBlitImage(handle, image->GetImage(), VK_IMAGE_LAYOUT_GENERAL, image->GetImage(), VK_IMAGE_LAYOUT_GENERAL,
                       1, &region, smooth ? VK_FILTER_LINEAR : VK_FILTER_NEAREST);
        MemoryBarrier();
    }
}

GPUCommandBuffer::Staging GPUCommandBuffer::Stage(uint64_t size) {
    uint64_t offset = (stagingUsed + STAGING_ALIGNMENT - 1) / STAGING_ALIGNMENT * STAGING_ALIGNMENT;
    if (!staging || offset + size > staging->GetSize()) {
        const uint64_t doubled = staging ? std::min(2 * staging->GetSize(), MAX_KEPT_STAGING_SIZE) : MIN_STAGING_SIZE;
        Retain(staging);
        staging = std::make_shared<VulkanBuffer>(device, std::max(size, doubled), VK_BUFFER_USAGE_TRANSFER_SRC_BIT,
                                                 VulkanBuffer::Memory::Staging);
        offset = 0;
    }
    stagingUsed = offset + size;
    return {staging->GetHandle(), offset, staging->GetMapping() + offset};
}

bool GPUCommandBuffer::UploadBuffer(GPUBuffer& buffer) {
    const bool replaced = !buffer.storage || buffer.storage->GetSize() != buffer.GetSize();
    if (replaced) {
        Retain(buffer.storage);
        buffer.storage =
            std::make_shared<VulkanBuffer>(device, buffer.GetSize(), buffer.GetUsage(), VulkanBuffer::Memory::Device);
        buffer.Invalidate(0, buffer.GetData().size());
        if (!(buffer.GetUsage() & VK_BUFFER_USAGE_VERTEX_BUFFER_BIT)) {
            // A shader may read a record a frame before it is written.
            vkCmdFillBuffer(handle, buffer.storage->GetHandle(), 0, VK_WHOLE_SIZE, 0);
            MemoryBarrier();
        }
    }
    Retain(buffer.storage);

    const auto ranges = buffer.TakeDirtyRanges();
    if (ranges.empty()) return replaced;
    uint64_t total = 0;
    for (const GPUBuffer::Range& range : ranges) total += range.size;

    const Staging carrier = Stage(total);
    std::vector<VkBufferCopy> copies;
    uint64_t packed = 0;
    for (const GPUBuffer::Range& range : ranges) {
        std::memcpy(carrier.memory + packed, buffer.GetData().data() + range.offset, range.size);
        copies.push_back({carrier.offset + packed, range.offset, range.size});
        packed += range.size;
    }
    vkCmdCopyBuffer(handle, carrier.buffer, buffer.storage->GetHandle(), uint32_t(copies.size()), copies.data());
    return replaced;
}

} // namespace BrelkEngine::Render
