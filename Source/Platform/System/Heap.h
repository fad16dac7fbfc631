#pragma once

#include <cstddef>

namespace BrelkEngine::Platform {

/// From now on the process keeps a generous amount of freed memory for reuse instead of returning it to the system.
void KeepFreedMemory();

/// Has the heap grow in large pages for the many small blocks that the caller is about to take. Any thread, but only
/// the main one gains by it.
void PrepareHeap();

/// Memory for good, in large pages where the system has them: the first touch of a small one can cost more than the
/// work that is done there. If every size is a multiple of a cache line, so is every address. Any thread.
std::byte* TakeMemory(size_t size);

} // namespace BrelkEngine::Platform
