#pragma once

#include "Classes/Animation/BoneRecord.h"

#include <memory>
#include <span>
#include <vector>

namespace BrelkEngine {

class Buffer;

/// The bone records of all skeletons, one block per skeleton id, as the renderer wants them. Main thread only.
class SkeletonBuffer {
public:
    static constexpr size_t BLOCK_SIZE = MAX_SKELETON_BONES * sizeof(BoneRecord);

    /// The engine's one buffer.
    static SkeletonBuffer& Get();

    /// Stores at most one block's worth of records at the start of a skeleton's block.
    void WriteSkeletonData(int id, std::span<const BoneRecord> records);

    /// Call once per render. Returns a copy for the rendering thread to keep, or null when it needs none: each write
    /// is handed over twice, once for each of the renderer's two GPU copies.
    std::shared_ptr<Buffer> TakeUpload();

private:
    std::vector<BoneRecord> blocks;
    int uploadCountdown = 0;
};

} // namespace BrelkEngine
