#include "Classes/Scripting/BlockPool.h"

#include <sanitizer/asan_interface.h>

#include <algorithm>
#include <bit>
#include <cstdlib>
#include <cstring>
#include <new>

namespace BrelkEngine::Lua {
namespace {

/// A bin grows before it has fewer free blocks than this for each chunk, which keeps the search for one short.
constexpr size_t SPARE_BLOCKS = 8;

} // namespace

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

    Bin& bin = BinFor(size);
    if (bin.freeCount <= bin.chunks.size() * SPARE_BLOCKS && !AddChunk(size)) return nullptr;
    while (true) {
        Chunk& chunk = *bin.chunks[bin.word / CHUNK_WORDS];
        const size_t word = bin.word % CHUNK_WORDS;
        if (uint64_t& bits = chunk.freeBits[word]) {
            std::byte* block = chunk.blocks + (word * WORD_BITS + std::countr_zero(bits)) * GRANULE;
            bits &= bits - 1;
            --bin.freeCount;
            ASAN_UNPOISON_MEMORY_REGION(block, size);
            return block;
        }
        if (++bin.word == bin.chunks.size() * CHUNK_WORDS) bin.word = 0;
    }
}

void BlockPool::Free(void* block, size_t size) {
    if (size > LARGEST_POOLED) return std::free(block);

    Chunk& chunk = *reinterpret_cast<Chunk*>(reinterpret_cast<uintptr_t>(block) & ~(CHUNK_SIZE - 1));
    const size_t granule = static_cast<size_t>(static_cast<std::byte*>(block) - chunk.blocks) / GRANULE;
    chunk.freeBits[granule / WORD_BITS] |= uint64_t{1} << granule % WORD_BITS;
    ++BinFor(size).freeCount;
    ASAN_POISON_MEMORY_REGION(block, size);
}

bool BlockPool::AddChunk(size_t size) {
    std::unique_ptr<Chunk> chunk(new (std::nothrow) Chunk);
    if (!chunk) return false;

    Bin& bin = BinFor(size);
    bin.word = bin.chunks.size() * CHUNK_WORDS;
    auto& blocks = bin.chunks.emplace_back(std::move(chunk))->blocks;
    const size_t stride = (size + GRANULE - 1) / GRANULE * GRANULE;
    for (size_t offset = 0; offset + stride <= sizeof blocks; offset += stride) Free(blocks + offset, stride);
    return true;
}

} // namespace BrelkEngine::Lua
