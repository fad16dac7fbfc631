#include "Classes/Core/CommandBatch.h"

#include <algorithm>
#include <iterator>

namespace BrelkEngine::Core {
namespace {

constexpr size_t SMALLEST_BLOCK = 1024, LARGEST_BLOCK = 64 * 1024;

} // namespace

void CommandBatch::Append(CommandBatch&& other) {
    std::ranges::move(other.blocks, std::back_inserter(blocks));
    other.blocks.clear();
}

CommandBatch::Block& CommandBatch::GetBlock(size_t size) {
    if (blocks.empty() || blocks.back().capacity - blocks.back().used < size) {
        const size_t usual = blocks.empty() ? SMALLEST_BLOCK : std::min(blocks.back().capacity * 2, LARGEST_BLOCK);
        const size_t capacity = std::max(usual, size);
        blocks.push_back({std::make_unique_for_overwrite<std::byte[]>(capacity), capacity});
    }
    return blocks.back();
}

} // namespace BrelkEngine::Core
