#pragma once

#include "Classes/Rendering/Vulkan/VulkanDevice.h"

#include <cstddef>

namespace BrelkEngine::Render {

class GPUBuffer;
class RenderPipeline;
class RenderTextureCore;
class VulkanBuffer;

template <class Record>
std::span<const std::byte> AsBytes(const Record& record) {
    return std::as_bytes(std::span(&record, 1));
}

/// A Vulkan command buffer that keeps alive whatever its commands use, until it is begun again.
///
/// Each image operation ends with a barrier, so that later commands see its result.
class GPUCommandBuffer {
public:
    using Image = std::shared_ptr<RenderTextureCore>;

    /// Memory that the CPU fills and a copy command reads.
    struct Staging {
        VkBuffer buffer;
        uint64_t offset;
        std::byte* memory;
    };

    explicit GPUCommandBuffer(std::shared_ptr<VulkanDevice> device);
    GPUCommandBuffer(const GPUCommandBuffer&) = delete;
    ~GPUCommandBuffer();

    VkCommandBuffer GetHandle() const { return handle; }
    VulkanDevice& GetDevice() const { return *device; }

    /// Drops the earlier recording, which the GPU must have finished.
    void Begin();
    void End();

    void Retain(std::shared_ptr<const void> object);

    /// Sets the pipeline and the push constants of the draws that follow.
    void Bind(const std::shared_ptr<RenderPipeline>& pipeline, std::span<const std::byte> constants);

    /// Makes all later commands wait for all earlier ones and see what they wrote.
    void MemoryBarrier();

    /// Puts the barrier off until SettleBarrier(), so that passes which do not read each other's results can overlap.
    void DeferBarrier() { barrierDue = true; }
    void SettleBarrier();

    /// Also a memory barrier for the image.
    void TransitionLayout(const Image& image, VkImageLayout from, VkImageLayout to);

    /// Colour to zero, depth to the far plane.
    void ClearImage(const Image& image);

    /// Copies level 0 of some layers between images of one size, format and sample count.
    void CopyImage(const Image& source, const Image& destination, int firstLayer = 0, int layerCount = 1);

    /// Copies a rectangle of a depth image to `corner` of another with the same format and sample count.
    void CopyArea(const Image& source, const VkRect2D& area, const Image& destination, VkOffset2D corner);

    /// Copies a rectangle of a colour image to `corner` of another, converting the format.
    void BlitImage(const Image& source, const VkRect2D& area, const Image& destination, VkOffset2D corner,
                   int level = 0, int layer = 0);

    /// Derives each level from the one above. Does nothing for formats that the GPU cannot scale.
    void GenerateMipmaps(const Image& image, int firstLayer, int layerCount);

    /// Valid until the next Begin. The offset is a multiple of every texel and block size.
    Staging Stage(uint64_t size);

    /// Sends the buffer's changed ranges. True when its storage had to be replaced.
    bool UploadBuffer(GPUBuffer& buffer);

private:
    void CopyRegion(const Image& source, const Image& destination, const VkImageCopy& region);

    std::shared_ptr<VulkanDevice> device;
    VkCommandBuffer handle = VK_NULL_HANDLE;
    std::vector<std::shared_ptr<const void>> retained;
    std::shared_ptr<VulkanBuffer> staging;
    uint64_t stagingUsed = 0;
    bool barrierDue = false;
};

} // namespace BrelkEngine::Render
