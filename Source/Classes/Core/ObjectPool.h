#pragma once

#include "Classes/Core/GameEngine.h"

#include <atomic>
#include <cstddef>
#include <memory>
#include <mutex>

namespace BrelkEngine::Core {

/// Memory for blocks of one size. What is returned is handed out again, but never goes back to the system. Any thread.
class ObjectPool {
public:
    explicit ObjectPool(size_t blockSize) : blockSize(blockSize) {}

    /// Aligned to a cache line if the block size is a multiple of one.
    void* Take();
    void Return(void* block);

private:
    struct FreeBlock {
        FreeBlock* next;
    };

    const size_t blockSize;
    std::mutex mutex; ///< For what follows, up to `returned`.
    FreeBlock* ready = nullptr;
    std::byte* unused = nullptr;
    size_t unusedSize = 0;
    alignas(64) std::atomic<FreeBlock*> returned = nullptr; ///< Taken as a whole once `ready` runs out.
};

template <class T>
struct PoolAllocator {
    using value_type = T;

    PoolAllocator() = default;
    template <class U>
    PoolAllocator(const PoolAllocator<U>&) {}
    bool operator==(const PoolAllocator&) const = default;

    T* allocate(size_t) { return static_cast<T*>(GetPool().Take()); }
    void deallocate(T* block, size_t) { GetPool().Return(block); }

private:
    static constexpr size_t CACHE_LINE = 64;
    static constexpr size_t BLOCK_SIZE = (sizeof(T) + CACHE_LINE - 1) / CACHE_LINE * CACHE_LINE;

    template <size_t size>
    struct SizedPool : ObjectPool {
        SizedPool() : ObjectPool(size) {}
    };

    static ObjectPool& GetPool() { return Global<SizedPool<BLOCK_SIZE>>(); }
};

/// Like std::make_shared, for what a scene has by the thousand. One thread makes those objects and often another ends
/// them, which the general heap is slow at. In sanitized builds they come from there all the same, so that a use after
/// the end is found.
template <class T, class... Arguments>
std::shared_ptr<T> MakePooled(Arguments&&... arguments) {
#ifdef BRELK_SANITIZED
    return std::make_shared<T>(std::forward<Arguments>(arguments)...);
#else
    return std::allocate_shared<T>(PoolAllocator<T>(), std::forward<Arguments>(arguments)...);
#endif
}

} // namespace BrelkEngine::Core
