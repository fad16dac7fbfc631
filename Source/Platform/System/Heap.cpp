#include "Platform/System/Heap.h"

#include <cstdlib>
#include <malloc.h>
#include <mutex>
#include <new>
#include <sys/mman.h>
#include <utility>

namespace BrelkEngine::Platform {
namespace {

constexpr int MEGABYTE = 1 << 20;
constexpr size_t LARGE_PAGE = 2 * MEGABYTE;

} // namespace

void KeepFreedMemory() {
    mallopt(M_TOP_PAD, 64 * MEGABYTE);
    mallopt(M_TRIM_THRESHOLD, 256 * MEGABYTE);
    mallopt(M_MMAP_THRESHOLD, 32 * MEGABYTE); // setting the others stops it from rising to this by itself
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
    }
    restSize -= size;
    return std::exchange(rest, rest + size);
}

} // namespace BrelkEngine::Platform
