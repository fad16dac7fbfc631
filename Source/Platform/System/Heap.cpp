#include "Platform/System/Heap.h"

#include <malloc.h>

namespace BrelkEngine::Platform {

void KeepFreedMemory() {
    constexpr int MEGABYTE = 1 << 20;
    mallopt(M_TOP_PAD, 64 * MEGABYTE);
    mallopt(M_TRIM_THRESHOLD, 256 * MEGABYTE);
    mallopt(M_MMAP_THRESHOLD, 32 * MEGABYTE); // setting the others stops it from rising to this by itself
}

} // namespace BrelkEngine::Platform
