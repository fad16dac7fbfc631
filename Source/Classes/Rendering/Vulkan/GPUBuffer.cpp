#include "Classes/Rendering/Vulkan/GPUBuffer.h"

#include "Classes/Core/Report.h"

#include <algorithm>
#include <cstring>
#include <utility>

namespace BrelkEngine::Render {

namespace {

/// While no frame takes the ranges, as for a minimised window, they are joined beyond this count.
constexpr size_t MAX_DIRTY_RANGES = 1 << 18;

uint64_t AddHeadroom(uint64_t size) {
    constexpr uint64_t ALIGNMENT = 16;
    return (size + size * 3 / 10 + ALIGNMENT - 1) / ALIGNMENT * ALIGNMENT;
}

} // namespace

GPUBuffer::GPUBuffer(uint64_t size, uint32_t usage) : size(size), usage(usage) {}

void GPUBuffer::Grow(uint64_t newSize) {
    size = std::max(size, newSize);
}

void GPUBuffer::SetData(const void* data, uint64_t offset, uint64_t byteCount) {
    if (byteCount == 0) return;
    Invalidate(offset, byteCount);
    std::memcpy(shadow.data() + offset, data, byteCount);
}

void GPUBuffer::Write(const void* data, uint64_t offset, uint64_t byteCount) {
    if (offset + byteCount > size) Grow(AddHeadroom(offset + byteCount));
    SetData(data, offset, byteCount);
}

void GPUBuffer::Invalidate(uint64_t offset, uint64_t byteCount) {
    if (byteCount == 0) return;
    Assert(byteCount <= size && offset <= size - byteCount);
    if (shadow.size() < offset + byteCount) shadow.resize(offset + byteCount);

    if (dirtyRanges.size() >= MAX_DIRTY_RANGES)
        dirtyRanges = {{0, shadow.size()}};
    else
        dirtyRanges.push_back({offset, byteCount});
}

std::vector<GPUBuffer::Range> GPUBuffer::TakeDirtyRanges() {
    std::ranges::sort(dirtyRanges, {}, &Range::offset);
    std::vector<Range> merged;
    for (const Range& range : dirtyRanges) {
        if (merged.empty() || range.offset > merged.back().offset + merged.back().size)
            merged.push_back(range);
        else
            merged.back().size = std::max(merged.back().size, range.offset + range.size - merged.back().offset);
    }
    dirtyRanges.clear();
    return merged;
}

} // namespace BrelkEngine::Render
