#pragma once

#include <cstdint>

namespace BrelkEngine {

/// Milliseconds since the system started. Wraps after about 49.7 days, so compare differences.
uint32_t Millisecs();

/// Microseconds since the first call in this process.
uint64_t Microsecs();

/// Blocks the calling thread. Returns at once for 0 or less.
void Sleep(int milliseconds);

} // namespace BrelkEngine
