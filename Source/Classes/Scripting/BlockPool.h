#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <vector>

namespace BrelkEngine::Lua {

/// The memory of a Lua state. Every vector that a script reads is a short-lived small block, and Lua frees those in
/// bursts, which the general heap is slow at. The pool hands blocks out in the order of their addresses, so that the
/// collector, which visits them in the order of their making, walks straight through memory. Must outlive the state.
class BlockPool {
public:
    /// A `lua_Alloc` whose user data is the pool.
    static void* Reallocate(void* pool, void* block, size_t oldSize, size_t newSize);

private:
    static constexpr size_t GRANULE = alignof(std::max_align_t);
    static constexpr size_t LARGEST_POOLED = 128;
    static constexpr size_t CHUNK_SIZE = 32 * 1024;
    static constexpr size_t WORD_BITS = 64, CHUNK_WORDS = CHUNK_SIZE / GRANULE / WORD_BITS;

    /// Aligned to its size, so that a block's address gives its chunk.
    struct alignas(CHUNK_SIZE) Chunk {
        std::array<uint64_t, CHUNK_WORDS> freeBits{}; ///< One for each granule; set where a free block starts.
        std::byte blocks[CHUNK_SIZE - sizeof freeBits];
    };

    /// The blocks of one size.
    struct Bin {
        std::vector<std::unique_ptr<Chunk>> chunks;
        size_t freeCount = 0;
        size_t word = 0; ///< Where the search for a free block goes on, counted through all chunks.
    };

    Bin& BinFor(size_t size) { return bins[(size - 1) / GRANULE]; }

    void* Allocate(size_t size);
    void Free(void* block, size_t size);
    bool AddChunk(size_t size);

    std::array<Bin, LARGEST_POOLED / GRANULE> bins;
};

} // namespace BrelkEngine::Lua
