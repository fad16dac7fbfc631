#include "Classes/Core/ObjectPool.h"

#include "Platform/System/Heap.h"

#include <new>
#include <utility>

namespace BrelkEngine::Core {
namespace {

constexpr size_t CHUNK_SIZE = 64 * 1024;

} // namespace

void* ObjectPool::Take() {
    std::scoped_lock lock(mutex);
    if (!ready) ready = returned.exchange(nullptr, std::memory_order_acquire);
    if (ready) return std::exchange(ready, ready->next);

    if (unusedSize < blockSize) {
        unusedSize = std::max(CHUNK_SIZE, blockSize);
        unused = Platform::TakeMemory(unusedSize);
    }
    unusedSize -= blockSize;
    return std::exchange(unused, unused + blockSize);
}

void ObjectPool::Return(void* memory) {
    const auto block = new (memory) FreeBlock{returned.load(std::memory_order_relaxed)};
    while (!returned.compare_exchange_weak(block->next, block, std::memory_order_release, std::memory_order_relaxed)) {
    }
}

} // namespace BrelkEngine::Core
