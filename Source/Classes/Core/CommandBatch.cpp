#include "Classes/Core/CommandBatch.h"

#include "Classes/Core/ObjectPool.h"

#include <algorithm>
#include <iterator>

namespace BrelkEngine::Core {
namespace {

struct PooledBlock {
    PooledBlock() {} // without it, making one would clear the bytes

    static constexpr size_t SIZE = 16 * 1024 - 64; ///< Leaves room for the reference count.
    alignas(std::max_align_t) std::byte bytes[SIZE];
};

} // namespace

void CommandBatch::Append(CommandBatch&& other) {
    std::ranges::move(other.blocks, std::back_inserter(blocks));
    other.blocks.clear();
}

CommandBatch::Block& CommandBatch::GetBlock(size_t size) {
    if (!blocks.empty() && blocks.back().capacity - blocks.back().used >= size) return blocks.back();
    if (size > PooledBlock::SIZE) return blocks.emplace_back(std::make_shared_for_overwrite<std::byte[]>(size), size);

    const auto pooled = MakePooled<PooledBlock>();
    return blocks.emplace_back(std::shared_ptr<std::byte[]>(pooled, pooled->bytes), PooledBlock::SIZE);
}

} // namespace BrelkEngine::Core
