#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

namespace BrelkEngine::Render {

class VulkanBuffer;

/// One of the device's shared buffers. Writes go to a CPU copy, whose changed ranges reach the GPU with the next
/// frame, so it may be filled before a GPU has been found. Rendering thread only.
class GPUBuffer {
public:
    struct Range {
        uint64_t offset;
        uint64_t size;
    };

    /// `usage` holds VkBufferUsageFlags.
    GPUBuffer(uint64_t size, uint32_t usage);

    /// In bytes. The buffer on the GPU catches up with it in the next frame.
    uint64_t GetSize() const { return size; }

    /// Keeps the contents; never shrinks.
    void Grow(uint64_t newSize);

    /// The range must lie within GetSize().
    void SetData(const void* data, uint64_t offset, uint64_t byteCount);

    /// SetData, after growing with room to spare when the range does not fit.
    void Write(const void* data, uint64_t offset, uint64_t byteCount);

    /// Has a range of the CPU copy sent again.
    void Invalidate(uint64_t offset, uint64_t byteCount);

    /// The ranges changed since the last call, in ascending order and without overlaps.
    std::vector<Range> TakeDirtyRanges();

    /// The CPU copy, up to the last byte that was written.
    std::span<const std::byte> GetData() const { return shadow; }

    uint32_t GetUsage() const { return usage; }

    /// Null until the first frame.
    std::shared_ptr<VulkanBuffer> storage;

private:
    uint64_t size;
    uint32_t usage;
    std::vector<std::byte> shadow;
    std::vector<Range> dirtyRanges;
};

} // namespace BrelkEngine::Render
