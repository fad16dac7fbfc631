#include "Classes/Animation/SkeletonBuffer.h"

#include "Classes/Core/GameEngine.h"
#include "Classes/Files/Buffer.h"

#include <algorithm>

namespace BrelkEngine {

namespace {

// The renderer rebuilds its copies whenever the size changes, so the buffer grows in large steps.
constexpr size_t INITIAL_BLOCKS = 32;
constexpr size_t BLOCKS_PER_STEP = 64;
constexpr int GPU_COPIES = 2;

} // namespace

SkeletonBuffer& SkeletonBuffer::Get() {
    return Core::Global<SkeletonBuffer>();
}

void SkeletonBuffer::WriteSkeletonData(int id, std::span<const BoneRecord> records) {
    if (id < 0 || records.empty()) return;
    const size_t block = id;
    const size_t blockCount = block < INITIAL_BLOCKS ? INITIAL_BLOCKS : (block / BLOCKS_PER_STEP + 1) * BLOCKS_PER_STEP;
    blocks.resize(std::max(blocks.size(), blockCount * MAX_SKELETON_BONES));
    std::copy_n(records.begin(), std::min<size_t>(records.size(), MAX_SKELETON_BONES),
                blocks.begin() + block * MAX_SKELETON_BONES);
    uploadCountdown = GPU_COPIES;
}

std::shared_ptr<Buffer> SkeletonBuffer::TakeUpload() {
    if (uploadCountdown == 0) return nullptr;
    --uploadCountdown;
    return CreateBuffer(blocks.data(), std::span(blocks).size_bytes());
}

} // namespace BrelkEngine
