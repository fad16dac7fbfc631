#pragma once

#include <array>
#include <cstddef>
#include <memory>
#include <vector>

namespace BrelkEngine::Lua {

/// The memory of a Lua state. Every vector that a script reads is a short-lived small block, and Lua frees those in
/// bursts, which the general heap is slow at. Here they go onto free lists by size. Must outlive the state.
class BlockPool {
public:
    /// A `lua_Alloc` whose user data is the pool.
    static void* Reallocate(void* pool, void* block, size_t oldSize, size_t newSize);

private:
    static constexpr size_t GRANULE = alignof(std::max_align_t);
    static constexpr size_t LARGEST_POOLED = 128;
    static constexpr size_t CHUNK_SIZE = 16 * 1024;

    struct FreeBlock {
        FreeBlock* next;
    };

    static size_t SizeClass(size_t size) { return (size - 1) / GRANULE; }

    void* Allocate(size_t size);
    void Free(void* block, size_t size);

    std::array<FreeBlock*, LARGEST_POOLED / GRANULE> freeLists{};
    std::vector<std::unique_ptr<std::byte[]>> chunks;
};

} // namespace BrelkEngine::Lua
