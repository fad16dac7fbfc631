#pragma once

#include <cstddef>

namespace BrelkEngine::Platform {

/// From now on the process keeps a generous amount of freed memory for reuse instead of returning it to the system.
void KeepFreedMemory();

/// Memory for good, aligned to `size` if that is a power of two up to 2 MiB. It lies in large pages where the system
/// has them, because the first touch of a small page can cost more than the work that is done there. Any thread.
std::byte* TakeMemory(size_t size);

} // namespace BrelkEngine::Platform
