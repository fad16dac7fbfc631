#include "Classes/Scripting/BlockPool.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <new>
#include <utility>

namespace BrelkEngine::Lua {

void* BlockPool::Reallocate(void* pool, void* block, size_t oldSize, size_t newSize) {
    if (oldSize > LARGEST_POOLED && newSize > LARGEST_POOLED) return std::realloc(block, newSize);

    auto& self = *static_cast<BlockPool*>(pool);
    void* moved = nullptr;
    if (newSize > 0) {
        moved = self.Allocate(newSize);
        if (!moved) return nullptr;
        if (block) std::memcpy(moved, block, std::min(oldSize, newSize));
    }
    if (block) self.Free(block, oldSize);
    return moved;
}

void* BlockPool::Allocate(size_t size) {
    if (size > LARGEST_POOLED) return std::malloc(size);

    FreeBlock*& first = freeLists[SizeClass(size)];
    if (!first) {
        std::byte* chunk = chunks.emplace_back(new (std::nothrow) std::byte[CHUNK_SIZE]).get();
        if (!chunk) return nullptr;
        const size_t stride = (SizeClass(size) + 1) * GRANULE;
        for (size_t offset = 0; offset + stride <= CHUNK_SIZE; offset += stride) Free(chunk + offset, size);
    }
    return std::exchange(first, first->next);
}

void BlockPool::Free(void* block, size_t size) {
    if (size > LARGEST_POOLED) return std::free(block);

    FreeBlock*& first = freeLists[SizeClass(size)];
    first = new (block) FreeBlock{first};
}

} // namespace BrelkEngine::Lua
