#include "Platform/System/Heap.h"

#include <cstdint>
#include <cstdlib>
#include <malloc.h>
#include <mutex>
#include <new>
#include <sys/mman.h>
#include <unistd.h>
#include <utility>

namespace BrelkEngine::Platform {
namespace {

constexpr int MEGABYTE = 1 << 20;
constexpr size_t LARGE_PAGE = 2 * MEGABYTE;
constexpr int LARGEST_HEAP_BLOCK = 32 * MEGABYTE;

} // namespace

void KeepFreedMemory() {
    static const bool isSet = [] {
        return mallopt(M_TOP_PAD, 64 * MEGABYTE) && mallopt(M_TRIM_THRESHOLD, 256 * MEGABYTE) &&
               mallopt(M_MMAP_THRESHOLD, LARGEST_HEAP_BLOCK); // which would no longer rise to this by itself
    }();
    static_cast<void>(isSet);
}

void PrepareHeap() {
    KeepFreedMemory();
    void* const block = std::malloc(LARGEST_HEAP_BLOCK - MEGABYTE); // which lies at the end, unless there is a gap
    const uintptr_t start = (reinterpret_cast<uintptr_t>(block) + LARGE_PAGE - 1) / LARGE_PAGE * LARGE_PAGE;
    const auto end = reinterpret_cast<uintptr_t>(sbrk(0)); // other threads have heaps of their own, beyond it
    if (block && start < end) madvise(reinterpret_cast<void*>(start), end - start, MADV_HUGEPAGE);
    std::free(block);
}

std::byte* TakeMemory(size_t size) {
    static std::mutex mutex;
    static std::byte* rest = nullptr;
    static size_t restSize = 0;

    std::scoped_lock lock(mutex);
    if (restSize < size) {
        restSize = (size + LARGE_PAGE - 1) / LARGE_PAGE * LARGE_PAGE;
        rest = static_cast<std::byte*>(std::aligned_alloc(LARGE_PAGE, restSize));
        if (!rest) throw std::bad_alloc();
        madvise(rest, restSize, MADV_HUGEPAGE);
        PrepareHeap(); // for what the new objects own
    }
    restSize -= size;
    return std::exchange(rest, rest + size);
}

} // namespace BrelkEngine::Platform
